import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import { moveDraft } from '../draft.ts';
import {
  loadAppState,
  loadHarness,
  loadHarnessOrder,
  loadMessages,
  messagesKey,
} from '../loading/loaders.ts';
import { pendingKeys, recordEvent } from '../loading/pending-requests.ts';
import { selectChat } from '../selectors.ts';
import { getAppState, setAppState } from '../store.ts';
import { navigateAfterEvent } from './navigation.ts';
import { applyServerEvent, applyServerEvents, isTextMissingBefore } from './reduce.ts';
import { queueDelta, takeDeltas } from './text-deltas.ts';

type Listener = (event: ServerEvent) => void;

const listeners = new Set<Listener>();

/** Calls the listener with every event, before the store changes. Returns a function that removes the listener. */
export function onServerEvent(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/**
 * Processes one event of the daemon: notifies the listeners, navigates away from removed pages and updates the store.
 */
export function dispatchServerEvent(event: ServerEvent): void {
  if (event.type !== 'message.delta') flushPieces();
  recordEvent(event);
  for (const listener of [...listeners]) {
    try {
      listener(event);
    } catch (error) {
      console.warn('[norv] Ereignis-Zuhörer fehlgeschlagen', error);
    }
  }
  if (event.type === 'message.delta') {
    if (getAppState().messages[event.chatId]) queueDelta(event, flushPieces);
    return;
  }
  if (event.type === 'chat.removed' && event.replacement) moveDraft(event.chatId, event.replacement);
  navigateAfterEvent(getAppState(), event);
  const bringsWork = hasJoinedRound(event) || (event.type === 'agent.updated' && event.appeared);
  const patch = applyServerEvent(getAppState(), event);
  if (patch) setAppState(patch);
  if (event.type === 'users.updated' || bringsWork) void loadAppState();
  if (event.type === 'harness.updated') {
    void loadHarness();
    void loadHarnessOrder();
  }
}

/**
 * Whether the event adds the person to a round that already has messages. The tasks of such a round only come with the
 * snapshot.
 */
function hasJoinedRound(event: ServerEvent): boolean {
  if (event.type !== 'chat.updated' || event.chat.type !== 'group' || !event.chat.lastMessage) return false;
  const state = getAppState();
  return state.app !== null && !selectChat(state, event.chat.id);
}

/** Adds all streamed text that has arrived since the last frame to the store, in one change. */
function flushPieces(): void {
  const pieces = takeDeltas();
  if (pieces.length === 0) return;
  const state = getAppState();
  const { messages } = applyServerEvents(state, pieces);
  if (messages !== state.messages) setAppState({ messages });
  for (const piece of pieces) if (isTextMissingBefore(getAppState(), piece)) closeGap(piece);
}

const GAP_RETRY_MS = 1000;
const gapLoads = new Map<string, number>();

/** Reloads a chat when a part of its streamed answer is missing, at most once per second. */
function closeGap({ chatId }: ServerEventOf<'message.delta'>): void {
  const now = Date.now();
  if (pendingKeys().includes(messagesKey(chatId))) return;
  if (now - (gapLoads.get(chatId) ?? 0) < GAP_RETRY_MS) return;
  gapLoads.set(chatId, now);
  loadMessages(chatId).catch(() => {});
}
