import { DAEMON_LOCK, NODE_FOLDER } from '@norv/shared/installation/package-check';

/** One top-level entry of the data folder, or a group of them with a common beginning. */
interface TopEntry {
  /**
   * Whether packages, such as nightly backups, contain it. `work`: only the subfolders that `isPackedArchive` accepts
   * are in packages.
   */
  packed: boolean | 'work';
  /** The code or the command that removes the entry, or keeps its size within limits. */
  endedBy: string;
}

const NEVER = 'nothing; it is small';
const EVERY_START = 'the next start of the daemon';
const PERSON = 'nothing; people delete what they no longer need';

/**
 * Everything that Norvd creates directly in the data folder. Packages contain an entry that isn't listed here, so a new
 * one must be added if it is no data of people, or exists a second time elsewhere.
 */
const TOP_ENTRIES: Readonly<Record<string, TopEntry>> = {
  // Agents and their work
  agents: { packed: true, endedBy: 'deleting the agent, which moves its folder to the archive' },
  archive: { packed: 'work', endedBy: PERSON },
  artifacts: { packed: true, endedBy: 'deleting the page' },
  'departments.yaml': { packed: true, endedBy: NEVER },
  'device-projects': { packed: true, endedBy: 'removing the project' },
  groups: { packed: true, endedBy: NEVER },
  members: { packed: true, endedBy: 'removing the person' },
  'MEMORY.md': { packed: true, endedBy: NEVER },
  memory: { packed: true, endedBy: PERSON },
  'move-stranded': { packed: true, endedBy: 'nothing; it holds work that a move could not place' },
  'NORV.md': { packed: true, endedBy: NEVER },
  norv: { packed: true, endedBy: 'deleting unsent attachments, every six hours' },
  outside: { packed: true, endedBy: 'deleting the agent, or removing the person' },
  people: { packed: true, endedBy: NEVER },
  private: { packed: true, endedBy: 'deleting the agent or round, or removing the person' },
  projects: { packed: true, endedBy: 'archiving the project' },
  rounds: { packed: true, endedBy: PERSON },
  screens: { packed: true, endedBy: 'the limit for each task, and removing the person' },
  work: { packed: true, endedBy: PERSON },
  // The history of the configuration
  '.git': { packed: true, endedBy: NEVER },
  '.gitignore': { packed: true, endedBy: NEVER },
  // Copies, which the daemon makes anew
  cache: { packed: true, endedBy: 'deleting the attachment that a preview shows, every six hours' },
  'project-git': { packed: false, endedBy: 'archiving the project' },
  'own-folder-copies': { packed: false, endedBy: 'archiving the project, within six hours' },
  // Versions of files in people's own folders, which backups don't contain either
  'ersetzte-dateien': { packed: false, endedBy: 'their age of 30 days' },
  // The installation
  '.master-key-backed-up': { packed: true, endedBy: NEVER },
  'cli.token': { packed: false, endedBy: 'the end of the daemon' },
  'codex-tokens.json': { packed: true, endedBy: NEVER },
  'helper.json': { packed: true, endedBy: NEVER },
  known_hosts: { packed: true, endedBy: NEVER },
  'prices.json': { packed: true, endedBy: NEVER },
  relay: { packed: true, endedBy: NEVER },
  'secrets.env': { packed: true, endedBy: 'the first start, which moves its values to the vault' },
  'setup-code.json': { packed: true, endedBy: 'pairing the first device' },
  'ui.secret': { packed: true, endedBy: EVERY_START },
  'update-available.json': { packed: true, endedBy: 'the next update' },
  // Exports contain the key that the daemon uses, which may lie elsewhere.
  'master.key': { packed: false, endedBy: NEVER },
  // Packages contain a snapshot of the database instead of its files.
  'norv.db': { packed: false, endedBy: NEVER },
  'norv.db-journal': { packed: false, endedBy: 'the end of the daemon' },
  'norv.db-shm': { packed: false, endedBy: 'the end of the daemon' },
  'norv.db-wal': { packed: false, endedBy: 'the end of the daemon' },
  // The files of other servers
  [NODE_FOLDER]: { packed: false, endedBy: 'the end of the pairing' },
  // Packages and logs
  archiv: { packed: false, endedBy: 'the next start, which renames it' },
  backups: { packed: false, endedBy: 'the retention after every backup' },
  'import-code.json': { packed: false, endedBy: 'its use' },
  'import-pending': { packed: false, endedBy: 'the end of the import' },
  'norvd.log': { packed: false, endedBy: 'the service, which starts a new one' },
  'norvd-app.log': { packed: false, endedBy: 'the desktop app, which starts a new one' },
  // Temporary folders
  '.trash': { packed: true, endedBy: EVERY_START },
  'helper-runs': { packed: true, endedBy: 'the end of the run, or the next start' },
};

/** Entries with a number or another varying end in their names. */
const PATTERNS: readonly (readonly [RegExp, TopEntry])[] = [
  [/^\.tmp-/, { packed: false, endedBy: 'the end of the operation, or the next start' }],
  [
    /^norv\.db\.pre-\d+\.bak(?:\.tmp)?$/,
    { packed: false, endedBy: 'nothing; an earlier release can use it' },
  ],
];

/** The previous states that imports put aside. Each may contain a master key, and is as large as a whole backup. */
const EARLIER_STATE = /^before-import-/;

/** Returns the row for a top-level name; undefined for one that Norvd doesn't create. */
export function topEntry(name: string): TopEntry | undefined {
  if (name.startsWith(DAEMON_LOCK)) return { packed: false, endedBy: 'the end of the daemon' };
  // A plain lookup would also find names such as "constructor".
  if (Object.hasOwn(TOP_ENTRIES, name)) return TOP_ENTRIES[name];
  return PATTERNS.find(([pattern]) => pattern.test(name))?.[1];
}

/**
 * Whether packages contain this folder of the archive: deleted agents' work and archived projects. Never pass a file,
 * because settings that an uninstallation has kept lie there, too.
 */
export function isPackedArchive(name: string): boolean {
  return !EARLIER_STATE.test(name);
}
