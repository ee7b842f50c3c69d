/*
 * Tests the rules behind the sidebar groups as plain function calls, without rendering a
 * component. Small records are built by hand or with the project fake, and the expected numbers
 * show where limits, exclusions and caps take effect.
 */
import type { LiveSummary } from '@norv/shared/records/live';
import type { MissionView } from '@norv/shared/records/mission';
import { expect, test } from 'vitest';
import { aProject } from '../../../../test/fakes/records.ts';
import { liveFreshness } from '../../widgets/records/live.ts';
import { listedArtifacts } from './artifacts-group.tsx';
import { monthCosts } from './costs.ts';
import { missionProgress } from './missions-group.tsx';
import { projectActiveCount } from './open-project.ts';
import { listedProjects } from './projects-group.tsx';

/**
 * The pinned entries come last and so have the latest dates. The date pattern has room for one
 * digit, so the total must not exceed nine.
 */
function summaries(pinned: number, others: number): LiveSummary[] {
  return Array.from({ length: pinned + others }, (_, index) => ({
    artifactId: `art_${index}`,
    chatId: 'chat_1',
    title: '',
    agentId: 'agt_1',
    pinned: index >= others,
    freshness: 'fresh',
    updated: `2026-03-0${index + 1}T08:00:00.000Z`,
    staleAt: null,
  }));
}

// Pinned artifacts are all listed, even 7 of them, and then leave no room for others. With 2
// pinned, 3 of the 5 others follow.
test.each([
  [7, 2, 7],
  [2, 5, 5],
  [0, 3, 3],
])('of %i pinned and %i other live artifacts, %i are listed', (pinned, others, count) => {
  const listed = listedArtifacts(summaries(pinned, others));
  expect(listed.length).toBe(count);
  expect(listed.filter((summary) => summary.pinned).length).toBe(pinned);
  // ISO times of one format sort correctly as text. The sorted copy leaves the original order
  // intact for the comparison, which expects the newest first.
  const unpinned = listed.filter((summary) => !summary.pinned).map(({ updated }) => updated);
  expect(unpinned).toEqual(unpinned.toSorted().reverse());
});

test('data is overdue after its expected time', () => {
  const staleAt = '2026-03-02T09:00:00.000Z';
  // One second on either side of the expected time. An error stays an error even when the time has
  // passed.
  const after = (seconds: number) => Date.parse(staleAt) + seconds * 1000;
  expect(liveFreshness({ freshness: 'fresh', staleAt }, after(-1))).toBe('fresh');
  expect(liveFreshness({ freshness: 'fresh', staleAt }, after(1))).toBe('overdue');
  expect(liveFreshness({ freshness: 'error', staleAt }, after(1))).toBe('error');
});

test('replaced steps do not count towards the progress', () => {
  // The dropped step leaves the total as well: 2 done of 3, not of 4.
  const steps = ['done', 'done', 'dropped', 'pending'].map((status) => ({ status }));
  expect(missionProgress({ steps } as unknown as MissionView)).toEqual({ done: 2, total: 3 });
});

test('only the owner sees a share of the limit, which never exceeds it', () => {
  // 150 of 100 would be a share of 1.5, so the expected 1 proves the cap. Without ownership or
  // with budgets disabled, the shown amount is the own 12 and there is no share.
  const state = {
    costs: { monthEur: 12, perAgent: {}, norvMonthEur: 150 },
    budgets: { enabled: true, monthlyEur: 100 },
  };
  expect(monthCosts(state, true)).toEqual({ own: 12, shown: 150, share: 1 });
  expect(monthCosts(state, false)).toEqual({ own: 12, shown: 12 });
  expect(monthCosts({ ...state, budgets: { enabled: false, monthlyEur: 100 } }, true)).toEqual({
    own: 12,
    shown: 12,
  });
});

test('the top-level project that contains the open project is always listed', () => {
  // The minutes fall from 59 to 49, so the first project is the newest. The expected order relies
  // on that.
  const top = Array.from({ length: 11 }, (_, index) =>
    aProject({
      id: `prj_${index}`,
      path: `p${index}`,
      created: `2026-03-01T08:${String(59 - index)}:00.000Z`,
      running: 1,
    }),
  );
  // Its parent has index 9, outside the first eight, so it has to be added as a ninth row.
  const inner = aProject({ id: 'prj_inner', parentId: 'prj_9', path: 'p9/inner', waiting: 2 });
  const projects = [...top, inner];
  expect(listedProjects(projects, 'prj_inner').map(({ id }) => id)).toEqual([
    ...top.slice(0, 8).map(({ id }) => id),
    'prj_9',
  ]);
  // This project is already among the first eight, so no row is added.
  expect(listedProjects(projects, 'prj_3').length).toBe(8);
  // 1 running in the project itself and 2 waiting in its child.
  expect(projectActiveCount(projects, top[9] as (typeof top)[0])).toBe(3);
});
