import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { findOnPath } from './programs.mjs';

/**
 * Selects the mock runtime when no Claude command line is installed and no runtime was chosen. Otherwise no agent
 * could answer. Where a model has already worked, agents wait until `claude` is found again: played ones would answer
 * due reminders and end tasks with made-up results.
 */
export async function chooseRuntime() {
  const { NORV_RUNTIME, NORV_CLAUDE_BIN } = process.env;
  if (NORV_RUNTIME !== undefined || NORV_CLAUDE_BIN || findOnPath(['claude'])) return;
  const dataDir = process.env.NORV_DATA_DIR?.trim() || join(homedir(), '.norv');
  if (await hasRunsOfModels(join(dataDir, 'norv.db'))) return;
  console.log(
    'Die Agenten-CLI „claude“ ist nicht installiert: Agenten antworten nur zur Probe, ohne Modell.',
  );
  process.env.NORV_RUNTIME = 'mock';
}

/** @param {string} file */
async function hasRunsOfModels(file) {
  if (!existsSync(file)) return false;
  // The package is missing until `prepare` has installed it.
  const { default: Database } = await import('better-sqlite3');
  try {
    const db = new Database(file, { readonly: true });
    try {
      // The table is missing if the first start was killed.
      const hasTable = db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'runs'").get() !== undefined;
      return hasTable && db.prepare("SELECT 1 FROM runs WHERE runtime <> 'mock' LIMIT 1").get() !== undefined;
    } finally {
      db.close();
    }
  } catch {
    // The daemon itself reports a damaged or unreadable database.
    return true;
  }
}
