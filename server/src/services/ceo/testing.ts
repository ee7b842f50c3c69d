import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import type { TestEngineOptions } from '#engine/testing.ts';
import { testFolders } from '#services/config/testing.ts';
import { type CeoRunContext, ensureCeo } from './index.ts';
import { ceoTools } from './tools/index.ts';

/** The context of a run that a person's message started. */
export const ASKED: CeoRunContext = { wake: false, external: false, fromMessage: null, chain: [] };

/** An engine with the CEO, the owner and Mia, in which a test calls the CEO's tools. */
export function ceoScene(options: TestEngineOptions = {}) {
  const test = testFolders(options);
  const { engine, store } = test;
  const ceo = ensureCeo(engine);
  const mia = store.addUser(null);
  const chatOf = (person = OWNER_ID) =>
    store.norvChat(CEO_ID, person) ?? store.newNorvChat(CEO_ID, person).chat;
  /** The tools of one run, which the CEO can call several times. */
  const run = (context: Partial<CeoRunContext> = {}, person = OWNER_ID) => {
    const tools = ceoTools(engine, store.agent(CEO_ID) ?? ceo, chatOf(person), { ...ASKED, ...context });
    return async (tool: string, args: Record<string, unknown> = {}): Promise<string> => {
      const found = tools.find(({ name }) => name === tool);
      if (!found) throw new Error(`The run has no tool ${tool}`);
      return String(await found.handler(args, { signal: new AbortController().signal }));
    };
  };
  return {
    ...test,
    ceo,
    mia,
    chatOf,
    run,
    call: (
      tool: string,
      args: Record<string, unknown> = {},
      context: Partial<CeoRunContext> = {},
      person = OWNER_ID,
    ) => run(context, person)(tool, args),
    messages: (person = OWNER_ID) => store.messages(chatOf(person).id),
    /** The cards in a person's conversation, oldest first. */
    cards: (person = OWNER_ID) =>
      store.messages(chatOf(person).id).flatMap(({ id, card }) => (card ? [{ id, card }] : [])),
  };
}
