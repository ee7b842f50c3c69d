import type { TaskDetails } from '@norv/shared/api/tasks';
import { errorText } from '@norv/shared/errors';
import type { ServerEvent } from '@norv/shared/events';
import type { HarnessOrderState, HarnessStatus } from '@norv/shared/harness';
import type { Message } from '@norv/shared/records/message';
import { api } from '../api/index.ts';
import { upsert } from '../events/immutable.ts';
import { type ScreensTarget, screensKey } from '../events/on-demand-state.ts';
import { applyServerEvents } from '../events/reduce.ts';
import { dropDeltas } from '../events/text-deltas.ts';
import { listOf } from '../http.ts';
import { byId } from '../lookup.ts';
import { type ClientState, getAppState, type Patch, setAppState, type Viewer } from '../store.ts';
import { keepEqual } from './keep-equal.ts';
import { pendingKeys, runRequest } from './pending-requests.ts';

/** The maximum number of messages in one answer. */
const PAGE = 500;

/** Loads the snapshot and the inbox. After a failure, returns false, and the store's `error` contains its text. */
export async function loadAppState(): Promise<boolean> {
  const request = () => Promise.all([api.state(), api.needsYou()]);
  try {
    await runRequest('app', request, {
      apply([app, needsYou], eventsSince) {
        listOf(app.agents);
        listOf(needsYou);
        setAppState((state) => {
          const now = applyServerEvents({ ...state, app, needsYou }, eventsSince);
          return {
            app: keepEqual(state.app, now.app),
            needsYou: keepEqual(state.needsYou, now.needsYou),
            loaded: true,
            error: null,
          };
        });
      },
      fail: (error) => setAppState({ loaded: true, error: errorText(error) }),
    });
  } catch {
    return false;
  }
  void loadLiveArtifacts();
  return true;
}

/**
 * Loads the newest messages of a chat. Older messages that are already loaded are kept, unless there would be a gap
 * between both.
 */
export async function loadMessages(chatId: string): Promise<void> {
  await runRequest(messagesKey(chatId), () => api.messages(chatId, { last: PAGE }), {
    apply(answer, eventsSince) {
      const page = listOf(answer);
      // The answer already contains these pieces, or `eventsSince` does.
      dropDeltas(chatId);
      setAppState((state) => {
        const newest = replay(state, chatId, page, eventsSince);
        if (!newest) return {};
        const loaded = state.messages[chatId] ?? [];
        const overlap = page.length < PAGE ? 0 : loaded.findIndex(({ id }) => id === page[0]?.id);
        const list = [...loaded.slice(0, Math.max(0, overlap)), ...newest];
        return {
          messages: { ...state.messages, [chatId]: keepEqual(loaded, list) },
          hasOlder: {
            ...state.hasOlder,
            [chatId]: overlap > 0 ? (state.hasOlder[chatId] ?? true) : page.length === PAGE,
          },
        };
      });
    },
  });
}

const MESSAGES = 'messages/';

export function messagesKey(chatId: string): string {
  return MESSAGES + chatId;
}

/** Returns the ids of all chats whose messages are loaded or being loaded. */
export function loadedChats(): string[] {
  const coming = pendingKeys().filter((key) => key.startsWith(MESSAGES));
  return [
    ...new Set([...Object.keys(getAppState().messages), ...coming.map((key) => key.slice(MESSAGES.length))]),
  ];
}

const olderLoads = new Map<string, Promise<void>>();

/** Loads the messages right before the first loaded one. Calls during a running request share it. */
export function loadOlderMessages(chatId: string): Promise<void> {
  const running = olderLoads.get(chatId);
  if (running) return running;
  const first = getAppState().messages[chatId]?.[0];
  if (!first) return loadMessages(chatId);
  const older = loadBefore(chatId, first).finally(() => olderLoads.delete(chatId));
  olderLoads.set(chatId, older);
  return older;
}

