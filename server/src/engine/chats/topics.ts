/** Names for chats in projects and with the CEO, of which people have many. */

import { fields, parseJson } from '@norv/shared/json';
import type { Chat } from '@norv/shared/records/chat';
import { cut, singleLine, trimTrailing } from '@norv/shared/text';
import { userLabel } from '#services/people/profile.ts';
import { oneLineShort } from '#services/text.ts';
import type { Engine } from '../index.ts';
import { nobodyIsThere } from '../turn/checks.ts';

/** The first messages say what a chat is about, however long it has grown. */
const LINES = 4;
const LINE_MAX = 600;
const MAX_BUDGET_USD = 0.05;

const TOPIC_SYSTEM = [
  'Du benennst Chats in einer Projekt-App.',
  'Gib ein kurzes deutsches Thema aus 2 bis 5 Wörtern, das sagt, worum es in diesem Chat geht — wie eine Betreffzeile.',
  'Kein ganzer Satz, keine Anführungszeichen, kein Punkt am Ende, keine Namen von Agenten oder Projekten, kein „Chat über“.',
].join(' ');

const TOPIC_SCHEMA = {
  type: 'object',
  properties: { topic: { type: 'string', description: '2–5 Wörter, Deutsch' } },
  required: ['topic'],
  additionalProperties: false,
};

/** One run for each chat at a time: whoever asks meanwhile waits for it. Never fails. */
export function determineTopic(engine: Engine, chatId: string): Promise<void> {
  const running = engine.topics.get(chatId);
  if (running) return running;
  const run = topicRun(engine, chatId)
    .catch((error) => console.error(`[norvd] Chat-Thema: ${error.message}`))
    .finally(() => engine.topics.delete(chatId));
  engine.topics.set(chatId, run);
  return run;
}

export async function backfillTopics(engine: Engine): Promise<void> {
  for (const chatId of engine.store.chatsWithoutAiTopic()) await engine.determineTopic(chatId);
}

async function topicRun(engine: Engine, chatId: string): Promise<void> {
  const { store, harnessOrder } = engine;
  const chat = store.chat(chatId);
  if (!chat || !wantsTopic(engine, chat) || engine.norvRemaining() <= 0) return;
  const beginning = firstLines(engine, chat);
  if (!beginning) return;

  const { end, skipped } = await harnessOrder.helperRun({
    chatId,
    kind: 'short',
    tier: 'small',
    prompt: `Chat-Anfang:\n${beginning}`,
    system: TOPIC_SYSTEM,
    jsonSchema: TOPIC_SCHEMA,
    maxBudgetUsd: MAX_BUDGET_USD,
  });
  if (skipped) harnessOrder.later(`topic:${chatId}`, () => engine.determineTopic(chatId));
  if (end?.type !== 'done') return;

  const topic = cleanTopic(topicIn(end.structured) ?? end.text);
  // Meanwhile a person may have named the chat, or deleted it.
  if (!topic || store.topicAi(chatId) || store.chatDeleted(chatId)) return;
  store.setTopicAi(chatId, topic);
  const named = store.chat(chatId);
  if (named) engine.emit({ type: 'chat.updated', chat: named });
}

/** Rounds have titles, and an agent's main chat bears its name. */
function wantsTopic(engine: Engine, chat: Chat): boolean {
  const { store } = engine;
  if (!chat.agentId || store.archived(chat.agentId) || store.topicAi(chat.id)) return false;
  const isOneOfMany = chat.type === 'norv' || (chat.type === 'direct' && chat.projectId !== null);
  return isOneOfMany && !nobodyIsThere(engine, chat);
}

/** How the chat began, as a transcript; empty while its person has written nothing. */
function firstLines({ store }: Engine, chat: Chat): string {
  const person = userLabel(store, store.chatOwner(chat.id));
  const agent = (chat.agentId && store.agent(chat.agentId)?.name) || 'Agent';
  const said = store
    .messages(chat.id, 20)
    .filter(({ author, card, text }) => author !== 'system' && !card && text.trim())
    .slice(0, LINES);
  if (!said.some(({ author }) => author === 'human')) return '';
  return said
    .map(({ author, text }) => `${author === 'human' ? person : agent}: ${cut(singleLine(text), LINE_MAX)}`)
    .join('\n');
}

/** What a model answered as one clean line, whatever it wrapped around the topic. */
export function cleanTopic(answer: string): string {
  const text = singleLine(answer);
  const bare = (jsonTopic(text) ?? text).replace(/^(thema|titel)\s*:\s*/i, '').replace(/^["'„“‚‘»«]+/, '');
  return oneLineShort(trimTrailing(bare, `"'„“‚‘»«.!…`));
}

function jsonTopic(text: string): string | null {
  if (!text.startsWith('{') || !text.endsWith('}')) return null;
  return topicIn(parseJson(text));
}

function topicIn(answer: unknown): string | null {
  const { topic, thema } = fields(answer);
  return [topic, thema].find((value) => typeof value === 'string')?.trim() ?? null;
}
