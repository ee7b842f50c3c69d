/** Whether the agent of a task reads what the person has said where the task was ordered, before it sends anything. */

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppState } from '@norv/shared/records/state';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startSpeech } from '../fakes/services/speech.ts';
import { ownToolStep, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { openCall } from './call.ts';
import { follow, hire, onlyTask, PATIENCE, withStandIn } from './played-tasks.ts';
import { ok } from './requests.ts';
import { startDaemon } from './start.ts';

const SEND = toolStep('mcp__claude_ai_Mail__send', { to: 'ada@example.com', body: 'Hallo' });
const RESULT = ownToolStep('report_result', { title: 'Fertig', content: 'Erledigt.' });

test('a mail that was refused in the chat of the order goes out only if its agent still wants it', async () => {
  const played = await withStandIn({ NORV_WAIT_MIN: '0.001' });
  // The first run asks for the mail and ends without a decision. In the second run, the first SEND
  // gets the person's words as its answer, and the SEND after `#say` is the agent's renewed wish,
  // which goes out.
  const task = await played.startTask(SEND, '#next', SEND, '#say Moment', SEND, RESULT);
  const { id } = await task.card('approval');
  await task.until(({ task }) => task.step === 'wartet auf dich');
  const { agents, chats } = await ok<AppState>(played.daemon, 'GET', '/api/state');
  const ben = agents.find(({ name }) => name === 'Ben')?.id;
  const chatId = chats.find(({ agentId }) => agentId === ben)?.id;
  const text = 'Nein, nicht schicken! Sie hat sie schon.';
  await ok(played.daemon, 'POST', `/api/chats/${chatId}/messages`, { text });
  // The kill comes right after the message, so the next daemon has to find the unread words in the
  // data folder.
  await played.daemon.kill('SIGKILL');

  const daemon = await startDaemon({ env: played.env, dataDir: played.daemon.dataDir });
  // The card can still be approved after the refusal in the chat. This makes the case strict: even
  // with an approval, the first call must deliver the words before a mail goes out.
  await ok(daemon, 'POST', `/api/messages/${id}/approve`, {});
  await follow(daemon, task.id).until(({ task }) => task.status === 'done');
  expect(played.answers('Mail__send').filter((answer) => answer.includes(text))).toHaveLength(1);
  expect(played.log('sent')).toHaveLength(1);
});

test('the task of a colleague reads what is said in the call that has ordered it, also after a kill', async () => {
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  const scenes = join(scratchFolder('norv-scenes-'), 'scenes');
  const played = await withStandIn({ NORV_OPENAI_URL: speech.url, FAKE_SCENES: scenes });
  const { daemon } = played;
  const pause = played.pause('run');
  // The first run is held at the pause and never gets to a mail. After the kill, the next run
  // plays the rest: one SEND that is answered with the words, one that asks for approval, and the
  // result.
  const description = [pause.step, '#next', SEND, SEND, RESULT].join('\n');
  const handOff = ownToolStep('hand_off', { to: 'Emil', reason: 'Er schreibt Rechnungen.' });
  const createTask = ownToolStep('create_task', { title: 'Rechnung', description });
  // The daemon already knows the path of this file, but it is written before the call is opened,
  // so the scenes are there for the first run of the call.
  writeFileSync(
    scenes,
    JSON.stringify([
      { system: '', prompt: '<call>', runs: [[handOff], ['#say Gut.']] },
      { system: '', prompt: 'Schick Müller', runs: [[createTask]] },
    ]),
  );
  await ok(daemon, 'PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
  await hire(daemon, 'Emil', { connectors: ['Mail'] });
  const { agent } = await hire(daemon, 'Ada');

  const phone = openCall(daemon.url, agent.id, speech);
  onTestFinished(() => phone.close());
  await phone.next('turn-end');
  phone.say('Schick Müller die Rechnung.');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  const task = await onlyTask(daemon);
  // The task's prompt must exist before the next sentence is spoken. Otherwise the words could
  // already be part of it, and no tool's answer would have to bring them.
  await vi.waitUntil(() => played.prompts().length === 1, PATIENCE);
  phone.say('Ach, die hat er schon.');
  await phone.next('turn-end', ({ turn }) => turn === 2);
  phone.send({ type: 'hang-up' });
  await phone.closed;
  await daemon.kill('SIGKILL');
  // Released after the kill, so that the old daemon can't take the task any further.
  pause.release();

  const next = await startDaemon({ env: played.env, dataDir: daemon.dataDir });
  const { id } = await follow(next, task.id).card('approval');
  // There is one answer so far, since the second call still waits for the approval. It names the
  // agent to whom the words were said.
  expect(played.answers('Mail__send')).toEqual([
    expect.stringContaining('- (an Ada) Ach, die hat er schon.'),
  ]);
  await ok(next, 'POST', `/api/messages/${id}/approve`, {});
  await follow(next, task.id).until(({ task }) => task.status === 'done');
  expect(played.log('sent')).toHaveLength(1);
});
