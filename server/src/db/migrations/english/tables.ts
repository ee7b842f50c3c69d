import { AUDIT_ACTIONS } from './audit-actions.ts';
import { COLUMNS, CONSTRAINTS } from './columns.ts';
import { lazily } from './lazily.ts';

const HUMAN = { mensch: 'human' };
const EFFECT = {
  lesen: 'read',
  intern: 'internal',
  mitteilen: 'communicate',
  veröffentlichen: 'publish',
  'ändern-extern': 'modify-external',
  löschen: 'delete',
  geld: 'money',
  rechte: 'permissions',
  produktion: 'production',
  rechtlich: 'legal',
};
const RUN_STATUS = { läuft: 'running', fertig: 'done', fehler: 'error', abgebrochen: 'cancelled' };
const TASK_STATUS = {
  neu: 'new',
  läuft: 'running',
  wartet: 'waiting',
  angehalten: 'paused',
  blockiert: 'blocked',
  fertig: 'done',
  abgebrochen: 'cancelled',
};

/** Old to new words in stored values, by the new name of their column. */
const WORDS: Record<string, Record<string, string>> = {
  'agents.status': { arbeitet: 'working', wartet: 'waiting', schläft: 'sleeping', blockiert: 'blocked' },
  'agents.created_by': HUMAN,
  'agents.effort': { niedrig: 'low', mittel: 'medium', hoch: 'high' },
  'agents.computer': { keiner: 'none' },
  'agents.location': { automatisch: 'auto' },
  'chats.type': { direkt: 'direct', gruppe: 'group' },
  'messages.author': HUMAN,
  'messages.status': { fertig: 'done', fehler: 'error', abgebrochen: 'cancelled' },
  'tasks.status': TASK_STATUS,
  'runs.kind': { kurz: 'short', arbeit: 'work' },
  'runs.status': RUN_STATUS,
  'audit.actor': { mensch: 'human', extern: 'external' },
  'approvals.effect': EFFECT,
  'approvals.status': { offen: 'open', freigegeben: 'approved', abgelehnt: 'rejected', verfallen: 'expired' },
  'steps.effect': EFFECT,
  'steps.decision': {
    freigegeben: 'approved',
    abgelehnt: 'rejected',
    gesperrt: 'blocked',
    wartet: 'waiting',
  },
  'secrets.provider': { lokal_verschluesselt: 'local_encrypted' },
  'secrets.created_by': HUMAN,
  'secret_versions.status': { aktuell: 'current', abgeloest: 'superseded', widerrufen: 'revoked' },
  'secret_versions.created_by': HUMAN,
  'secret_bindings.target_type': { verbindung: 'connection' },
  'secret_accesses.actor_type': HUMAN,
  'secret_accesses.consumer_type': { verbindung: 'connection' },
  'secret_accesses.result': { fehlt: 'missing', fehler: 'error' },
  'connections.status': { entwurf: 'draft', aktiv: 'active', deaktiviert: 'disabled' },
  'connections.health': {
    ungeprueft: 'unchecked',
    fehler: 'error',
    secret_fehlt: 'secret_missing',
    anmeldung_noetig: 'sign_in_required',
  },
  'tools.risk': { lesen: 'read', schreiben: 'write', destruktiv: 'destructive' },
  'tools.effect': EFFECT,
  'tools.rule': { standard: 'default', erlauben: 'allow', fragen: 'ask', sperren: 'block' },
  'tools.status': {
    aktiv: 'active',
    quarantaene: 'quarantined',
    deaktiviert: 'disabled',
    entfernt: 'removed',
  },
  'agent_connections.scope': { lesen: 'read', alles: 'all' },
  'skills.source_type': { katalog: 'catalog', claude_ordner: 'claude_folder', eigen: 'custom' },
  'skills.trust': { nur_markdown: 'markdown_only', dateien: 'files', skripte: 'scripts' },
  'commitments.trigger': { auftrag: 'task', zeit: 'time' },
  'commitments.status': {
    offen: 'open',
    eingeloest: 'fulfilled',
    abgesagt: 'cancelled',
    verfallen: 'expired',
  },
  'routines.kind': { nachricht: 'message' },
  'routines.status': { aktiv: 'active', pausiert: 'paused', beendet: 'ended' },
  'routines.trigger': { zeit: 'time' },
  'routine_events.status': { neu: 'new', verarbeitet: 'processed', verworfen: 'discarded' },
  'attachments.kind': { datei: 'file', bild: 'image', sprache: 'voice' },
  'attachments.transcript_status': { fehlt: 'missing', fehler: 'error' },
  'projects.location': { extern: 'external' },
  'projects.status': { aktiv: 'active', pausiert: 'paused', fertig: 'done', archiviert: 'archived' },
  'project_agents.role': { leitung: 'lead', mitglied: 'member' },
  'memory_entries.scope': { projekt: 'project' },
  'memory_entries.kind': {
    fakt: 'fact',
    praeferenz: 'preference',
    entscheidung: 'decision',
    ereignis: 'event',
    zusage: 'commitment',
  },
  'memory_entries.source_type': { nachlese: 'harvest', merken: 'remember' },
  'chunks.source_type': {
    erinnerung: 'memory_entry',
    auftrag: 'task',
    artefakt: 'artifact',
    projektdatei: 'project_file',
    anhang: 'attachment',
  },
  'embedding_models.status': { aufbau: 'building', aktiv: 'active', alt: 'old' },
  'devices.platform': { unbekannt: 'unknown' },
  'devices.last_route': { direkt: 'direct' },
};

