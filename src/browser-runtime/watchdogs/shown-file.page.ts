/** Read by the page, which has the user's login, and as a rule from its cache. */
export async function fetchFile(url: string, limitMs: number): Promise<Blob> {
  const response = await fetch(url, { cache: 'force-cache', signal: AbortSignal.timeout(limitMs) });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const file = await response.blob();
  // As a text it would be handed out in UTF-8, whatever it is written in, and lose letters between two pieces.
  return file.type.startsWith('text/html') ? file : file.slice(0, file.size, 'application/octet-stream');
}

/** The document that the built-in viewer shows. */
export function findViewedPdf(): { url: string } {
  const embed = document.querySelector<HTMLEmbedElement>(
    'embed[type="application/x-google-chrome-pdf"], embed[type="application/pdf"]',
  );
  const parameters = new URLSearchParams(location.search);
  const named = parameters.get('src') || parameters.get('file') || parameters.get('url');
  const embedded = embed?.src || embed?.getAttribute('src') || '';
  return { url: named || (embedded && embedded !== 'about:blank' ? embedded : location.href) };
}
