import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import { loadAppState, loadHarness, loadHarnessOrder, loadMessages, messagesKey } from '../loaders.ts';
import { loadingKeys, noteEvent } from '../loads.ts';
import { selectChat } from '../selectors.ts';
import { getAppState, setAppState } from '../store.ts';
import { followMoves } from './moves.ts';
import { gatherPiece, takePieces } from './pieces.ts';
import { applyServerEvent, applyServerEvents, isAhead } from './reduce.ts';

type Listener = (event: ServerEvent) => void;

const listeners = new Set<Listener>();

/** Calls the listener with every event, before the store changes. Answers what ends that. */
export function onServerEvent(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Takes one event of the daemon: tells the listeners, follows its moves and brings the store up to date. */
export function dispatchServerEvent(event: ServerEvent): void {
  if (event.type !== 'message.delta') flushPieces();
  noteEvent(event);
  for (const listener of [...listeners]) {
    try {
      listener(event);
    } catch (error) {
      console.warn('[norv] Ereignis-Zuhörer fehlgeschlagen', error);
    }
  }
  if (event.type === 'message.delta') {
    if (getAppState().messages[event.chatId]) gatherPiece(event, flushPieces);
    return;
  }
  followMoves(getAppState(), event);
  const hasJoined = hasJoinedRound(event);
  const patch = applyServerEvent(getAppState(), event);
  if (patch) setAppState(patch);
  if (event.type === 'users.updated' || hasJoined) void loadAppState();
  if (event.type === 'harness.updated') {
    void loadHarness();
    void loadHarnessOrder();
  }
}

/** Whether the person was added to a round that is already going on. Its tasks are only in the snapshot. */
function hasJoinedRound(event: ServerEvent): boolean {
  if (event.type !== 'chat.updated' || event.chat.type !== 'group' || !event.chat.lastMessage) return false;
  const state = getAppState();
  return state.app !== null && !selectChat(state, event.chat.id);
}

/** Puts the streamed text that has gathered into the store, all of it at once. */
function flushPieces(): void {
  const pieces = takePieces();
  if (pieces.length === 0) return;
  const state = getAppState();
  const { messages } = applyServerEvents(state, pieces);
  if (messages !== state.messages) setAppState({ messages });
  for (const piece of pieces) if (isAhead(getAppState(), piece)) closeGap(piece);
}

const GAP_RETRY_MS = 1000;
const gapLoads = new Map<string, number>();

/** Loads a chat again in whose running answer a piece is missing. */
function closeGap({ chatId }: ServerEventOf<'message.delta'>): void {
  const now = Date.now();
  if (loadingKeys().includes(messagesKey(chatId))) return;
  if (now - (gapLoads.get(chatId) ?? 0) < GAP_RETRY_MS) return;
  gapLoads.set(chatId, now);
  loadMessages(chatId).catch(() => {});
}
