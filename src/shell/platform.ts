import { existsSync, readFileSync } from 'node:fs';
import type { App } from '../engine/contract.js';

const KERNEL_RELEASE_FILE = '/proc/sys/kernel/osrelease';
const WINDOWS_GPU_DEVICE = '/dev/dxg';

interface PlatformOptions {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
}

export function isWslEnvironment(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  kernelRelease?: string,
): boolean {
  if (platform !== 'linux') return false;
  if (env.WSL_DISTRO_NAME || env.WSL_INTEROP) return true;
  return /microsoft|wsl/i.test(kernelRelease ?? readKernelRelease());
}

function readKernelRelease(): string {
  try {
    return readFileSync(KERNEL_RELEASE_FILE, 'utf8');
  } catch {
    // A sandbox may hide the file; then nothing speaks for WSL.
    return '';
  }
}

/** True for a path that names a Windows program, which a process inside WSL must not run as the backend. */
export function isWindowsBinaryPathInWsl(
  filePath: string,
  options: PlatformOptions & { isWsl?: boolean } = {},
): boolean {
  return (options.isWsl ?? isWslEnvironment(options.env, options.platform)) && /\.(?:exe|cmd|bat|ps1)$/i.test(filePath);
}

/** Why the GPU must be off, or null: over a remote display an accelerated window flickers. */
export function detectRemoteDisplay(options: PlatformOptions = {}): string | null {
  const { env = process.env, platform = process.platform } = options;
  const choice = env.QUOR_DESKTOP_DISABLE_GPU?.trim().toLowerCase() ?? '';
  if (['1', 'true', 'yes', 'on'].includes(choice)) return 'override (QUOR_DESKTOP_DISABLE_GPU)';
  if (['0', 'false', 'no', 'off'].includes(choice)) return null;
  if (env.SSH_CONNECTION || env.SSH_CLIENT || env.SSH_TTY) return 'ssh-session';
  // A forwarded display names a host before the colon; a local one is ":0".
  if (platform === 'linux' && /^[^:]+:/.test(env.DISPLAY ?? '')) return `x11-forwarding (DISPLAY=${env.DISPLAY})`;
  if (platform === 'win32' && /^rdp-/i.test(env.SESSIONNAME ?? '')) return `rdp (SESSIONNAME=${env.SESSIONNAME})`;
  return null;
}

export interface GpuSwitchOptions {
  remoteDisplay: string | null;
  isWsl: boolean;
  /** Whether Windows passes its GPU into WSL. */
  hasWindowsGpu?: () => boolean;
  /** The desktop log is not there yet when this runs. */
  print?: (line: string) => void;
}

/** Counts only before the engine is ready. */
export function applyGpuSwitches(
  app: Pick<App, 'disableHardwareAcceleration' | 'commandLine'>,
  options: GpuSwitchOptions,
): void {
  const { remoteDisplay, isWsl, hasWindowsGpu = () => existsSync(WINDOWS_GPU_DEVICE), print = console.log } = options;
  if (remoteDisplay) {
    app.disableHardwareAcceleration();
    app.commandLine.appendSwitch('disable-gpu-compositing');
    print(`[quor] remote display detected (${remoteDisplay}); disabling GPU hardware acceleration to prevent flicker`);
  } else if (isWsl && hasWindowsGpu()) {
    for (const name of ['ignore-gpu-blocklist', 'enable-gpu-rasterization', 'enable-zero-copy']) {
      app.commandLine.appendSwitch(name);
    }
    print('[quor] WSL GPU passthrough detected; enabling GPU acceleration');
  }
}
