/**
 * Tells an agent what a person has decided on a card after the end of the turn that asked: an approval, a rejection, a
 * returned screen or a granted app.
 *
 * Each decision waits in the daemon's queue (`engine/waiting/`) until its approval is used, or until a turn that knew it
 * has ended well. Every turn with tools begins with the decisions of its chat. If no turn tells them, the queue starts
 * one.
 *
 * The next turn also learns of the outcome of an action, if the turn that carried it out ended before its answer.
 */

import type { ActionOutcome } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { berlinDay, messageTimeText } from '#base/time/berlin-time.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import type { ToldCards } from '#engine/types.ts';
import { inertLine } from '#prompts/result-block.ts';
import { sections } from '#prompts/text.ts';
import { screenReturnedPrompt } from '#services/computers/browser-tools/obstacle.ts';
import { titleForAgent } from '#services/web-logins/tool.ts';
import { type ChatToolsEngine, PAUSE } from './gate.ts';

/** How both keys below begin. */
const NOTE_KEYS = 'chat:card-';
/**
 * The prefix of the key for what the person has changed in an approved call that has run, and for cards that a newer
 * one has replaced. The id of the card's message follows. Starts no turn.
 */
const CHANGE_KEY = `${NOTE_KEYS}change:`;
/**
 * The same for the outcome of an approved call whose turn has ended without its answer. Starts no turn. The outcome
 * follows the id: the answer can come while a turn tells that it is unknown, and the next turn has to tell it.
 */
const OUTCOME_KEY = `${NOTE_KEYS}outcome:`;

/**
 * Names the rest of the request, which follows either decision. The turn that asked for the approval ended at its card,
 * and only the agent knows what else the person had ordered.
 */
const THE_REST = 'mit dem weiter, was von der Bitte des Nutzers noch offen ist.';

export function decided(
  engine: ChatToolsEngine,
  message: Message,
  approve: boolean,
  details: string | null,
  isAwaited: boolean,
): void {
  const { card } = message;
  if (card?.type !== 'approval' || card.taskId !== null) return;
  const title = inertLine(titleForAgent(card));
  if (approve) {
    const prompt = `Freigegeben: ${title}. Die Aktion lief noch nicht — führe sie jetzt erneut aus. Mach danach ${THE_REST}`;
    addDecision(engine, message, prompt + (details ?? ''), !isAwaited);
    return;
  }
  const reason = details ? ` Begründung: ${inertLine(details)}` : '';
  const prompt = `Abgelehnt: ${title}.${reason} Führe diese Aktion nicht aus. Mach ohne sie ${THE_REST}`;
  addDecision(engine, message, prompt);
}

/**
 * Keeps the approval of an action that was certainly not carried out. After the sign-in that it lacked, the queue tells
 * the agent. Otherwise the agent knows already, and can repeat it for a while.
 */
export function givenBack(
  engine: ChatToolsEngine,
  message: Message,
  input: string,
  when: 'now' | 'after-sign-in',
): void {
  const { waiting } = engine;
  decided(engine, message, true, input, true);
  if (when === 'now') waiting.told(waiting.of({ cause: 'card', ref: message.id, chatId: message.chatId }));
}

export function takeoverReturned(engine: ChatToolsEngine, message: Message, note: string): void {
  if (message.card?.type !== 'takeover') return;
  addDecision(engine, message, screenReturnedPrompt(note && `${inertLine(note)}.`));
}

/** Stores a note about a changed call for the chat's next turn. */
export function tellNextTurn({ store }: Pick<Engine, 'store'>, messageId: string, note: string): void {
  skipDuringOutage(() => store.writeSetting(CHANGE_KEY + messageId, note));
}

/** Says that a newer card has replaced an open one, in case the agent had meant two actions. */
export function replacedText(card: CardOf<'approval'>): string {
  const title = inertLine(titleForAgent(card));
  return `Deine neuere Karte hat eine ältere ersetzt, die gleich aussah: ${title}. Die ältere Fassung läuft nicht. Sollten beide laufen, ruf sie erst wieder auf, wenn der Nutzer über die neuere entschieden hat.`;
}

