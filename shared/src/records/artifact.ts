import type { LiveSchema } from './live.ts';
import type { Timestamp } from './timestamp.ts';

/** A document or a page. */
const ARTIFACT_KINDS = ['markdown', 'html'] as const;
export type ArtifactKind = (typeof ARTIFACT_KINDS)[number];

export interface Artifact {
  id: string;
  /** The agent that created it. */
  agentId: string;
  /** The chat in which it was created. Everybody who can see this chat can see the artifact. */
  chatId: string;
  taskId: string | null;
  title: string;
  kind: ArtifactKind;
  /** The current version. */
  version: number;
  created: Timestamp;
  updated: Timestamp;
  projectId?: string | null;
  /** The agent that maintains the data. Null means the creator. */
  maintainerId?: string | null;
  /** Set for a live artifact, whose data changes without a new version of the page. */
  live?: true;
  /**
   * The schema of a live artifact, or null if the stored one can't be read. This field and the next two exist only for
   * live artifacts.
   */
  schema?: LiveSchema | null;
  /** The person's permanent instructions for the artifact. Empty if there are none. */
  instructions?: string;
  /** Whether the artifact is pinned under "Live" in the sidebar. */
  pinned?: boolean;
  /** Set if the artifact was live and can be made live again. */
  liveOff?: true;
}

export interface ArtifactVersion {
  version: number;
  /** The agent that made this version. Missing for old versions. */
  agentId?: string | null;
  /** The agent's note on the changes. */
  change: string | null;
  bytes: number;
  created: Timestamp;
}

/** An agent working on an artifact: one maintainer and any number of contributors. */
export interface ArtifactMember {
  agentId: string;
  role: 'maintainer' | 'contributor';
  via: 'creator' | 'assigned' | 'invited' | 'project';
}

/** A schedule trigger of a live artifact, listed among the woken agent's routines. */
export interface ArtifactScheduleRef {
  artifactId: string;
  title: string;
  /** The trigger's runtime name. */
  name: string;
  label: string;
  whenText: string;
  /** Whether it comes from the maintainer's schema or from a person's rule. */
  origin: 'agent' | 'user';
  /** Whether it is paused or waiting for approval. */
  paused: boolean;
  lastFired: Timestamp | null;
}

/** The webhook of a live artifact; it writes into one dataset. */
export interface ArtifactHookInfo {
  /** The full address with its token. Only the artifact's person receives it. */
  url: string;
  dataset: string;
  /** `append` adds an entry to a list, and `set` replaces the value. */
  mode: 'set' | 'append';
  /** Whether the address is reachable only from the local network. */
  local: boolean;
  hint: string | null;
  /** The number of calls today. `maxPerDay` is the maximum per day. */
  today: number;
  maxPerDay: number;
  lastCall: Timestamp | null;
  /** Whether the page has no dataset for the webhook. New entries are kept until it has one. */
  isMissing: boolean;
  /** Why calls were refused today, each reason once. */
  refused: string[];
}

/** A link that shows the page read-only with the data shared at its creation. */
export interface ArtifactShareLink {
  id: string;
  name: string;
  /** The full address with its token. Null if the link is still valid but can no longer be displayed. */
  url: string | null;
  /** The person who created it. */
  by: string;
  created: Timestamp;
  lastOpened: Timestamp | null;
  opens: number;
  /** The last time that an open page requested data since the daemon's start. */
  lastData: Timestamp | null;
  datasets: string[];
  /** Datasets that the page shows and the link doesn't, because they were added later or have a changed source. */
  unshared: string[];
}

export interface ShareableDataset {
  name: string;
  /** Whether the page shows it. Links give out only such datasets unless the person chooses others. */
  onPage: boolean;
}

export interface ArtifactShareInfo {
  links: ArtifactShareLink[];
  /** From where a link can be opened: this computer, the local network, everywhere or nowhere. */
  reach: 'machine' | 'network' | 'public' | 'unavailable';
  hint: string;
  /** The maximum number of links per artifact. */
  max: number;
  /** The datasets that a new link can give out. */
  shareable: ShareableDataset[];
  /** Datasets with an internal source, which are shared with only a few of their fields. */
  norvSources: string[];
}
