/** An element of a vector graphic: its tag, its attributes and what it holds. */
export type GraphicNode = [tag: string, attributes: Record<string, string>, ...children: GraphicNode[]];

/**
 * One closed shape in view box units serves as the clip, the plate, the glass and the rim, so a
 * change here moves all four together. The gradients, the glow and the streaks have places of
 * their own and would stay behind.
 */
const OUTLINE =
  'M4.5 4.1 L18.7 9.3 Q20.6 10.1 18.8 11 L13.9 13.1 Q13.3 13.4 13.1 13.9 L11 18.8 Q10.1 20.6 9.3 18.7 L4.1 4.5 Q3.8 3.8 4.5 4.1Z';

/**
 * Opaque unless told otherwise; only the glow passes an opacity, to fade from .85 to nothing.
 */
const stop = (offset: string, color: string, opacity = '1'): GraphicNode => [
  'stop',
  { offset, 'stop-color': color, 'stop-opacity': opacity },
];
/**
 * Needs no fill of its own, since it inherits the svg's none. Widths are in view box units: at 38
 * pixels for 24 units, .55 comes to about 0.87 pixels.
 */
const streak = (line: string, width: string, opacity: string): GraphicNode => [
  'path',
  { d: line, stroke: '#fff', 'stroke-linecap': 'round', 'stroke-width': width, 'stroke-opacity': opacity },
];
/**
 * In view box units and not in shares of a shape's own box, so that glass and rim take their
 * colours along the same line. The stop at .38, for instance, lies at about 9.1, 9.3.
 */
const ALONG_BODY = { gradientUnits: 'userSpaceOnUse', x1: '4', y1: '4', x2: '17.5', y2: '18' };

/** The agent's pointer, of glass: its tip lies at 4, 4 of 24 units. */
export const CURSOR_GRAPHIC: GraphicNode = [
  'svg',
  { viewBox: '0 0 24 24', width: '38', height: '38', fill: 'none' },
  [
    'defs',
    {},
    [
      'linearGradient',
      { id: '__quor_cursor_glass', ...ALONG_BODY },
      stop('0', '#F2FDFF'),
      stop('.16', '#A9E9FF'),
      stop('.38', '#4FA6FF'),
      stop('.62', '#4B6BF5'),
      stop('.84', '#7650F0'),
      stop('1', '#3A2AA8'),
    ],
    [
      'linearGradient',
      { id: '__quor_cursor_rim', ...ALONG_BODY },
      stop('0', '#C4EEFF'),
      stop('.3', '#F3FCFF'),
      stop('.65', '#DCE9FF'),
      stop('1', '#A9A4FF'),
    ],
    [
      'radialGradient',
      { id: '__quor_cursor_glow', gradientUnits: 'userSpaceOnUse', cx: '6.6', cy: '6.8', r: '5.4' },
      stop('0', '#fff', '.85'),
      stop('1', '#fff', '0'),
    ],
    ['clipPath', { id: '__quor_cursor_clip' }, ['path', { d: OUTLINE }]],
  ],
  // The plate that gives it depth.
  [
    'path',
    {
      d: OUTLINE,
      transform: 'translate(.6 .85)',
      fill: '#1B1668',
      stroke: '#1B1668',
      'stroke-width': '.5',
      'stroke-linejoin': 'round',
      opacity: '.85',
    },
  ],
  ['path', { d: OUTLINE, fill: 'url(#__quor_cursor_glass)', 'fill-opacity': '.94' }],
  [
    'g',
    { 'clip-path': 'url(#__quor_cursor_clip)' },
    ['circle', { cx: '6.6', cy: '6.8', r: '5.4', fill: 'url(#__quor_cursor_glow)' }],
    streak('M8.2 6.9 L12.4 8.5', '.55', '.75'),
    streak('M14 9.1 L15.4 9.6', '.5', '.5'),
    streak('M6.9 8.3 L8.2 11.7', '.45', '.4'),
  ],
  ['path', { d: OUTLINE, stroke: 'url(#__quor_cursor_rim)', 'stroke-width': '.62', 'stroke-linejoin': 'round' }],
];
