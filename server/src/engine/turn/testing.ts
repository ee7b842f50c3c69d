import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { onTestFinished, vi } from 'vitest';
import { rootPath } from '#base/root.ts';
import type { AgentValues } from '#db/store/agents.ts';
import { testAgent } from '#db/store/testing.ts';
import {
  abortedEnd,
  type RunDone,
  type RunEvent,
  type RunInput,
  type RuntimeAdapter,
} from '#runtime/adapter.ts';
import { ClaudeCliAdapter } from '#runtime/claude/cli.ts';
import { EventQueue } from '#runtime/event-queue.ts';
import { whenIdle } from '../chats/queue.ts';
import { type TestEngine, type TestEngineOptions, testEngine } from '../testing.ts';
import { closeWarm } from '../warm/warm-close.ts';

export interface TalkingChat extends TestEngine {
  agent: Agent;
  chat: Chat;
  /** Sends a message, waits until the engine is idle and returns the agent's answer. */
  ask(text: string): Promise<Message>;
}

/** Creates an engine with one agent and its chat. The MCP endpoint is reachable and warm processes are enabled. */
export async function talkingChat(
  options: TestEngineOptions = {},
  values: Partial<AgentValues> = {},
): Promise<TalkingChat> {
  const server = createServer((request, response) => {
    void test.engine.mcp.handle(request, response, request.url?.replace('/mcp/', '') ?? '');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const daemonOptions = {
    selfUrl: `http://127.0.0.1:${port}`,
    warmChatIdleMs: 600_000,
    ...options.daemonOptions,
  };
  const test = testEngine({ ...options, daemonOptions });
  const { engine } = test;
  onTestFinished(async () => {
    const chats = [...engine.warmChats.keys()];
    await Promise.all(chats.map((id) => closeWarm(engine, id)));
    server.closeAllConnections();
    server.close();
  });
  const { agent, chat } = testAgent(engine.store, values);
  return {
    ...test,
    agent,
    chat,
    ask: async (text) => {
      engine.sendMessage(chat.id, text);
      await whenIdle(engine);
      const answer = engine.store.messages(chat.id).findLast(({ author }) => author === 'agent');
      if (!answer) throw new Error('No answer');
      return answer;
    },
  };
}

/** The real Claude adapter on a fake command line. `starts` returns the prompt of each process started. */
export function standInClaude(): { runtime: ClaudeCliAdapter; starts(): string[] } {
  const home = mkdtempSync(join(tmpdir(), 'norv-claude-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const log = join(home, 'starts');
  vi.stubEnv('FAKE_HOME', join(home, 'sessions'));
  vi.stubEnv('FAKE_LOG', log);
  onTestFinished(() => void vi.unstubAllEnvs());
  return {
    runtime: new ClaudeCliAdapter({ bin: rootPath('test', 'fakes', 'claude.mjs'), keychainLogin: true }),
    starts: () =>
      existsSync(log)
        ? readFileSync(log, 'utf8')
            .trim()
            .split('\n')
            .map((line) => JSON.parse(line).stdin)
        : [],
  };
}

const USAGE = { tokensIn: 0, tokensOut: 0, usd: 0, model: null };

/** The final event of a successful run. */
export const DONE: RunDone = { type: 'done', text: '', usage: USAGE, sessionRef: null };
/** The final event of a run whose harness has exhausted its quota. */
export const NO_QUOTA: RunEvent = {
  type: 'error',
  message: 'usage limit reached',
  limit: { resetAt: null, kind: 'five_hour' },
};

/** A runtime for any harness that plays one list of events per run and repeats the last list. */
export function scripted(...scripts: RunEvent[][]): RuntimeAdapter & { runs: RunInput[] } {
  const runs: RunInput[] = [];
  return {
    name: 'mock',
    runs,
    check: async () => ({ ready: true }),
    start: (input) => {
      const events = new EventQueue();
      for (const event of scripts[Math.min(runs.length, scripts.length - 1)] ?? []) events.push(event);
      events.close();
      runs.push(input);
      return { events, cancel: () => {} };
    },
  };
}

/** A runtime whose runs stay open until the test answers or cancels them. */
export function heldRuntime() {
  const runs: {
    input: RunInput;
    send(event: RunEvent): void;
    answer(text?: string): void;
    end(event: RunEvent): void;
  }[] = [];
  const waiting: (() => void)[] = [];
  const runtime: RuntimeAdapter = {
    name: 'mock',
    check: async () => ({ ready: true }),
    start: (input) => {
      const events = new EventQueue();
      const end = (event: RunEvent) => {
        events.push(event);
        events.close();
      };
      runs.push({
        input,
        send: (event) => events.push(event),
        end,
        answer: (text = 'Gern') => end({ ...DONE, text }),
      });
      for (const resolve of waiting.splice(0)) resolve();
      return { events, cancel: () => end(abortedEnd()) };
    },
  };
  return {
    runtime,
    runs,
    /** Waits until the run with this zero-based index has started, and returns it. */
    run: async (index: number) => {
      for (;;) {
        const run = runs[index];
        if (run) return run;
        await new Promise<void>((resolve) => waiting.push(resolve));
      }
    },
  };
}
