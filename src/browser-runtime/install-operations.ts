/** Copies a family's members onto a class, as ordinary members that can be replaced on an instance. */
export function installOperations(target: { readonly prototype: object }, operations: object): void {
  Object.defineProperties(target.prototype, Object.getOwnPropertyDescriptors(operations));
}
