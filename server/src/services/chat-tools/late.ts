/**
 * Starts a new turn when a person decides on a card, or returns the screen, after the end of the turn that asked.
 *
 * The turn's prompt is stored until a harness has received it, so a stop of the daemon does not lose the decision while
 * the chat is busy.
 */

import type { Message } from '@norv/shared/records/message';
import { skipDuringOutage } from '#db/outage.ts';
import { inertLine } from '#prompts/result-block.ts';
import { titleForAgent } from '#services/web-logins/tool.ts';
import type { ChatToolsEngine } from './gate.ts';

/** The prefix of the key of a stored prompt. The id of the card's message follows. */
const PROMPT_KEY = 'chat:card-prompt:';

export function decided(
  engine: ChatToolsEngine,
  message: Message,
  approve: boolean,
  rationale: string | null,
): void {
  const { card } = message;
  if (card?.type !== 'approval' || card.taskId !== null) return;
  const title = inertLine(titleForAgent(card));
  if (approve) {
    continueAfterCard(
      engine,
      message,
      `Freigegeben: ${title}. Die Aktion lief noch nicht — führe sie jetzt erneut aus.`,
    );
    return;
  }
  const reason = rationale ? ` Begründung: ${inertLine(rationale)}` : '';
  continueAfterCard(engine, message, `Abgelehnt: ${title}.${reason} Führe diese Aktion nicht aus.`);
}

export function takeoverReturned(engine: ChatToolsEngine, message: Message, note: string): void {
  const said = note ? ` Notiz: ${inertLine(note)}.` : '';
  const text = `Der Nutzer hat den Bildschirm zurückgegeben.${said} Prüfe mit einem Snapshot, wo du stehst, und mach weiter.`;
  continueAfterCard(engine, message, text);
}

export function continueAfterCard(engine: ChatToolsEngine, message: Message, prompt: string): void {
  skipDuringOutage(() => engine.store.writeHeartbeat(PROMPT_KEY + message.id, prompt));
  queueTurn(engine, message, prompt);
}

export function resumeAfterCards(engine: ChatToolsEngine): void {
  const { store } = engine;
  const stored = store.heartbeatKeys(PROMPT_KEY).map((key) => ({ key, entry: store.readHeartbeat(key) }));
  stored.sort((a, b) => (a.entry?.time ?? '').localeCompare(b.entry?.time ?? ''));
  for (const { key, entry } of stored) {
    const id = key.slice(PROMPT_KEY.length);
    queueTurn(engine, { id, chatId: store.message(id)?.chatId ?? '' }, entry?.value ?? '');
  }
}

function queueTurn(
  engine: ChatToolsEngine,
  { id, chatId }: Pick<Message, 'id' | 'chatId'>,
  prompt: string,
): void {
  const { store } = engine;
  const forget = () => skipDuringOutage(() => store.deleteHeartbeat(PROMPT_KEY + id));
  const chat = store.chat(chatId);
  if (!chat?.agentId || store.archived(chat.agentId)) {
    forget();
    return;
  }
  const queuedAt = engine.now().getTime();
  engine.enqueue(chat.id, async () => {
    try {
      // Forget the prompt as soon as the harness has it: the action must not run again after a stop during the turn.
      await engine.runAgent(chat, prompt, { queuedAt, onStart: forget });
    } finally {
      forget();
    }
  });
}
