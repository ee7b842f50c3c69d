/** Orders, approvals and promises that wait for an agent are carried out, or people read why not. */

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ArtifactHookInfo } from '@norv/shared/records/artifact';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { openDb } from '../../server/src/db/open.ts';
import { Store } from '../../server/src/db/store/index.ts';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { toolStep } from '../fakes/steps.ts';
import { Installation, isAnswer, messagesOf, script, WEDNESDAY_NOON } from './installation.ts';
import { hire, PATIENCE } from './played-tasks.ts';
import { ok } from './requests.ts';
import type { Caller, TestDaemon } from './start.ts';

const SEND = 'mcp__claude_ai_Mail__send';

/** The prompts of all runs. */
function prompts(installation: Installation): string[] {
  // Each run is one line of JSON. Without `trim`, the line break at the end would leave an empty
  // string, which can't be parsed.
  const starts = readFileSync(join(installation.root, 'starts'), 'utf8').trim().split('\n');
  return starts.map((line) => JSON.parse(line).stdin);
}

/**
 * The daemon gets only the paths of these files, so a test can replace the scenes later without
 * starting it again.
 */
function envOf(installation: Installation, scenes: object[] = []) {
  writeFileSync(join(installation.root, 'scenes'), JSON.stringify(scenes));
  return {
    FAKE_LOG: join(installation.root, 'starts'),
    FAKE_SCENES: join(installation.root, 'scenes'),
    FAKE_CONNECTOR_LOG: join(installation.root, 'sent'),
    FAKE_TOOL_LOG: join(installation.root, 'tools'),
    NORV_WAIT_MIN: '0.001',
  };
}

function sent(installation: Installation): string[] {
  try {
    const lines = readFileSync(join(installation.root, 'sent'), 'utf8').trim().split('\n');
    return lines.map((line) => JSON.parse(line).input.to);
  } catch {
    // Before the first mail there is no file, which counts as nothing sent.
    return [];
  }
}

/** A daemon with an agent that has asked for approvals of these mails, one in each turn. */
async function withOpenCards(scenes: (mail: (to: string) => string) => object[], ...recipients: string[]) {
  const installation = new Installation();
  const mail = (to: string) => toolStep(SEND, { to });
  const env = envOf(installation, scenes(mail));
  const clock = installation.clock(new Date(WEDNESDAY_NOON));
  // These options are also returned, so that a test can start a second daemon with the same clock,
  // scenes and logs.
  const options = { env: { ...clock.options.env, ...env } };
  const daemon = await installation.start(options);
  const { chat } = await hire(daemon, 'Ada', { connectors: ['Mail'] });
  const messages = (caller: Caller = daemon) => messagesOf(caller, chat.id);
  const say = (text: string, caller: Caller = daemon) =>
    ok<Message>(caller, 'POST', `/api/chats/${chat.id}/messages`, { text });
  // Wait for each answer before the next message, so that every mail gets a turn and a card of its
  // own.
  for (const to of recipients) {
    await say(script(`Schreib ${to}`, mail(to), `#say Karte für ${to}`).text);
    await vi.waitUntil(async () => (await messages()).some(isAnswer(`Karte für ${to}`)), PATIENCE);
  }
  // Joins each approval with the id of its message, which the approving request needs, and drops
  // all other messages.
  const cards = async (caller: Caller = daemon) =>
    (await messages(caller)).flatMap(({ id, card }) => (card?.type === 'approval' ? { id, ...card } : []));
  const approve = async (caller: Caller = daemon) => {
    // Cards that are already decided are passed over, so this can run again without approving one
    // twice.
    for (const { id, status } of await cards(caller)) {
      if (status === 'open') await ok(caller, 'POST', `/api/messages/${id}/approve`, {});
    }
  };
  return { installation, daemon, options, clock, messages, say, cards, approve };
}

test('a stop ends all approved mails, and the message behind them is answered', async () => {
  const { installation, messages, say, cards, approve } = await withOpenCards(
    (mail) => [
      {
        system: 'Ada',
        prompt: 'Freigegeben: ',
        runs: [['#say Moment', '#wait 60000', mail('Anna'), mail('Berta'), mail('Clara')]],
      },
    ],
    ...['Anna', 'Berta', 'Clara'],
  );
  await approve();
  // „Moment“ shows that the run has begun and now waits for a minute. The stop therefore comes
  // before the first of the three mails.
  await vi.waitUntil(async () => (await messages()).some(({ text }) => text === 'Moment'), PATIENCE);
  // The agent is still in its run, so this message has to wait behind it until the stop lets it
  // through.
  await say('Wie spät ist es?');
  // The reply to the stop has to name all three cards by title, in the order of the chat.
  const titles = (await cards()).map(({ title }) => `„${title}“`).join(', ');
  expect((await say('/stopp')).text).toBe(
    `Gestoppt. Nicht ausgeführt: ${titles}. Jetzt dran: „Wie spät ist es?“.`,
  );
  await vi.waitUntil(async () => (await messages()).some(isAnswer('Wie spät')), PATIENCE);
  expect((await cards()).map(({ outcome }) => outcome)).toEqual(['skipped', 'skipped', 'skipped']);
  expect(sent(installation)).toEqual([]);
});

