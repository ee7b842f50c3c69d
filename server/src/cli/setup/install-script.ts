import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { run } from '#base/processes/run-program.ts';
import { CliError } from '../output.ts';

const DOWNLOAD_MS = 60_000;
const INSTALL_MS = 15 * 60_000;

/**
 * Runs a vendor's install script. The script is saved to a file first: with a pipe into a shell, an interrupted
 * download would be run partially, and a failed one would count as success.
 */
export async function runInstallScript(url: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'norv-setup-'));
  try {
    const script = join(folder, 'install.sh');
    const loaded = await run('curl', ['-fsSL', url, '-o', script], { timeout: DOWNLOAD_MS });
    if (loaded.code !== 0) throw new CliError(`${url} nicht geladen (${lastLine(loaded.err)})`);
    const { code, out, err } = await run('sh', [script], { timeout: INSTALL_MS });
    if (code !== 0) throw new CliError(lastLine(err) || lastLine(out) || `Installation endet mit ${code}`);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

function lastLine(text: string): string {
  return text.trim().split('\n').at(-1)?.trim().slice(0, 200) ?? '';
}
