/*
 * Ends a daemon by a signal during or shortly after a voice call, starts another on the same data
 * folder and reads from the chat what has survived. The first test looks at the conversation
 * itself, the second at an order that was still being carried out. SIGTERM lets the daemon finish
 * its records, while SIGKILL leaves only what it had saved by then. Both tests therefore wait
 * before a SIGKILL.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { expect, it, onTestFinished } from 'vitest';
import { startSpeech } from '../fakes/services/speech.ts';
import { pauseAt } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { openCall } from './call.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

it.each(['SIGTERM', 'SIGKILL'] as const)(
  'keeps a conversation that a %s ends, and answers in the chat afterwards',
  async (signal) => {
    const speech = await startSpeech();
    onTestFinished(() => speech.close());
    const env = { ...WITH_COMMAND_LINE, NORV_OPENAI_URL: speech.url };
    const first = await startDaemon({ env });
    await first.api('PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
    const { agent, chat } = (
      await first.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' })
    ).body;

    const phone = openCall(first.url, agent.id, speech);
    expect(await phone.next('ready')).toMatchObject({ chatId: chat.id, hint: null });
    await phone.next('turn-end');
    for (const turn of [1, 2, 3]) {
      phone.say(`Frage ${turn}?\n---\n#say Das ist die Antwort ${turn}. Sie hat noch einen zweiten Satz.`);
      await phone.next('sound', (sound) => sound.turn === turn);
      // The end of the third turn is not awaited, so the signal arrives while that answer is still
      // under way. This is why the pattern below asks for the third question but not for its
      // answer.
      if (turn < 3) await phone.next('turn-end', (end) => end.turn === turn);
    }
    // A running call is saved about every second.
    if (signal === 'SIGKILL') await sleep(1500);
    await first.kill(signal);

    const second = await startDaemon({ env, dataDir: first.dataDir });
    // The whole conversation is one message with a call card. Any further message would land in
    // `others`, which must be empty.
    const [call, ...others] = await messages(second, chat.id);
    expect(others).toEqual([]);
    expect(call?.card).toMatchObject({ type: 'call' });
    expect(call?.text).toMatch(
      /Frage 1\?[\s\S]*Antwort 1\.[\s\S]*Frage 2\?[\s\S]*Antwort 2\.[\s\S]*Frage 3\?/,
    );
    // The costs of the call must survive too, not only its words.
    expect(call?.costEur).toBeGreaterThan(0);
    // An ordinary message shows that the agent is usable again after the restart and isn't stuck
    // in the lost call.
    await second.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Noch da?\n---\n#say Noch da' });
    await expect
      .poll(async () => (await messages(second, chat.id)).at(-1))
      .toMatchObject({ author: 'agent', status: 'done', text: 'Noch da' });
  },
);

/**
 * What both rows with SIGTERM expect: the answer keeps the words that were already said and is
 * marked as cancelled.
 */
const cutOff = { text: expect.stringMatching(/^Ich fange an\./), status: 'cancelled' };

// After a SIGKILL nothing could mark the answer, so a system message reports the unfinished order
// instead. Whether the person had hung up before makes no difference after a SIGTERM.
it.each([
  ['a SIGTERM after the call', 'SIGTERM', true, cutOff],
  ['a SIGTERM during the call', 'SIGTERM', false, cutOff],
  [
    'a SIGKILL during the call',
    'SIGKILL',
    false,
    { author: 'system', text: expect.stringMatching(/nicht erledigt/) },
  ],
] as const)('shows in the chat which order %s has cut off', async (_when, signal, hangsUp, shown) => {
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  const home = scratchFolder('norv-call-');
  const env = { ...WITH_COMMAND_LINE, NORV_OPENAI_URL: speech.url, FAKE_HOME: home };
  const first = await startDaemon({ env });
  await first.api('PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
  const { agent, chat } = (
    await first.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' })
  ).body;
  const phone = openCall(first.url, agent.id, speech);
  await phone.next('turn-end');
  // Nothing releases this pause, so the order can't finish before the signal. The words before it
  // show the test when the order has begun.
  phone.say(`Leg die Rechnung an.\n---\n#say Ich fange an.\n${pauseAt(join(home, 'hold')).step}`);
  await phone.next('text', ({ role, text }) => role === 'agent' && text.startsWith('Ich fange'));
  if (hangsUp) {
    phone.send({ type: 'hang-up' });
    await phone.closed;
    // After the hang-up the order lives on as a message of its own behind the record of the call,
    // and it is still streaming when the signal comes.
    expect(await messages(first, chat.id)).toMatchObject([
      { text: expect.stringContaining('Nutzer: Leg die Rechnung an.') },
      { text: expect.stringMatching(/^Ich fange an\./), status: 'streaming' },
    ]);
  }
  // A running call is saved about every second.
  if (signal === 'SIGKILL') await sleep(1500);
  await first.kill(signal);
  const second = await startDaemon({ env, dataDir: first.dataDir });
  // The arrays must have the same length, so the chat holds the call and exactly one trace of the
  // order.
  expect(await messages(second, chat.id)).toMatchObject([{ card: { type: 'call' } }, shown]);
});

async function messages(daemon: TestDaemon, chatId: string): Promise<Message[]> {
  return (await daemon.api<Message[]>('GET', `/api/chats/${chatId}/messages`)).body;
}
