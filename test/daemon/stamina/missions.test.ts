/*
 * Checks that missions finish after the daemon is stopped in the middle of them. A first daemon
 * stores one proposed plan per kill and is then killed itself. Each plan is applied on a daemon
 * with the mock runtime, which is killed after a random pause and started again on the same
 * installation. The restarted daemon has to bring the mission to its end, and the database must
 * then hold exactly one task per step.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Chat } from '@norv/shared/records/chat';
import type { Mission, MissionView } from '@norv/shared/records/mission';
import { expect, test } from 'vitest';
import { expectAnswer, Installation } from '../installation.ts';
import { hire, ok } from '../requests.ts';
import { LONG_RUN, seededRandom } from './run-options.ts';

const KILLS = LONG_RUN ? 40 : 4;
const LIMIT_PER_KILL_MS = 30_000;
/** About how long the mock takes for such a mission. */
const MISSION_MS = 900;

/**
 * The title is also the key, and the names in "after" are the keys of steps that must come first.
 */
const step = (title: string, agent: string, ...after: string[]) => {
  return { key: title, title, brief: `Denk über ${title} nach`, agent, after };
};

// Leaves room for two more than the kills, so the short run gets 6 × 30 s = 180 s.
test(`missions survive ${KILLS} stops and kills, with one task for each step`, {
  timeout: (KILLS + 2) * LIMIT_PER_KILL_MS,
}, async () => {
  const installation = new Installation();
  const random = seededRandom();
  const planner = await installation.start();
  await hire(planner, 'Ada', { level: 'L0' });
  await hire(planner, 'Ben', { level: 'L0' });
  for (let at = 0; at < KILLS; at++) {
    // Steps a, b and c can start at once, d needs a and b, and e needs d. Every second mission has
    // a checkpoint at d. The number in the titles keeps them unique across missions, which the
    // count of tasks by title relies on.
    const steps = [
      step(`a${at}`, 'Ada'),
      step(`b${at}`, 'Ben'),
      step(`c${at}`, 'Ada'),
      { ...step(`d${at}`, 'Ben', `a${at}`, `b${at}`), checkpoint: at % 2 === 1 },
      step(`e${at}`, 'Ben', `d${at}`),
    ];
    const plan = JSON.stringify({ goal: `Ziel ${at}`, criteria: ['fertig'], steps });
    const chat = await ok<Chat>(planner, 'POST', '/api/ceo/chats');
    await expectAnswer(planner, chat.id, `Plan ${at}`, `#tool mcp__norv__propose_plan ${plan}`);
  }
  await planner.kill();

  const onMock = { env: { NORV_RUNTIME: 'mock' } };
  let daemon = await installation.start(onMock);
  const missions = await ok<MissionView[]>(daemon, 'GET', '/api/missions');
  expect(missions).toHaveLength(KILLS);
  for (const { id, messageId } of missions) {
    await ok(daemon, 'POST', `/api/messages/${messageId}/plan`, { decision: 'apply' });
    // The pause spans a whole mission, so the kill can hit any step, or come before the first or
    // after the last.
    await sleep(random.between(0, MISSION_MS));
    await daemon.kill(random.pick(['SIGKILL', 'SIGTERM']));
    daemon = await installation.start(onMock);
    const mission = () => ok<Mission>(daemon, 'GET', `/api/missions/${id}`);
    const settled = { timeout: LIMIT_PER_KILL_MS };
    // A mission with a checkpoint stops at "waiting" until someone answers, so polling for "done"
    // alone would time out.
    await expect.poll(async () => (await mission()).status, settled).toMatch(/done|waiting/);
    if ((await mission()).status === 'waiting') {
      const sql = `SELECT id FROM messages WHERE json_extract(card, '$.missionId') = ? AND json_extract(card, '$.kind') = 'checkpoint'`;
      const [question] = installation.column(sql, id);
      await ok(daemon, 'POST', `/api/messages/${question}/mission`, { decision: 'continue' });
      await expect.poll(async () => (await mission()).status, settled).toBe('done');
    }
    for (const { title } of (await mission()).steps) {
      // No row means that a step was lost, and two mean that the restart created its task again.
      expect(installation.column('SELECT id FROM tasks WHERE title = ?', title), title).toHaveLength(1);
    }
  }
  installation.expectUndamaged();
});
