/**
 * Settings that still have the German names of older versions. The daemon calls `migrateProcessEnv` before anything
 * reads the environment, so nothing here or in the imports may read it while it loads.
 */
import type { EnvEntries } from './env-file.ts';

/** The current name for each legacy one, in the order in which they are renamed. */
export const LEGACY_NAMES: Readonly<Record<string, string>> = {
  NORV_ANRUF_STT_MODELL: 'NORV_CALL_STT_MODEL',
  NORV_ANRUF_STT_URL: 'NORV_CALL_STT_URL',
  NORV_BACKUP_PASSWORT: 'NORV_BACKUP_PASSWORD',
  NORV_BACKUP_ZIEL: 'NORV_BACKUP_TARGET',
  NORV_CLAUDE_ORT: 'NORV_CLAUDE_LOCATION',
  NORV_COMPUTER_LEERLAUF_MIN: 'NORV_COMPUTER_IDLE_MIN',
  NORV_CONCIERGE_MODELL: 'NORV_CONCIERGE_MODEL',
  NORV_DIREKT_BASIS: 'NORV_DIRECT_BASE_URL',
  NORV_EINRICHTUNG: 'NORV_SETUP_CODE',
  NORV_GEDAECHTNIS_TIMEOUT_MS: 'NORV_MEMORY_TIMEOUT_MS',
  NORV_HEIMAT: 'NORV_DATA_HOME',
  NORV_HERZSCHLAG: 'NORV_HEARTBEAT',
  NORV_HERZSCHLAG_SEK: 'NORV_HEARTBEAT_SEC',
  NORV_KANAL: 'NORV_CHANNEL',
  NORV_KNOTEN_DIR: 'NORV_NODE_DIR',
  NORV_KNOTEN_HELPER_PORT: 'NORV_NODE_HELPER_PORT',
  NORV_KNOTEN_IMAGE: 'NORV_NODE_IMAGE',
  NORV_KNOTEN_KONFIG: 'NORV_NODE_CONFIG',
  NORV_KNOTEN_MCP_PORT: 'NORV_NODE_MCP_PORT',
  NORV_KONFIG: 'NORV_CONFIG',
  NORV_KOPPELN_BESTAETIGEN: 'NORV_PAIRING_CONFIRM',
  NORV_MODELL: 'NORV_MODEL',
  NORV_MODUS: 'NORV_MODE',
  NORV_OAUTH_BASIS: 'NORV_OAUTH_BASE_URL',
  NORV_OAUTH_STANDARD: 'NORV_OAUTH_DEFAULTS',
  NORV_OEFFNEN: 'NORV_OPEN_PATHS',
  NORV_RELAY_DB_PASSWORT: 'NORV_RELAY_DB_PASSWORD',
  NORV_RELAY_EXTERN: 'NORV_RELAY_EXTERNAL',
  NORV_RELAY_OEFFENTLICH: 'NORV_RELAY_PUBLIC',
  NORV_RELAY_WAECHTER: 'NORV_RELAY_GUARD',
  NORV_ROLLE: 'NORV_ROLE',
  NORV_SICHTBARKEIT: 'NORV_VISIBILITY',
  NORV_SKILL_GIT_LOKAL: 'NORV_SKILL_GIT_LOCAL',
  NORV_SPRACHE_MODELL: 'NORV_SPEECH_MODEL',
  NORV_TREFFPUNKT_RELAYS: 'NORV_RENDEZVOUS_RELAYS',
  NORV_WAECHTER_SK: 'NORV_GUARD_SK',
  NORV_WARTEN_MIN: 'NORV_WAIT_MIN',
  NORV_WEBHOOK_BASIS: 'NORV_WEBHOOK_BASE_URL',
  NORV_ZEIGE_LINK: 'NORV_SHOW_LINK',
};

const ON_OFF = { an: 'on', aus: 'off' };

/** The current value for each legacy one, by the variable's current name. */
const LEGACY_VALUES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  NORV_AUTH: ON_OFF,
  NORV_NOSTR: ON_OFF,
  NORV_PUSH: ON_OFF,
  NORV_COMPUTER: ON_OFF,
  NORV_COMPUTER_USE: ON_OFF,
  NORV_HEARTBEAT: ON_OFF,
  NORV_TAILSCALE: ON_OFF,
  NORV_AUTO_UPDATE: ON_OFF,
  NORV_PAIRING_CONFIRM: ON_OFF,
  NORV_MODE: { lokal: 'local', knoten: 'node' },
  NORV_VISIBILITY: { offen: 'open', verborgen: 'hidden', unsichtbar: 'invisible' },
  NORV_ROLE: { hier: 'here' },
  NORV_DATA_HOME: { geraet: 'device' },
  NORV_INSTANCE: { standard: 'default' },
};

/**
 * Translates names and values in place, and returns one text per change. A current name that is already set keeps its
 * value.
 */
export function migrateEnvRecord(entries: EnvEntries): string[] {
  const changes: string[] = [];
  for (const [legacy, name] of Object.entries(LEGACY_NAMES)) {
    const value = entries[legacy];
    if (value === undefined) continue;
    if (entries[name] === undefined) entries[name] = value;
    delete entries[legacy];
    changes.push(`${legacy} → ${name}`);
  }
  const replaceValue = (name: string, current: (value: string) => string | undefined) => {
    const value = entries[name];
    const replacement = value === undefined ? undefined : current(value);
    if (replacement === undefined || replacement === value) return;
    entries[name] = replacement;
    changes.push(`${name}=${value} → ${replacement}`);
  };
  for (const [name, values] of Object.entries(LEGACY_VALUES)) {
    const byValue = new Map(Object.entries(values));
    replaceValue(name, (value) => byValue.get(value.trim().toLowerCase()));
  }
  replaceValue('COMPOSE_PROFILES', (value) =>
    value
      .split(',')
      .map((profile) => (profile.trim() === 'gedaechtnis' ? 'memory' : profile))
      .join(','),
  );
  return changes;
}

/** Translates the environment of this process. The command line converts the file from which it came. */
export function migrateProcessEnv(env: NodeJS.ProcessEnv, log: (line: string) => void): void {
  const changes = migrateEnvRecord(env);
  if (changes.length === 0) return;
  log(
    `Umgebung mit alten Namen übernommen (${changes.join(', ')}) — norv.env wird beim nächsten norvd-Befehl auf dem Host umgeschrieben`,
  );
}
