/** Copies a family's members onto a class, as methods like its own: they can be replaced there and on an instance. */
export function installOperations(target: { readonly prototype: object }, operations: object): void {
  const members = Object.getOwnPropertyDescriptors(operations) as Record<string, PropertyDescriptor>;
  for (const member of Object.values(members)) member.enumerable = false;
  Object.defineProperties(target.prototype, members);
}
