import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { testAgent } from '#db/store/testing.ts';
import { type TestEngine, type TestEngineOptions, testEngine } from '#engine/testing.ts';
import type { RunInput } from '#runtime/adapter.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { updateUserProfile } from '#services/people/profile.ts';
import type { NewRound } from './types.ts';

/** An answer of the moderator. */
export interface Picks {
  next: string[];
  reason?: string;
  ask_owner?: boolean;
}

export interface RoundScene extends TestEngine {
  store: TestEngine['engine']['store'];
  runtime: MockAdapter;
  chatId: string;
  /** The agents by name. */
  agents: Record<string, Agent>;
  people: Record<string, string>;
  /** The mention token for a name, such as "@[Paula](agt_…)". */
  at(name: string): string;
  write(text: string, person?: string, threadId?: string): Message;
  /** The messages of people and agents so far, such as "Paula: Gern". Cards are left out. */
  said(): string[];
  /** The notes and pause cards so far. */
  notes(): string[];
  /** The prompts that an agent got. */
  prompts(name: string): string[];
  /** The runs of the moderator and of summaries. */
  helperRuns(): RunInput[];
  /** The moderator's answers, in order. Without a further one, it picks nobody. */
  picks: Picks[];
}

/** Calls a daemon tool of the running post and returns its answer. */
export type UseTool = (name: string, args?: object) => Promise<string>;

/**
 * Plays the agents: receives the speaker's name and prompt, and returns its answer. A promise keeps the post running.
 */
export type Say = (name: string, prompt: string, use: UseTool) => string | Promise<string>;

/** Creates a round with agents, and with people besides its owner. */
export function roundScene(
  say: Say = (name) => `${name} hier`,
  {
    agents: agentNames = ['Paula', 'Emil'],
    people: personNames = [],
    round = {},
    ...options
  }: TestEngineOptions & { agents?: string[]; people?: string[]; round?: NewRound } = {},
): RoundScene {
  const runtime = new MockAdapter(0, async ({ input }) => {
    return say(/ you="(.*?)"/.exec(input.prompt)?.[1] ?? '', input.prompt, use);
  });
  const picks: Picks[] = [];
  runtime.structured = (input) => {
    if (!input.jsonSchema || !('properties' in input.jsonSchema)) return undefined;
    const { properties } = input.jsonSchema;
    const isModerator = typeof properties === 'object' && properties !== null && 'ask_owner' in properties;
    return isModerator ? { reason: '', ask_owner: false, ...(picks.shift() ?? { next: [] }) } : undefined;
  };
  const test = testEngine({ runtime, ...options });
  const { engine } = test;
  const { chatTools } = engine;
  let tools: McpToolDef[] = [];
  engine.chatTools = (...turn) => {
    const built = chatTools.apply(engine, turn);
    tools = built.tools;
    return built;
  };
  const use: UseTool = async (name, args = {}) => {
    const tool = tools.find((one) => one.name === name);
    if (!tool) throw new Error(`The post has no tool ${name}`);
    return String(await tool.handler({ ...args }, { signal: new AbortController().signal }));
  };
  const { store } = engine;
  updateUserProfile(store, OWNER_ID, { name: 'Olga' });
  const agents = Object.fromEntries(agentNames.map((name) => [name, testAgent(store, { name }).agent]));
  const people: Record<string, string> = Object.fromEntries(
    personNames.map((name) => [name, store.addUser(name)]),
  );
  const { id: chatId } = engine.groups.create(
    {
      title: 'Umzug',
      memberIds: Object.values(agents).map(({ id }) => id),
      peopleIds: Object.values(people),
      ...round,
    },
    OWNER_ID,
  );
  const nameOf = (message: Message) =>
    message.author === 'agent'
      ? (store.agent(message.agentId ?? '')?.name ?? 'Agent')
      : (Object.keys(people).find((name) => people[name] === message.userId) ?? 'Olga');
  const texts = () => store.messages(chatId);
  return {
    ...test,
    store,
    runtime,
    chatId,
    agents,
    people,
    picks,
    at: (name) => `@[${name}](${agents[name]?.id ?? people[name] ?? OWNER_ID})`,
    write: (text, person, threadId) =>
      engine.sendMessage(chatId, text, [], { userId: (person && people[person]) || OWNER_ID, threadId }),
    said: () =>
      texts().flatMap((message) =>
        message.author === 'system' || message.card ? [] : `${nameOf(message)}: ${message.text}`,
      ),
    notes: () =>
      texts().flatMap(({ card }) => {
        if (card?.type === 'group-note') return card.text;
        return card?.type === 'group-paused' ? `[${card.reason} ${card.status}] ${card.text}` : [];
      }),
    prompts: (name) =>
      runtime.runs.filter(({ prompt }) => prompt.includes(` you="${name}"`)).map(({ prompt }) => prompt),
    helperRuns: () => runtime.runs.filter(({ jsonSchema }) => jsonSchema),
  };
}

/** Posts that run until the test answers them. Pass `say` to the scene, and wait for each post with `next`. */
export function heldPosts() {
  const waiting: { name: string; answer(text: string): void }[] = [];
  const arrivals: (() => void)[] = [];
  return {
    say: (name: string): Promise<string> =>
      new Promise((answer) => {
        waiting.push({ name, answer });
        for (const arrived of arrivals.splice(0)) arrived();
      }),
    /** Waits until an agent speaks. */
    next: async (): Promise<{ name: string; answer(text: string): void }> => {
      while (waiting.length === 0) await new Promise<void>((arrived) => arrivals.push(arrived));
      const [post] = waiting.splice(0, 1);
      if (!post) throw new Error('unreachable');
      return post;
    },
  };
}
