/**
 * What the scripts that draw in visited pages share. It is handed to them, because page scripts use nothing from
 * outside their own bodies.
 */

/** Adds rules to the document, once, also where its policy forbids style elements. */
export function addStyleRules(id: string, rules: string): void {
  if (document.getElementById(id)) return;
  const style = document.createElement('style') as HTMLStyleElement & { __quorSheet?: CSSStyleSheet };
  style.id = id;
  style.textContent = rules;
  (document.head ?? document.documentElement).append(style);
  if (style.sheet) return;
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(rules);
  document.adoptedStyleSheets.push(sheet);
  style.__quorSheet = sheet;
}

/** An element that looks as told whatever the page's rules say, and that no pointer ever hits. */
export function createLayer(look: Record<string, string>, ...children: Element[]): HTMLElement {
  const element = document.createElement('div');
  element.style.setProperty('all', 'initial');
  for (const [name, value] of Object.entries({ 'pointer-events': 'none', ...look })) {
    // Important declarations can't be animated.
    const moves = ['opacity', 'transform', 'animation', 'transition'].includes(name);
    element.style.setProperty(name, value, moves ? '' : 'important');
  }
  element.append(...children);
  return element;
}
