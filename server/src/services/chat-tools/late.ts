/** Starts a new turn when a person decides on a card, or returns the screen, after the end of the turn that asked. */

import type { Message } from '@norv/shared/records/message';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { titleForAgent } from '#services/web-logins/tool.ts';

export function decided(engine: Engine, message: Message, approve: boolean, rationale: string | null): void {
  const { card } = message;
  if (card?.type !== 'approval' || card.taskId !== null) return;
  const title = inertLine(titleForAgent(card));
  if (approve) {
    nextTurn(
      engine,
      message,
      `Freigegeben: ${title}. Die Aktion lief noch nicht — führe sie jetzt erneut aus.`,
    );
    return;
  }
  const reason = rationale ? ` Begründung: ${inertLine(rationale)}` : '';
  nextTurn(engine, message, `Abgelehnt: ${title}.${reason} Führe diese Aktion nicht aus.`);
}

export function takeoverReturned(engine: Engine, message: Message, note: string): void {
  const said = note ? ` Notiz: ${inertLine(note)}.` : '';
  const text = `Der Nutzer hat den Bildschirm zurückgegeben.${said} Prüfe mit einem Snapshot, wo du stehst, und mach weiter.`;
  nextTurn(engine, message, text);
}

function nextTurn(engine: Engine, { chatId }: Message, prompt: string): void {
  const chat = engine.store.chat(chatId);
  if (!chat?.agentId || engine.store.archived(chat.agentId)) return;
  const queuedAt = engine.now().getTime();
  engine.enqueue(chatId, () => engine.runAgent(chat, prompt, { queuedAt }));
}
