/** Tests of cards that people decide after the calls have stopped waiting. */

import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { deferred } from '@norv/server/base/async/deferred';
import type { TaskDetails } from '@norv/shared/api/tasks';
import type { Connection } from '@norv/shared/records/apps';
import type { Message } from '@norv/shared/records/message';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { ownToolStep, pauseAt, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { isAnswer } from './installation.ts';
import { hire, PATIENCE, withStandIn } from './played-tasks.ts';
import { ok } from './requests.ts';
import { type Caller, startDaemon } from './start.ts';

/** 60 ms, so that every wait has ended before the test decides. */
const SHORT_WAIT = { NORV_WAIT_MIN: '0.001' };
const mail = (to: string) => toolStep('mcp__claude_ai_Mail__send', { to });
/**
 * An approved card no longer counts as open, and a message without a card yields false.
 */
const isOpen = ({ card }: Message) => card?.type === 'approval' && card.status === 'open';

/**
 * Checks the status itself, so a refused approval fails here and not as a timeout in a later wait.
 */
async function approve(daemon: Caller, { id }: Message): Promise<void> {
  expect((await daemon.api('POST', `/api/messages/${id}/approve`, {})).status).toBe(200);
}

// The `#next` marks split the script into three runs: the first asks for Huber, the second for
// Maier, and the third repeats both calls and reports. As the waits end after 60 ms, the first two
// runs finish without a decision, and only the third may send.
test('two mails of a task go out once each, in one run after both approvals', async () => {
  const played = await withStandIn(SHORT_WAIT);
  const task = await played.startTask(
    mail('Huber'),
    '#next',
    mail('Maier'),
    '#next',
    mail('Huber'),
    mail('Maier'),
    ownToolStep('report_result', { title: 'Post', content: 'Erledigt.' }),
  );
  // Demands the exact number of open cards, so the wait for two cannot end on the state that the
  // wait for one has just seen.
  const waitsWith = (cards: number) => (details: TaskDetails) =>
    details.task.step === 'wartet auf dich' && details.messages.filter(isOpen).length === cards;
  await task.until(waitsWith(1));
  // Resumes without deciding the first card. It stays open while the second run adds its own,
  // which gives the two cards awaited next.
  await played.daemon.api('POST', `/api/tasks/${task.id}/resume`);
  const { messages } = await task.until(waitsWith(2));
  for (const card of messages.filter(isOpen)) await approve(played.daemon, card);
  await task.until(({ task }) => task.status === 'done');
  // The arrays must also agree in length, so a repeated mail would fail here, as would Maier
  // before Huber.
  expect(played.log('sent')).toMatchObject([{ input: { to: 'Huber' } }, { input: { to: 'Maier' } }]);
  // One prompt each for the start, the resume and the run after the approvals. A separate run for
  // each approval would make it four.
  expect(played.prompts()).toHaveLength(3);
});

test('a mail of a chat goes out once, also if the daemon is killed while the agent thinks about it', async () => {
  const scenes = join(scratchFolder('norv-late-decisions-'), 'scenes');
  const played = await withStandIn({ ...SHORT_WAIT, FAKE_SCENES: scenes });
  const { chat } = await hire(played.daemon, 'Ada', { connectors: ['Mail'] });
  const pause = played.pause('thinking');
  // The run pauses between its first words and the mail. That gives the test a moment in which the
  // approval is already in use but nothing has been sent.
  const run = ['#say Moment', pause.step, mail('Huber'), '#say Erledigt'];
  // The posted message carries its own steps, but the run after the approval begins with a prompt
  // of the daemon. Its steps therefore come from this scene, and the run after the restart takes
  // them again.
  writeFileSync(scenes, JSON.stringify([{ system: 'Ada', prompt: 'Freigegeben: ', runs: [run] }]));
  const path = `/api/chats/${chat.id}/messages`;
  const messages = async (daemon: Caller) => (await daemon.api<Message[]>('GET', path)).body;
  // The author matters because the posted script itself contains `#say Warte`. The status is left
  // out, so that „Moment“ is found while its run is still paused.
  const says = (text: string) => async (daemon: Caller) =>
    (await messages(daemon)).some(({ author, text: said }) => author === 'agent' && said.includes(text));

  await played.daemon.api('POST', path, { text: `Schreib Huber\n---\n${mail('Huber')}\n#say Warte` });
  await vi.waitUntil(() => says('Warte')(played.daemon), PATIENCE);
  const [card] = (await messages(played.daemon)).filter(isOpen);
  await approve(played.daemon, card as Message);
  await vi.waitUntil(() => says('Moment')(played.daemon), PATIENCE);
  // The kill has to come before the release, or the first run could still send the mail. Without
  // the release, the repeated run would stop at the same pause.
  await played.daemon.kill('SIGKILL');
  pause.release();

  const daemon = await startDaemon({ env: played.env, dataDir: played.daemon.dataDir });
  await vi.waitUntil(() => says('Erledigt')(daemon), PATIENCE);
  // „Erledigt“ follows the mail step in the script, so the mail has been handled by now. The
  // repeated call has used the approval already given, and no second card was opened.
  expect(played.log('sent')).toHaveLength(1);
  expect((await messages(daemon)).filter(isOpen)).toEqual([]);
});

test('the card of a sent note says what became of it after a stop and after a kill, and the agent knows it', async () => {
  const scenes = join(scratchFolder('norv-late-decisions-'), 'scenes');
  const knows = (prompt: string, ...steps: string[]) => ({ system: 'Ada', prompt, runs: [steps] });
  const thinking = pauseAt(join(dirname(scenes), 'thinking'));
  // Each answer is tied to a phrase in the daemon's prompt, so the words of the answer prove what
  // the agent was told about the note.
  writeFileSync(
    scenes,
    JSON.stringify([
      knows('Sie wurde noch ausgeführt', '#say Ist raus'),
      knows('Ob sie ausgeführt wurde, ist nicht bekannt', '#say Weiß ich nicht', thinking.step),
    ]),
  );
  // The tool's call hangs until the test resolves this, which lets the test stop the agent while
  // the note is under way.
  const sent = deferred<string>();
  const tools = [{ name: 'send_note', run: () => sent.promise }];
  const server = await startToolServer({ tools });
  onTestFinished(() => server.close());
  const played = await withStandIn({ FAKE_SCENES: scenes });
  // The helpers below read this variable at each call, so they reach the new daemon once it is
  // reassigned after the kill.
  let { daemon } = played;
  const { agent, chat } = await hire(daemon, 'Ada');
  const app = await ok<Connection>(daemon, 'POST', '/api/apps/connections', {
    name: 'Notiz',
    url: server.url,
  });
  await ok(daemon, 'POST', `/api/apps/connections/${app.id}/check`);
  await ok(daemon, 'PUT', `/api/agents/${agent.id}/apps/${app.id}`, { scope: 'all' });

  const path = `/api/chats/${chat.id}/messages`;
  const messages = () => ok<Message[]>(daemon, 'GET', path);
  const say = (text: string) => ok(daemon, 'POST', path, { text });
  const answered = (words: string, times = 1) =>
    expect.poll(async () => (await messages()).filter(isAnswer(words)).length, PATIENCE).toBe(times);
  // Looks at the newest approval card, so after the second note it no longer reports on the first.
  const outcome = async () => {
    const card = (await messages()).findLast(({ card }) => card?.type === 'approval')?.card;
    return card?.type === 'approval' ? card.outcome : null;
  };
  // Returns as soon as the server has received the call, not when the call is answered. The caller
  // can then stop or kill in between.
  const sendNote = async (text: string) => {
    const calls = server.calls.length;
    await say(`Schick ${text}\n---\n${toolStep('mcp__apps__notiz__send_note', { text })}`);
    await approve(
      daemon,
      (await vi.waitUntil(async () => (await messages()).find(isOpen), PATIENCE)) as Message,
    );
    await vi.waitUntil(() => server.calls.length > calls, PATIENCE);
  };

  await sendNote('Eins');
  await say('/stopp');
  await vi.waitUntil(async () => (await messages()).some(({ status }) => status === 'cancelled'), PATIENCE);
  await expect.poll(outcome, PATIENCE).toBe('unknown');
  await say('Ging sie noch raus?');
  // Compares only the text, because the pause behind these words keeps the message from being
  // done. `answered` would wait in vain until the release.
  await vi.waitUntil(async () => (await messages()).some(({ text }) => text === 'Weiß ich nicht'), PATIENCE);
  // The late result turns the card from `unknown` to `done`, although the run that made the call
  // was stopped long before. Only then can the next question get „Ist raus“.
  sent.resolve('Gesendet');
  await expect.poll(outcome, PATIENCE).toBe('done');
  thinking.release();
  await answered('Weiß ich nicht');
  await say('Ist sie raus?');
  await answered('Ist raus');

  // The first promise is already resolved and would answer the second note at once. This one never
  // settles, so the kill surely hits an open call.
  tools[0] = { name: 'send_note', run: () => new Promise<string>(() => {}) };
  await sendNote('Zwei');
  await daemon.kill('SIGKILL');
  daemon = await startDaemon({ env: played.env, dataDir: daemon.dataDir });
  await expect.poll(outcome, PATIENCE).toBe('unknown');
  await say('Und die zweite?');
  await answered('Weiß ich nicht', 2);
  // One call for each note: neither the stop, the restart nor the questions sent one again.
  expect(server.calls).toHaveLength(2);
});

test('after a kill, the daemon knows which wishes have arrived, and older ones change nothing', async () => {
  const played = await withStandIn();
  let { daemon } = played;
  // A wish stays valid for five seconds from its creation, and `ageMs` says how long ago it was
  // made.
  const wish = (id: string, ageMs = 0) => ({ wish: { id, until: Date.now() + 5000, age: ageMs } });
  const hour = 3_600_000;
  const pause = played.pause('working');
  const task = await played.startTask(mail('Huber'), pause.step);
  const card = await task.card('approval');
  const approvePath = `/api/messages/${card.id}/approve`;
  expect((await daemon.api('POST', approvePath, wish('approval'))).status).toBe(200);
  await vi.waitUntil(() => played.log('sent').length === 1, PATIENCE);
  const steer = async (action: string, body: object) =>
    (await daemon.api('POST', `/api/tasks/${task.id}/${action}`, body)).status;
  expect(await steer('pause', wish('pause'))).toBe(200);
  await task.until(({ task }) => task.status === 'paused');
  await daemon.kill('SIGKILL');

  daemon = await startDaemon({ env: played.env, dataDir: daemon.dataDir });
  // After hours without a line, the page only asks whether the approval has arrived.
  const late = { wish: { id: 'approval', until: 0, age: 3 * hour } };
  // The limit of 0 has long passed, yet the answer is 200 with the approved card, since the new
  // daemon recognises the id.
  expect(await daemon.api('POST', approvePath, late)).toMatchObject({
    status: 200,
    body: { card: { status: 'approved' } },
  });
  // The repeated pause has a known id and is confirmed again. The resume is new and still within
  // its limit, but an hour old and thus older than the pause, so it gets 409 and the task stays
  // paused.
  expect([await steer('pause', wish('pause')), await steer('resume', wish('resume', hour))]).toEqual([
    200, 409,
  ]);
  expect((await daemon.api<TaskDetails>('GET', `/api/tasks/${task.id}`)).body.task.status).toBe('paused');
  expect(played.log('sent')).toHaveLength(1);
  pause.release();
});
