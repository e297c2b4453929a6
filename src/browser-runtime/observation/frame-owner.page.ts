/** Runs in a page. Whether a person sees the element, or could by scrolling. */
export function isOwnerShown(owner: Element): boolean {
  const { width, height, bottom, right } = owner.getBoundingClientRect();
  const isPlaced = width > 1 && height > 1 && bottom + scrollY > 0 && right + scrollX > 0;
  return isPlaced && owner.checkVisibility({ opacityProperty: true, visibilityProperty: true });
}
