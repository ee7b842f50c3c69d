/** A small model run that picks who speaks next when nobody was mentioned. */

import type { Message } from '@norv/shared/records/message';
import { cut, singleLine } from '@norv/shared/text';
import { inertText, WHOLE_RESULT_MAX } from '#prompts/result-block.ts';
import { sentences } from '#prompts/text.ts';
import { answerOf } from '#services/harness/order/helper-run.ts';
import { namedAgent } from '#services/named-agent.ts';
import { humanNames, speakerName } from '../people.ts';
import { quoted, readable } from '../post/lines.ts';
import type { RoundsEngine } from '../types.ts';
import { goesOn } from './state.ts';

const ATTEMPTS = 2;
const RECENT_MESSAGES = 10;
const REASON_MAX = 160;
/** Do not lower this: writing the harness's own system prompt into the cache costs a part of it on the first call. */
const MAX_BUDGET_USD = 0.05;

const MODERATOR_SCHEMA = {
  type: 'object',
  properties: {
    next: {
      type: 'array',
      items: { type: 'string' },
      description: 'Namen der Mitglieder, die als Nächstes sprechen sollen — höchstens 2, oft keiner',
    },
    reason: { type: 'string', description: 'Ein kurzer Satz, warum' },
    ask_owner: {
      type: 'boolean',
      description:
        'true, wenn die letzte Nachricht eine direkte Frage an den Nutzer ist und die Runde auf ihn warten soll',
    },
  },
  required: ['next', 'reason', 'ask_owner'],
  additionalProperties: false,
};

export interface Moderation {
  /** Agent ids, each once. */
  next: string[];
  reason: string;
  /** Whether the last message asks a person a question. */
  askOwner: boolean;
  /** Whether no attempt gave a usable answer. */
  failed: boolean;
}

interface Candidate {
  id: string;
  name: string;
  role: string;
  isLead: boolean;
}

/** Asks who speaks next. `isNeeded` says before each attempt whether the answer would still be used. */
export async function moderate(
  engine: RoundsEngine,
  chatId: string,
  last: Message,
  isNeeded: () => boolean,
  isExternal = false,
): Promise<Moderation> {
  const candidates = candidatesIn(engine, chatId);
  const nobody = { next: [], reason: '', askOwner: false };
  if (candidates.length === 0) return { ...nobody, failed: false };
  const prompt = promptText(engine, chatId, last, candidates);
  const system = systemText(engine, chatId, candidates.length);
  for (let attempt = 0; attempt < ATTEMPTS && isNeeded(); attempt++) {
    const result = await engine.harnessOrder
      .helperRun({
        chatId,
        kind: 'short',
        tier: 'small',
        prompt,
        system,
        jsonSchema: MODERATOR_SCHEMA,
        maxBudgetUsd: MAX_BUDGET_USD,
        // The prompt contains outsiders' text, which must not reach a run with the owner's logins.
        ...(isExternal && { forOwner: false }),
      })
      .catch((error) => {
        console.warn('[norvd] Moderator der Runde', error);
        return null;
      });
    const answer = answerOf(result);
    if (!answer || !Array.isArray(answer.next)) continue;
    const { next, reason, ask_owner } = answer;
    return {
      next: [...new Set(next.flatMap((name) => namedAgent(candidates, name)?.id ?? []))],
      reason: typeof reason === 'string' ? cut(reason.trim(), REASON_MAX) : '',
      askOwner: ask_owner === true,
      failed: false,
    };
  }
  return { ...nobody, failed: true };
}

function candidatesIn({ store }: RoundsEngine, chatId: string): Candidate[] {
  return store.groupMembers(chatId).flatMap(({ agentId, muted, role }) => {
    const agent = muted ? null : store.agent(agentId);
    return agent ? { id: agentId, name: agent.name, role: agent.role, isLead: role === 'lead' } : [];
  });
}