async function loadBefore(chatId: string, first: Message): Promise<void> {
  await runRequest(`older/${chatId}`, () => api.messages(chatId, { last: PAGE, before: first.id }), {
    apply(answer, eventsSince) {
      const page = listOf(answer);
      setAppState((state) => {
        const loaded = state.messages[chatId];
        if (loaded?.[0]?.id !== first.id) return {};
        // New messages have already been added to the loaded part, which comes after this page.
        const older = replay(state, chatId, page, eventsSince)?.slice(0, page.length) ?? [];
        return {
          messages: { ...state.messages, [chatId]: [...older, ...loaded] },
          hasOlder: { ...state.hasOlder, [chatId]: page.length === PAGE },
        };
      });
    },
  });
}

/** Applies the events since the request to a page of messages. Returns undefined if the chat was removed. */
function replay(
  state: ClientState,
  chatId: string,
  page: readonly Message[],
  eventsSince: readonly ServerEvent[],
): readonly Message[] | undefined {
  const messages = { ...state.messages, [chatId]: page };
  return applyServerEvents({ ...state, messages }, eventsSince).messages[chatId];
}

/** Loads a task with its steps and messages. */
export function loadTask(taskId: string): Promise<TaskDetails> {
  return runRequest(`task/${taskId}`, () => api.task(taskId), {
    apply({ task, steps, messages }, eventsSince) {
      setAppState((state) => {
        const now = applyServerEvents(
          {
            ...state,
            app: state.app && { ...state.app, tasks: upsert(state.app.tasks, task) },
            steps: { ...state.steps, [taskId]: steps },
            taskMessages: { ...state.taskMessages, [taskId]: messages },
          },
          eventsSince,
        );
        const patch: Patch = {
          steps: { ...state.steps, [taskId]: now.steps[taskId] ?? steps },
          taskMessages: { ...state.taskMessages, [taskId]: now.taskMessages[taskId] ?? messages },
        };
        const current = byId(now.app?.tasks, taskId);
        if (state.app && current) patch.app = { ...state.app, tasks: upsert(state.app.tasks, current) };
        return patch;
      });
    },
  });
}

/** Loads the screenshots of a task or an agent. */
export async function loadScreens(target: ScreensTarget): Promise<void> {
  const key = screensKey(target);
  const request = () =>
    'taskId' in target ? api.taskScreens(target.taskId) : api.screensAgent(target.agentId);
  await runRequest(`screens/${key}`, request, {
    apply(screens, eventsSince) {
      setAppState((state) => {
        const now = applyServerEvents(
          { ...state, screens: { ...state.screens, [key]: screens } },
          eventsSince,
        );
        return { screens: { ...state.screens, [key]: now.screens[key] ?? screens } };
      });
    },
  });
}

async function loadLiveArtifacts(): Promise<void> {
  const outcome = runRequest('live', api.liveArtifacts, {
    apply(summaries, eventsSince) {
      const liveArtifacts = Object.fromEntries(
        listOf(summaries).map((summary) => [summary.artifactId, summary]),
      );
      setAppState((state) => ({
        liveArtifacts: applyServerEvents({ ...state, liveArtifacts }, eventsSince).liveArtifacts,
      }));
    },
  });
  // Without the summaries, cards show the data of the artifacts themselves.
  await outcome.catch(() => {});
}

/**
 * Loads the state of all harnesses, or null after a failure. `fresh` makes the daemon check again instead of returning
 * its cached state.
 */
export function loadHarness(fresh = false): Promise<HarnessStatus[] | null> {
  return runRequest('harness', () => api.harness(fresh), { apply: setHarnessState }).catch(() => null);
}

export function loadHarnessOrder(): Promise<HarnessOrderState | null> {
  return runRequest('harness/order', api.harnessOrder, { apply: setHarnessOrderState }).catch(() => null);
}

/** Stores a state that the answer of a settings action contained. */
export function setHarnessState(harness: HarnessStatus[]): void {
  setAppState({ harness });
}

export function setHarnessOrderState(harnessOrder: HarnessOrderState): void {
  setAppState({ harnessOrder });
}

export function setCeoReadsState(ceoReads: string[]): void {
  setAppState(({ app }) => (app ? { app: { ...app, ceoReads } } : {}));
}

/** Shows a file or an artifact in the panel beside the page. */
export function openViewer(viewer: Viewer): void {
  setAppState({ viewer });
}

export function closeViewer(): void {
  setAppState({ viewer: null });
}
