/** A console program started from a window would flash a console of its own; an explicit choice of the caller stays. */
export function hiddenWindowsChildOptions<Options extends { windowsHide?: boolean | undefined }>(
  options: Options,
  platform: NodeJS.Platform = process.platform,
): Options {
  if (platform !== 'win32' || typeof options.windowsHide === 'boolean') return options;
  return { ...options, windowsHide: true };
}
