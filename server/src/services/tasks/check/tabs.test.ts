/*
 * Exercises how the tool check shares one agent's browser between its tasks, earlier runs and a
 * person. A call goes through a job's `check`, and the tests then compare both the answer and the
 * array `tabs`, whose first entry is the tab in front. An allowed call does not open, select or
 * close anything here, so the tests edit `tabs` themselves to play the browser's part, while the
 * check may reorder or close tabs on its own. Who used which tab is kept in `engine.browserUses`,
 * which several tests fill or replace to imitate an earlier run or a restart.
 */
import { expect, test } from 'vitest';
import { Engine } from '#engine/index.ts';
import { jobsWithPage } from '#services/computers/browser-tools/needed-page.ts';
import { testTabs } from '#services/computers/browser-tools/testing.ts';
import { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { announced, takeoverCard } from '../browser-answers.ts';
import { handBackScreen, takeOverScreen } from '../screen.ts';
import { agentWithTasks } from './testing.ts';

type Call = readonly [tool: string, input: object];

/**
 * The prefix is added here, so `browser('click')` becomes `mcp__browser__browser_click`.
 */
const browser = (tool: string, input = {}): Call => [`mcp__browser__browser_${tool}`, input];
const OPEN = browser('navigate', { url: 'https://a.de' });
const ORDER = browser('click', { element: 'Bestellen', target: 'e1' });
const NEW_TAB = browser('tabs', { action: 'new' });

const ALLOWED = { behavior: 'allow' };
/**
 * The German words tell this refusal from the others, such as the one about changed tab numbers.
 * An expectation of `deny` alone would also pass for the wrong reason.
 */
const MUST_CHOOSE = { behavior: 'deny', message: expect.stringContaining('in deinen eigenen Tab') };

/** Tasks of one agent, whose browser has the tab `a`. Each call of `use` comes some time after the one before. */
async function withTabs() {
  const computer = new FakeComputers();
  // At L0 a click such as `ORDER` waits for a card, which the tests about approvals rely on.
  const test = agentWithTasks({ agent: { level: 'L0' }, with: { computer } });
  // `tabs` is live: what a test changes in it is what the check finds at its next call, and the
  // other way round.
  const { url, tabs } = await testTabs('a');
  computer.cdpUrl = () => url;
  const later = () => {
    // Ten seconds lie between two uses. Without them, a call by another task would count as coming
    // in the same moment and would wait or be refused.
    test.clock.now = new Date(test.clock.now.getTime() + 10_000);
  };
  // Moves the clock before the call starts and returns the pending answer, so a test can leave a
  // call open while it does something else.
  const use = (job: ReturnType<typeof test.task>, call: Call) => {
    later();
    return job.check(...call);
  };
  /** Begins a task in a tab of its own. */
  const inNewTab = async (tab: string) => {
    const job = test.task();
    expect(await use(job, NEW_TAB)).toMatchObject(ALLOWED);
    // The tab has to appear between the two calls: the permission for `NEW_TAB` alone gives the
    // task nothing, and `OPEN` would be judged against the old tab in front.
    tabs.unshift(tab);
    expect(await use(job, OPEN)).toMatchObject(ALLOWED);
    return job;
  };
  return { ...test, tabs, later, use, inNewTab };
}

test('each task has to work in its own tab while others need theirs', async () => {
  const { task, tabs, later, use } = await withTabs();
  // Both tasks have an active run from the start, so the tab `a` is already contested when the
  // second one calls.
  const [first, second] = [task(), task()];
  expect(await use(first, OPEN)).toMatchObject(ALLOWED);
  // The page may still react to the other task's call.
  const waiting = second.check(...OPEN);
  // The clock has not moved since the first task's call, so the second task's call stays pending.
  // If it were answered at once, the race would yield its refusal instead of the first task's
  // permission.
  expect(await Promise.race([waiting, first.check(...OPEN)])).toMatchObject(ALLOWED);
  later();
  expect(await waiting).toMatchObject(MUST_CHOOSE);
  // Listing the tabs changes no page and is allowed without a tab of one's own. Closing one is
  // not, because the tab in front belongs to the first task.
  expect(await use(second, browser('tabs', { action: 'list' }))).toMatchObject(ALLOWED);
  expect(await use(second, browser('tabs', { action: 'close' }))).toMatchObject(MUST_CHOOSE);
  expect(await use(second, NEW_TAB)).toMatchObject(ALLOWED);
  // The tab was not opened after all.
  expect(await use(second, OPEN)).toMatchObject(MUST_CHOOSE);
  expect(await use(second, NEW_TAB)).toMatchObject(ALLOWED);
  // This time the tab does appear, so `b` becomes the second task's and its next call may load a
  // page.
  tabs.unshift('b');
  expect(await use(second, OPEN)).toMatchObject(ALLOWED);
  // Even with a tab of its own, a task may close it only by the `tabs` action without an index.
  // Both other forms are refused with a hint at that one.
  for (const call of [browser('close'), browser('tabs', { action: 'close', index: 0 })]) {
    expect(await use(second, call)).toMatchObject({ message: expect.stringContaining('ohne index') });
  }
  expect(await use(second, browser('tabs', { action: 'close' }))).toMatchObject(ALLOWED);
  tabs.shift();
  // With `b` gone, `a` is in front again and still belongs to the first task.
  expect(await use(second, OPEN)).toMatchObject(MUST_CHOOSE);
});

test('after an announcement, a click waits until the agent has read what the person has said since', async () => {
  const { store, chat, task } = agentWithTasks({ with: { computer: new FakeComputers() } });
  const { run, check } = task();
  const say = (text: string) => store.addMessage({ chatId: chat.id, author: 'human', text });
  await new Promise((resolve) => setTimeout(resolve, 2));
  say('Danke!');
  // An unread message does not hold up the click as long as nothing has been announced.
  expect(await check(...ORDER)).toMatchObject(ALLOWED);
  // The announcement is noted in the news of this run, so it has to use the same `run` that
  // `check` works with.
  expect(announced(run.news, {}, {})).toMatch(/^freigegeben/);
  say('Halt, keine Halme!');
  expect(await check(...browser('snapshot'))).toMatchObject(ALLOWED);
  // The refusal carries the person's words, so the agent reads them by being refused. The snapshot
  // before it was allowed but did not count as reading them.
  expect(await check(...ORDER)).toMatchObject({ message: expect.stringContaining('keine Halme') });
});

test('an approved click only runs in the tab of its task', async () => {
  const { engine, store, task, decide, queued, tabs, use, inNewTab } = await withTabs();
  const first = task();
  expect(await use(first, OPEN)).toMatchObject(ALLOWED);
  // Not awaited, because the answer only comes once the card is decided further down.
  const ordering = use(first, ORDER);
  const card = await first.card();
  await inNewTab('b');
  expect(tabs).toEqual(['b', 'a']);
  decide(card);
  expect(await ordering).toMatchObject({ approved: true });
  // Another task had put `b` in front while the card was open. The approval brings `a` back before
  // the click is let through.
  expect(tabs).toEqual(['a', 'b']);

  // Now the approval comes after the run has ended, so it has to be used by the next run.
  await first.decideLate(...ORDER);
  // The new run's tool server knows none of the old snapshot's elements.
  expect(queued.at(-1)).toContain('Sieh zuerst mit einem Snapshot nach');
  const { runtime, daemonOptions, workspaceId, now } = engine;
  const restarted = new Engine(store, runtime, daemonOptions, workspaceId, now);
  // The new engine reads its records from the same store. They are put into the existing array,
  // because the helpers of this test keep working with the old engine.
  engine.browserUses.splice(0, 2, ...restarted.browserUses);
  expect(await use(first, ORDER)).toMatchObject(MUST_CHOOSE);
  // The approval belongs to a click in `a`. The same selection is allowed three times, but the
  // click passes only in the round in which `a` is really moved to the front.
  for (const [selected, result] of [
    [null, MUST_CHOOSE],
    ['b', MUST_CHOOSE],
    ['a', { approved: true }],
  ] as const) {
    expect(await use(first, browser('tabs', { action: 'select', index: 0 }))).toMatchObject(ALLOWED);
    if (selected) tabs.sort((tab) => (tab === selected ? -1 : 1));
    expect(await use(first, ORDER)).toMatchObject(result);
  }
});

test('an approved click does not send the form of a cancelled task', async () => {
  const { task, tasks, tabs, later, use, inNewTab } = await withTabs();
  const first = task();
  expect(await use(first, OPEN)).toMatchObject(ALLOWED);
  const cancelled = await inNewTab('b');
  // `decideLate` calls `check` directly and does not move the clock. Without this step its click
  // would fall into the same moment as the other task's use of `b`.
  later();
  await first.decideLate(...ORDER);
  // From now on nobody needs `b`, so the check may close it at the next call.
  tasks.setStatus(cancelled.id, 'cancelled');
  const select = browser('tabs', { action: 'select', index: 1 });
  // The tabs look alike, and their numbers change when one is closed.
  expect(await use(first, select)).toMatchObject({ message: expect.stringContaining('Nummern') });
  expect(tabs).toEqual(['a']);
  // The refused call has closed `b`, so the numbers no longer change and the identical call
  // passes.
  expect(await use(first, select)).toMatchObject(ALLOWED);
  expect(await use(first, ORDER)).toMatchObject({ approved: true });
});

test('of two tasks that use the browser in the same moment, one has to call again', async () => {
  const { task } = await withTabs();
  // Calls `check` directly instead of `use`, so that the clock stands still between the two calls.
  const answers = await Promise.all([task(), task()].map((job) => job.check(...NEW_TAB)));
  const callAgain = { behavior: 'deny', message: expect.stringContaining('ruf sie gleich noch einmal auf') };
  // Either task may win, so the expectation leaves the order open.
  expect(answers).toEqual(expect.arrayContaining([expect.objectContaining(ALLOWED), callAgain]));
});

test('a person who is asked to a page finds it in front, and it stays until its task has looked at it', async () => {
  const { engine, store, agent, task, tasks, tabs, use, inNewTab } = await withTabs();
  const asking = task();
  expect(await use(asking, OPEN)).toMatchObject(ALLOWED);
  const { id } = asking.post(takeoverCard(agent.id, asking.id, 'Bitte unterschreiben'));
  // The task now waits for the person without a run, and its page must be kept all the same.
  store.endRun(asking.run.runId, 'done');
  const other = await inNewTab('b');
  // The card is read from the store again, because its reason has changed since it was posted: the
  // page it asks about is no longer in front.
  expect(store.message(id)?.card).toMatchObject({ reason: expect.stringContaining('in einem anderen Tab') });
  const takingOver = takeOverScreen(engine, agent.id);
  // Control passes to the person at once, before the tabs have been rearranged, which is why the
  // takeover is awaited only afterwards.
  expect(engine.computer?.info(agent.id).control).toBe('human');
  await takingOver;
  expect(tabs).toEqual(['a', 'b']);
  await handBackScreen(engine, agent.id, '');
  tasks.setStatus(asking.id, 'blocked');
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);
  for (const job of [asking, other]) tasks.setStatus(job.id, 'done');
  // Both tasks are done, yet the returned page is still protected, because no agent has looked at
  // it since.
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);
});

