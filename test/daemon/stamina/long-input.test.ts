/*
 * Sends overlong values to the daemon's routes and to its agents' tools, and checks that enough of
 * them are accepted. The two route tests split the targets with one pattern, so a target belongs
 * to exactly one of them, and both run through sendToRoutes with a daemon setup of their own. That
 * helper also compares open files before and after and asks the fuzzer for faults. The tool test
 * collects its targets from running agents instead.
 */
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

testWithoutNetwork('no long value for a tool blocks the event loop', async () => {
  const random = seededRandom(3);
  const setup = await createSetup(1);
  const { owner, member } = setup;
  await restartWithClaude(setup);
  const fuzzer = new Fuzzer(setup, random);
  // The tool calls below can wait for cards, so both people need a socket that approves them
  // before the first call.
  for (const person of [owner, member]) {
    approveAllCards(setup, person, await fuzzer.openEventSocket(person));
  }
  const tools = await toolsOfRun(setup, member, firstId(member.changeableIds[0]?.chats));
  // Only tools that the member's run lacks are left. For example, "task x" is compared as "x" and
  // dropped if the member's run has "x".
  const others = (await toolsOfOtherRuns(setup, tools)).map(({ person, tools: found }) => {
    // A task's variant of a chat's tool reads the same arguments. The calls wait for cards and for git.
    const missing = found
      .filter(({ name }) => !tools.some((tool) => tool.name === name.replace('task ', '')))
      .map((tool) => ({ ...tool, slow: true }));
    return { person, tools: missing, least: 1 };
  });
  for (const { person, tools: targets, least } of [...others, { person: member, tools, least: 80 }]) {
    const builder = new RequestBuilder(setup, person, 0, random);
    const accepted = await sendLongValues(fuzzer, person, () => builder, targets);
    expect(accepted).toBeGreaterThanOrEqual(least);
  }
});

async function sendToRoutes(isChosen: (target: Target) => boolean): Promise<void> {
  const random = seededRandom(2);
  const targets = await allTargets();
  const setup = await createSetup(SETS, 'owner');
  const { owner } = setup;
  const fuzzer = new Fuzzer(setup, random);
  const before = await fuzzer.resourceUsage();

  // Takes the sets in turn, 0, 1, 2, 0 and so on in the short run, so that requests don't all use
  // up the same records.
  let turn = 0;
  const nextBuilder = () => new RequestBuilder(setup, owner, turn++ % SETS, random);
  // Without this minimum, the test would also pass if the daemon refused every request early.
  expect(await sendLongValues(fuzzer, owner, nextBuilder, targets.filter(isChosen))).toBeGreaterThan(50);

  await fuzzer.readEverything(owner, targets);
  await fuzzer.settle();
  await expect.poll(async () => (await fuzzer.resourceUsage()).files).toBeLessThanOrEqual(before.files);
  expect(fuzzer.faults()).toEqual({});
}
