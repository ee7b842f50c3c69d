import type { HistoryEntry } from './agent.ts';
import type { Timestamp } from './timestamp.ts';

export const PROJECT_STATUSES = ['active', 'paused', 'done', 'archived'] as const;
export type ProjectStatus = (typeof PROJECT_STATUSES)[number];

/** The levels of the project tree: a root project and at most three levels below it. */
export const PROJECT_DEPTH_MAX = 4;

/** A project as its project file defines it, with figures computed on top. */
export interface Project {
  id: string;
  workspaceId: string;
  parentId: string | null;
  slug: string;
  name: string;
  /** One sentence; empty when none. */
  goal: string;
  /** Below `projects/` in the data folder, or absolute on the device that holds it. */
  path: string;
  /** In the data folder, or a person's own folder. */
  location: 'norv' | 'external';
  /** For a person's own folder: the device; null is the daemon's machine. */
  deviceId: string | null;
  status: ProjectStatus;
  pinned: boolean;
  /** Manual order; may lie between two whole numbers. */
  sortOrder: number;
  /** Its runs also read the briefings of its parents. */
  inherits: boolean;
  lead: string | null;
  /** Further agents, without the lead. */
  members: string[];
  /** Null is inherited from the parent or the lead. */
  departmentId: string | null;
  /** The project file can't be read; the last good state holds. */
  configError: string | null;
  /** Why nothing is committed by itself. */
  gitWarning?: string | null;
  created: Timestamp;
  updated: Timestamp;
  lastUsed: Timestamp | null;
  /** Level in the tree, 0 is a root. */
  depth: number;
  /** Tasks that are new or running. */
  running: number;
  /** Tasks that wait or are blocked. */
  waiting: number;
  /** Over all people. */
  monthlyCostEur: number;
}

export interface ProjectFile {
  path: string;
  size: number;
  changed: Timestamp;
}

/** What will happen when this folder is chosen for a project. */
export interface ProjectFolderCheck {
  path: string;
  name: string;
  /** Null is the daemon's machine, as for `deviceName`. */
  deviceId: string | null;
  deviceName: string | null;
  /** Null when it isn't a repository. */
  git: { remote: string | null; branch: string | null; changes: number } | null;
  /** A project that is taken over; with `moves` one whose folder was elsewhere. */
  existing: { id: string | null; name: string; moves: boolean } | null;
}

/** The folders of a connected device; null is its shared roots. */
export interface ProjectFolderList {
  path: string | null;
  parent: string | null;
  entries: { name: string; path: string; git: boolean }[];
}

/** The mirror of a project folder that lies on another device. */
export interface MirrorStatus {
  /** Null was never mirrored. */
  syncedAt: Timestamp | null;
  /** Changes of the agents that aren't on the device yet. */
  pending: number;
  /** Files that both sides had changed. */
  conflicts: string[];
  online: boolean;
  syncing: boolean;
  error: string | null;
  /** The person must confirm the sync. */
  errorCode: 'too_many_deletes' | null;
  /** The first files that the device didn't accept, and how many there were in all. */
  rejected: string[];
  rejectedCount: number;
  /** The device runs a version without mirroring. */
  outdated: boolean;
  /** On the device at the last sync. */
  git: {
    branch: string | null;
    head: string | null;
    upstream: string | null;
    ahead: number;
    behind: number;
    dirty: boolean;
    remote?: string | null;
  } | null;
}

/** A branch on which a task worked while the device holding the project was off. */
export interface NorvBranch {
  name: string;
  taskId: string;
  /** The agent's name. */
  agent: string;
  title: string;
  created: Timestamp;
  /** Holds only while `pushedSha` is the latest commit. */
  pushed: Timestamp | null;
  done: boolean;
  error: string | null;
  /** The host's page from which a pull request is opened. */
  compareUrl?: string | null;
  /** The next five are internal: base branch and commit, the daemon's commit, the remote, the pushed commit. */
  base?: string;
  baseSha?: string | null;
  commitSha?: string | null;
  remote?: string | null;
  pushedSha?: string | null;
}

export interface ProjectGitInfo {
  /** Without credentials. */
  remote: string | null;
  /** Otherwise it is only the device's suggestion. */
  remotePinned: boolean;
  /** The device now reports another one than the pinned. */
  remoteOnMac: string | null;
  host: string | null;
  repo: string | null;
  /** The base branch. */
  branch: string;
  /** Tasks go on through git while the device is off. */
  offlineGit: boolean;
  access: {
    using: 'github' | 'deploy-key' | null;
    prefer: 'auto' | 'deploy-key';
    githubConnected: boolean;
    githubPossible: boolean;
    /** The public part. */
    deployKey: string | null;
    /** The page for adding it. */
    keysUrl: string | null;
  };
  /** Only while the check was made with the access and remote in use. */
  checkedAt: Timestamp | null;
  checkError: string | null;
  branches: NorvBranch[];
}

export interface ProjectDetails {
  project: Project;
  /** From the root down to the parent. */
  chain: { id: string; name: string }[];
  /** The whole project file. */
  projectMd: string;
  briefing: string;
  memory: string;
  /** Absolute, on the daemon's machine. */
  folder: string;
  /** Only when the folder lies on another device. */
  device: { id: string; name: string; online: boolean; mirror: MirrorStatus | null } | null;
  /** The most recently changed first. */
  files: ProjectFile[];
  history: HistoryEntry[];
}

/** What happens when a project goes up in another one; paths are relative to the target's folder. */
export interface ProjectMergePreview {
  toProjectId: string;
  fromName: string;
  toName: string;
  /** Receives the files. */
  folder: string;
  /** How many tasks and chats move. */
  tasks: number;
  chats: number;
  subprojects: { name: string; to: string }[];
  files: number;
  /** Some of the files, cleaned for display. */
  sample: string[];
  /** Links that don't move. */
  links: number;
  /** Appended to the target's memory, laid down as a file beside it, or empty. */
  memory: 'append' | 'file' | 'none';
  /** The file that holds the briefing afterwards; null when it was empty. */
  briefing: string | null;
  /** Ignored by git; they stay in the archive. */
  ignored: number;
  /** Names of agents that become members of the target. */
  members: string[];
  /** File names with invisible or direction characters. */
  unsafe: number;
  /** Checksum over all that moves; another one makes the card outdated. */
  check: string;
}

/** A department for agents and projects; two levels at most. */
export interface Department {
  id: string;
  name: string;
  /** An icon's name. */
  symbol: string;
  parentId: string | null;
  /** For the org chart; counts only while that agent belongs to exactly this department. */
  leadId?: string | null;
}

/** What one exchange between a project and its folder on a device did. */
export interface MirrorSync {
  offline: boolean;
  /** Files taken over, written on the device, and removed here. */
  pulled: number;
  pushed: number;
  deleted: number;
  /** Paths that both sides had changed. */
  conflicts: string[];
  /** Commits by which the device's folder was moved on. */
  forwarded: number;
  error: string | null;
}

/** A person's answer to a proposed project, with what they changed. */
export interface ProjectDecision {
  decision: 'create' | 'reject';
  name?: string;
  goal?: string;
  parentId?: string | null;
  lead?: string | null;
  members?: string[];
  briefing?: string;
  kickoff?: string;
  departmentId?: string | null;
}