test('a task goes on in its own tab when a person has left another one in front', async () => {
  const { task, tabs, use } = await withTabs();
  const job = task();
  for (const call of [OPEN, OPEN]) expect(await use(job, call)).toMatchObject(ALLOWED);
  tabs.unshift('person');
  expect(await use(job, browser('snapshot'))).toMatchObject(ALLOWED);
  // Within the same run the task's tab is brought back without asking. The person's tab only moves
  // behind it and is not closed.
  expect(tabs).toEqual(['a', 'person']);
});

test('what a person has filled in and returned stays, whichever tab it is in', async () => {
  const { engine, agent, task, tasks, tabs, use, inNewTab } = await withTabs();
  const job = task();
  expect(await use(job, OPEN)).toMatchObject(ALLOWED);
  // The task of `b` is done, but its tab is still in front when the person takes over, so `b` is
  // the page they return.
  tasks.setStatus((await inNewTab('b')).id, 'done');
  await takeOverScreen(engine, agent.id);
  await handBackScreen(engine, agent.id, '');
  const { runtime, daemonOptions, workspaceId, now, store } = engine;
  const restarted = new Engine(store, runtime, daemonOptions, workspaceId, now);
  // Replaces every record by what a new engine loads, so the test also proves that the return of a
  // page is stored.
  engine.browserUses.splice(0, Infinity, ...restarted.browserUses);
  const next = task();
  expect(await use(next, browser('snapshot'))).toMatchObject(MUST_CHOOSE);
  expect(tabs).toEqual(['b', 'a']);
  expect(await use(next, browser('tabs', { action: 'select', index: 0 }))).toMatchObject(ALLOWED);
  tabs.sort((tab) => (tab === 'b' ? -1 : 1));
  // The snapshot is the look that lets the next task take over the page in `b`.
  expect(await use(next, browser('snapshot'))).toMatchObject(ALLOWED);
  tasks.setStatus(job.id, 'done');
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);
});

