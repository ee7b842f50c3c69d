import { expect } from 'vitest';
import { Fuzzer } from './fuzzing/fuzzer.ts';
import { sendLongValues } from './fuzzing/long-values.ts';
import { testWithoutNetwork } from './fuzzing/namespace.ts';
import { RequestBuilder } from './fuzzing/request-builder.ts';
import { createSetup, firstId } from './fuzzing/setup.ts';
import { allTargets, type Target } from './fuzzing/targets.ts';
import { approveAllCards, restartWithClaude, toolsOfRun } from './fuzzing/tools.ts';
import { seededRandom } from './run-options.ts';

/** How many sets of agents, chats and open cards the sender has for its requests. */
const SETS = 6;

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

testWithoutNetwork('no long value for any other tool blocks the event loop', () =>
  sendToTools(({ slow }) => !slow),
);

async function sendToTools(isChosen: (target: Target) => boolean): Promise<void> {
  const random = seededRandom(3);
  const setup = await createSetup(1);
  const { member } = setup;
  await restartWithClaude(setup);
  const fuzzer = new Fuzzer(setup, random);
  approveAllCards(setup, member, await fuzzer.openEventSocket(member));

  const tools = await toolsOfRun(setup, member, firstId(member.changeableIds[0]?.chats));
  const builder = new RequestBuilder(setup, member, 0, random);
  expect(await sendLongValues(fuzzer, member, () => builder, tools.filter(isChosen))).toBeGreaterThan(50);
}

async function sendToRoutes(isChosen: (target: Target) => boolean): Promise<void> {
  const random = seededRandom(2);
  const targets = await allTargets();
  const setup = await createSetup(SETS);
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
