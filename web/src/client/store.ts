import type { HarnessOrderState, HarnessStatus } from '@norv/shared/harness';
import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveSummary } from '@norv/shared/records/live';
import type { Message } from '@norv/shared/records/message';
import type { MirrorStatus } from '@norv/shared/records/project';
import type { Routine } from '@norv/shared/records/routine';
import type { AppState } from '@norv/shared/records/state';
import type { Screen, Step } from '@norv/shared/records/task';
import { useSyncExternalStore } from 'react';
import type { FileKind } from './files.ts';

/** Values by the id of what they belong to. */
export type ById<T> = Readonly<Record<string, T>>;

/** What the side viewer shows. */
export type Viewer =
  | { type: 'artifact'; id: string; version?: number; focus?: string }
  | {
      type: 'file';
      title: string;
      kind: FileKind;
      /** Where the preview loads the file. */
      url: string;
      downloadUrl: string;
      subtitle?: string;
      attachmentId?: string;
    };

/**
 * All that the page knows about the daemon. Nothing in it is ever changed in place: a slice, list or record
 * has changed exactly when it is another object.
 */
export interface ClientState {
  /** The first snapshot has been asked for, successfully or not. */
  loaded: boolean;
  /** The event socket is open. */
  connected: boolean;
  /** Why the last snapshot couldn't be loaded. */
  error: string | null;
  app: AppState | null;
  /** By chat, for the chats that were opened: oldest first, without a gap up to the newest. */
  messages: ById<readonly Message[]>;
  /** By chat: there are messages before the first loaded one. */
  hasOlder: ById<boolean>;
  /** Messages with an open card for the person. */
  needsYou: readonly Message[];
  /** By task, for the tasks that were opened. */
  steps: ById<readonly Step[]>;
  /** By task, for the tasks that were opened: the messages that belong to it, wherever they are in their chat. */
  taskMessages: ById<readonly Message[]>;
  /** By `screensKey`. */
  screens: ById<readonly Screen[]>;
  /** The newest records that events have brought, as far as there were any. */
  artifacts: ById<Artifact>;
  deletedArtifacts: ById<true>;
  routines: ById<Routine>;
  /** Null until they were loaded once. */
  liveArtifacts: ById<LiveSummary> | null;
  viewer: Viewer | null;
  harness: readonly HarnessStatus[] | null;
  harnessOrder: HarnessOrderState | null;
  /** Raised each time the event socket opens again. Events were missed, so screens load their own data again. */
  reconnects: number;
  /** Counts changes that come without data: whoever shows memory or devices loads again. */
  memoryVersion: number;
  devicesVersion: number;
  /** The same by project. */
  gitVersions: ById<number>;
  /** By project on another device. */
  mirrors: ById<MirrorStatus>;
  /** By chat: until when, in milliseconds, each person counts as typing. */
  typing?: ById<ById<number>>;
}

export type Patch = Partial<ClientState>;

/** For selectors that find nothing: always the same object, so that no view takes it for a change. */
export const emptyList: readonly never[] = Object.freeze([]);
export const emptyMap: ById<never> = Object.freeze({});

let state: ClientState = {
  loaded: false,
  connected: false,
  error: null,
  app: null,
  messages: {},
  hasOlder: {},
  needsYou: emptyList,
  steps: {},
  taskMessages: {},
  screens: {},
  artifacts: {},
  deletedArtifacts: {},
  routines: {},
  liveArtifacts: null,
  viewer: null,
  harness: null,
  harnessOrder: null,
  reconnects: 0,
  memoryVersion: 0,
  devicesVersion: 0,
  gitVersions: {},
  mirrors: {},
};
const subscribers = new Set<() => void>();

/** The current state, for code outside views. */
export function getAppState(): ClientState {
  return state;
}

/** Puts a patch over the state and tells everybody before it returns. */
export function setAppState(change: Patch | ((state: ClientState) => Patch)): void {
  state = { ...state, ...(typeof change === 'function' ? change(state) : change) };
  for (const notify of [...subscribers]) notify();
}

/**
 * What the selector picks out of the state. The view is drawn again when that is another object; so a
 * selector returns what is stored, and never a fresh list.
 */
export function useAppStore<T>(selector: (state: ClientState) => T): T {
  const pick = () => selector(state);
  return useSyncExternalStore(subscribeAppState, pick, pick);
}

export function subscribeAppState(notify: () => void): () => void {
  subscribers.add(notify);
  return () => subscribers.delete(notify);
}
