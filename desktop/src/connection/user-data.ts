/**
 * Converts the files of earlier versions of the app, which had German names and fields. Runs at every start, before
 * anything reads them. Nothing is overwritten, and each converted file is kept beside the new one.
 */
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { replaceFile } from '@norv/server/base/files/durable-file';
import { moveLegacy } from '@norv/server/services/installation/legacy-data/move';
import { errorText } from '@norv/shared/errors';
import { fields, isRecord } from '@norv/shared/json';

export interface UserDataOptions {
  /** The app's own folder. */
  userData: string;
  /** The folder of the daemon's data. */
  dataDir: string;
  /** The folder with installations that were moved to a server. */
  stashDir: string;
  log?: (line: string) => void;
}

const PROFILE_KEYS: Readonly<Record<string, string>> = {
  art: 'kind',
  adresse: 'address',
  weg: 'route',
  geraetId: 'deviceId',
  tokenGeheim: 'tokenSecret',
  skGeheim: 'skSecret',
  gekoppelt: 'pairedAt',
};
/** The legacy and the current value of some fields, by the field's current name. */
const PROFILE_VALUES: Readonly<Record<string, readonly [legacy: string, now: string]>> = {
  kind: ['lokal', 'local'],
  route: ['direkt', 'direct'],
};
const SECRET_KEYS = ['tokenSecret', 'skSecret', 'pendingTokenSecret'];
const LEGACY_PLAIN = 'klar:';

/** Runs all steps, and returns what was changed. A failed step is logged and does not stop the others. */
export function migrateUserData({
  userData,
  dataDir,
  stashDir,
  log = (line) => console.warn(`[norv-app] ${line}`),
}: UserDataOptions): string[] {
  const done: string[] = [];
  const record = (from: string, to: string) => done.push(`${from} → ${to}`);
  const move = (from: string, to: string) => {
    const result = moveLegacy(from, to);
    if (result === 'both')
      log(`Migration: ${from} und ${to} gibt es beide — ${from} bleibt, bitte von Hand zusammenführen`);
    if (result === 'moved') record(from, to);
  };
  const convert = (from: string, to: string, change: (value: unknown) => unknown) => {
    if (migrateJsonFile(from, to, change, log)) record(from, to);
  };
  const steps: [name: string, run: () => void][] = [
    [
      'Verbindungen',
      () =>
        convert(join(userData, 'verbindungen.json'), join(userData, 'connections.json'), migrateProfilesFile),
    ],
    [
      'Zuruf',
      () =>
        convert(join(userData, 'zuruf.json'), join(userData, 'quick-call.json'), migrateQuickCallSettings),
    ],
    [
      'Zuruf-Aufnahmen',
      () => move(join(userData, 'zuruf-aufnahmen'), join(userData, 'quick-call-recordings')),
    ],
    [
      'Knoten',
      () => {
        const node = join(dataDir, 'node');
        move(join(dataDir, 'knoten'), node);
        move(join(node, 'knoten.log'), join(node, 'node.log'));
        move(join(node, 'spiegel'), join(node, 'mirror'));
      },
    ],
    [
      'Archiv',
      () => {
        if (stashDir.endsWith('-archive')) move(stashDir.slice(0, -1), stashDir);
      },
    ],
  ];
  for (const [name, run] of steps) {
    try {
      run();
    } catch (error) {
      log(`Migration (${name}) fehlgeschlagen: ${errorText(error)}`);
    }
  }
  return done;
}

/** Returns whether the file was converted. */
function migrateJsonFile(
  from: string,
  to: string,
  change: (value: unknown) => unknown,
  log: (line: string) => void,
): boolean {
  if (!existsSync(from)) return false;
  if (existsSync(to)) {
    log(`Migration: ${from} und ${to} gibt es beide — ${to} gilt, ${from} bleibt liegen`);
    return false;
  }
  let value: unknown;
  try {
    value = JSON.parse(readFileSync(from, 'utf8'));
  } catch (error) {
    // Don't log the parser's message: it quotes the text, which can contain a token.
    const reason = error instanceof SyntaxError ? 'lässt sich nicht lesen' : errorText(error);
    log(`Migration: ${from} ist kein gültiges JSON (${reason}) — bleibt liegen`);
    return false;
  }
  replaceFile(to, `${to}.new`, JSON.stringify(change(value ?? {}), null, 2));
  renameSync(from, join(dirname(from), `.${basename(from)}.migrated`));
  return true;
}

function migrateProfilesFile(value: unknown): object {
  const { aktiv, activeId, profile, profiles } = fields(value);
  const list = [profile, profiles].find(Array.isArray) ?? [];
  return {
    activeId: [aktiv, activeId].find((id) => typeof id === 'string') ?? null,
    profiles: list.filter(isRecord).map(migrateProfile),
  };
}

function migrateProfile(profile: Record<string, unknown>): object {
  const entries = Object.entries(profile).map(([legacyKey, value]) => {
    const key = PROFILE_KEYS[legacyKey] ?? legacyKey;
    const [legacyValue, now] = PROFILE_VALUES[key] ?? [];
    if (legacyValue !== undefined && value === legacyValue) return [key, now];
    if (SECRET_KEYS.includes(key) && typeof value === 'string' && value.startsWith(LEGACY_PLAIN))
      return [key, `plain:${value.slice(LEGACY_PLAIN.length)}`];
    return [key, value];
  });
  return Object.fromEntries(entries);
}

/** Renames the key for agents that were called while no connection was active. */
function migrateQuickCallSettings(value: unknown): unknown {
  const { lastAgentIds } = fields(value);
  if (!isRecord(value) || !isRecord(lastAgentIds)) return value;
  const entries = Object.entries(lastAgentIds).map(([id, agent]) => [id === 'ohne' ? 'none' : id, agent]);
  return { ...value, lastAgentIds: Object.fromEntries(entries) };
}
