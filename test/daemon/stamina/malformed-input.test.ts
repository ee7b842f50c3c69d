import { readdirSync } from 'node:fs';
import type { Message } from '@norv/shared/records/message';
import { expect } from 'vitest';
import { WebSocket } from 'ws';
import { topEntry } from '../../../server/src/services/config/top-entries.ts';
import { ok } from '../requests.ts';
import { Fuzzer } from './fuzzing/fuzzer.ts';
import { testWithoutNetwork } from './fuzzing/namespace.ts';
import { RequestBuilder } from './fuzzing/request-builder.ts';
import { SERVICE_SAMPLES } from './fuzzing/service-samples.ts';
import { createSetup, DECOY, firstId } from './fuzzing/setup.ts';
import { allTargets, type Target } from './fuzzing/targets.ts';
import { approveAllCards, restartWithClaude, toolsOfOtherRuns, toolsOfRun } from './fuzzing/tools.ts';
import { LONG_RUN, seededRandom } from './run-options.ts';

/** The number of waves. In each wave, every address gets requests. */
const WAVES = LONG_RUN ? 60 : 2;

/** How many requests a target with a sample gets per wave. */
const REPEATS = LONG_RUN ? 10 : 2;

/**
 * The waves before the first memory measurement. During them, the daemon still loads and compiles code for the first
 * time.
 */
const WARM_UP_WAVES = LONG_RUN ? 3 : 1;

/**
 * How much memory, open files and timers may grow after the warm-up. The agents, chats and devices that the requests
 * create stay in memory, and so does newly compiled code, about 3 MB in the short run.
 */
const ALLOWED_GROWTH = { bytes: 4_000_000, bytesPerRequest: 300, files: 0, timers: 10 };

/**
 * Targets whose handlers seem never to be reached. Either no record of their kind exists yet, so the router's checks
 * refuse the request, or the handler refuses with the same words as those checks.
 */
const UNREACHED_HANDLERS = /\/(memory\/chunks|files\/file|skills\/import\/git$)|^DELETE .*\/:id\/grants$/;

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
    const random = seededRandom(1);
    const setup = await createSetup(1);
    const { owner, member } = setup;
    await restartWithClaude(setup);
    const fuzzer = new Fuzzer(setup, random);
    for (const person of [owner, member]) {
      approveAllCards(setup, person, await fuzzer.openEventSocket(person));
    }

    const chat = firstId(member.changeableIds[0]?.chats);
    const tools = await toolsOfRun(setup, member, chat);
    const waves = [
      ...(await toolsOfOtherRuns(setup, tools)).map((other) => ({ ...other, repeats: LONG_RUN ? 100 : 5 })),
      { person: member, tools, repeats: LONG_RUN ? 600 : 80 },
    ];
    for (const { person, tools, repeats } of waves) {
      await fuzzer.sendWave(new RequestBuilder(setup, person, 0, random), tools, repeats);
      expect(fuzzer.faults()).toEqual({});
      expect(unaccepted(fuzzer, tools)).toEqual([]);
    }
    // The agent's run, and with it the address of its tools, still works.
    await ok(setup.daemon, 'POST', firstId(tools.map(({ path }) => path)), { id: 1, method: 'ping' });

    // The agent still answers after all the settings and memories that the malformed calls have left.
    await restartWithClaude(setup);
    await fuzzer.readEverything(member, await allTargets());
    const messages = `/api/chats/${chat}/messages`;
    await ok(setup.callerOf(member), 'POST', messages, { text: 'Noch da?\n---\n#say Noch da' });
    // Before that, it works through all the promises that the malformed calls have made.
    await expect
      .poll(() => ok<Message[]>(setup.callerOf(member), 'GET', `${messages}?last=50`), { timeout: 1_500_000 })
      .toContainEqual(expect.objectContaining({ author: 'agent', status: 'done', text: 'Noch da' }));
    expect(fuzzer.faults()).toEqual({});
  },
);

