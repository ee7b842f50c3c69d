import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Routine } from '@norv/shared/records/routine';
import { statement } from '#db/statements.ts';
import type { NewRoutine } from '#db/store/routines.ts';
import { testAgent } from '#db/store/testing.ts';
import { type TestEngine, type TestEngineOptions, testEngine } from '#engine/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import type { Routines } from './index.ts';

export interface RoutineScene extends TestEngine {
  store: TestEngine['engine']['store'];
  routines: Routines;
  runtime: MockAdapter;
  agent: Agent;
  chat: Chat;
  /** Sets up a routine without a card. Its creation time lies before the times of the tests. */
  add(values?: Partial<NewRoutine>): string;
  routine(id: string): Routine;
  /** Sets the clock to a time in Berlin, offers what waits and ticks: "05 08:30" or "05 08:30:40" in January 2026. */
  tick(...wallTimes: string[]): void;
  /** The slots, oldest first, such as "05 08:00 ok", or with a reason "05 08:00 skipped: …". */
  slots(id: string): string[];
  /** The texts of the chat's messages. */
  said(): string[];
  audited(action: string): unknown[];
}

/** Berlin wall time in January 2026: "05 08:30" is Monday, the 5th. */
export function at(wallTime: string): Date {
  const [day, time = ''] = wallTime.split(' ');
  return new Date(`2026-01-${day}T${time.length === 5 ? `${time}:00` : time}+01:00`);
}

/** A scene with the agent Ada and her chat. She answers each prompt with the text that `say` returns. */
export function routineScene(
  say: (prompt: string) => string | Promise<string> = () => 'Erledigt.',
  options: TestEngineOptions = {},
): RoutineScene {
  const runtime = new MockAdapter(0, async ({ input }) => say(input.prompt));
  const test = testEngine({ runtime, ...options });
  const { engine, clock } = test;
  const { store, routines } = engine;
  const { agent, chat } = testAgent(store);
  clock.now = at('05 07:00');
  return {
    ...test,
    ...{ store, routines, runtime, agent, chat },
    add(values = {}) {
      const { id } = store.createRoutine({
        workspaceId: engine.workspaceId,
        agentId: agent.id,
        chatId: chat.id,
        title: 'Überblick',
        kind: 'message',
        text: 'Guten Morgen',
        schedule: 'täglich 08:00',
        alsoAtNight: false,
        messageId: null,
        ...values,
      });
      // The store uses the real time as the creation time, so replace it.
      const created = at('01 00:00').toISOString();
      statement(store.db, 'UPDATE routines SET created = ? WHERE id = ?').run(created, id);
      return id;
    },
    routine(id) {
      const routine = store.routine(id);
      if (!routine) throw new Error('No such routine');
      return routine;
    },
    tick(...wallTimes) {
      for (const wallTime of wallTimes) {
        clock.now = at(wallTime);
        engine.waiting.offer();
        routines.tick(clock.now);
      }
    },
    slots: (id) =>
      store
        .routineRuns(id, { limit: 1000 })
        .reverse()
        .map(({ plannedAt, status, reason }) => {
          const time = new Date(Date.parse(plannedAt) + 3_600_000).toISOString();
          return `${time.slice(8, 10)} ${time.slice(11, 16)} ${status}${reason ? `: ${reason}` : ''}`;
        }),
    said: () => store.messages(chat.id).map(({ text }) => text),
    audited: (action) =>
      statement<{ data: string }>(store.db, 'SELECT data FROM audit WHERE action = ? ORDER BY rowid')
        .all(action)
        .map(({ data }) => JSON.parse(data)),
  };
}
