import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { childEnv } from '#base/child-env.ts';

/** Lets the person at the machine choose a folder; null when they don't. */
export type FolderDialog = () => Promise<string | null>;

/** Runs a program to its end, however long a person takes, and gives what it wrote. Fails when it does. */
type Run = (program: string, args: string[], timeoutMs: number) => Promise<string>;

const CHOOSE = 'POSIX path of (choose folder with prompt "Ordner für das Norvd-Projekt wählen")';
const LIMIT_MS = 5 * 60_000;

/** The dialog of macOS; null on other machines, which have none that a daemon could open. */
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
      // Cancelled, or nobody answered.
      return null;
    }
  };
}

async function runProgram(program: string, args: string[], timeout: number): Promise<string> {
  const { stdout } = await promisify(execFile)(program, args, { timeout, env: childEnv() });
  return stdout;
}
