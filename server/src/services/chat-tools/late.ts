/**
 * Tells an agent what a person has decided on a card after the end of the turn that asked: an approval, a rejection, a
 * returned screen or a granted app.
 *
 * Each decision is stored with its prompt until its approval is used, or until a turn that knew it has ended well.
 * Neither a failed turn nor a stop of the daemon loses it. Every turn with tools begins with the stored prompts of its
 * chat. A decision also queues a turn of its own, which does not start if nothing is left to tell. At the cost limit or
 * without quota it is postponed until the heartbeat finds that it can start.
 *
 * The next turn also learns of the outcome of an action, if the turn that carried it out ended before its answer.
 */

import type { ActionOutcome } from '@norv/shared/records/approval';
import type { Message } from '@norv/shared/records/message';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { sections } from '#prompts/text.ts';
import { showUnused } from '#services/approval/unused.ts';
import { titleForAgent } from '#services/web-logins/tool.ts';
import type { ChatToolsEngine } from './gate.ts';

/** The prefix of the key of a stored prompt. The id of the card's message follows. */
const PROMPT_KEY = 'chat:card-prompt:';
/** The same for what the person has changed in an approved call that has run. Starts no turn. */
const CHANGE_KEY = 'chat:card-change:';
/**
 * The same for the outcome of an approved call whose turn has ended without its answer. Starts no turn. The outcome
 * follows the id: the answer can come while a turn tells that it is unknown, and the next turn has to tell it.
 */
const OUTCOME_KEY = 'chat:card-outcome:';

export function decided(
  engine: ChatToolsEngine,
  message: Message,
  approve: boolean,
  details: string | null,
): void {
  const { card } = message;
  if (card?.type !== 'approval' || card.taskId !== null) return;
  const title = inertLine(titleForAgent(card));
  if (approve) {
    const prompt = `Freigegeben: ${title}. Die Aktion lief noch nicht — führe sie jetzt erneut aus.`;
    continueAfterCard(engine, message, prompt + (details ?? ''));
    return;
  }
  const reason = details ? ` Begründung: ${inertLine(details)}` : '';
  continueAfterCard(engine, message, `Abgelehnt: ${title}.${reason} Führe diese Aktion nicht aus.`);
}

export function takeoverReturned(engine: ChatToolsEngine, message: Message, note: string): void {
  const said = note ? ` Notiz: ${inertLine(note)}.` : '';
  const text = `Der Nutzer hat den Bildschirm zurückgegeben.${said} Prüfe mit einem Snapshot, wo du stehst, und mach weiter.`;
  continueAfterCard(engine, message, text);
}

