import { randomUUID } from 'node:crypto';
import { OWNER_ID } from '@norv/shared/team/people';
import { onTestFinished, vi } from 'vitest';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { testProject, testRound } from '#db/store/testing.ts';
import { inviteUser } from '#engine/agents/people.ts';
import type { TestEngineOptions } from '#engine/testing.ts';
import { DONE, talkingChat } from '#engine/turn/testing.ts';
import { abortedEnd, type RunInput, type RuntimeAdapter } from '#runtime/adapter.ts';
import { EventQueue } from '#runtime/event-queue.ts';
import { readSupplements, writeSupplements } from '../supplements/list.ts';
import type { TaskFlags } from '../types.ts';

/** A harness that the test controls. It ignores `cancel` and runs until the test calls `end`. */
interface HeldRun {
  input: RunInput;
  events: EventQueue;
  isCancelled: boolean;
  /**
   * Calls a tool of the server `norv` over HTTP and returns its text, or the message of the protocol's error. Calls with
   * the same `messageId` were requested at once.
   */
  call(tool: string, args?: object, messageId?: string): Promise<string>;
  toolNames(): Promise<string[]>;
  /** Ends the stream and waits until the task's queue is empty. */
  end(): Promise<void>;
}

export interface TaskSetUp extends TestEngineOptions {
  agent?: Parameters<typeof talkingChat>[1];
  /** Where the task is created. The default is the owner's chat with the agent. */
  place?: 'member' | 'round' | 'project';
  flags?: TaskFlags;
}

/** An engine with one agent, whose Claude and Codex runs last until the test ends them. */
export async function taskBench({ agent: values, place, flags, ...options }: TaskSetUp = {}) {
  const started: HeldRun[] = [];
  const runtime = (name: RuntimeAdapter['name']): RuntimeAdapter => ({
    name,
    check: async () => ({ ready: true }),
    start: (input) => {
      const run = heldRun(input, () => engine.tasks.idle());
      started.push(run);
      return { events: run.events, cancel: () => void Object.assign(run, { isCancelled: true }) };
    },
  });
  const test = await talkingChat({ runtime: runtime('claude-cli'), ...options }, values);
  const { engine, agent } = test;
  const { store, tasks } = engine;
  engine.moreRuntimes = { codex: runtime('codex-cli') };
  onTestFinished(async () => {
    for (const task of store.tasks(OWNER_ID)) tasks.cancel(task.id);
    for (const run of started) run.events.close();
    await tasks.idle();
  });

  const member = inviteUser(engine, 'Mia');
  const project = place === 'project' ? store.project(testProject(store, 'prj_1')) : null;
  const memberChatId = store.chatForAgent(agent.id, member)?.id ?? '';
  const chatId = (() => {
    if (place === 'member') return memberChatId;
    if (place === 'round') return testRound(store, OWNER_ID, [member], [agent.id]);
    return project ? store.projectChat(agent.id, project.id, OWNER_ID).chat.id : test.chat.id;
  })();

  let handedOut = 0;
  const nextRun = async () => {
    const run = await vi.waitUntil(() => started[handedOut], { timeout: 10_000, interval: 5 });
    handedOut += 1;
    return run;
  };
  const create = (title = 'Hotels') => {
    const what = { title, description: 'Drei Hotels in Wien' };
    return tasks.create(agent, chatId, what, null, '', null, flags).id;
  };
  return {
    ...test,
    chatId,
    memberChatId,
    project,
    projectDir: (project && engine.projects.folder(project)) ?? '',
    started,
    nextRun,
    create,
    /** Creates a task and waits for its harness. */
    begin: async (title?: string) => {
      const taskId = create(title);
      const run = await nextRun();
      return { taskId, run, runDir: run.input.cwd };
    },
    supplement: (taskId: string, text: string) => {
      const entry = { id: text, text, source: 'chat', via: '', at: new Date().toISOString() } as const;
      writeSupplements(store, taskId, [...readSupplements(store, taskId), entry]);
    },
    steps: (taskId: string) => store.steps(taskId).map(({ summary }) => summary),
  };
}

export function namedTool(name: string, handler: McpToolDef['handler'] = async () => 'ok'): McpToolDef {
  return { name, description: name, inputSchema: { type: 'object' }, handler };
}

/** Sends one request to a run's MCP server. */
export async function mcpRequest(url: string | undefined, method: string, params?: object) {
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params });
  const response = await fetch(url ?? '', { method: 'POST', body });
  const reply = (await response.json()) as {
    result?: { tools?: { name: string }[]; content?: { text: string }[] };
    error?: { message: string };
  };
  return { status: response.status, ...reply };
}

function heldRun(input: RunInput, idle: () => Promise<void>): HeldRun {
  const url = input.tools?.norvMcpUrl;
  const run: HeldRun = {
    input,
    events: new EventQueue(),
    isCancelled: false,
    call: async (name, args = {}, messageId = randomUUID()) => {
      const id = randomUUID();
      run.events.push({ type: 'toolStart', name, id, messageId });
      const params = { name, arguments: args, _meta: { 'claudecode/toolUseId': id } };
      const { result, error } = await mcpRequest(url, 'tools/call', params);
      return error?.message ?? result?.content?.map(({ text }) => text).join('\n') ?? '';
    },
    toolNames: async () => (await mcpRequest(url, 'tools/list')).result?.tools?.map(({ name }) => name) ?? [],
    end: () => {
      run.events.push(run.isCancelled ? abortedEnd() : DONE);
      run.events.close();
      return idle();
    },
  };
  return run;
}
