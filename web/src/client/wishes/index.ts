/**
 * Wishes: what a person wants of the daemon at once, such as a decision on a card or a stop.
 *
 * - A wish is stored in the browser and repeated until the daemon has answered, also after a reload.
 * - A later wish about the same thing replaces one that hasn't arrived.
 * - A decision that has waited for hours isn't sent any more: its card says so, and asks again.
 */

import type { Caller } from '@norv/shared/api/index';
import { readArgs } from '@norv/shared/api/path';
import { errorText } from '@norv/shared/errors';
import { fields, textOf } from '@norv/shared/json';
import { LATE_ATTEMPT, WISH_MAX_AGE_MS } from '@norv/shared/wishes';
import { useEffect } from 'react';
import { prependToDraft } from '../draft.ts';
import { formatShortDateTime } from '../format.ts';
import { apiRequest, RequestError } from '../http.ts';
import { sharedMap, useSharedEntry } from '../shared-value.ts';
import { keptList, randomId } from './kept.ts';
import type { Turn } from './order.ts';
import { Replaced, untilAnswered } from './repeat.ts';

/** The names of wishes. The nouns also stand in texts such as "Freigabe wird gesendet …". */
export type WishName =
  | 'Ablehnung'
  | 'Antwort'
  | 'Entscheidung'
  | 'Freigabe'
  | 'Nachricht'
  | 'Arbeitsrunde'
  | 'Stopp'
  | 'Anhalten'
  | 'Fortsetzen'
  | 'Abbrechen'
  | 'Absagen';

/** The wishes that may have to be sent before earlier ones, or after later ones (`findEarlier`). */
const KINDS: { [Name in WishName]?: Turn['kind'] } = {
  Stopp: 'stop',
  Anhalten: 'stop',
  Abbrechen: 'stop',
  Absagen: 'stop',
  Freigabe: 'approval',
  Nachricht: 'message',
  Arbeitsrunde: 'message',
};

interface Wish {
  /** The thing that the wish is about, such as `cardKey(messageId)`. */
  about: string;
  name: WishName;
  address: string;
  body: object | undefined;
  /** In epoch milliseconds. */
  wanted: number;
  /** The chat of an approved card. Missing in approvals that an earlier version of the page has stored. */
  chatId?: string | undefined;
}

export interface WishState {
  name: WishName;
  /**
   * - `sending`: an attempt is on its way, or the daemon is asked whether it answers.
   * - `waiting`: no attempt is on its way, and another wish can take the place of this one.
   * - `failed`: it won't happen; `error` says why.
   */
  state: 'sending' | 'waiting' | 'failed';
  /** Whether an attempt is on its way that can still take effect, so that nobody can change their mind. */
  isUnderWay?: boolean;
  error?: string;
}

/** The wish has failed, and its state says why where people look. */
export class WishError extends Error {
  override name = 'WishError';
}

const states = sharedMap<WishState | null>(null);

interface Running {
  stop: AbortController;
  /** The attempt on its way, and until when it can arrive. */
  attempt: Promise<unknown>;
  until: number;
}
/** By the thing that the wish is about. Messages replace no earlier ones, so they stand here by their own ids. */
const running = new Map<string, Running>();
const stored = keptList<Wish>('wish', (id, wish) => {
  // The state tells people of a failure.
  if (!running.has(placeOf(id, wish))) carry(id, wish).catch(() => {});
});

export const cardKey = (messageId: string): string => `card ${messageId}`;
export const stopKey = (chatId: string): string => `stop ${chatId}`;
export const taskKey = (taskId: string): string => `task ${taskId}`;
export const promiseKey = (commitmentId: string): string => `promise ${commitmentId}`;
/** The key of a message to a task, which is also the key of its unsent text. */
export const taskMessageKey = (taskId: string): string => `task/${taskId}`;
/** The id of the task in one of its keys. Undefined for other keys. */
export const taskIdOf = (about: string): string | undefined => /^task[ /](.+)/.exec(about)?.[1];

/** The keys of the wishes whose states the page shows at the moment. */
const shown: string[] = [];
let tellUnseen = (_about: string, _error: string) => {};

/** Calls `listener` when a wish has failed and its person has left the page that says so. */
export function onUnseenFailure(listener: typeof tellUnseen): void {
  tellUnseen = listener;
}

/** The state of the wish about a thing; null if there is none or it was answered. Show why a wish has failed. */
export function useWish(about: string): WishState | null {
  useEffect(() => {
    shown.push(about);
    return () => void shown.splice(shown.indexOf(about), 1);
  }, [about]);
  return useSharedEntry(states, about);
}

/** Whether a wish about a thing still has no answer. Show why a wish has failed, as with `useWish`. */
export function useIsSending(about: string): boolean {
  const wish = useWish(about);
  return wish !== null && wish.state !== 'failed';
}

/**
 * Returns a function that posts like `post` does, but as a wish. Its promise rejects with a `WishError` if the wish has
 * failed, and never because an answer is missing. An approval needs the `chatId` of its card.
 */
export function wish(about: string, name: WishName, chatId?: string): Caller<'POST'> {
  return (path, ...args) => {
    const { address, body } = readArgs('POST', path, args);
    return carry(randomId(), { about, name, address, body, wanted: Date.now(), chatId });
  };
}