export function tellOutcome(
  { store }: Pick<Engine, 'store'>,
  { id, chatId }: Message,
  outcome: ActionOutcome,
  note: string,
): void {
  store.deleteSetting(`${OUTCOME_KEY}${id}:unknown`);
  if (!store.chatDeleted(chatId)) store.writeSetting(`${OUTCOME_KEY}${id}:${outcome}`, note);
}

function addDecision(
  { store, waiting }: ChatToolsEngine,
  { id: ref, chatId }: Message,
  text: string,
  isNeeded = true,
): void {
  const agentId = store.chat(chatId)?.agentId ?? null;
  waiting.add({ cause: 'card', ref, agentId, chatId, text }, { isNeeded });
}

/** Sorted, oldest first. */
export function untoldCards(
  { store, waiting, now }: Pick<Engine, 'store' | 'waiting' | 'now'>,
  chatId: string,
): ToldCards & { text: string } {
  const notes = store.heartbeatKeys(NOTE_KEYS).flatMap((key) => {
    const [messageId = ''] = key.split(':').slice(2);
    const entry = store.message(messageId)?.chatId === chatId ? store.readSetting(key) : null;
    return entry?.value ? [{ key, time: entry.time, prompt: entry.value }] : [];
  });
  const entries = waiting.ready({ cause: 'card', chatId });
  const decisions = entries.map(({ created, text }) => {
    const isOlder = berlinDay(new Date(created)) !== berlinDay(now());
    return {
      time: created,
      prompt: isOlder ? `${text}\n(Entschieden: ${messageTimeText(new Date(created))})` : text,
    };
  });
  const stored = [...decisions, ...notes].sort((a, b) => a.time.localeCompare(b.time));
  return {
    keys: notes.map(({ key }) => key),
    entries,
    text: sections(...stored.map(({ prompt }) => prompt)),
  };
}

/** The refusal that ends a turn. It names the approved actions that the agent has yet to carry out. */
export function pauseText(engine: Pick<Engine, 'store' | 'waiting'>, chatId: string): string {
  const titles = approvedTitles(engine, chatId);
  if (titles.length === 0) return PAUSE;
  return `${PAUSE} Was er schon freigegeben hat, führst du vorher noch aus: ${titles.join('; ')}.`;
}

/** The titles of the chat's approved actions that no turn has carried out yet. */
export function approvedTitles(
  { store, waiting }: Pick<Engine, 'store' | 'waiting'>,
  chatId: string,
): string[] {
  return waiting.ready({ cause: 'card', chatId }).flatMap(({ ref }) => {
    const card = store.message(ref)?.card;
    return card?.type === 'approval' && card.status === 'approved' ? inertLine(titleForAgent(card)) : [];
  });
}

export function cardsTold(
  { store, waiting }: Pick<Engine, 'store' | 'waiting'>,
  { keys, entries }: ToldCards,
): void {
  for (const key of keys) store.deleteSetting(key);
  waiting.told(entries);
}

/** Call when the agent has used the approval, or was told what the person has changed. */
export function forgetDecision(
  { store, waiting }: Pick<Engine, 'store' | 'waiting'>,
  { id: ref, chatId }: Pick<Message, 'id' | 'chatId'>,
): void {
  skipDuringOutage(() => {
    store.deleteSetting(CHANGE_KEY + ref);
    waiting.drop(store.waitingTurns({ cause: 'card', ref, chatId }));
  });
}

export function toolsObstacle(engine: ChatToolsEngine, chatId: string): string | null {
  const { store, chatRun, harnessOrder } = engine;
  const found = store.agent(store.chat(chatId)?.agentId ?? '');
  if (!found) return null;
  // Another harness may have taken over the chat, but without the tools that the action needs.
  const { storedAgent, agent, forOwner } = engine.chatAgent(found, chatId);
  if (!chatRun.on(storedAgent, {}) || chatRun.on(agent, {})) return null;
  const reason = harnessOrder.reason('claude', harnessOrder.settings(), forOwner);
  return `${reason ?? 'Claude ist gerade nicht verfügbar'}.`;
}
