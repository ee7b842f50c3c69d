/*
 * Moves an environment file to the current variable names: entries are read, renamed in memory,
 * and written back once a copy of the old file exists. A missing or unwritable file stays as it
 * is.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { fileStamp } from '@norv/shared/installation/package-check';
import { readEnv, writeEnv } from '#services/installation/env-file.ts';
import { LEGACY_NAMES, migrateEnvRecord } from '#services/installation/legacy-env.ts';
import { isWritable } from '../places.ts';
import type { Log } from './index.ts';

/**
 * Inverted, so that a current name leads to its legacy one.
 */
const FORMER_NAMES = Object.fromEntries(Object.entries(LEGACY_NAMES).map(([legacy, name]) => [name, legacy]));

/** Renames the German variables in the environment file, and keeps a copy of the old file. */
export function migrateEnvFile(file: string, log: Log): void {
  if (!file || !existsSync(file) || !isWritable(file)) return;
  const entries = readEnv(file);
  const changes = migrateEnvRecord(entries);
  // Without a rename there is no write, so repeated runs don't pile up backups.
  if (changes.length === 0) return;
  const backup = `${file}.bak-${fileStamp()}`;
  writeFileSync(backup, readFileSync(file), { mode: 0o600 });
  writeEnv(file, entries, FORMER_NAMES);
  log(`${file} auf englische Namen umgestellt (${changes.length} Änderungen, Sicherung: ${backup})`);
}