test('a page that a person has opened themselves stays too, also in a restarted browser', async () => {
  const { engine, agent, task, tabs, use, inNewTab } = await withTabs();
  const useScreen = async () => {
    await takeOverScreen(engine, agent.id);
    await handBackScreen(engine, agent.id, '');
  };
  await useScreen();
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);
  // No computer stays awake for such a page.
  expect(jobsWithPage(engine, agent.id)).toEqual([]);
  await inNewTab('b');
  // Stands for a browser that has started anew: the tabs named in the earlier records no longer
  // exist.
  tabs.splice(0, Infinity, 'restarted');
  await useScreen();
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);
  const asking = await inNewTab('c');
  asking.post(takeoverCard(agent.id, asking.id, 'Bitte den Code noch einmal eintippen'));
  tabs.reverse();
  await useScreen();
  // Neither page is closed: the one that the person has used stays beside the one for which a card
  // is open.
  expect(tabs).toEqual(['restarted', 'c']);
});

test("a job's next run has to choose its tab when a person has left another one in front", async () => {
  const { engine, agent, task, tabs, use } = await withTabs();
  const job = task();
  const at = engine.now().getTime();
  // Written by hand as the trace of an earlier run. Its `runId` differs from that of the active
  // run, so the tab is not simply brought back as it would be within one run.
  engine.browserUses.push({ key: agent.id, job: job.id, runId: 'run_over', at, tab: 'a' });
  tabs.unshift('person');
  expect(await use(job, OPEN)).toMatchObject(MUST_CHOOSE);
});