function promptText(
  engine: RoundsEngine,
  chatId: string,
  last: Message,
  candidates: readonly Candidate[],
): string {
  const { store } = engine;
  const title = store.chat(chatId)?.title ?? '';
  const members = store.groupMembers(chatId);
  const outside = store
    .colleaguesFor(chatId)
    .filter(({ id }) => !members.some(({ agentId }) => agentId === id))
    .map(({ name }) => singleLine(name));
  return [
    `Runde „${title}“. Mitglieder:`,
    ...candidates.map(({ id, name, role, isLead }) => {
      // A name that two members have says nothing, so the moderator answers with the id.
      const shown = namedAgent(candidates, name) ? name : id;
      return `- ${shown} (${isLead ? 'Leitung, ' : ''}${shown === id ? `${name}, ` : ''}${singleLine(role)})`;
    }),
    ...(outside.length > 0 ? [`Agenten, die hier nicht mitlesen: ${outside.join(', ')}`] : []),
    '',
    'Letzte Nachrichten:',
    ...recentMessages(engine, chatId, last).map((message) => {
      return inertText(`${speakerName(engine, message)}: ${quoted(engine, message, 400)}`);
    }),
    '',
    `Letzte Nachricht von: ${speakerName(engine, last)}`,
    ...(last.threadId ? ['(Das Gespräch läuft in einem Thread.)'] : []),
    // The question often stands below a pasted mail, or at the end of an agent's long post.
    `Letzte Nachricht: ${inertText(quoted(engine, last, WHOLE_RESULT_MAX))}`,
  ].join('\n');
}

/**
 * Returns the newest messages of the last message's thread with the message that opened it, or else of the main
 * history.
 */
function recentMessages(engine: RoundsEngine, chatId: string, { threadId }: Message): Message[] {
  const { store } = engine;
  const messages = readable(engine, chatId, store.messages(chatId, 80, true));
  if (!threadId) return messages.filter((message) => !message.threadId).slice(-RECENT_MESSAGES);
  const thread = messages.filter((message) => message.threadId === threadId || message.id === threadId);
  const recent = thread.slice(-RECENT_MESSAGES);
  const parent = recent.some(({ id }) => id === threadId) ? null : store.message(threadId);
  return parent ? [parent, ...recent.slice(1 - RECENT_MESSAGES)] : recent;
}

function systemText(engine: RoundsEngine, chatId: string, candidates: number): string {
  const people = humanNames(engine, chatId);
  const agents = candidates === 1 ? 'einem KI-Agenten' : 'mehreren KI-Agenten';
  return sentences(
    `Du moderierst einen Gruppenchat zwischen ${people} und ${agents}. Du entscheidest nur, wer als Nächstes spricht — du sprichst nie selbst.`,
    engine.store.sharedRound(chatId) &&
      'Schreiben sich die Menschen untereinander (Frage oder Antwort an einen anderen Menschen, Absprache unter ihnen), wähle niemanden.',
    'Wähle 0 bis 2 Mitglieder, deren Rolle zur letzten Nachricht wirklich etwas beitragen kann. Nicht jeder muss antworten; im Zweifel weniger.',
    `Wähle niemanden, wenn das Gespräch erledigt ist, nur Dank oder Zustimmung kam, oder wenn die letzte Nachricht eine Frage an ${people} ist.`,
    'Ausnahme: Beantwortet die letzte Nachricht eine noch offene Frage eines Mitglieds, auch nur mit „ja“, wähle dieses Mitglied.',
    // People write several messages in a row, and only the last one is asked about. A round that is paused or waits for
    // somebody must not go on for an old message.
    goesOn(engine, chatId) &&
      'Ebenso, wenn ein Mensch weiter oben ein Mitglied etwas gefragt oder um etwas gebeten hat und noch niemand darauf eingegangen ist.',
    'Ebenso, wenn ein Agent etwas tun oder lassen soll, der nicht mitliest: Wähle ein Mitglied, das dem Menschen sagt, dass es dort nicht ankommt.',
    `ask_owner = true nur, wenn die letzte Nachricht einen Menschen (${people}) direkt etwas fragt und die Runde auf die Antwort warten sollte.`,
    'Antworte mit den Namen genau wie in der Mitgliederliste.',
  );
}
