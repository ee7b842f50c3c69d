/**
 * Access to the installation of a PC, which runs in a WSL distribution. Its command line tool performs all actions
 * there.
 */
import { type CommandResult, runCommand } from '../children/run-command.ts';

/** The distribution that the installer sets up. */
export const DISTRO = 'norv';
export const WSL_DATA_DIR = '/var/lib/norv';
export const EXPORT_MS = 30 * 60_000;
export const SERVICE_MS = 120_000;
export const UNINSTALL_MS = 5 * 60_000;

export type RunCommand = (
  command: string,
  args: readonly string[],
  options: { timeoutMs: number; signal?: AbortSignal | undefined },
) => Promise<CommandResult>;

/** Runs a command as root in the distribution. Never rejects. */
export function runInWsl(
  args: readonly string[],
  timeoutMs = EXPORT_MS,
  { run = runCommand as RunCommand, distro = DISTRO, signal }: WslOptions = {},
): Promise<CommandResult> {
  return run('wsl', wslArgs(distro, args), { timeoutMs, signal });
}

export interface WslOptions {
  run?: RunCommand;
  distro?: string;
  signal?: AbortSignal | undefined;
}

function wslArgs(distro: string, [command = '', ...args]: readonly string[]): string[] {
  return ['-d', distro, '-u', 'root', '-e', command === 'norvd' ? '/usr/local/bin/norvd' : command, ...args];
}

/** Converts a Windows path to the path of the same file in the distribution. */
export function windowsToWslPath(path: string): string {
  const [, drive, rest] = /^([A-Za-z]):[\\/](.*)$/s.exec(path) ?? [];
  if (drive === undefined || rest === undefined) throw new Error(`Kein Windows-Pfad: ${path}`);
  return `/mnt/${drive.toLowerCase()}/${rest.replaceAll('\\', '/')}`;
}