test("a job's next run does not replace the page that a person has filled in since", async () => {
  const { engine, agent, task, use } = await withTabs();
  const job = task();
  const at = engine.now().getTime();
  engine.browserUses.push({ key: agent.id, job: job.id, runId: 'run_over', at, tab: 'a' });
  await takeOverScreen(engine, agent.id);
  await handBackScreen(engine, agent.id, '');
  // `OPEN` would load another page over what the person has entered, so even the job that had the
  // tab before is refused.
  expect(await use(job, OPEN)).toMatchObject(MUST_CHOOSE);
  // The agent may replace the page once it has looked at it.
  for (const call of [browser('snapshot'), OPEN]) expect(await use(job, call)).toMatchObject(ALLOWED);
});

test("a page stays when its second window closes, and a chat's page also after the turn", async () => {
  const { engine, agent, chat, task, tabs, use } = await withTabs();
  const first = task();
  expect(await use(first, OPEN)).toMatchObject(ALLOWED);
  tabs.unshift('window');
  expect(await use(first, browser('tabs', { action: 'select', index: 1 }))).toMatchObject(ALLOWED);
  expect(await use(first, browser('snapshot'))).toMatchObject(ALLOWED);
  tabs.shift();
  // `a` is the only tab left and still counts as the first task's, although another window was
  // open in between.
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);

  // The job is the chat itself, not a task, and its run is over.
  const asked = { key: agent.id, job: chat.id, runId: 'run_over', at: engine.now().getTime(), tab: 'a' };
  engine.browserUses.splice(0, Infinity, asked);
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);
  // The chat's page is neither closed nor given away, but it does not count as a job that needs
  // the computer.
  expect([tabs, jobsWithPage(engine, agent.id)]).toEqual([['a'], []]);
});

