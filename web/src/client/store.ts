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

/** Values by the id of the record that they belong to. */
export type ById<T> = Readonly<Record<string, T>>;

/** The content of the viewer beside the page. */
export type Viewer =
  | { type: 'artifact'; id: string; version?: number; focus?: string }
  | {
      type: 'file';
      title: string;
      kind: FileKind;
      /** The address from which the preview loads the file. */
      url: string;
      downloadUrl: string;
      subtitle?: string;
      attachmentId?: string;
    };

/**
 * All data of the daemon that the page has loaded. Nothing in it is ever changed in place: a part has changed if and
 * only if it is another object.
 */
export interface ClientState {
  /** The first request for the snapshot has ended, successfully or not. */
  loaded: boolean;
  /** Whether the event socket is open. */
  connected: boolean;
  /** The error of the last request for the snapshot. */
  error: string | null;
  app: AppState | null;
  /**
   * By chat, for chats that were opened: messages, oldest first and without a gap up to the newest. Until `hasOlder` has the
   * chat, these may be only the ones that the person has just sent.
   */
  messages: ById<readonly Message[]>;
  /** By chat whose messages have loaded: whether there are older ones. */
  hasOlder: ById<boolean>;
  /** Messages with an open card for the person. */
  needsYou: readonly Message[];
  /** By task, for tasks that were opened: their steps. */
  steps: ById<readonly Step[]>;
  /** By task, for tasks that were opened: the messages that belong to the task. */
  taskMessages: ById<readonly Message[]>;
  /** Screenshots by the key that `screensKey` returns. */
  screens: ById<readonly Screen[]>;
  /** The newest versions of artifacts that have arrived with events. */
  artifacts: ById<Artifact>;
  deletedArtifacts: ById<true>;
  routines: ById<Routine>;
  /** Null until the summaries have been loaded. */
  liveArtifacts: ById<LiveSummary> | null;
  viewer: Viewer | null;
  harness: readonly HarnessStatus[] | null;
  harnessOrder: HarnessOrderState | null;
  /**
   * Counts the reconnects of the event socket. Screens load their own data again after each, because events were
   * missed.
   */
  reconnects: number;
  /**
   * Counts the changes to memory, and `devicesVersion` those to devices. Their events contain no data, so screens that
   * show them load again.
   */
  memoryVersion: number;
  devicesVersion: number;
  /** Counts the changes to the git state of each project. */
  gitVersions: ById<number>;
  /** By project, for projects on other devices: the state of the mirror. */
  mirrors: ById<MirrorStatus>;
  /** By chat and person: the time in milliseconds until which the person counts as typing. */
  typing?: ById<ById<number>>;
}

export type Patch = Partial<ClientState>;

/** For selectors without a result. They must always return the same object, or React would see a change. */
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

/** Returns the current state, for code outside components. */
export function getAppState(): ClientState {
  return state;
}

/** Merges a patch into the state and notifies all subscribers before it returns. */
export function setAppState(change: Patch | ((state: ClientState) => Patch)): void {
  state = { ...state, ...(typeof change === 'function' ? change(state) : change) };
  for (const notify of [...subscribers]) notify();
}

/**
 * Returns the part of the state that the selector picks, and re-renders the component when that is another object.
 * Selectors must therefore return stored objects and never create a new list.
 */
export function useAppStore<T>(selector: (state: ClientState) => T): T {
  const pick = () => selector(state);
  return useSyncExternalStore(subscribeAppState, pick, pick);
}

export function subscribeAppState(notify: () => void): () => void {
  subscribers.add(notify);
  return () => subscribers.delete(notify);
}
