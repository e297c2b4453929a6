const { browser } = window.quorDesktop;
const context = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });

/**
 * Between two pages their place shows itself. It takes on the colour of the page that is left, so that dark pages don't
 * follow each other with a white flash.
 */
export function backdrop(place) {
  let shown = '';
  return {
    /** `id` is the session whose page is seen, `page` names its document. Without them the place has its own colour. */
    async follow(id = '', page = '') {
      if (page === shown) return;
      shown = page;
      // The page may have no background of its own.
      place.style.background = '';
      if (!page) return;
      const { dataUrl } = await browser.captureThumbnail(id);
      if (!dataUrl) return;
      const image = new Image();
      image.src = dataUrl;
      await image.decode();
      // What lies at the edge is seldom more than the background.
      context.drawImage(image, 1 - image.width, 1 - image.height);
      const [red, green, blue] = context.getImageData(0, 0, 1, 1).data;
      if (page === shown) place.style.background = `rgb(${red} ${green} ${blue})`;
    },
  };
}
