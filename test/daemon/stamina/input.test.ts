import type { Message } from '@norv/shared/records/message';
import { expect } from 'vitest';
import { WebSocket } from 'ws';
import { Attacker } from './input/attack.ts';
import { testWithoutNetwork } from './input/namespace.ts';
import { SERVICE_SAMPLES } from './input/service-samples.ts';
import { Siege } from './input/siege.ts';
import { allTargets, type Target } from './input/targets.ts';
import { agreeToEverything, restartWithClaude, toolsOfRun } from './input/tools.ts';
import { buildWorld, first, must, type Person } from './input/world.ts';
import { dice, LONG_RUN } from './scale.ts';

/** The number of waves. In each wave, a stranger, a member and the owner send requests to every address. */
const WAVES = LONG_RUN ? 60 : 6;

/** How many requests a target with a sample gets per wave and person. */
const DEEPER = LONG_RUN ? 10 : 6;

/**
 * The waves before the first memory measurement. During them, the daemon still loads and compiles code for the first
 * time.
 */
const WARM_AFTER = 3;

/**
 * How much memory, open files and timers may grow after the warm-up. The agents, chats and devices that the requests
 * create stay in memory, and so does newly compiled code, about 3 MB in the short run.
 */
const SLACK = { bytes: 4_000_000, bytesPerRequest: 300, files: 0, timers: 10 };

/**
 * Targets whose handlers seem never to be reached. Either no record of their kind exists yet, so the router's checks
 * refuse the request, or the handler refuses with the same words as those checks.
 */
const SEEMS_UNREACHED = /\/(missions\/:id|memory\/chunks|files\/file)|^DELETE .*\/:id\/grants$/;

testWithoutNetwork(
  'malformed requests, frames and upgrades break nothing and reveal nothing of other people',
  async () => {
    const throws = dice();
    const targets = await allTargets();
    const world = await buildWorld(WAVES);
    const { owner, member, bystander } = world;
    const people = [owner, member, bystander];
    const siege = new Siege(world, throws);
    const ears = await Promise.all(people.map((person) => siege.listen(person)));
    const waves = async (from: number, until: number) => {
      for (let wave = from; wave < until; wave++) {
        for (const person of [null, member, owner]) {
          await siege.attack(new Attacker(world, person, wave, throws), targets, person ? DEEPER : 1);
        }
        expect(siege.faults()).toEqual({});
      }
      await siege.settle();
    };

    await waves(0, WARM_AFTER);
    const warm = { ...(await siege.held()), sent: siege.sent };
    await waves(WARM_AFTER, WAVES);

    // Make sure that the attack was effective: enough requests were sent, all event sockets stayed open until the
    // end, and requests got through to every handler.
    expect(siege.sent).toBeGreaterThanOrEqual(WAVES * 1700);
    expect(ears.map(({ readyState }) => readyState)).toEqual(people.map(() => WebSocket.OPEN));
    expect([siege.heard.has(owner), siege.heard.has(member)]).toEqual([true, true]);
    const reachable = targets.filter(({ name }) => !SEEMS_UNREACHED.test(name));
    expect(unreached(siege, owner, reachable)).toEqual([]);
    expect(unreached(siege, member, reachable)).toEqual([]);
    expect(
      unaccepted(
        siege,
        targets.filter(({ name }) => !(name in SERVICE_SAMPLES)),
      ),
    ).toEqual([]);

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
  },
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

function unreached({ reached }: Siege, person: Person, targets: Target[]): string[] {
  return targets.map(({ name }) => name).filter((name) => !reached.has(`${person.name} ${name}`));
}

/**
 * Lists the targets whose valid sample was never accepted. Malformed variants of such a sample would not get far into
 * the handler either.
 */
function unaccepted({ accepted }: Siege, targets: Target[]): string[] {
  return targets.filter(({ name, sample }) => sample && !accepted.has(name)).map(({ name }) => name);
}
