/*
 * Sets up a chat in which tool calls can be checked without a real agent run. `workingChat`
 * replaces `engine.runAgent` with a stub and opens one gate that stays the same across turns.
 * Checks go through that gate, and the cards they cause are read back from the stored messages.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Card, CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { testAgent } from '#db/store/testing.ts';
import { type TestEngine, type TestEngineOptions, testEngine } from '#engine/testing.ts';
import type { ChatCheck, Preset } from './check.ts';
import type { ChatGate } from './gate.ts';

export interface WorkingChat extends TestEngine {
  agent: Agent;
  chat: Chat;
  gate: ChatGate;
  /** The prompts of the turns that the daemon has started. */
  prompts: string[];
  /** Simulates the start of another turn. */
  nextTurn(): void;
  check(
    tool: string,
    input: unknown,
    options?: { preset?: Preset; signal?: AbortSignal },
  ): Promise<ChatCheck>;
  /** The latest card of this type, with its message. */
  card<T extends Card['type']>(type: T): { message: Message; card: CardOf<T> };
  cards(type: Card['type']): number;
}

/** Creates a chat in which the agent has file, web and shell tools. */
export function workingChat(
  values: Parameters<typeof testAgent>[1] = {},
  options: TestEngineOptions & { person?: string } = {},
): WorkingChat {
  const test = testEngine(options);
  const { engine, clock } = test;
  const { store } = engine;
  clock.now = new Date();
  const { agent, chat } = testAgent(store, values, options.person);
  const prompts: string[] = [];
  // Records the prompt, reports the given cards as told and ends the turn successfully at once, so
  // no model is involved.
  engine.runAgent = async (_chat, prompt, { cards, onEnd } = {}) => {
    prompts.push(prompt);
    if (cards) engine.chatRun.cardsTold(cards);
    onEnd?.({ kind: 'ok' });
  };
  const start = () => store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  let turn = start();
  // The gate gets a function instead of the run itself, so it sees the new run after `nextTurn`
  // has reassigned `turn`.
  const gate = engine.chatRun.gate(agent, chat, () => turn);
  // Moves the reading position to the newest human message. One that is added later lies beyond it
  // until `nextTurn` is called.
  const readAll = () => {
    const newest = store.newestHumanMessage(chat.id);
    Object.assign(gate.reader, { chats: [chat.id], until: newest && store.placeOf(newest) });
  };
  readAll();
  const withCard = (type: Card['type']) =>
    store.messages(chat.id, 100).filter(({ card }) => card?.type === type);
  return {
    ...test,
    agent,
    chat,
    gate,
    prompts,
    nextTurn: () => {
      turn = start();
      readAll();
    },
    // The default signal never aborts, because nobody keeps its controller. Pass one to test a
    // cancelled call.
    check: (tool, input, { preset, signal = new AbortController().signal } = {}) =>
      engine.chatRun.check(gate, tool, input, signal, preset),
    card: <T extends Card['type']>(type: T) => {
      const message = withCard(type).at(-1);
      if (!message) throw new Error(`No ${type} card`);
      return { message, card: message.card as CardOf<T> };
    },
    cards: (type) => withCard(type).length,
  };
}
