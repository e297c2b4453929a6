/** Runs in a visited page, so it uses nothing from outside its own body. The icons that the document itself declares. */
export function documentIcons(): { documentUrl: string; declaredIcons: string[] } {
  const links = Array.from(document.querySelectorAll<HTMLLinkElement>('link[rel]'));
  const declaredIcons = links
    .filter((link) => link.rel.toLowerCase().split(/\s+/).includes('icon'))
    .map((link) => link.href)
    .filter((href) => typeof href === 'string' && href !== '');
  return { documentUrl: location.href, declaredIcons };
}
