import { execFileSync } from 'node:child_process';

const POWERSHELL_CANDIDATES = [
  'powershell.exe',
  // The search path of WSL may leave out the Windows folders.
  '/mnt/c/Windows/System32/WindowsPowerShell/v1.0/powershell.exe',
];
const RUN_LIMITS = { timeout: 8000, maxBuffer: 64 * 1024 * 1024 };
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/** Fixed: takes nothing from the user or the page. */
const PS_SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms
Add-Type -AssemblyName System.Drawing
$image = [System.Windows.Forms.Clipboard]::GetImage()
if ($null -eq $image) { exit 0 }
$stream = New-Object System.IO.MemoryStream
$image.Save($stream, [System.Drawing.Imaging.ImageFormat]::Png)
[Console]::Out.Write([Convert]::ToBase64String($stream.ToArray()))
`;

const POWERSHELL_ARGUMENTS = [
  '-NoProfile',
  '-NonInteractive',
  '-STA',
  '-ExecutionPolicy',
  'Bypass',
  '-EncodedCommand',
  Buffer.from(PS_SCRIPT, 'utf16le').toString('base64'),
];

/** Answers the program's standard output; throws when it fails. */
export type PowerShellRunner = (command: string, args: string[]) => string;

const runPowerShell: PowerShellRunner = (command, args) =>
  execFileSync(command, args, {
    ...RUN_LIMITS,
    encoding: 'utf8',
    killSignal: 'SIGKILL',
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
  });

/**
 * The PNG on the clipboard of the Windows that WSL runs in, or null. Never fails. Synchronous: it can hold the shell for
 * the time limit of both candidates.
 */
export function readWslWindowsClipboardImage(run = runPowerShell): Buffer | null {
  for (const command of POWERSHELL_CANDIDATES) {
    let output: string;
    try {
      output = run(command, POWERSHELL_ARGUMENTS).trim();
    } catch {
      // Missing, too slow or broken: the next one may do better.
      continue;
    }
    if (!output) return null;
    const image = Buffer.from(output, 'base64');
    if (image.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) return image;
  }
  return null;
}