test('an approved mail goes out once, after a kill right behind the click and a night without the model', async () => {
  // With `works` false, each run on the approval crashes. With true, it sends the mail and says
  // „Raus“.
  const scenes = (mail: (to: string) => string, works: boolean) => [
    {
      system: 'Ada',
      prompt: 'Freigegeben: ',
      runs: [works ? [mail('Huber'), '#say Raus'] : ['#fail crash']],
    },
  ];
  const { installation, daemon, options, clock, messages, cards, approve } = await withOpenCards(
    (mail) => scenes(mail, false),
    'Huber',
  );
  await approve();
  // SIGKILL leaves the daemon no time to save anything, so the approval has to be stored by the
  // time the click is answered.
  await daemon.kill('SIGKILL');
  const next: TestDaemon = await installation.start(options);
  // Counts the notices that the approved mail hasn't gone out yet. It has to stay at one, however
  // many tries fail.
  const waits = async () =>
    (await messages(next)).filter(({ text }) => text.startsWith('Freigegeben, aber noch nicht')).length;
  const tries = () => prompts(installation).filter((prompt) => prompt.includes('Freigegeben: ')).length;
  await expect.poll(waits, PATIENCE).toBe(1);
  // Let the failed try end before the clock moves, so that the count taken in the loop is a
  // settled one.
  await installation.expectAtRest();
  for (let hour = 0; hour < 4; hour++) {
    const before = tries();
    // Each round moves the clock on by 61 minutes, which has to bring at least one more try. After
    // four rounds, a good four hours have passed.
    clock.set(installation.now(61 * 60_000));
    await expect.poll(tries, PATIENCE).toBeGreaterThan(before);
    await installation.expectAtRest();
  }
  // The running daemon keeps the same path, so the next try finds a model that works.
  writeFileSync(
    join(installation.root, 'scenes'),
    JSON.stringify(scenes((to) => toolStep(SEND, { to }), true)),
  );
  clock.set(installation.now(61 * 60_000));
  await vi.waitUntil(async () => (await messages(next)).some(isAnswer('Raus')), PATIENCE);
  // After at least five failed tries and one that worked, there is one mail, one notice and still
  // one card.
  expect([sent(installation), await waits(), (await cards(next)).length]).toEqual([['Huber'], 1, 1]);
  // The answer replaces the failed ones, and people read it last.
  expect((await messages(next)).filter(({ status }) => status === 'error')).toEqual([]);
  expect((await messages(next)).at(-1)?.text).toBe('Raus');
});

test('a refusal in words is heard before the first use of a later click', async () => {
  const { installation, messages, say, approve } = await withOpenCards(
    (mail) => [
      {
        system: 'Ada',
        prompt: 'Freigegeben: ',
        runs: [['#say Gleich', mail('Huber'), '#say Einmal', mail('Huber'), '#say Raus']],
      },
    ],
    'Huber',
  );
  // This comes after the card but before the click, so the approval is newer than the refusal.
  await say('Nein, nicht schicken! Er hat gerade bezahlt.');
  // The refusal is answered in a turn of its own first. Only then does the click start the run
  // with the two calls.
  await vi.waitUntil(async () => (await messages()).some(isAnswer('Er hat gerade bezahlt')), PATIENCE);
  await approve();
  await vi.waitUntil(async () => (await messages()).some(isAnswer('Raus')), PATIENCE);
  // The run calls the tool twice for the same person, but only one mail goes out: one call gets
  // the refusal quoted back instead.
  expect(sent(installation)).toEqual(['Huber']);
  // The log of the tools holds the text that the agent got in place of a result. If there is none,
  // `refused` is undefined and the expectation fails.
  const [refused] = readFileSync(join(installation.root, 'tools'), 'utf8')
    .split('\n')
    .filter((line) => line.includes('Zwischen der Karte'));
  expect(refused).toContain('Nein, nicht schicken! Er hat gerade bezahlt.');
});

