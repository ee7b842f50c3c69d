import { setTimeout as wait } from 'node:timers/promises';
import type { ServerEvent } from '@norv/shared/events';
import type { AppState } from '@norv/shared/records/state';
import { isCeo } from '@norv/shared/team/people';
import { WITH_COMMAND_LINE } from '../test/daemon/start.ts';
import { delegateStep } from '../test/fakes/steps.ts';
import type { Benchmark } from './benchmark.ts';
import { type BenchSetup, deferred, openChats, startDaemonWithPeople } from './people.ts';

const TIMES = 100;
const AGENTS_WITH_TASKS = 5;
const AT_ONCE = 50;
/** The pause between two tool calls of a real agent. */
const USUAL_PAUSE_S = 2;
/** Far more calls than agents make, which shows what a call costs. */
const SHORT_PAUSE_S = 0.1;
const LOAD_SECONDS = 40;
/** The number of chats that keep their process between two messages. */
const WARM_CHATS = 3;
const ASKED_UNDER_LOAD = 500;
const PAUSE_MS = 20;

/** Measures how soon a task starts to work, and how much many simultaneous tasks slow down a chat. */
export const tasks: Benchmark = {
  name: 'tasks',
  async measure() {
    const firstSteps = await firstStepTimes(await startDaemonWithPeople());
    const beside = async (pauseSeconds: number) =>
      wordsBesideTasks(await startDaemonWithPeople(WITH_COMMAND_LINE), pauseSeconds);
    return [
      { name: 'task: creation to its first step', unit: 'ms', values: firstSteps, under: { median: 25 } },
      {
        name: `message to its first word, beside ${AT_ONCE} tasks at work`,
        unit: 'ms',
        values: await beside(USUAL_PAUSE_S),
        under: { p99: 20 },
      },
      {
        name: `message to its first word, beside ${AT_ONCE} tasks with ${1 / SHORT_PAUSE_S} calls a second each`,
        unit: 'ms',
        values: await beside(SHORT_PAUSE_S),
      },
    ];
  },
};

/** Returns the times from the creation of a task to its first step, as the person's page hears of both. */
async function firstStepTimes({ server, people }: BenchSetup): Promise<number[]> {
  const person = people[0]!;
  const chats = person.chats.slice(0, AGENTS_WITH_TASKS);
  // With Claude, an agent works in the chat itself and creates no task. So the agents use Codex.
  const { body: state } = await server.api<AppState>('GET', '/api/state');
  for (const { agentId } of state.chats.filter(({ id }) => chats.includes(id))) {
    const { status } = await server.api('PATCH', `/api/agents/${agentId}`, { harness: 'codex' });
    if (status !== 200) throw new Error(`The agent kept its harness: ${status}`);
  }
  const created = new Map<string, number>();
  let firstStep = deferred<number>();
  await person.listen((event) => {
    if (event.type !== 'task.updated') return;
    const { id, step } = event.task;
    const begun = created.get(id);
    if (begun === undefined) created.set(id, performance.now());
    if (!begun || step === null) return;
    firstStep.resolve(performance.now() - begun);
    // Later steps of the same task don't count.
    created.set(id, 0);
  });
  const times: number[] = [];
  for (let i = 0; i < TIMES; i++) {
    firstStep = deferred();
    await person.post(chats[i % chats.length]!, `Recherchiere Angebot Nummer ${i}`);
    times.push(await firstStep.value);
    await wait(PAUSE_MS);
  }
  await server.kill();
  return times;
}

/** Returns the times from messages to their first words, while each task calls a tool after every pause. */
async function wordsBesideTasks(setup: BenchSetup, pauseSeconds: number): Promise<number[]> {
  const chats = await openChats(setup);
  const steps = Array.from({ length: LOAD_SECONDS / pauseSeconds }, (_, i) => [
    `#tool mcp__norv__report_step ${JSON.stringify({ text: `Beleg ${i}` })}`,
    `#wait ${1000 * pauseSeconds}`,
  ]);
  const brief = ['Los', ...steps.flat()].join('\n');
  const working = new Set<string>();
  const allWork = deferred<void>();
  for (const { listen } of setup.people) {
    await listen((event: ServerEvent) => {
      if (event.type === 'task.updated' && event.task.step !== null) working.add(event.task.id);
      if (working.size === AT_ONCE) allWork.resolve();
    });
  }
  const { body: state } = await setup.server.api<AppState>('GET', '/api/state');
  const shared = state.agents.filter(({ id, visibility }) => visibility !== 'private' && !isCeo(id));
  // Each agent may delegate only a few tasks at a time, so the requests come from agents all over the list.
  const every = Math.floor(chats.length / AT_ONCE);
  for (let i = 0; i < AT_ONCE; i++) {
    const at = (i + 1) * every - 1;
    const agent = shared[(Math.floor(at / setup.people.length) + 1) % shared.length]!.name;
    const order = delegateStep(agent, `Belege ${i}`, brief);
    await (await chats[at]!(`${order}\n#say Mache ich.`)).ended;
  }
  await allWork.value;

  const times: number[] = [];
  for (let i = 0; i < ASKED_UNDER_LOAD + WARM_CHATS; i++) {
    const { firstWordMs, ended } = await chats[i % WARM_CHATS]!('Und wie ist es jetzt?');
    // Skip the first message of each chat, because it starts the process.
    if (i >= WARM_CHATS) times.push(firstWordMs);
    await ended;
    await wait(PAUSE_MS);
  }
  await setup.server.kill();
  return times;
}
