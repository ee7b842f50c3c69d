/*
 * Checks how the router turns addresses into routes and keeps its own count of history entries,
 * and when a late result may still open. All tests share one fake page and one router module,
 * whose position, history and count of inputs carry over from test to test. The order of the tests
 * therefore matters: the second expects the page as it was first opened, and the third goes on
 * from the entries the second leaves.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { type FakePage, openFakePage } from '../../../test/fakes/daemon/page.ts';

let page: FakePage;
let router: typeof import('./router.ts');

beforeAll(async () => {
  page = openFakePage('http://norv', '#/tasks/tsk_1');
  // Imported only now, because the router reads the address and adds its listeners while it loads.
  router = await import('./router.ts');
});

test('an address contains a section and an id, and an unknown section leads to the chats', () => {
  // Ids stay encoded, so `a%2Fb` remains one part when the hash is split at slashes; parts after
  // the id are dropped.
  const cases: [string, object][] = [
    ['', { section: 'chats' }],
    ['#', { section: 'chats' }],
    ['#/', { section: 'chats' }],
    ['#/chats/cht_1', { section: 'chats', id: 'cht_1' }],
    ['#/tasks', { section: 'tasks' }],
    ['#/tools/skills/x', { section: 'tools', id: 'skills' }],
    ['#/toString/cht_1', { section: 'chats', id: 'cht_1' }],
    ['#/files/a%2Fb', { section: 'files', id: 'a%2Fb' }],
  ];
  for (const [hash, route] of cases) expect(router.parseRoute(hash)).toEqual(route);
  expect(router.routeHash({ section: 'chats', id: '' })).toBe('#/chats');
});

test('going back stays inside the app, even from a page that was opened directly', async () => {
  const { currentRoute, navigate, navigateBack, previousRoute } = router;
  expect(previousRoute()).toBeUndefined();
  // At index 0 the route replaces the only entry, so the length stays 1.
  navigateBack({ section: 'tasks' });
  expect(currentRoute()).toEqual({ section: 'tasks' });
  expect(history.length).toBe(1);

  // Several navigations at once, before the browser has reported the first one.
  navigate({ section: 'chats', id: 'cht_1' });
  navigate({ section: 'agents' });
  navigate({ section: 'agents' });
  expect(history.length).toBe(3);
  expect(currentRoute()).toEqual({ section: 'agents' });
  // The delayed hashchange events find number 2 already stored in the entry, so the index isn't
  // raised again.
  await page.settled();
  expect(previousRoute()).toEqual({ section: 'chats', id: 'cht_1' });

  history.back();
  await page.settled();
  expect(currentRoute()).toEqual({ section: 'chats', id: 'cht_1' });
  expect(previousRoute()).toEqual({ section: 'tasks' });

  // A plain link creates a history entry without a number.
  location.hash = '#/memory';
  // The unnumbered entry gets index 1 + 1 = 2 and overwrites the address remembered for `agents`.
  await page.settled();
  expect(previousRoute()).toEqual({ section: 'chats', id: 'cht_1' });
  navigateBack({ section: 'files' });
  await page.settled();
  expect(currentRoute()).toEqual({ section: 'chats', id: 'cht_1' });
});

test('a call goes on while another page is opened, and going back after it does not start it again', async () => {
  const { currentRoute, navigate, navigateBack, replaceRoute } = router;
  navigate({ section: 'chats', id: 'cht_2' });
  navigate({ section: 'call', id: 'agt_1' });
  const open = vi.spyOn(window, 'open');
  navigate({ section: 'tasks', id: 'tsk_2' });
  expect(open.mock.calls).toEqual([['#/tasks/tsk_2', '_blank', 'noopener']]);
  expect(currentRoute()).toEqual({ section: 'call', id: 'agt_1' });
  replaceRoute({ section: 'tasks', id: 'tsk_2' });
  history.back();
  await page.settled();
  expect(currentRoute()).toEqual({ section: 'chats', id: 'cht_2' });

  navigate({ section: 'chats', id: 'cht_3' });
  navigate({ section: 'call', id: 'agt_1' });
  // Entry 3 already shows `cht_3`, so replacing entry 4 also steps back to 3; the next step back
  // then reaches `cht_2` at 2.
  replaceRoute({ section: 'chats', id: 'cht_3' });
  await page.settled();
  expect(currentRoute()).toEqual({ section: 'chats', id: 'cht_3' });
  navigateBack({ section: 'tasks' });
  await page.settled();
  expect(currentRoute()).toEqual({ section: 'chats', id: 'cht_2' });
});

test('a result is opened only if its person is still there, and neither speaks nor writes', async () => {
  const { recording } = await import('./recording.ts');
  let stayed = router.watchPage();
  recording.set(true);
  expect(stayed()).toBe(false);
  recording.set(false);
  expect(stayed()).toBe(true);
  // Recording blocks only while it lasts, but typing raises a counter, so this watch stays false
  // for good.
  window.dispatchEvent(new Event('input'));
  expect(stayed()).toBe(false);
  stayed = router.watchPage();
  expect(stayed()).toBe(true);
  router.navigate({ section: 'files' });
  expect(stayed()).toBe(false);
});