test('each order reaches the agent once, although it is busy, has no quota, and the daemon is killed', async () => {
  const installation = new Installation();
  // The database is filled before any daemon has run, so its folder has to be made here.
  mkdirSync(installation.dataDir);
  const store = new Store(openDb(installation.database));
  store.bootstrap();
  const { agent } = testAgent(store, { name: 'Ada' });
  const chatId = store.chatForAgent(agent.id, OWNER_ID)?.id ?? '';
  const page = { id: 'art_1', agentId: agent.id, chatId, title: 'Bestellungen', path: '/1', bytes: 1 };
  store.createArtifact({ ...page, kind: 'html' });
  // The page needs a live dataset named `orders`, because the webhook below appends to it.
  store.setArtifactLive('art_1', { datasets: { orders: {} } });
  // Close the database before the daemon opens the same file.
  store.db.close();

  const env = envOf(installation, [{ system: '', prompt: 'Schreib dem Kunden', runs: [['#say STILL']] }]);
  const clock = installation.clock(new Date(WEDNESDAY_NOON));
  const options = { env: { ...clock.options.env, ...env } };
  let daemon = await installation.start(options);
  const rule = { when: { webhook: true }, instruction: 'Schreib dem Kunden eine Bestätigung' };
  await ok(daemon, 'POST', '/api/artifacts/art_1/triggers', rule);
  const hook = await ok<ArtifactHookInfo>(daemon, 'PUT', '/api/artifacts/art_1/hook', {
    dataset: 'orders',
    mode: 'append',
  });
  // Keep only the path, because `daemon` is replaced at each restart and orders have to go to the
  // one that runs now.
  const path = new URL(hook.url).pathname;
  let count = 0;
  // The count goes on across all calls, so each order has a number of its own: 12, 9, 9 and 10
  // orders make Nr. 1 to Nr. 40.
  const order = async (times: number) => {
    for (let time = 0; time < times; time++) {
      count += 1;
      // 202 only says that the order is accepted. From here on it must not get lost, whatever
      // happens to the agent or the daemon.
      expect((await daemon.api('POST', path, { order: `Nr. ${count}` })).status).toBe(202);
    }
  };
  const restart = async () => {
    // An agent that is killed between its prompt and its first word gets the same prompt again.
    const starting = "SELECT nr FROM waiting_turns WHERE cause = 'trigger' AND starts > 0 AND begun IS NULL";
    // Wait until no turn is in that state, or a prompt given twice would make the count at the end
    // too high.
    await expect.poll(() => installation.column(starting), PATIENCE).toEqual([]);
    await daemon.kill('SIGKILL');
    // `order`, `say` and `lines` read this variable at each call, so they reach the new daemon.
    daemon = await installation.start(options);
  };
  const say = (...steps: string[]) =>
    ok(daemon, 'POST', `/api/chats/${chatId}/messages`, script('Etwas anderes', ...steps));

  await order(12);
  await restart();
  // Keeps the agent busy for as long as the test likes. Nr. 13 to 21 arrive meanwhile, and the
  // daemon is killed before the pause ends.
  const pause = installation.pause('busy');
  await say(pause.step, '#say Fertig');
  await order(9);
  await restart();
  pause.release();
  // From this message on the agent has no quota, so Nr. 22 to 40 come in while it can't work.
  await say('#fail quota');
  const lines = async () => (await messagesOf(daemon, chatId)).map(({ text }) => text);
  await expect.poll(lines, PATIENCE).toContainEqual(expect.stringContaining('Kontingent'));
  await order(9);
  await expect.poll(lines, PATIENCE).toContainEqual(expect.stringMatching(/^„Bestellungen“ wartet \(/));
  await restart();
  await order(10);
  await restart();
  // People read one notice for the page, not one for each of the 19 orders or each restart.
  expect((await lines()).filter((text) => text.startsWith('„Bestellungen“ wartet'))).toHaveLength(1);
  // Moves the clock on by 70 minutes, after which the waiting orders are expected to reach the
  // agent.
  clock.set(installation.now(70 * 60_000));

  // The prompts also quote the page's data.
  const told = () =>
    prompts(installation).flatMap(
      (prompt) => prompt.match(/(?<=<webhook-[^>]*>\n\{"order":")Nr\. \d+/g) ?? [],
    );
  // A set leaves out repeats, so reaching 40 means that no order was lost.
  await expect.poll(() => new Set(told()).size, { timeout: 120_000, interval: 250 }).toBe(count);
  // The plain list has the same length only if no order was told twice.
  expect(told()).toHaveLength(count);
}, 240_000);