test('tabs that nobody needs are closed, and the last one goes to the next task', async () => {
  const { task, tasks, tabs, use, inNewTab } = await withTabs();
  const [first, last] = [task(), task()];
  expect(await use(first, OPEN)).toMatchObject(ALLOWED);
  tasks.setStatus((await inNewTab('b')).id, 'done');
  expect(await use(last, OPEN)).toMatchObject(MUST_CHOOSE);
  // `b` was closed during the refused call, because its task is done. `a` stays for the first
  // task.
  expect(tabs).toEqual(['a']);
  tasks.setStatus(first.id, 'done');
  expect(await use(last, OPEN)).toMatchObject(ALLOWED);
  // Nobody needs `a` any more either, but it is the last tab, so it is handed on instead of
  // closed.
  expect(tabs).toEqual(['a']);
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);
});

test('after an update from a version that did not store it, open cards tell whose page the browser shows', () => {
  const { engine, store, agent, task } = agentWithTasks();
  const [shown, later] = [task(), task()];
  for (const job of [shown, later]) job.post(takeoverCard(agent.id, job.id, 'Bitte unterschreiben'));
  const { runtime, daemonOptions, workspaceId, now } = engine;
  const { browserUses } = new Engine(store, runtime, daemonOptions, workspaceId, now);
  // Both cards are open and nothing else tells whose page it is. The job whose card was posted
  // first gets the latest record, with no run, since none is known.
  expect(browserUses.at(-1)).toMatchObject({ key: agent.id, job: shown.id, runId: null });
});

test('a task keeps the page beside which it has looked something up in a new tab', async () => {
  const { task, tabs, use } = await withTabs();
  const first = task();
  expect(await use(first, OPEN)).toMatchObject(ALLOWED);
  expect(await use(first, NEW_TAB)).toMatchObject(ALLOWED);
  tabs.unshift('b');
  expect(await use(first, OPEN)).toMatchObject(ALLOWED);
  const second = task();
  expect(await use(second, browser('tabs', { action: 'select', index: 0 }))).toMatchObject(ALLOWED);
  // Brings `a` to the front. The first task used `b` last, but `a` has to count as its tab too.
  tabs.reverse();
  expect(await use(second, OPEN)).toMatchObject(MUST_CHOOSE);
});

test('a returned page changes hands only when an agent has looked at it, and outlives that task too', async () => {
  const { engine, agent, task, tasks, tabs, use } = await withTabs();
  const filled = task();
  expect(await use(filled, OPEN)).toMatchObject(ALLOWED);
  await takeOverScreen(engine, agent.id);
  await handBackScreen(engine, agent.id, '');
  tasks.setStatus(filled.id, 'done');
  const next = task();
  expect(await use(next, browser('tabs', { action: 'select', index: 0 }))).toMatchObject(ALLOWED);
  // An approval for another page must not send this one.
  expect(await use(next, ORDER)).toMatchObject(MUST_CHOOSE);
  expect(await use(next, browser('tabs', { action: 'select', index: 0 }))).toMatchObject(ALLOWED);
  expect(await use(next, browser('snapshot'))).toMatchObject(ALLOWED);
  expect(await use(next, NEW_TAB)).toMatchObject(ALLOWED);
  tabs.unshift('b');
  expect(await use(next, OPEN)).toMatchObject(ALLOWED);
  tasks.setStatus(next.id, 'done');
  expect(await use(task(), OPEN)).toMatchObject(MUST_CHOOSE);
  // `next` had moved on to `b` and is done, so `b` is closed. `a` stays, because the person's
  // entries outlive the task that took it over.
  expect(tabs).toEqual(['a']);
});

test('a job keeps only the latest tabs of its earlier runs, and longest those that a person has had', async () => {
  const { engine, agent, task, tabs, use } = await withTabs();
  const job = task();
  tabs.splice(0, Infinity, 'filled', 'b', 'c', 'd', 'e', 'f', 'last');
  const at = engine.now().getTime();
  const earlier = { key: agent.id, job: job.id, runId: 'run_over' };
  // The times rise by one millisecond from tab to tab, so `filled` is the oldest record and the
  // only one that a person has had.
  engine.browserUses.push(
    ...tabs.map((tab, index) => ({ ...earlier, at: at + index, tab, wasWithPerson: tab === 'filled' })),
  );
  expect(await use(job, NEW_TAB)).toMatchObject(ALLOWED);
  // Of seven tabs five remain. `b` and `c` go as the oldest that no person has had, while `filled`
  // stays despite being older.
  expect(tabs).toEqual(['filled', 'd', 'e', 'f', 'last']);
});