/** SQL for the columns whose new values are not just renamed words. */
const COMPUTED: Record<string, string> = {
  // Names of tools and instructions change, so every chat and task has to start a new harness session.
  'chats.session_ref': 'NULL',
  'chats.system_hash': 'NULL',
  'tasks.session_ref': 'NULL',
  'tasks.system_hash': 'NULL',
  'audit.action': `CASE WHEN aktion LIKE 'rechner.%' THEN 'computer_use.' || substr(aktion, 9)
    ELSE ${translated('aktion', AUDIT_ACTIONS)} END`,
  // This entry's data is read later, to recognise the device that was paired first.
  'audit.data': `CASE aktion WHEN 'geraet.gekoppelt' THEN replace(replace(replace(daten,
    '"einrichtung":', '"setup":'), '"erste":', '"first":'), '"plattform":', '"platform":') ELSE daten END`,
};

/** How a new table is created from an old one. */
export type Rebuild = {
  from: string;
  to: string;
  /** The definitions of the new table: its columns, and then its constraints. */
  columns: string[];
  /** For each new column, the SQL that yields its value from an old row. */
  select: Map<string, string>;
};

type Column = { from: string; to: string; definition: string; version: number };
type Table = { from: string; to: string; columns: Column[]; constraints: string[] };

// All tables are computed at their first use, because most starts have nothing to migrate.

const legacy = lazily((): Table[] =>
  Object.entries(COLUMNS).map(([names, versions]) => {
    const { from, to } = fromTo(names);
    const columns = Object.entries(versions).flatMap(([version, added]) =>
      Object.entries(added).map(([name, definition]) => ({
        ...fromTo(name),
        definition,
        version: Number(version),
      })),
    );
    return { from, to, columns, constraints: CONSTRAINTS[from] ?? [] };
  }),
);

/** Old to new names of the tables that are renamed. */
export const tableNames = lazily(
  (): ReadonlyMap<string, string> =>
    new Map(
      legacy()
        .filter(({ from, to }) => from !== to)
        .map(({ from, to }) => [from, to]),
    ),
);

/** Old to new names of all columns, by the old name of their table. */
export const columnNames = lazily(
  (): ReadonlyMap<string, ReadonlyMap<string, string>> =>
    new Map(legacy().map((table) => [table.from, new Map(table.columns.map(({ from, to }) => [from, to]))])),
);

/** All tables to rebuild. Their order is that in which they are created, dropped and renamed. */
export const rebuilds = (): Rebuild[] =>
  legacy().map((table) => ({
    from: table.from,
    to: table.to,
    columns: [
      ...table.columns.map((column) => define(column.to, inEnglish(table, column))),
      ...table.constraints.map((text) => rename(text, columnNames().get(table.from))),
    ],
    select: new Map(table.columns.map((column) => [column.to, newValue(table, column)])),
  }));

/** The SQL that creates the tables and columns of one old schema version, with their old names. */
export function legacyTables(version: number): string {
  return legacy()
    .map(({ from, columns, constraints }) => {
      const added = columns
        .filter((column) => column.version === version)
        .map((column) => define(column.from, column.definition));
      if (columns[0]?.version === version) {
        return `CREATE TABLE ${from} (${[...added, ...constraints].join(', ')});`;
      }
      return added.map((column) => `ALTER TABLE ${from} ADD COLUMN ${column};`).join('\n');
    })
    .join('\n');
}

function fromTo(names: string): { from: string; to: string } {
  const [from = names, to = from] = names.split(' → ');
  return { from, to };
}

function define(name: string, definition: string): string {
  return `${name} ${definition.replace('CHECK (it ', `CHECK (${name} `)}`;
}

function inEnglish(table: Table, column: Column): string {
  const words = WORDS[`${table.to}.${column.to}`] ?? {};
  return column.definition
    .replace(/REFERENCES (\w+)/, (_, parent: string) => `REFERENCES ${tableNames().get(parent) ?? parent}`)
    .replace(/'([^']*)'/g, (_, word: string) => `'${words[word] ?? word}'`);
}

function rename(text: string, names: ReadonlyMap<string, string> = new Map()): string {
  return text.replace(/\w+/g, (word) => names.get(word) ?? word);
}

function newValue(table: Table, column: Column): string {
  const name = `${table.to}.${column.to}`;
  return COMPUTED[name] ?? translated(column.from, WORDS[name]);
}

/** SQL that replaces the listed words in a column. Other values stay unchanged, including NULL. */
function translated(column: string, words?: Record<string, string>): string {
  if (!words) return column;
  const cases = Object.entries(words).map(([old, word]) => `WHEN '${old}' THEN '${word}'`);
  return `CASE ${column} ${cases.join(' ')} ELSE ${column} END`;
}
