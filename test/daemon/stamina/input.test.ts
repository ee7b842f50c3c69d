import type { Message } from '@norv/shared/records/message';
import { expect } from 'vitest';
import { WebSocket } from 'ws';
import { Attacker } from './input/attack.ts';
import { testWithoutNetwork } from './input/namespace.ts';
import { SERVICE_SAMPLES } from './input/service-samples.ts';
import { Siege } from './input/siege.ts';
import { allTargets, type Target } from './input/targets.ts';
import { agreeToEverything, restartWithClaude, toolsOfRun } from './input/tools.ts';
import { buildWorld, first, must } from './input/world.ts';
import { dice, LONG_RUN } from './scale.ts';

/** The number of waves. In each wave, every address gets requests. */
const WAVES = LONG_RUN ? 60 : 2;

/** How many requests a target with a sample gets per wave. */
const DEEPER = LONG_RUN ? 10 : 2;

/**
 * The waves before the first memory measurement. During them, the daemon still loads and compiles code for the first
 * time.
 */
const WARM_AFTER = LONG_RUN ? 3 : 1;

/**
 * How much memory, open files and timers may grow after the warm-up. The agents, chats and devices that the requests
 * create stay in memory, and so does newly compiled code, about 3 MB in the short run.
 */
const SLACK = { bytes: 4_000_000, bytesPerRequest: 300, files: 0, timers: 10 };

/**
 * Targets whose handlers seem never to be reached. Either no record of their kind exists yet, so the router's checks
 * refuse the request, or the handler refuses with the same words as those checks.
 */
const SEEMS_UNREACHED =
  /\/(missions\/:id|memory\/chunks|files\/file|skills\/import\/git$)|^DELETE .*\/:id\/grants$/;

// The two tests run side by side, each with a daemon of its own.
testWithoutNetwork('malformed requests of strangers and a member break nothing and reveal nothing', () =>
  sendMalformedRequests('member'),
);

testWithoutNetwork('malformed requests of the owner break nothing and reveal nothing of other people', () =>
  sendMalformedRequests('owner'),
);

testWithoutNetwork(
  'malformed calls of a running agent break nothing and reveal nothing of other people',
  async () => {
    const throws = dice(1);
    const world = await buildWorld(1);
    const { owner, member } = world;
    await restartWithClaude(world);
    const siege = new Siege(world, throws);
    await siege.listen(owner);
    agreeToEverything(world, member, await siege.listen(member));

    const chat = first(member.spare[0]?.chats);
    const tools = await toolsOfRun(world, member, chat);
    await siege.attack(new Attacker(world, member, 0, throws), tools, LONG_RUN ? 600 : 80);
    expect(siege.faults()).toEqual({});
    expect(unaccepted(siege, tools)).toEqual([]);
    // The agent's run, and with it the address of its tools, still works.
    await must(world.daemon, 'POST', first(tools.map(({ path }) => path)), { id: 1, method: 'ping' });

    // The agent still answers after all the settings and memories that the malformed calls have left.
    await restartWithClaude(world);
    await siege.readEverything(member, await allTargets());
    const messages = `/api/chats/${chat}/messages`;
    await must(world.as(member), 'POST', messages, { text: 'Noch da?\n---\n#say Noch da' });
    await expect
      .poll(async () => (await must<Message[]>(world.as(member), 'GET', `${messages}?last=1`))[0])
      .toMatchObject({ author: 'agent', status: 'done', text: 'Noch da' });
    expect(siege.faults()).toEqual({});
  },
);

/** Sends requests as one person, and as a stranger together with the member. */
async function sendMalformedRequests(role: 'owner' | 'member'): Promise<void> {
  const throws = dice(role === 'owner' ? 7 : 0);
  const [targets, world] = await Promise.all([allTargets(), buildWorld(WAVES + 1)]);
  const { owner, member, bystander } = world;
  const people = [owner, member, bystander];
  const sender = world[role];
  const siege = new Siege(world, throws);
  const ears = await Promise.all(people.map((person) => siege.listen(person)));
  const waves = async (from: number, until: number) => {
    for (let wave = from; wave < until; wave++) {
      if (sender === member) await siege.attack(new Attacker(world, null, wave, throws), targets, 1);
      await siege.attack(new Attacker(world, sender, wave, throws), targets, DEEPER);
      expect(siege.faults()).toEqual({});
    }
  };

  await waves(0, WARM_AFTER);
  await siege.settle();
  const warm = { ...(await siege.held()), sent: siege.sent };
  await waves(WARM_AFTER, WAVES);

  // Some requests were refused because an earlier one had removed their record. Repeat these with unused records.
  const isMissing = ({ name, sample }: Target) => {
    if (siege.accepted.has(name)) return false;
    // Only the owner may send every sample.
    if (sender === owner && sample && !(name in SERVICE_SAMPLES)) return true;
    return !siege.reached.has(`${sender.name} ${name}`) && !SEEMS_UNREACHED.test(name);
  };
  const missing = () => targets.filter(isMissing);
  for (let tries = 0; tries < 5 && missing().length > 0; tries++) {
    await siege.attack(new Attacker(world, sender, WAVES, throws), missing(), 2);
  }
  await siege.settle();

  // Make sure that the attack was effective: enough requests were sent, all event sockets stayed open until the end,
  // and requests got through to every handler.
  expect(siege.sent).toBeGreaterThanOrEqual(WAVES * 350);
  expect(ears.map(({ readyState }) => readyState)).toEqual(people.map(() => WebSocket.OPEN));
  expect(siege.heard.has(sender)).toBe(true);
  expect(missing().map(({ name }) => name)).toEqual([]);

  // The daemon closes idle connections only after a while, so poll. A leak would never go away.
  const most = { ...SLACK, bytes: SLACK.bytes + SLACK.bytesPerRequest * (siege.sent - warm.sent) };
  const grown = async () => {
    const now = await siege.held();
    return (['bytes', 'files', 'timers'] as const)
      .filter((kind) => now[kind] - warm[kind] > most[kind])
      .map((kind) => `${kind}: from ${warm[kind]} to ${now[kind]}`);
  };
  await expect.poll(grown, { interval: 1000 }).toEqual([]);
  expect(siege.faults()).toEqual({});

  await world.restart();
  for (const person of people) await siege.readEverything(person, targets);
  expect(siege.faults()).toEqual({});
}

/**
 * Lists the targets whose valid sample was never accepted. Malformed variants of such a sample would not get far into
 * the handler either.
 */
function unaccepted({ accepted }: Siege, targets: Target[]): string[] {
  return targets.filter(({ name, sample }) => sample && !accepted.has(name)).map(({ name }) => name);
}
