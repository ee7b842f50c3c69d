/*
 * Builds an engine, an agent and tasks with which tests can drive the tool check and its approval
 * cards without a harness. Each call of `task` stores a task and registers an active run for it,
 * and the returned object sends tool calls through that run. A call that needs approval stays
 * pending until `decide` answers its card, so tests start the call, wait for the card and then
 * decide. Prompts for new runs only end up in `queued`; a test gets another run through
 * `decideLate`.
 */
import { COMPUTER_USE_OFF, type ComputerUseSettings } from '@norv/shared/computer-use/settings';
import type { Card, CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import { UnreadNews } from '#services/approval/unread-news.ts';
import { taskRunKey } from '../folders.ts';
import { writeMarkers } from '../markers.ts';
import type { RunContext } from '../state.ts';
import { mustTask } from '../status.ts';
import type { ApprovalDecision, CheckPreset, TaskFlags, TaskOrigin } from '../types.ts';

/**
 * Belongs to the connector `Mail`, which `agentWithTasks` gives its agent.
 */
export const SEND = 'mcp__claude_ai_Mail__send_message';
export const MAIL = { to: ['ada@firma.de'], subject: 'Angebot', body: 'Guten Tag' };

export interface ActiveTaskOptions extends TestEngineOptions {
  agent?: Parameters<typeof testAgent>[1];
  /** The agent's settings for the owner's computer. */
  computerUse?: Partial<ComputerUseSettings>;
}

/** An engine with one agent whose tasks have an active run but no harness. New runs are only recorded in `queued`. */
export function agentWithTasks(options: ActiveTaskOptions = {}) {
  const test = testEngine(options);
  const { engine, clock } = test;
  const { store, tasks, workspaceId } = engine;
  clock.now = new Date();
  const { agent, chat } = testAgent(store, options.agent);
  store.updateAgent(agent.id, { connectors: ['Mail'] });
  // Replaces the lookup for every agent and owner: off, unless the options say otherwise.
  store.computerUseFor = () => ({ ...COMPUTER_USE_OFF, ...options.computerUse });
  const queued: string[] = [];
  // Nothing starts here, so the active run stays the same until `newRun` replaces it.
  tasks.start = (_taskId, prompt) => void queued.push(prompt);

  function task(values: TaskFlags & { delegatedBy?: string; origin?: TaskOrigin; chatId?: string } = {}) {
    const { delegatedBy, chatId = chat.id } = values;
    const agentId = agent.id;
    const { id } = store.createTask({
      workspaceId,
      chatId,
      agentId,
      title: 'Angebot',
      description: '',
      delegatedBy,
    });
    // The same object serves as the task's flags, so a test sets a flag just by passing it to
    // `task`.
    writeMarkers(store, id, values, values.origin);
    const cancel = vi.fn();

    // Each run gets its own id and empty news, so nothing the agent has read or announced in an
    // earlier run carries over.
    function newRun(): RunContext {
      const runId = store.startRun({ agentId, chatId, taskId: id, kind: 'work', runtime: 'mock' });
      const runDir = tasks.folder(agentId, id);
      const context: RunContext = {
        runId,
        taskId: id,
        agentId,
        computerKey: taskRunKey(engine, agentId, id),
        workDir: runDir,
        runDir,
        external: values.external ?? false,
        readOnly: [],
        written: new Set(),
        news: new UnreadNews(),
        execution: null,
        paused: false,
        result: false,
      };
      // Replaces the entry of the task's earlier run, so lookups by task id find the new context.
      tasks.state.active.set(id, { runId, cancel, context });
      tasks.setStatus(id, 'running');
      return context;
    }

    // `run` is replaced by `decideLate`, and `check` reads it at each call. A `run` that a test
    // has destructured remains the earlier one.
    const self = {
      id,
      cancel,
      run: newRun(),
      stored: () => mustTask(engine, id),
      steps: () => store.steps(id).map(({ summary }) => summary),
      check: (tool: string, input: unknown, preset?: CheckPreset, signal = new AbortController().signal) =>
        tasks.check(self.run, tool, input, signal, preset),
      /** Waits for an open card and returns the newest one. */
      card: () =>
        vi.waitFor(
          () => {
            const [message] = store.openCardsForTask(id);
            // The error makes `vi.waitFor` try again; returning nothing would end the wait.
            if (!message) throw new Error('No open card');
            return message as Message & { card: CardOf<'approval'> };
          },
          { interval: 1 },
        ),
      post: (card: Card) => store.addMessage({ chatId, author: 'agent', agentId, taskId: id, card }),
      /** Posts a card, stops the run, decides the card and begins the next run. */
      async decideLate(tool: string, input: unknown, decision: Partial<ApprovalDecision> = {}) {
        const stop = new AbortController();
        const call = self.check(tool, input, undefined, stop.signal);
        const message = await self.card();
        // The call has to end before the decision, so that the approval finds no waiting call and
        // is left for the next run.
        stop.abort();
        await call;
        decide(message, decision);
        self.run = newRun();
      },
    };
    return self;
  }

  // Decides as the owner and approves by default; the given fields override that.
  function decide({ id }: Message, decision: Partial<ApprovalDecision> = {}): Message {
    return tasks.decideApproval(
      id,
      { decision: 'approve', ...decision },
      { kind: 'human', userId: OWNER_ID },
    );
  }

  return { ...test, store, tasks, agent, chat, queued, task, decide };
}
