import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { MissionView } from '@norv/shared/records/mission';
import { expect, test } from 'vitest';
import { ownToolStep } from '../fakes/steps.ts';
import { expectAnswer, Installation, messagesOf } from './installation.ts';
import { hire, ok } from './requests.ts';
import type { TestDaemon } from './start.ts';

/** The text of a result that its review accepts: the stand-in reads its answer from the end of the prompt. */
const GOOD = 'Fertig.\n---\n#say {"passed":true,"summary":"Gut.","issues":[]}';
const report = ownToolStep('report_result', { title: 'Liste', content: GOOD });

async function begin(daemon: TestDaemon, steps: object[]) {
  const chat = await ok<Chat>(daemon, 'POST', '/api/ceo/chats');
  const plan = JSON.stringify({ goal: 'Umzug', criteria: ['Alles steht'], steps });
  await expectAnswer(daemon, chat.id, 'Ein Plan', `#tool mcp__norv__propose_plan ${plan}`);
  const [mission] = await ok<MissionView[]>(daemon, 'GET', '/api/missions');
  await ok(daemon, 'POST', `/api/messages/${mission?.messageId}/plan`, { decision: 'apply' });
  const checks = async (daemon: TestDaemon) =>
    (await messagesOf(daemon, chat.id)).filter(({ card }) => card?.type === 'mission-check');
  return {
    status: async (daemon: TestDaemon) =>
      (await ok<MissionView>(daemon, 'GET', `/api/missions/${mission?.id}`)).status,
    checks,
    /** Waits for an open question of this kind and answers it. */
    answer: async (daemon: TestDaemon, kind: string, body: object) => {
      const isOpen = ({ card }: Message) =>
        card?.type === 'mission-check' && card.kind === kind && card.status === 'open';
      await expect.poll(async () => (await checks(daemon)).some(isOpen), { message: kind }).toBe(true);
      const question = (await checks(daemon)).find(isOpen);
      await ok(daemon, 'POST', `/api/messages/${question?.id}/mission`, body);
    },
  };
}

test("after a kill during replanning, a mission is planned again with the person's wish", async () => {
  const installation = new Installation();
  const env = { FAKE_LOG: join(installation.root, 'starts') };
  const daemon = await installation.start({ env });
  await hire(daemon, 'Ada', { level: 'L0' });
  const mission = await begin(daemon, [
    { key: 'a', title: 'Liste', brief: report, agent: 'Ada', checkpoint: true },
  ]);
  const pause = installation.pause('planning');
  const again = {
    action: 'replan',
    reason: 'Gern.',
    steps: [{ key: 'b', title: 'Preise', brief: report, agent: 'Ada' }],
  };
  const wish = `Mit Preisen\n---\n${pause.step}\n#say ${JSON.stringify(again)}`;
  await mission.answer(daemon, 'checkpoint', { decision: 'change', text: wish });
  const planned = () =>
    existsSync(env.FAKE_LOG)
      ? readFileSync(env.FAKE_LOG, 'utf8').split('Hinweis des Auftraggebers: Mit Preisen').length - 1
      : 0;
  await expect.poll(planned).toBe(1);
  await daemon.kill('SIGKILL');
  pause.release();

  const next = await installation.start({ env });
  await expect.poll(() => mission.status(next)).toBe('done');
  expect(planned()).toBe(2);
  expect(installation.column('SELECT title FROM tasks ORDER BY created')).toEqual(['Liste', 'Preise']);
});

test.each([
  ['ends a wait', '10'],
  ['comes after the run', '0'],
])(
  'an answer that %s reaches the step after a hold at the cost limit and a restart',
  async (_name, waitMin) => {
    const installation = new Installation();
    const env = { FAKE_LOG: join(installation.root, 'starts'), NORV_WAIT_MIN: waitMin };
    const daemon = await installation.start({ env });
    const { chat } = await hire(daemon, 'Ada', { level: 'L0' });
    await expectAnswer(daemon, chat.id, 'Teuer', '#tokens 900000 90000');
    const ask = ownToolStep('ask_question', { question: 'Welche Farbe?' });
    const mission = await begin(daemon, [
      { key: 'a', title: 'Liste', brief: [ask, '#say Bis dann', '#next', report].join('\n'), agent: 'Ada' },
    ]);
    const questions = () =>
      installation.column(
        "SELECT id FROM messages WHERE json_valid(card) AND json_extract(card, '$.type') = 'question'",
      );
    await expect.poll(questions).toHaveLength(1);
    if (waitMin === '0') await installation.expectAtRest();
    await ok(daemon, 'PUT', '/api/budget-settings', { enabled: true, monthlyEur: 0.01 });
    await ok(daemon, 'POST', `/api/messages/${questions()[0]}/answer`, { answer: 'Lindgrün' });
    await expect.poll(() => installation.column('SELECT status FROM tasks')).toEqual(['paused']);
    await daemon.kill('SIGKILL');

    const next = await installation.start({ env });
    await ok(next, 'PUT', '/api/budget-settings', { enabled: true, monthlyEur: 50 });
    await mission.answer(next, 'budget', { decision: 'continue' });
    await expect.poll(() => mission.status(next)).toBe('done');
    expect(await mission.checks(next)).toHaveLength(1);
    expect(readFileSync(env.FAKE_LOG, 'utf8')).toContain('Lindgrün');
  },
);
