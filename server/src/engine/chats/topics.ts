/** Generates names for conversations with the CEO and for chats in projects, because people have many of them. */

import { fields, parseJson } from '@norv/shared/json';
import type { Chat } from '@norv/shared/records/chat';
import { cut, singleLine, trimTrailing } from '@norv/shared/text';
import { userLabel } from '#services/people/profile.ts';
import { oneLineShort } from '#services/text.ts';
import type { Engine } from '../index.ts';
import { isChatGone } from '../turn/checks.ts';

/** How many messages the model reads. It reads the first ones, which show best what the chat is about. */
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

/** Generates a title for a chat. If that is already in progress, returns the same promise. Never rejects. */
export function determineTopic(engine: Engine, chatId: string): Promise<void> {
  const running = engine.topics.get(chatId);
  if (running) return running;
  const run = topicRun(engine, chatId)
    .catch((error) => console.error(`[norvd] Chat-Thema: ${error.message}`))
    .finally(() => engine.topics.delete(chatId));
  engine.topics.set(chatId, run);
  return run;
}

/** Generates titles for older chats, one at a time. */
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
  // A person may have named or deleted the chat during the run.
  if (!topic || store.topicAi(chatId) || store.chatDeleted(chatId)) return;
  store.setTopicAi(chatId, topic);
  const named = store.chat(chatId);
  if (named) engine.emit({ type: 'chat.updated', chat: named });
}

/** Whether the chat needs a generated name. Rounds have titles, and an agent's main chat shows the agent's name. */
function wantsTopic(engine: Engine, chat: Chat): boolean {
  const { store } = engine;
  if (!chat.agentId || store.archived(chat.agentId) || store.topicAi(chat.id)) return false;
  const isOneOfMany = chat.type === 'norv' || (chat.type === 'direct' && chat.projectId !== null);
  return isOneOfMany && !isChatGone(engine, chat);
}

/** The first messages as a transcript; empty if the person has written nothing yet. */
function firstLines({ store }: Engine, chat: Chat): string {
  const person = userLabel(store, store.chatOwner(chat.id));
  const agent = (chat.agentId && store.agent(chat.agentId)?.name) || 'Agent';
  const said = store
    .messages(chat.id, 20)
    .filter(({ author, card, text }) => author !== 'system' && !card && text.trim())
    .slice(0, LINES);
  if (!said.some(({ author }) => author === 'human')) return '';
  // The topic stands in lists, headings and prompts, so the model must not read what it may not repeat there.
  const maskFor = store.maskUser({ chatId: chat.id });
  return said
    .map(({ author, text }) => {
      const line = cut(singleLine(store.mask(text, maskFor)), LINE_MAX);
      return `${author === 'human' ? person : agent}: ${line}`;
    })
    .join('\n');
}

/** Extracts the topic from a model's answer, which may contain JSON, a label, quotation marks or a final full stop. */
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
