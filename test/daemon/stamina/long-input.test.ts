import { expect } from 'vitest';
import { Fuzzer } from './fuzzing/fuzzer.ts';
import { sendLongValues } from './fuzzing/long-values.ts';
import { testWithoutNetwork } from './fuzzing/namespace.ts';
import { RequestBuilder } from './fuzzing/request-builder.ts';
import { createSetup, firstId } from './fuzzing/setup.ts';
import { allTargets, type Target } from './fuzzing/targets.ts';
import { approveAllCards, restartWithClaude, toolsOfOtherRuns, toolsOfRun } from './fuzzing/tools.ts';
import { LONG_RUN, seededRandom } from './run-options.ts';

/** How many sets of agents, chats and open cards the sender has for its requests. */
const SETS = LONG_RUN ? 6 : 3;

/** These routes wait for git, and take about as long as all others together. */
const VERSIONED = /^\/api\/(agents|departments|norv|onboarding)\b/;

testWithoutNetwork('no long value for a route with commits blocks the event loop or leaks a file', () =>
  sendToRoutes(({ path }) => VERSIONED.test(path)),
);

testWithoutNetwork('no long value for any other route blocks the event loop or leaks a file', () =>
  sendToRoutes(({ path }) => !VERSIONED.test(path)),
);

testWithoutNetwork('no long value for an office tool blocks the event loop', () =>
  sendToTools(({ slow }) => slow === true),
);

testWithoutNetwork('no long value for any other tool of a chat blocks the event loop', () =>
  sendToTools(({ slow }) => !slow),
);

testWithoutNetwork('no long value for a tool that chats lack blocks the event loop', async () => {
  const { fuzzer, setup, random, tools } = await startWithTools();
  const accepted: number[] = [];
  for (const { person, tools: others } of await toolsOfOtherRuns(setup, tools)) {
    const builder = new RequestBuilder(setup, person, 0, random);
    // A task's variant of a chat's tool reads the same arguments. The calls wait for cards and for git.
    const missing = others
      .filter(({ name }) => !tools.some((tool) => tool.name === name.replace('task ', '')))
      .map((tool) => ({ ...tool, slow: true }));
    accepted.push(await sendLongValues(fuzzer, person, () => builder, missing));
  }
  expect(Math.min(...accepted)).toBeGreaterThan(0);
});

async function sendToTools(isChosen: (target: Target) => boolean): Promise<void> {
  const { fuzzer, setup, random, tools } = await startWithTools();
  const builder = new RequestBuilder(setup, setup.member, 0, random);
  const accepted = await sendLongValues(fuzzer, setup.member, () => builder, tools.filter(isChosen));
  expect(accepted).toBeGreaterThan(40);
}

/** Starts a long turn of an agent of the member, and returns its tools. */
async function startWithTools() {
  const random = seededRandom(3);
  const setup = await createSetup(1);
  const { owner, member } = setup;
  await restartWithClaude(setup);
  const fuzzer = new Fuzzer(setup, random);
  for (const person of [owner, member]) {
    approveAllCards(setup, person, await fuzzer.openEventSocket(person));
  }
  const tools = await toolsOfRun(setup, member, firstId(member.changeableIds[0]?.chats));
  return { fuzzer, setup, random, tools };
}

async function sendToRoutes(isChosen: (target: Target) => boolean): Promise<void> {
  const random = seededRandom(2);
  const targets = await allTargets();
  const setup = await createSetup(SETS, 'owner');
  const { owner } = setup;
  const fuzzer = new Fuzzer(setup, random);
  const before = await fuzzer.resourceUsage();

  let turn = 0;
  const nextBuilder = () => new RequestBuilder(setup, owner, turn++ % SETS, random);
  expect(await sendLongValues(fuzzer, owner, nextBuilder, targets.filter(isChosen))).toBeGreaterThan(50);

  await fuzzer.readEverything(owner, targets);
  await fuzzer.settle();
  await expect.poll(async () => (await fuzzer.resourceUsage()).files).toBeLessThanOrEqual(before.files);
  expect(fuzzer.faults()).toEqual({});
}
