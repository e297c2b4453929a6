/** How far the document has come. */
export function readPageState(): { readyState: string; url: string; title: string } {
  return { readyState: document.readyState, url: location.href, title: document.title };
}
