const desktop = window.quorDesktop;

/** The window's pixels in one of the page's, which grow with its zoom. */
let scale = 1;
const take = ({ level }) => {
  scale = 1.2 ** level;
};

/** Resolves once the page's zoom is known; `onChange` then hears every further one. */
export async function followZoom(onChange) {
  desktop.zoom.onChanged((zoom) => {
    take(zoom);
    onChange();
  });
  take(await desktop.zoom.get());
}

/** Where an element lies in the window, as the desktop places what covers it. */
export function windowRect(element) {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: x * scale, y: y * scale, width: width * scale, height: height * scale };
}
