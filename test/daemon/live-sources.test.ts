/** Live pages that fill themselves and reach outsiders, on a running daemon with an agent that builds them. */

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ServerEvent } from '@norv/shared/events';
import type { Connection } from '@norv/shared/records/apps';
import type { Artifact, ArtifactHookInfo, ArtifactShareInfo } from '@norv/shared/records/artifact';
import type { LiveDataset } from '@norv/shared/records/live';
import type { PairingCode } from '@norv/shared/records/pairing';
import { expect, onTestFinished, test } from 'vitest';
import { startExpo } from '../fakes/services/expo.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { delegateStep, ownToolStep } from '../fakes/steps.ts';
import { answered, expectAnswer, Installation, messagesOf, script } from './installation.ts';
import { hire, ok } from './requests.ts';
import type { TestDaemon } from './start.ts';

/**
 * The three datasets are filled in different ways: `open` from the daemon's own tasks, `stock` by
 * a tool of the connected app, `orders` by the webhook. `pick` takes one field out of the tool's
 * answer, so `{"items":[1,2]}` becomes `[1,2]`.
 */
const SCHEMA = {
  datasets: {
    open: { source: { kind: 'norv', what: 'tasks' } },
    stock: { source: { kind: 'app', tool: 'lager__list', input: { q: 'x' }, pick: 'items' }, every: 300 },
    orders: {},
  },
};

/**
 * The hint marks the tool as one that only reads, which fits the scope `read` that the agents get
 * below.
 */
const LIST = { name: 'list', annotations: { readOnlyHint: true }, run: () => '{"items":[1,2]}' };

function saveStep(content: string): string {
  const input = { title: 'Brett', content, kind: 'html', live: true, schema: SCHEMA };
  return ownToolStep('artifact', input);
}

async function start(more: Record<string, string> = {}) {
  const tools = await startToolServer({ tools: [LIST] });
  // Registered right after the start, so the tool server is also closed when a later step fails.
  onTestFinished(() => tools.close());
  const installation = new Installation();
  // The daemon counts requests by day, so the test must not run over midnight.
  const morning = new Date(Date.now() + 86_400_000).setUTCHours(8, 0, 0, 0);
  // `morning` is a number of milliseconds for 8:00 UTC on the next day, since `setUTCHours`
  // returns a number. Tests add their offsets to it; the largest, 1,200,000, leads to 8:20 and
  // stays within the day.
  const clock = installation.clock(new Date(morning));
  const toolLog = join(installation.root, 'tools');
  const daemon = await installation.start({ env: { ...clock.options.env, FAKE_TOOL_LOG: toolLog, ...more } });
  const { agent, chat } = await hire(daemon, 'Ada');
  const { id } = await ok<Connection>(daemon, 'POST', '/api/apps/connections', {
    name: 'Lager',
    url: tools.url,
  });
  await ok(daemon, 'POST', `/api/apps/connections/${id}/check`);
  const allow = (agentId: string) =>
    ok(daemon, 'PUT', `/api/agents/${agentId}/apps/${id}`, { scope: 'read' });
  await allow(agent.id);
  const save = (content: string) => expectAnswer(daemon, chat.id, `Seite ${content}`, saveStep(content));
  await save('<p>1</p>');
  const [artifact] = await ok<Artifact[]>(daemon, 'GET', '/api/artifacts');
  const path = `/api/artifacts/${artifact?.id}`;
  // Asks the first daemon unless told otherwise, so a test that has restarted has to pass the new
  // one.
  const dataset = (name: string, caller = daemon) => ok<LiveDataset>(caller, 'GET', `${path}/data/${name}`);
  return { installation, clock, morning, daemon, chat, tools, toolLog, allow, save, path, dataset };
}

