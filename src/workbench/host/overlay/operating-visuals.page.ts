/** Runs in a visited page, so it uses nothing from outside its own body. */
export function hasNoOperatingVisuals(): boolean {
  return !document.querySelector('#__quor_operating_frame, #__quor_cursor, #__quor_op_style');
}
