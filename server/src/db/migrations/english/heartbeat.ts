/*
 * Converts the rows of a key-value table from German to English keys and values. For each row,
 * `migrateHeartbeat` first finds the new key, then uses that key to choose a conversion for the
 * value, and writes the row back only if something changed. The table and its columns must already
 * have their English names when this runs, since the queries use them. Keys and values without an
 * entry in the maps pass through unchanged.
 */
import type { DB } from '../../open.ts';
import { migrateTemplatePlaceholders, migrateVoiceProviderRef } from './names.ts';
import { changeFields, changeJson, ifList, ifText, isRecord, listed, rename } from './rewrite.ts';

/**
 * Keys that are replaced as a whole. `migrateKey` consults this map only if the key's prefix is
 * not in `HEARTBEAT_PREFIXES`.
 */
const HEARTBEAT_KEYS: Record<string, string> = {
  'gedaechtnis:gewichte': 'memory:weights',
  'gedaechtnis:goldset': 'memory:goldset',
  'gedaechtnis:modell': 'memory:model',
  'gedaechtnis:nachlese': 'memory:harvest',
  'gedaechtnis:rueckwirkend': 'memory:backfill',
  'stimmen:sammelkarte': 'voices:bulk-card',
  'stimmen:eigene': 'voices:custom',
  'stimmen:standard': 'voices:default',
  'stimmen:sprache': 'voices:language',
};

/** Old to new prefixes of keys. The rest of the key stays. */
const HEARTBEAT_PREFIXES: Record<string, string> = {
  'erinnerungen:': 'recalled:',
  'unbeantwortet:': 'unanswered:',
  'erinnert:': 'reminded:',
};

/** Conversions of the stored values, by their English key. */
const VALUES: Record<string, (value: string) => string> = {
  'task-budget:default': migrateSwitch,
  'memory:harvest': migrateSwitch,
  'memory:weights': (value) =>
    changeJson(value, (weights) =>
      rename(weights, {
        vektor: 'vector',
        stichwort: 'keyword',
        teilwort: 'substring',
        teilwortNurFallback: 'substringOnlyFallback',
      }),
    ),
  'memory:goldset': (value) => changeJson(value, (goldset) => rename(goldset, { zeit: 'time' })),
  'voices:default': migrateVoiceProviderRef,
  'voices:custom': (value) => changeJson(value, ifList(migrateVoiceProvider)),
};

/** Migrates the key-value table `heartbeat`. */
export function migrateHeartbeat(db: DB): void {
  type Row = [key: string, value: string | null, time: string];
  // All rows are loaded before the loop, so its deletes and writes cannot disturb the reading.
  const rows = db.prepare('SELECT key, value, time FROM heartbeat').raw().all() as Row[];
  const remove = db.prepare('DELETE FROM heartbeat WHERE key = ?');
  // REPLACE settles the case where the new key already exists: a renamed row overwrites it instead
  // of failing.
  const write = db.prepare('INSERT OR REPLACE INTO heartbeat (key, value, time) VALUES (?, ?, ?)');
  for (const [oldKey, oldValue, time] of rows) {
    const key = migrateKey(oldKey);
    // Looked up by the new key, so 'task-budget:default', whose key never changed, is converted
    // too. Null stays null.
    const value = oldValue && (listed(VALUES, key)?.(oldValue) ?? oldValue);
    if (key !== oldKey) remove.run(oldKey);
    if (key !== oldKey || value !== oldValue) write.run(key, value, time);
  }
}

function migrateKey(key: string): string {
  // The prefix runs up to and including the first colon: 'erinnerungen:chat:1' gives
  // 'erinnerungen:' and becomes 'recalled:chat:1'.
  const prefix = /^[^:]*:/.exec(key)?.[0] ?? '';
  const renamed = listed(HEARTBEAT_PREFIXES, prefix);
  return renamed ? renamed + key.slice(prefix.length) : (listed(HEARTBEAT_KEYS, key) ?? key);
}

function migrateSwitch(value: string): string {
  return listed({ an: 'on', aus: 'off' }, value) ?? value;
}

const PROVIDER_KINDS = { 'openai-kompatibel': 'openai-compatible', vorlage: 'template' };

/** A voice provider that a person added: the address of a service, or a template for requests. */
function migrateVoiceProvider(stored: unknown): unknown {
  const provider = rename(stored, {
    art: 'kind',
    basisUrl: 'baseUrl',
    modell: 'model',
    preisPro1kZeichen: 'pricePer1kChars',
    methode: 'method',
  });
  const template = ifText(migrateTemplatePlaceholders);
  return changeFields(provider, {
    kind: ifText((kind) => listed(PROVIDER_KINDS, kind) ?? kind),
    format: (format) => rename(format, { art: 'kind' }),
    url: template,
    body: template,
    // Only the values can hold placeholders. The header names belong to the service and stay, even
    // if one is a German word such as `stimme`.
    header: (header) =>
      isRecord(header)
        ? Object.fromEntries(Object.entries(header).map(([name, text]) => [name, template(text)]))
        : header,
  });
}
