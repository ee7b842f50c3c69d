import { OWNER_ID } from '@norv/shared/team/people';
import { onTestFinished, vi } from 'vitest';
import type { AgentValues } from '#db/store/agents.ts';
import { testAgent } from '#db/store/testing.ts';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import { abortedEnd, type RunEvent, type RunInput, type RuntimeAdapter } from '#runtime/adapter.ts';
import { EventQueue } from '#runtime/event-queue.ts';
import { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { resumeInterruptedTasks } from '../control.ts';
import { addTaskMessage } from '../create.ts';
import { Tasks } from '../index.ts';
import type { TaskFlags } from '../types.ts';

export type SceneAgent = Partial<AgentValues> & { location?: 'mac' };

/** A harness that the test controls by sending its events. */
export interface DrivenHarness {
  /** The prompt is without the time with which each run's prompt begins. */
  input: RunInput;
  /** That time. */
  now: string | undefined;
  wasCancelled: boolean;
  /** Set to false for a harness that continues after `cancel` was called. */
  obeys: boolean;
  send(...events: RunEvent[]): void;
  /** Sends the events and closes the stream. */
  end(...events: RunEvent[]): void;
}

/** An engine with one agent, fake computers and harnesses that the test controls. */
export function taskScene({ location, ...values }: SceneAgent = {}, options: TestEngineOptions = {}) {
  const harnesses: DrivenHarness[] = [];
  const computers = new FakeComputers();
  const test = testEngine({
    ...options,
    runtime: drivenRuntime(harnesses),
    with: { computer: computers, ...options.with },
  });
  const { engine } = test;
  const { store } = engine;
  const { agent, chat } = testAgent(store, values);
  if (location) store.db.prepare('UPDATE agents SET location = ? WHERE id = ?').run(location, agent.id);
  const ended: string[] = [];
  engine.taskEnded = (taskId) => void ended.push(`${store.task(taskId)?.status} ${taskId}`);
  onTestFinished(() => {
    for (const harness of harnesses) harness.end();
  });

  return {
    ...test,
    store,
    agent,
    chat,
    computers,
    harnesses,
    /** Each reported end, as "<status> <task id>". */
    ended,
    /** Creates a task with the title "Hotels" and returns its id. */
    create: (flags: TaskFlags = {}, chatId = chat.id): string =>
      engine.tasks.create(agent, chatId, { title: 'Hotels' }, null, 'Nutzer: in Wien', null, flags).id,
    /** Waits until the harness with this zero-based index has started. */
    harness: (index: number): Promise<DrivenHarness> =>
      vi.waitUntil(() => harnesses[index], { interval: 2, timeout: 10_000 }) as Promise<DrivenHarness>,
    /** The texts in the chat that no person wrote. */
    lines: (): string[] =>
      store
        .messages(chat.id)
        .flatMap(({ author, text }) => (text && author !== 'human' ? [`${author}: ${text}`] : [])),
    /** The task's run records, oldest first. */
    runs: (taskId: string) =>
      store.db.prepare('SELECT status, error FROM runs WHERE task_id = ? ORDER BY rowid').all(taskId),
    write: (taskId: string, text: string) => addTaskMessage(engine, taskId, text, OWNER_ID),
    /** Posts an open question of the task. */
    ask: (taskId: string) =>
      store.addMessage({
        chatId: chat.id,
        author: 'agent',
        agentId: agent.id,
        taskId,
        card: { type: 'question', taskId, question: 'Welches?', options: [], freeText: true, status: 'open' },
      }),
    /**
     * Simulates a restart: drops the in-memory state of the tasks and resumes them. Do not end earlier harnesses
     * afterwards.
     */
    restart: (): void => {
      harnesses.length = 0;
      Object.assign(engine, { tasks: new Tasks(engine) });
      resumeInterruptedTasks(engine);
    },
  };
}

function drivenRuntime(harnesses: DrivenHarness[]): RuntimeAdapter {
  return {
    name: 'mock',
    check: async () => ({ ready: true }),
    start: (input) => {
      const events = new EventQueue();
      const [time = '', now] = /^<now>(.*)<\/now>\n\n/.exec(input.prompt) ?? [];
      const harness: DrivenHarness = {
        input: { ...input, prompt: input.prompt.slice(time.length) },
        now,
        wasCancelled: false,
        obeys: true,
        send: (...sent) => {
          for (const event of sent) events.push(event);
        },
        end: (...sent) => {
          harness.send(...sent);
          events.close();
        },
      };
      harnesses.push(harness);
      const cancel = () => {
        harness.wasCancelled = true;
        if (harness.obeys) harness.end(abortedEnd());
      };
      return { events, cancel };
    },
  };
}