/** The key of a wish in `running`. */
function placeOf(id: string, { name, about }: Wish): string {
  return name === 'Nachricht' ? id : about;
}

/** Takes back the wish about a thing, even if an attempt is on its way that can still arrive. */
function takeBackWish(about: string): void {
  running.get(about)?.stop.abort(new Replaced());
  running.delete(about);
  stored.dropOthers('', (other) => other.about === about);
  states.set(about, null);
}

/**
 * Takes back the wish about a thing, because the person changes what they decide about. Returns false while an attempt
 * is on its way that can still take effect: then nothing may change, or the person would see what wasn't sent.
 */
export function reconsider(about: string): boolean {
  if (states.get(about)?.isUnderWay) return false;
  takeBackWish(about);
  return true;
}

/**
 * Takes back the approvals in a chat that wait for the connection. Call when the person stops the chat: the stop
 * also applies to these approvals, which would otherwise reach the daemon after it.
 */
export function takeBackApprovals(chatId: string): void {
  for (const { about, name, chatId: place = chatId } of stored.all()) {
    if (name === 'Freigabe' && place === chatId) takeBackWish(about);
  }
}

/** The messages of the cards on which the person has decided in any window, without an answer of the daemon yet. */
export function cardsBeingDecided(): string[] {
  const prefix = cardKey('');
  return stored.all().flatMap(({ about }) => (about.startsWith(prefix) ? about.slice(prefix.length) : []));
}

async function carry<T>(id: string, wish: Wish): Promise<T> {
  const { about, name } = wish;
  const kind = KINDS[name] ?? 'other';
  // People still mean a stop after hours, and a late stop can do no harm.
  const isStop = kind === 'stop';
  const place = placeOf(id, wish);
  const earlier = running.get(place);
  const own: Running = { attempt: Promise.resolve(), until: 0, ...earlier, stop: new AbortController() };
  running.set(place, own);
  stored.keep(id, wish);
  if (name !== 'Nachricht') stored.dropOthers(id, (other) => other.about === about);
  const show = (state: WishState | null) => {
    if (running.get(place) === own) states.set(about, state);
  };
  show({ name, state: 'sending' });
  if (earlier) {
    // The earlier wish's attempt may still arrive. Then it comes first, and the daemon says whether this wish is too
    // late.
    await Promise.race([earlier.attempt, wait(earlier.until - Date.now())]).catch(() => {});
    earlier.stop.abort(new Replaced());
  }
  try {
    const answer = await untilAnswered<T>(
      {
        id,
        wanted: wish.wanted,
        kind,
        chatId: wish.chatId,
        kept: stored,
        isRevocable: !isStop,
        signal: own.stop.signal,
        onAttempt(until) {
          own.until = until ?? 0;
          show({ name, state: until === null ? 'waiting' : 'sending', isUnderWay: own.until > 0 });
        },
      },
      (mark, signal) => {
        const deciding = kind === 'message' ? cardsBeingDecided() : undefined;
        // The daemon itself refuses old messages, because it knows which of them have arrived before.
        const isTooOld = kind !== 'message' && !isStop && mark.age > WISH_MAX_AGE_MS;
        // An attempt whose time is already over changes nothing. It only gets the answer to an earlier attempt, if one
        // has arrived.
        const sent = isTooOld ? { ...mark, until: 0 } : mark;
        const attempt = apiRequest<T>('POST', wish.address, { ...wish.body, deciding, wish: sent }, signal);
        own.attempt = attempt;
        return attempt.catch((error: unknown) => {
          const isRefused = error instanceof RequestError && error.status === LATE_ATTEMPT;
          throw isTooOld && isRefused ? new RequestError(tooOld(wish)) : error;
        });
      },
    );
    show(null);
    return answer;
  } catch (error) {
    if (error instanceof Replaced) {
      // A message may have returned to its field together with the one that has failed before it.
      if (states.get(about)?.state !== 'failed') show(null);
      throw new WishError();
    }
    if (name === 'Nachricht') returnMessages(about);
    show({ name, state: 'failed', error: errorText(error) });
    if (running.get(place) === own && !shown.includes(about)) tellUnseen(about, errorText(error));
    throw new WishError(errorText(error));
  } finally {
    stored.drop(id);
    if (running.get(place) === own) running.delete(place);
  }
}

/** Returns the texts of all messages about a thing that haven't arrived to their field, in order. */
function returnMessages(about: string): void {
  const isMeant = (wish: Wish) => wish.about === about;
  const messages = stored.all().filter(isMeant);
  stored.dropOthers('', isMeant);
  messages.sort((a, b) => a.wanted - b.wanted);
  prependToDraft(about, ...messages.map(({ body }) => textOf(fields(body).text)));
}

function wait(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

function tooOld({ name, wanted }: Wish): string {
  if (name === 'Fortsetzen') {
    return 'Nicht fortgesetzt, weil die Verbindung zu lange weg war. Gilt es noch, drück es noch einmal.';
  }
  const time = formatShortDateTime(new Date(wanted).toISOString());
  return `Deine ${name} vom ${time} Uhr kam nicht an. Entscheide noch einmal.`;
}
