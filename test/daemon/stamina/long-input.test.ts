import { expect } from 'vitest';
import { Attacker } from './input/attack.ts';
import { sendLongValues } from './input/long-values.ts';
import { testWithoutNetwork } from './input/namespace.ts';
import { Siege } from './input/siege.ts';
import { allTargets, type Target } from './input/targets.ts';
import { agreeToEverything, restartWithClaude, toolsOfRun } from './input/tools.ts';
import { buildWorld, first } from './input/world.ts';
import { dice } from './scale.ts';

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
  const throws = dice(3);
  const world = await buildWorld(1);
  const { member } = world;
  await restartWithClaude(world);
  const siege = new Siege(world, throws);
  agreeToEverything(world, member, await siege.listen(member));

  const tools = await toolsOfRun(world, member, first(member.spare[0]?.chats));
  const attacker = new Attacker(world, member, 0, throws);
  expect(await sendLongValues(siege, member, () => attacker, tools.filter(isChosen))).toBeGreaterThan(50);
}

async function sendToRoutes(isChosen: (target: Target) => boolean): Promise<void> {
  const throws = dice(2);
  const targets = await allTargets();
  const world = await buildWorld(SETS);
  const { owner } = world;
  const siege = new Siege(world, throws);
  const before = await siege.held();

  let turn = 0;
  const nextAttacker = () => new Attacker(world, owner, turn++ % SETS, throws);
  expect(await sendLongValues(siege, owner, nextAttacker, targets.filter(isChosen))).toBeGreaterThan(50);

  await siege.readEverything(owner, targets);
  await siege.settle();
  await expect.poll(async () => (await siege.held()).files).toBeLessThanOrEqual(before.files);
  expect(siege.faults()).toEqual({});
}
