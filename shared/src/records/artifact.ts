import type { LiveSchema } from './live.ts';
import type { Timestamp } from './timestamp.ts';

/** A document or a page. */
export const ARTIFACT_KINDS = ['markdown', 'html'] as const;
export type ArtifactKind = (typeof ARTIFACT_KINDS)[number];

export interface Artifact {
  id: string;
  /** The agent that created it. */
  agentId: string;
  /** The chat it was created in, which decides who sees it. */
  chatId: string;
  taskId: string | null;
  title: string;
  kind: ArtifactKind;
  /** The current version. */
  version: number;
  created: Timestamp;
  updated: Timestamp;
  projectId?: string | null;
  /** Who maintains the data; null is the creator. */
  maintainerId?: string | null;
  /** Its datasets change without a new page version. */
  live?: true;
  /** The next three only for live artifacts; null when the stored schema can't be read. */
  schema?: LiveSchema | null;
  /** Standing instructions of the person, empty when none. */
  instructions?: string;
  /** Under "Live" in the sidebar. */
  pinned?: boolean;
  /** The artifact was live and can be switched on again. */
  liveOff?: true;
}

export interface ArtifactVersion {
  version: number;
  /** Who built it; missing on old versions. */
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
  /** From the maintainer's schema, or a person's rule. */
  origin: 'agent' | 'user';
  /** Paused or waiting for approval. */
  paused: boolean;
  lastFired: Timestamp | null;
}

/** The webhook of a live artifact; it writes into one dataset. */
export interface ArtifactHookInfo {
  /** The full address with its token, only for the artifact's person. */
  url: string;
  dataset: string;
  mode: 'set' | 'append';
  /** Reachable only in the own network. */
  local: boolean;
  hint: string | null;
  /** Calls today, and how many a day may have. */
  today: number;
  maxPerDay: number;
  lastCall: Timestamp | null;
}

/** A link that shows the page read-only with the data shared at its creation. */
export interface ArtifactShareLink {
  id: string;
  name: string;
  /** The full address with its token; null when it can no longer be shown, though it stays valid. */
  url: string | null;
  /** The person who created it. */
  by: string;
  created: Timestamp;
  lastOpened: Timestamp | null;
  opens: number;
  /** Last time an open page asked for data, since the daemon's start. */
  lastData: Timestamp | null;
  datasets: string[];
  /** Added later, or with a changed source. */
  unshared: string[];
}

export interface ArtifactShareInfo {
  links: ArtifactShareLink[];
  /** Who could open a link: this computer, the own network, everybody, or nobody. */
  reach: 'machine' | 'network' | 'public' | 'unavailable';
  hint: string;
  /** Most links per artifact. */
  max: number;
  /** Datasets with an internal source that go along with few fields. */
  norvSources: string[];
}