/** Stores a note about a changed call for the chat's next turn. */
export function tellNextTurn({ store }: Pick<Engine, 'store'>, messageId: string, note: string): void {
  skipDuringOutage(() => store.writeSetting(CHANGE_KEY + messageId, note));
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

export function continueAfterCard(engine: ChatToolsEngine, { id, chatId }: Message, prompt: string): void {
  const { store } = engine;
  let isStored = false;
  skipDuringOutage(() => {
    store.writeSetting(PROMPT_KEY + id, prompt);
    isStored = true;
  });
  // The turn itself brings a prompt that could not be stored.
  store.afterCommit(() => queueTurn(engine, chatId, { unstored: isStored ? '' : prompt }));
}

/** Call once, when the server listens. Queues the turns after cards that a stop of the daemon prevented. */
export function resumeAfterCards(engine: ChatToolsEngine): void {
  const { store } = engine;
  const ids = store.heartbeatKeys(PROMPT_KEY).map((key) => key.slice(PROMPT_KEY.length));
  const chats = new Set(ids.map((id) => store.message(id)?.chatId));
  for (const chatId of chats) if (chatId) queueTurn(engine, chatId, { isSilent: true });
}

export function resumePostponed(engine: ChatToolsEngine): void {
  const { postponed } = engine.chatRun;
  for (const chatId of postponed) {
    if (turnObstacle(engine, chatId)) continue;
    postponed.delete(chatId);
    queueTurn(engine, chatId, { isSilent: true });
  }
}

/** Sorted, oldest first. `needsTurn` is false if these are only notes about calls that have run. */
export function untoldCards(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
): { keys: string[]; text: string; needsTurn: boolean } {
  const read = (prefix: string) =>
    store.heartbeatKeys(prefix).flatMap((key) => {
      const messageId = messageOf(key, prefix);
      const entry = store.message(messageId)?.chatId === chatId ? store.readSetting(key) : null;
      return entry?.value ? [{ key, time: entry.time, prompt: entry.value }] : [];
    });
  const decisions = read(PROMPT_KEY);
  const stored = [...decisions, ...read(CHANGE_KEY), ...read(OUTCOME_KEY)].sort((a, b) =>
    a.time.localeCompare(b.time),
  );
  return {
    keys: stored.map(({ key }) => key),
    text: sections(...stored.map(({ prompt }) => prompt)),
    needsTurn: decisions.length > 0,
  };
}

export function forgetCards({ store }: Pick<Engine, 'store'>, keys: readonly string[]): void {
  skipDuringOutage(() => {
    for (const key of keys) store.deleteSetting(key);
  });
}

/** Forgets decisions that no turn will carry out any more. Unused approvals end, and their cards say so. */
export function dropCards(engine: Pick<Engine, 'store' | 'emit'>, keys: readonly string[]): void {
  const { store } = engine;
  const decisions = keys.filter((key) => key.startsWith(PROMPT_KEY));
  skipDuringOutage(() =>
    store.transaction(() => {
      for (const messageId of decisions.map((key) => messageOf(key, PROMPT_KEY))) {
        const card = store.message(messageId)?.card;
        if (card?.type !== 'approval' || card.status !== 'approved') continue;
        if (store.approvalConsumed(card.approvalId)) showUnused(engine, messageId);
      }
    }),
  );
  forgetCards(engine, keys);
}

function messageOf(key: string, prefix: string): string {
  const [messageId = ''] = key.slice(prefix.length).split(':');
  return messageId;
}

/** Call when the agent has used the approval, or was told what the person has changed. */
export function forgetDecision(engine: Pick<Engine, 'store'>, messageId: string): void {
  forgetCards(engine, [PROMPT_KEY + messageId, CHANGE_KEY + messageId]);
}

export function turnObstacle(engine: ChatToolsEngine, chatId: string): string | null {
  const { store, chatRun, harnessOrder } = engine;
  if (engine.norvRemaining() <= 0) return engine.norvLimitNote(chatId);
  const agentId = store.chat(chatId)?.agentId;
  const found = agentId ? store.agent(agentId) : null;
  if (!found) return null;
  const obstacle = engine.chatObstacle(found, chatId);
  if (obstacle) return obstacle;
  // Another harness may take over the chat, but without the tools that the action needs.
  const { storedAgent, agent, forOwner } = engine.chatAgent(found, chatId);
  if (!chatRun.on(storedAgent, {}) || chatRun.on(agent, {})) return null;
  const reason = harnessOrder.reason('claude', harnessOrder.settings(), forOwner);
  return `${reason ?? 'Claude ist gerade nicht verfügbar'}.`;
}

interface QueuedTurn {
  unstored?: string;
  /** Post no reason if the turn can't start. */
  isSilent?: boolean;
}

function queueTurn(
  engine: ChatToolsEngine,
  chatId: string,
  { unstored = '', isSilent = false }: QueuedTurn,
): void {
  const { store, computer, chatRun } = engine;
  const queuedAt = engine.now().getTime();
  // The turn knows the messages up to this one. Later ones get turns of their own.
  const lastMessageId = store.newestHumanMessage(chatId);
  engine.enqueue(chatId, async () => {
    // Whether the agent can run depends on the computers, which need a moment after the daemon's start.
    if (computer) await computer.ready;
    const { keys, text, needsTurn } = untoldCards(engine, chatId);
    if (!needsTurn && !unstored) return;
    const prompt = sections(text, unstored);
    const chat = store.chat(chatId);
    if (!chat?.agentId || store.archived(chat.agentId)) {
      dropCards(engine, keys);
      return;
    }
    const obstacle = turnObstacle(engine, chatId);
    if (!obstacle) {
      await engine.runAgent(chat, prompt, { queuedAt, cards: { keys, lastMessageId } });
    } else if (!isSilent) {
      engine.emitMessage(store.addMessage({ chatId, author: 'system', text: obstacle }), true);
    }
    // The quota may also have ended during the turn.
    if (untoldCards(engine, chatId).needsTurn && turnObstacle(engine, chatId)) chatRun.postponed.add(chatId);
  });
}
