/** Approvals and a person's words in whole tasks, on a running daemon. */

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isCertainlyRunning, type ProcessIdentity } from '@norv/server/base/processes/identity';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import type { Message } from '@norv/shared/records/message';
import { expect, test, vi } from 'vitest';
import { ownToolStep } from '../fakes/steps.ts';
import { follow, hire, onlyTask, PATIENCE, withStandIn } from './played-tasks.ts';
import { startDaemon, type TestDaemon } from './start.ts';

/** 60 ms, so that every wait has ended before the test decides. */
const SHORT_WAIT = { NORV_WAIT_MIN: '0.001' };
/**
 * Each use of this line asks for the same recipient and text. A step list that plays it twice
 * therefore repeats the identical call, as a run does that takes up its mail again after the
 * decision.
 */
const SEND = `#tool mcp__claude_ai_Mail__send {"to":"ada@example.com","body":"Hallo"}`;
const RESULT = ownToolStep('report_result', { title: 'Fertig', content: 'Erledigt.' });

test('a mail that is changed and approved after the wait goes out once, and the next one asks again', async () => {
  const daemon = await startDaemon({ env: SHORT_WAIT });
  const task = await mockMailTask(daemon);
  // The approval is held back until the task shows that it waits for the person. By then the short
  // wait of the call is over, so the decision has to reach a second run.
  await task.until(({ task }) => task.step === 'wartet auf dich');
  const { id, card } = await task.card('approval');
  // The changed input keeps the card's other fields and replaces the body. The result must later
  // contain this new body, which shows that the changed mail was used and not the first draft.
  const approve = () =>
    daemon.api('POST', `/api/messages/${id}/approve`, { input: { ...card.input, body: 'Erst am Freitag.' } });
  expect((await approve()).status).toBe(200);
  // A card takes one decision. Repeating the same approval must give 409, or one card could send
  // two mails.
  expect((await approve()).status).toBe(409);

  const { messages, steps } = await task.until(({ task }) => task.status === 'done');
  const results = messages.filter(({ card }) => card?.type === 'result');
  expect(results).toMatchObject([{ card: { content: expect.stringContaining('Erst am Freitag.') } }]);
  // One run asked and ended with its wait, the other carried on after the approval, so the steps
  // carry two different run ids.
  expect(new Set(steps.map(({ runId }) => runId)).size).toBe(2);
  const seen = await daemon.api<Message>('POST', `/api/messages/${results[0]?.id}/seen`);
  expect(seen.body.card).toMatchObject({ status: 'seen' });

  await daemon.api('POST', `/api/tasks/${task.id}/message`, { text: 'Noch eine, bitte' });
  // An approval covers one mail. The next request must open a card with another id instead of
  // using up the old decision again.
  expect((await task.card('approval')).id).not.toBe(id);
  expect(daemon.complaints()).toBe('');
});

test("the CEO reviews a task's mail card, and the waiting call gets the person's decision", async () => {
  const daemon = await startDaemon();
  await daemon.api('PUT', '/api/ceo-approvals', { effects: ['communicate'] });
  const task = await mockMailTask(daemon);
  // The mock always leaves the decision to the person.
  await task.until(({ messages }) => messages.some(({ card }) => card?.type === 'approval' && card.ceoNote));
  // The wait above ends once the card has the CEO's note, so the approval can't overtake the
  // review. The empty body approves the mail as it stands.
  await daemon.api('POST', `/api/messages/${(await task.card('approval')).id}/approve`, {});
  const { messages, steps } = await task.until(({ task }) => task.status === 'done');
  // Messages without a card drop out through the empty array. The comparison also checks the
  // length, so a fourth card, such as a second approval, would fail here.
  expect(messages.flatMap(({ card }) => card ?? [])).toMatchObject([
    { type: 'task' },
    { type: 'approval', status: 'approved', ceoNote: expect.stringMatching(/^Empfehlung des CEO/) },
    { type: 'result', title: 'Mail zur Probe' },
  ]);
  // This daemon has the default wait, so the call is still open when the decision comes and the
  // same run finishes the task.
  expect(new Set(steps.map(({ runId }) => runId)).size).toBe(1);
});

test.each(['before the decision', 'before the next run'])(
  'a mail goes out once after a kill %s',
  async (when) => {
    const played = await withStandIn(SHORT_WAIT);
    const pause = played.pause('run');
    // The first run is kept alive for the second case, so that the run after the decision is still queued at the kill.
    const isDecidedFirst = when === 'before the next run';
    // In the first case the empty step lets the first run end by itself, and the task then waits
    // for the person. The steps after `#next` belong to the run that follows the decision.
    const task = await played.startTask(SEND, isDecidedFirst ? pause.step : '', '#next', SEND, RESULT);
    const { id } = await task.card('approval');
    // In both cases the first call has already returned, with an answer that contains PAUSE,
    // before anything is decided or killed. The mail can then go out only through a later run.
    await vi.waitFor(() => expect(played.answers()).toEqual([expect.stringContaining('PAUSE')]), PATIENCE);
    if (isDecidedFirst) await played.daemon.api('POST', `/api/messages/${id}/approve`, {});
    else await task.until(({ task }) => task.step === 'wartet auf dich');

    await played.daemon.kill('SIGKILL');
    // The held run is released after the kill. Released earlier, it could end while the old daemon
    // still lives, and that daemon could start the queued run itself.
    pause.release();
    const daemon = await startDaemon({ env: played.env, dataDir: played.daemon.dataDir });
    expect(played.log('sent')).toEqual([]);
    const again = await daemon.api('POST', `/api/messages/${id}/approve`, {});
    // A decision made before the kill must have survived it, so a second one is refused with 409.
    // Otherwise the card is still open and this approval is the first.
    expect(again.status).toBe(isDecidedFirst ? 409 : 200);
    await follow(daemon, task.id).until(({ task }) => task.status === 'done' || task.status === 'blocked');
    expect(played.log('sent')).toHaveLength(1);
    // The approval may be told to one run only. A second prompt with these words would invite the
    // agent to send the mail again.
    expect(played.prompts().filter((prompt) => prompt.includes('Der Nutzer hat freigegeben'))).toHaveLength(
      1,
    );
  },
);

