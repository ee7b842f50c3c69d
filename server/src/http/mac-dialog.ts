import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { childEnv } from '#base/processes/child-env.ts';

/** Opens a dialog in which the person at this machine chooses a folder. Resolves with null if they cancel. */
export type FolderDialog = () => Promise<string | null>;

/** Runs a program and returns its output. Rejects if the program fails or takes longer than `timeoutMs`. */
type Run = (program: string, args: string[], timeoutMs: number) => Promise<string>;

const CHOOSE = 'POSIX path of (choose folder with prompt "Ordner für das Norvd-Projekt wählen")';
const LIMIT_MS = 5 * 60_000;

/** The folder dialog of macOS; null on other systems, where the daemon can't open one. */
export function macFolderDialog(
  platform: NodeJS.Platform = process.platform,
  run: Run = runProgram,
): FolderDialog | null {
  if (platform !== 'darwin') return null;
  return async () => {
    try {
      const path = (await run('osascript', ['-e', CHOOSE], LIMIT_MS)).trim();
      return path.replace(/\/$/, '') || null;
    } catch {
      // The person cancelled the dialog or did not answer in time.
      return null;
    }
  };
}

async function runProgram(program: string, args: string[], timeout: number): Promise<string> {
  const { stdout } = await promisify(execFile)(program, args, { timeout, env: childEnv() });
  return stdout;
}
