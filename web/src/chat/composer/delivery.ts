import type { Message } from '@norv/shared/records/message';
import { api } from '../../client/api/index.ts';
import { dropDeadConnections } from '../../client/dead-connections.ts';
import { dispatchServerEvent, onServerEvent } from '../../client/events/dispatch.ts';
import { RequestError } from '../../client/http.ts';
import { getAppState, subscribeAppState } from '../../client/store.ts';

/** How long to wait for an answer before the same message is sent again. */
const ANSWER_MS = 5000;
/** The pause after an attempt that failed at once, for example while the daemon restarts. */
const PAUSE_MS = 1000;
const GIVE_UP_MS = 15_000;

/** A proxy or the desktop app answers with these when it got no answer from the daemon. */
const NO_ANSWER_STATUS: readonly (number | undefined)[] = [502, 504];

/** Sending has failed. */
export class DeliveryError extends Error {
  override name = 'DeliveryError';
  /** Whether an answer was lost, so that the daemon may have stored the message. */
  readonly isUncertain: boolean;
  /** The daemon's reason if it has refused the message, and the status of its answer. */
  readonly refusal: string | null;
  readonly status: number | undefined;

  constructor(isUncertain: boolean, refusal: string | null, status?: number) {
    super(refusal ?? 'No answer');
    this.isUncertain = isUncertain;
    this.refusal = refusal;
    this.status = status;
  }
}

/** Whether the daemon executes the message as a stop command. It has no effect on a message with files. */
export function isStopCommand({ text, attachments }: Message): boolean {
  return !attachments?.length && /^\/stopp?\b/i.test(text);
}

/**
 * Sends a message and puts it into the chat's list. Repeats it while the daemon doesn't answer, which stores it only
 * once because of its id. A stop command is sent once, because a second one would stop the next answer. `onStored` is
 * called right before the list contains the message. Rejects with a `DeliveryError` when the daemon refuses the message,
 * or after `GIVE_UP_MS`.
 */
export function deliverMessage(message: Message, onStored: () => void): Promise<Message> {
  return new Promise((resolve, reject) => {
    const aborting = new AbortController();
    let next: ReturnType<typeof setTimeout> | undefined;
    let isUncertain = false;
    let isOver = false;
    const end = () => {
      isOver = true;
      clearTimeout(next);
      clearTimeout(limit);
      unwatch();
    };
    const fail = (refusal: string | null, status?: number) => {
      end();
      aborting.abort();
      reject(new DeliveryError(isUncertain, refusal, status));
    };
    const arrived = (stored: Message) => {
      end();
      onStored();
      resolve(stored);
    };
    const repeatAfter = (ms: number) => {
      clearTimeout(next);
      if (!isStopCommand(message)) next = setTimeout(() => void dropDeadConnections().then(attempt), ms);
    };
    const attempt = () => {
      if (isOver) return;
      repeatAfter(ANSWER_MS);
      send(message, aborting.signal).then(
        (stored) => {
          if (isOver) return;
          arrived(stored);
          addToList(stored);
        },
        (error: unknown) => {
          if (isOver) return;
          const isRefused = error instanceof RequestError && !NO_ANSWER_STATUS.includes(error.status);
          if (isRefused) return fail(error.message, error.status);
          isUncertain = true;
          if (isStopCommand(message)) fail(null);
          else repeatAfter(PAUSE_MS);
        },
      );
    };
    const limit = setTimeout(() => {
      isUncertain = true;
      fail(null);
    }, GIVE_UP_MS);
    const unwatch = watchForMessage(message, arrived);
    attempt();
  });
}

/**
 * Calls `found` once the message turns up in the chat, through an event or because the chat was loaded again. Returns a
 * function that stops watching.
 */
export function watchForMessage(
  { id, chatId }: Pick<Message, 'id' | 'chatId'>,
  found: (message: Message) => void,
): () => void {
  const report = (message: Message) => {
    unwatch();
    found(message);
  };
  const unlisten = onServerEvent((event) => {
    if (event.type === 'message.new' && event.message.id === id) report(event.message);
  });
  let list = getAppState().messages[chatId];
  const unsubscribe = subscribeAppState(() => {
    const now = getAppState().messages[chatId];
    if (now === list) return;
    list = now;
    const message = now?.findLast((one) => one.id === id);
    if (message) report(message);
  });
  const unwatch = () => {
    unlisten();
    unsubscribe();
  };
  return unwatch;
}

async function send(message: Message, signal: AbortSignal): Promise<Message> {
  const { id: messageId, chatId, text, threadId, attachments = [] } = message;
  const ids = attachments.length > 0 ? attachments.map(({ id }) => id) : undefined;
  const stored = await api.send(chatId, { text, attachments: ids, threadId, messageId }, signal);
  // A sign-in page between browser and daemon answers successfully too, but not with a message.
  if (!stored.id) throw new Error('No message in the answer');
  return stored;
}

/** Shows a stored message also while the event socket is interrupted. */
function addToList(message: Message): void {
  const list = getAppState().messages[message.chatId];
  if (!list?.some(({ id }) => id === message.id)) dispatchServerEvent({ type: 'message.new', message });
}
