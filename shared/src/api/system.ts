import type { MachineName } from '../installation/machine-name.ts';
import type { SkippedLink } from '../installation/package-check.ts';
import type { AppState, RuntimeStatus, UpdateInfo } from '../records/state.ts';
import type { Timestamp } from '../records/timestamp.ts';
import type { RunTiming } from '../records/timing.ts';

/** The daemon's state, version and data. */
export interface SystemRoutes {
  /** Answers at once and without a login. */
  'GET /api/health': { answer: Health };
  /** Answers without a login. */
  'GET /api/version': { answer: DaemonVersion };
  /** With `compact`, only the unfinished tasks and the newest others. */
  'GET /api/state': { query: { compact?: boolean }; answer: AppState };
  /** Whether a newer daemon can be installed. */
  'GET /api/update': { answer: UpdateInfo };
  /** The data on this server, for a person who wants to move other data here. */
  'GET /api/data/summary': { answer: DataSummary };
  /** Receives a package with the data of another installation. The daemon's next start replaces its own data with them. */
  'POST /api/data/import': { answer: ReceivedPackage };
  /** The newest runs of all people. Only for the owner. */
  'GET /api/runs/timings': { query: { limit?: number }; answer: RunTiming[] };
}

export interface Health {
  ok: true;
  version: string;
  runtime: Pick<RuntimeStatus, 'name' | 'ready' | 'hint'>;
}

export interface DaemonVersion {
  version: string;
  /** The version of the JSON interface. */
  api: number;
  mode: 'local' | 'server' | 'node';
  /** The word for the daemon's machine in texts. Older daemons leave it out and run on a Mac. */
  machine?: MachineName;
  visibility: 'open' | 'hidden' | 'invisible';
}

export interface DataSummary {
  version: string;
  mode: DaemonVersion['mode'];
  visibility: DaemonVersion['visibility'];
  counts: UsageCounts;
  /** Whether people have made nothing here yet. */
  empty: boolean;
  /** Whether the server's master key comes from its environment. It could then not read the vault of a package. */
  masterKeyFromEnv: boolean;
  /** The maximum size of a package. */
  maxBytes: number;
  /** Whether the asking device has just been paired as the server's first. */
  freshDevice: boolean;
  /** Whether the daemon accepts imports. False if it is not in server mode. */
  importAvailable: boolean;
  /** Whether an import waits for the restart. */
  pending: boolean;
  lastImport: LastImport | null;
}

export interface ReceivedPackage {
  /** The new token of the asking device. It is valid once the data are imported. */
  token: string;
  importId: string;
  /** The daemon restarts after this answer. */
  restart: true;
}

/** Counts of the data that people created. The CEO and its conversations are not counted. */
export interface UsageCounts {
  agents: number;
  chats: number;
  projects: number;
  tasks: number;
  messages: number;
}

/** The result of the last import. */
export interface LastImport {
  id: string;
  at: Timestamp;
  error: string | null;
  /** The folder with the previous state. */
  archive: string | null;
  /** Links that were not imported. */
  warnings?: SkippedLink[];
  /** The time at which the data were written that a command on the server has imported. */
  dataFrom?: Timestamp;
}
