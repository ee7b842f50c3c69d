/*
 * Tests how the stored steps of a mission become the list on the card, and how the total cost
 * follows from that list. The cases cover numbering and finding agents, the status and cost taken
 * from tasks, and the labels after a stop.
 */
import type { MissionStepView, MissionView } from '@norv/shared/records/mission';
import { expect, test } from 'vitest';
import { anAgent, aTask } from '../../../../test/fakes/records.ts';
import { missionCost, shownSteps } from './mission-texts.ts';

/**
 * The id doubles as the title, and `fields` comes last so that it overrides the defaults.
 */
const step = (id: string, fields: Partial<MissionStepView> = {}): MissionStepView => ({
  id,
  title: id,
  agentId: 'agt_1',
  agentName: 'Emil',
  dependsOn: [],
  checkpoint: false,
  status: 'pending',
  taskId: null,
  attempts: 0,
  summary: null,
  hint: null,
  costEur: 0,
  ...fields,
});

// The tested functions use only these fields of a mission.
const mission = (costEur: number, steps: MissionStepView[]) => ({ costEur, steps }) as MissionView;

test('the steps of a plan are numbered without those that were replaced', () => {
  // Without 'a', the numbers are b = 1, c = 2, d = 3 and e = 4. The dependencies of 'd' give 2 for
  // 'c', nothing for 'a' and 1 for 'b', sorted to [1, 2]. The name ' lena ' finds 'Lena' because
  // spaces and case are ignored, while nobody is called 'Tom'.
  const plan = mission(0, [
    step('a', { status: 'dropped' }),
    step('b', { dependsOn: ['a'] }),
    step('c', { dependsOn: ['a'] }),
    step('d', { dependsOn: ['c', 'a', 'b'], agentId: null, agentName: ' lena ' }),
    step('e', { agentId: null, agentName: 'Tom' }),
  ]);
  const agents = [anAgent({ id: 'agt_1', name: 'Emil' }), anAgent({ id: 'agt_2', name: 'Lena' })];
  const shown = shownSteps(plan, { agents, tasks: [] }, []);
  expect(shown.map(({ step: { id }, after, agent }) => [id, after, agent?.name])).toEqual([
    ['b', [], 'Emil'],
    ['c', [], 'Emil'],
    ['d', [1, 2], 'Lena'],
    ['e', [], undefined],
  ]);
});

test('a step shows the status and cost of its task, and the total is never below the stored cost', () => {
  const running = (id: string, taskId: string) => step(id, { status: 'running', taskId, costEur: 1 });
  // No task has the id 'gone', so step 'd' falls back to its own status and cost.
  const plan = mission(3, [running('a', 't1'), running('b', 't2'), running('c', 't3'), running('d', 'gone')]);
  const tasks = [
    aTask({ id: 't1', status: 'waiting', costEur: 2.5 }),
    aTask({ id: 't2', status: 'paused', costEur: 1 }),
    aTask({ id: 't3', status: 'waiting', costEur: 0.5 }),
  ];
  // Tasks t1 and t3 are both waiting, but the marker adds its word to the label of step 'c'.
  const marker = { word: 'Freigabe', messageId: 'msg_1', taskId: 't3', stepId: 'c' };
  const shown = shownSteps(plan, { agents: [], tasks }, [marker]);
  expect(shown.map(({ badge }) => [badge.label, badge.costEur])).toEqual([
    ['wartet auf dich', 2.5],
    ['angehalten', 1],
    ['wartet auf dich · Freigabe', 0.5],
    ['läuft', 1],
  ]);
  // The badges add up to 2.5 + 1 + 0.5 + 1 = 5 and the stored step costs to 4, so the total rises
  // by 1 from 3 to 4.
  expect(missionCost(plan, shown)).toBe(4);
  // With t3 as the only task the badges add up to 3.5, which is 0.5 less than the stored step
  // costs. The result would be 2.5, so the stored 3 wins.
  expect(missionCost(plan, shownSteps(plan, { agents: [], tasks: tasks.slice(2) }, []))).toBe(3);
});

test('no step of a stopped mission is shown as running or waiting', () => {
  // Each step uses its status as its id, so the labels below follow this order. The three
  // interrupted statuses turn into 'beendet'; the other three keep their label.
  const steps = (['done', 'running', 'checking', 'checkpoint', 'pending', 'failed'] as const).map((status) =>
    step(status, { status }),
  );
  const shown = shownSteps({ ...mission(0, steps), status: 'stopped' }, { agents: [], tasks: [] }, []);
  const labels = shown.map(({ badge }) => badge.label);
  expect(labels).toEqual(['fertig', 'beendet', 'beendet', 'beendet', 'offen', 'gescheitert']);
});