/** Sends requests as one person, and as a stranger together with the member. */
async function sendMalformedRequests(role: 'owner' | 'member'): Promise<void> {
  const random = seededRandom(role === 'owner' ? 7 : 0);
  const [targets, setup] = await Promise.all([allTargets(), createSetup(WAVES + 1, role)]);
  const { owner, member, bystander } = setup;
  const people = [owner, member, bystander];
  const sender = setup[role];
  const fuzzer = new Fuzzer(setup, random);
  const sockets = await Promise.all(people.map((person) => fuzzer.openEventSocket(person)));
  const waves = async (from: number, until: number) => {
    for (let wave = from; wave < until; wave++) {
      if (sender === member) await fuzzer.sendWave(new RequestBuilder(setup, null, wave, random), targets, 1);
      await fuzzer.sendWave(new RequestBuilder(setup, sender, wave, random), targets, REPEATS);
      expect(fuzzer.faults()).toEqual({});
    }
  };

  await waves(0, WARM_UP_WAVES);
  await fuzzer.settle();
  const warm = { ...(await fuzzer.resourceUsage()), sent: fuzzer.sent };
  await waves(WARM_UP_WAVES, WAVES);

  // Some requests were refused because an earlier one had removed their record. Repeat these with unused records.
  const isMissing = ({ name, sample }: Target) => {
    if (fuzzer.accepted.has(name)) return false;
    // Only the owner may send every sample.
    if (sender === owner && sample && !(name in SERVICE_SAMPLES)) return true;
    return !fuzzer.reachedHandlers.has(`${sender.name} ${name}`) && !UNREACHED_HANDLERS.test(name);
  };
  const missing = () => targets.filter(isMissing);
  for (let tries = 0; tries < 5 && missing().length > 0; tries++) {
    await fuzzer.sendWave(new RequestBuilder(setup, sender, WAVES, random), missing(), 2);
  }
  await fuzzer.settle();

  // Make sure that the requests were effective: enough requests were sent, all event sockets stayed open until the end,
  // and requests got through to every handler.
  expect(fuzzer.sent).toBeGreaterThanOrEqual(WAVES * 350);
  expect(sockets.map(({ readyState }) => readyState)).toEqual(people.map(() => WebSocket.OPEN));
  expect(fuzzer.receivedOwnSecret.has(sender)).toBe(true);
  expect(missing().map(({ name }) => name)).toEqual([]);
  // Backups contain whatever the daemon creates there, unless its row says otherwise.
  const created = readdirSync(setup.daemon.dataDir).filter((name) => name !== DECOY);
  expect(created.filter((name) => !topEntry(name))).toEqual([]);

  // The daemon closes idle connections only after a while, so poll. A leak would never go away.
  const allowed = {
    ...ALLOWED_GROWTH,
    bytes: ALLOWED_GROWTH.bytes + ALLOWED_GROWTH.bytesPerRequest * (fuzzer.sent - warm.sent),
  };
  const grown = async () => {
    const now = await fuzzer.resourceUsage();
    return (['bytes', 'files', 'timers'] as const)
      .filter((kind) => now[kind] - warm[kind] > allowed[kind])
      .map((kind) => `${kind}: from ${warm[kind]} to ${now[kind]}`);
  };
  await expect.poll(grown, { interval: 1000 }).toEqual([]);
  expect(fuzzer.faults()).toEqual({});

  await setup.restart();
  for (const person of people) await fuzzer.readEverything(person, targets);
  expect(fuzzer.faults()).toEqual({});
}

/**
 * Lists the targets whose valid sample was never accepted. Malformed variants of such a sample would not get far into
 * the handler either.
 */
function unaccepted({ accepted }: Fuzzer, targets: Target[]): string[] {
  return targets.filter(({ name, sample }) => sample && !accepted.has(name)).map(({ name }) => name);
}