test('an agent builds a page that shows new tasks at once, and an app after its confirmation', async () => {
  const { installation, clock, morning, daemon, chat, tools, toolLog, allow, save, path, dataset } =
    await start();
  const lines = (await messagesOf(daemon, chat.id)).map(({ text }) => text);
  // Exactly one request for confirmation may appear in the chat.
  expect(lines.filter((text) => text.includes('„stock“ wartet auf deine Bestätigung'))).toHaveLength(1);

  const socket = await daemon.socket();
  // Holds Ben's turn, so that his task stays open while the test looks at the page. It is released
  // at the very end.
  const work = installation.pause('work');
  const { agent: ben } = await hire(daemon, 'Ben');
  await allow(ben.id);
  const brief = ['Los', saveStep('<p>Bens</p>'), work.step].join('\n');
  // Starts to listen before the task is given, or the event could pass unseen. „Angebot“ is the
  // title of the task, so its appearance in a dataset shows that the page got it.
  const filled = socket.next<ServerEvent>(
    (event) => event.type === 'artifact.data' && JSON.stringify(event.dataset?.value).includes('Angebot'),
  );
  await expectAnswer(daemon, chat.id, 'Mache ich', delegateStep(ben.name, 'Angebot', brief));
  await filled;
  // In a task, the daemon tries the source at once, and the agent sees the data that its page will get.
  await expect
    .poll(() => readFileSync(toolLog, 'utf8'))
    .toMatch(/Probeabruf von „stock“ \(Muster.*<app_sample dataset=.*\[1,2\]/);
  // The trial request has already called the tool. The array is emptied in place, so that the
  // counts below begin with the first approval.
  tools.calls.length = 0;

  // The approval sends back the hash of the source as the dataset shows it at that moment, so it
  // is read again for each approval.
  const approve = async (caller: TestDaemon) => {
    const { app } = await dataset('stock', caller);
    return ok<LiveDataset>(caller, 'POST', `${path}/sources/stock/approve`, { hash: app?.hash });
  };
  expect(await approve(daemon)).toMatchObject({ value: [1, 2], app: { state: 'ok' } });
  await save('<p>2</p>');
  clock.set(new Date(morning + 600_000));
  // Saving a new version takes the approval away: the source is paused and its value is gone until
  // somebody approves again.
  expect(await dataset('stock')).toMatchObject({ value: null, app: { state: 'paused' } });
  await daemon.kill('SIGKILL');
  const next = await installation.start(clock.options);
  // Only the first approval has called the tool. Neither the ten minutes on the clock nor the
  // restart may request data for a paused source.
  expect(tools.calls).toHaveLength(1);
  // The second request of the day. A count of 2 after the SIGKILL shows that the first one was
  // stored and not just remembered.
  expect(await approve(next)).toMatchObject({ value: [1, 2], app: { state: 'ok', today: 2 } });
  // The daemon now requests the data on its schedule.
  clock.set(new Date(morning + 1_200_000));
  await expect.poll(() => tools.calls.length).toBe(3);
  work.release();
});

test('a webhook and a link work over the network, and end when the person says so', async () => {
  const { daemon, path, dataset } = await start();
  const { url } = await ok<ArtifactHookInfo>(daemon, 'PUT', `${path}/hook`, {
    dataset: 'orders',
    mode: 'append',
  });
  const call = (address: string) =>
    fetch(address, { method: 'POST', body: '{"id":1}' }).then(({ status }) => status);
  // Two equal bodies are two orders, and both have to be kept.
  expect([await call(url), await call(url)]).toEqual([202, 202]);
  expect((await dataset('orders')).value).toEqual([{ id: 1 }, { id: 1 }]);
  const { url: fresh } = await ok<ArtifactHookInfo>(daemon, 'POST', `${path}/hook/rotate`);
  // After the change the old address is refused at once, while the new one adds the third order
  // that the link shows below.
  expect([await call(url), await call(fresh)]).toEqual([404, 202]);

  const released = { name: 'Halle', datasets: ['open', 'orders'] };
  const { links } = await ok<ArtifactShareInfo>(daemon, 'POST', `${path}/links`, released);
  const [link] = links;
  const read = () => fetch(`${link?.url}/data`);
  expect(await (await read()).json()).toMatchObject({ data: { open: [], orders: [{}, {}, {}] } });
  await ok(daemon, 'PUT', `${path}/live`, { live: false });
  // The link was not removed, but it answers only while the page is live.
  expect((await read()).status).toBe(404);
  const token = link?.url?.split('/').at(-1) ?? '-';
  // The last part of the address is what opens the link, so it may not be written to the log.
  expect(daemon.log()).not.toContain(token);
});

test('a webhook wakes an agent that reads no app data, and new app data ring their person’s phone', async () => {
  const expo = await startExpo();
  onTestFinished(() => expo.close());
  const { clock, morning, daemon, tools, toolLog, path, dataset } = await start({
    ...{ NORV_PUSH: '', NORV_PUSH_URL: expo.url },
  });
  const pairPhone = async (name: string, { secret }: PairingCode) => {
    const pushToken = `ExponentPushToken[phone-of-${name}]`;
    await ok(await daemon.pair({ secret }), 'PUT', '/api/devices/me', { pushToken });
    return pushToken;
  };
  // Two phones are registered, the owner's and Mia's. Hers is the counter-check, as the only
  // notification expected below goes to the owner's.
  const owners = await pairPhone('owner', await ok(daemon, 'POST', '/api/devices/pairing-code'));
  await pairPhone(
    'mia',
    (await ok<{ code: PairingCode }>(daemon, 'POST', '/api/users', { name: 'Mia' })).code,
  );

  const { app } = await dataset('stock');
  await ok(daemon, 'POST', `${path}/sources/stock/approve`, { hash: app?.hash });
  // The approved value `[1,2]` has length 2, which is not above 2. Only the three items from the
  // changed tool fulfil the rule.
  const when = { dataset: 'stock', path: 'length', op: '>', value: 2 };
  await ok(daemon, 'POST', `${path}/push-rules`, { label: 'Viel da', when });
  tools.tools = [{ ...LIST, run: () => '{"items":[1,2,3]}' }];
  clock.set(new Date(morning + 60_000));
  await ok(daemon, 'POST', `${path}/sources/stock/refresh`);
  await expect
    .poll(() => expo.notifications().map(({ to, title, body }) => [to, title, body]), { timeout: 20_000 })
    .toEqual([[owners, 'Brett', 'Viel da: stock.length > 2 ist jetzt erfüllt']]);

  // `start` opened the app only to Ada. Ben has no access to it, so the page that he reads has to
  // withhold `stock`.
  const { chat } = await hire(daemon, 'Ben');
  const read = ownToolStep('artifact', { id: path.split('/').at(-1), read: true });
  const { text: instruction } = script('Lies', read, '#say Bestellung gesehen');
  await ok(daemon, 'POST', `${path}/triggers`, { when: { webhook: true }, agent: 'Ben', instruction });
  const { url } = await ok<ArtifactHookInfo>(daemon, 'PUT', `${path}/hook`, { dataset: 'orders' });
  await fetch(url, { method: 'POST', body: '{"id":"</live_data>"}' });
  await answered(daemon, chat.id, 'Bestellung gesehen');
  // The log has one JSON object per line, and the last one is Ben's reading step. His answer is
  // awaited first, so the step is already there.
  const seen = JSON.parse(readFileSync(toolLog, 'utf8').trim().split('\n').at(-1) ?? '').output;
  expect(seen).toContain('orders (rev 1): {"id":"\\u003c/live_data>"}');
  expect(seen).toContain('stock (rev 2): (App-Daten — für dich nicht freigeschaltet)');
  expect(seen).not.toContain('[1,2,3]');
});
