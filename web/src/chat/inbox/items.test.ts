/*
 * Checks the rules by which the inbox sorts and filters: the order of days and of the items within
 * a day, the department an item counts towards, and which filters are reset to reveal an item. The
 * messages come from one small helper, and the department and filter tests share one set of
 * records. Nothing is rendered.
 */
import type { CardOf, CardType } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import {
  aChat,
  aDepartment,
  aMessage,
  anAgent,
  anAppState,
  aRound,
  aTask,
} from '../../../../test/fakes/records.ts';
import { filterShowing, type InboxFilter, inboxDays, inDepartment } from './items.ts';

function item(
  id: string,
  type: CardType,
  created: string,
  fields: { chatId?: string; taskId?: string } = {},
) {
  // The cast lets one helper build cards of different types from type and status alone, so it
  // suits only rules that need no further card fields.
  return aMessage({ id, created, card: { type, status: 'open' } as CardOf<'approval'>, ...fields });
}

test('the newest day comes first, and within a day the decisions', () => {
  // Month 2 is March, as months count from 0. The hours are local time, so 23 o'clock on the 3rd
  // stays on that local day in whatever time zone the test runs.
  const at = (day: number, hour: number) => new Date(2026, 2, day, hour).toISOString();
  const days = inboxDays([
    item('old decision', 'approval', at(3, 23)),
    item('result', 'result', at(4, 12)),
    item('proposal', 'setting', at(4, 10)),
    item('early question', 'question', at(4, 1)),
    item('late question', 'question', at(4, 2)),
  ]);
  // The proposal from 10 o'clock precedes the newer result from 12 o'clock because the kind counts
  // first. Between the two questions time decides, and the newer one leads.
  expect(days.map(({ heading, items }) => [heading, items.map(({ id }) => id)])).toEqual([
    ['Mittwoch, 4. März', ['late question', 'early question', 'proposal', 'result']],
    ['Dienstag, 3. März', ['old decision']],
  ]);
});

const office = aDepartment({ id: 'office' });
const sales = aDepartment({ id: 'sales' });
/**
 * The round leads to `office` through its lead, the task to `sales` through its agent, so the two
 * ways to a department give different answers.
 */
const records = anAppState({
  departments: [office, sales],
  agents: [
    anAgent({ id: 'agt_lead', departmentId: office.id }),
    anAgent({ id: 'agt_seller', departmentId: sales.id }),
  ],
  chats: [
    aChat({ id: 'cht_round', type: 'group', group: aRound({ leadId: 'agt_lead' }) }),
    aChat({ id: 'cht_project', projectId: 'prj_1' }),
  ],
  tasks: [aTask({ id: 'tsk_sale', agentId: 'agt_seller' })],
});

test('an item belongs to the department of its task, else to that of its chat', () => {
  const inRound = item('a', 'approval', '2026-03-04T10:00:00.000Z', { chatId: 'cht_round' });
  const ofTask = { ...inRound, taskId: 'tsk_sale' };
  const departments = ['all', 'none', 'office', 'sales'];
  expect(departments.filter((id) => inDepartment(inRound, id, records))).toEqual(['all', 'office']);
  expect(departments.filter((id) => inDepartment(ofTask, id, records))).toEqual(['all', 'sales']);
});

test('showing a hidden item resets only the filters that hide it', () => {
  const question = item('q', 'question', '2026-03-04T10:00:00.000Z', { chatId: 'cht_round' });
  // The values come in the order in which `filterShowing` writes them: bucket, project,
  // department.
  const after = (filter: InboxFilter) => Object.values(filterShowing(question, filter, records));
  expect(after({ bucket: 'result', project: 'prj_1', department: 'sales' })).toEqual(['all', 'all', 'all']);
  expect(after({ bucket: 'decide', project: 'none', department: 'office' })).toEqual([
    'decide',
    'none',
    'office',
  ]);
});