test('a run that a killed daemon has left has ended before its task goes on', async () => {
  const played = await withStandIn();
  const { dataDir } = played.daemon;
  await played.startTask(played.pause('run').step);
  await vi.waitUntil(() => played.prompts().length === 1, PATIENCE);
  // The lock files hold the identities of processes as JSON. They are read while the first daemon
  // still runs, so the checks below ask about its processes and not about those of the second
  // daemon.
  const left = readdirSync(dataDir)
    .filter((name) => name.startsWith(`${DAEMON_LOCK}.`))
    .map((name): ProcessIdentity => JSON.parse(readFileSync(join(dataDir, name), 'utf8')));
  await played.daemon.kill('SIGKILL');
  // This shows that a run outlives its killed daemon. Without it, the last check would also pass
  // if the kill had ended everything.
  expect(left.some(isCertainlyRunning)).toBe(true);
  await startDaemon({ env: played.env, dataDir });
  expect(left.some(isCertainlyRunning)).toBe(false);
});

test('a message into the task closes both open cards and is read once', async () => {
  const played = await withStandIn();
  const { daemon } = played;
  const task = await played.startTask(
    ownToolStep('ask_question', { question: 'Wohin?' }),
    '#next',
    SEND,
    RESULT,
  );
  await task.card('question');
  await daemon.api('POST', `/api/tasks/${task.id}/pause`);
  await task.until(({ task }) => task.status === 'paused');
  // The first run ends with the pause while its question is still open. Resuming plays the steps
  // after `#next`, which adds the approval card, so two cards are open when the message comes.
  await daemon.api('POST', `/api/tasks/${task.id}/resume`);
  await task.card('approval');

  await daemon.api('POST', `/api/tasks/${task.id}/message`, { text: 'Ruf lieber an' });
  const { messages } = await task.until(({ task }) => task.status === 'done');
  expect(messages.flatMap(({ card }) => (card && 'instead' in card ? card.status : []))).toEqual([
    'answered',
    'rejected',
  ]);
  expect(played.log('sent')).toEqual([]);
  // The words may arrive in a tool's answer or in the prompt of a run. Both are searched together,
  // so the count of one also rules out that they arrive by both ways.
  const read = [...played.answers(), ...played.prompts()];
  expect(read.filter((text) => text.includes('Ruf lieber an'))).toHaveLength(1);
});

test("a message passed on from the chat arrives with a tool's result, and delays the task's result until it is read", async () => {
  const played = await withStandIn();
  const [first, second] = [played.pause('first'), played.pause('second')];
  const step = (text: string) => ownToolStep('report_step', { text });
  // The result is reported twice on purpose: the first call is answered with words that are still
  // unread, and the second one completes the task.
  const task = await played.startTask(step('Eins'), first.step, step('Zwei'), second.step, RESULT, RESULT);
  const { chatId } = (await task.until(({ task }) => task.step === 'Eins')).task;
  // The part after the dashes is the step that passes the words on to the task. Waiting for the
  // matching entry among the task's steps makes sure that the words have arrived before a pause is
  // released.
  const passOn = async (words: string) => {
    const text = `${words}\n---\n${ownToolStep('continue_task', { task_id: task.id })}`;
    await played.daemon.api('POST', `/api/chats/${chatId}/messages`, { text });
    await task.until(({ steps }) => steps.some(({ summary }) => summary.startsWith(`Ergänzung: „${words}`)));
  };

  await passOn('nur die letzten drei Monate');
  first.release();
  // The second `report_step` must have been answered before more words are passed on. Otherwise it
  // could pick up both additions, and none would be left to hold back the result.
  await vi.waitFor(() => expect(played.answers('report_step')).toHaveLength(2), PATIENCE);
  await passOn('und in Euro');
  second.release();
  const { messages } = await task.until(({ task }) => task.status === 'done');

  expect(played.answers('report_step')[1]).toContain('Der Nutzer ergänzt: „nur die letzten drei Monate');
  expect(played.answers('report_result')).toEqual([
    expect.stringContaining('Der Nutzer ergänzt: „und in Euro'),
    expect.not.stringContaining('ergänzt'),
  ]);
  expect(messages.filter(({ card }) => card?.type === 'result')).toHaveLength(1);
});

/** With the mock runtime, an agent on Codex hands a request to a task of its own. */
async function mockMailTask(daemon: TestDaemon) {
  const { chat } = await hire(daemon, 'Paula', { harness: 'codex' });
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, {
    text: 'Schreib eine Mail an kunde@example.com',
  });
  return onlyTask(daemon);
}
