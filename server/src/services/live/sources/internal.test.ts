/*
 * Checks that the daemon's own figures reach live pages in time, survive failures and stay within
 * what a person or round may see. The first two tests go the whole way: a task change is emitted
 * as an event, a timer collects further events, and the result is read from the page's dataset or
 * from emitted events. The last one calls `norvValue` directly with different principals, so no
 * timer is involved. Fake timers must be in place before a scene starts any, hence the hook before
 * each test.
 */
import type { LiveSchema, NorvSourceKind } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { datasetHistory } from '../datasets/read.ts';
import { liveScene } from '../testing.ts';
import { norvValue } from './internal.ts';

// Only the timeout functions are faked, so dates still come from the real clock and advancing the
// timers does not move them.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

const from = (what: NorvSourceKind): LiveSchema['datasets'][string] => ({ source: { kind: 'norv', what } });

function sourceScene() {
  const scene = liveScene({ datasets: { open: from('tasks'), team: from('agents') } });
  const { engine, store, chat, ada } = scene;
  const newTask = (title: string, chatId = chat.id) => {
    const { workspaceId } = engine;
    const task = store.createTask({ workspaceId, title, description: '', agentId: ada, chatId });
    // The sources react to events and not to writes in the store, so without this line no
    // calculation would be scheduled.
    engine.emit({ type: 'task.updated', task });
    return task;
  };
  return { ...scene, newTask };
}

test('pages show changes of tasks, with a single calculation for all events within a short time', () => {
  const { live, store, engine, chat, ada, newTask, eventsOf } = sourceScene();
  const values = { id: 'art_2', agentId: ada, chatId: chat.id, title: 'Zwei', path: '/2', bytes: 1 };
  store.createArtifact({ ...values, kind: 'html' });
  live.enable('art_2', { datasets: { tasks: from('tasks') } });
  expect(live.values('art_1')).toMatchObject({ open: [], team: [{ id: ada, name: 'Ada' }] });

  const tasks = vi.spyOn(store, 'tasks');
  // This event opens the window at 0 ms. The second task at 400 ms joins it without extending it,
  // so one run by 500 ms covers both.
  newTask('Angebot');
  vi.advanceTimersByTime(400);
  const { id } = newTask('Rechnung');
  vi.advanceTimersByTime(100);
  const open = [{ id, title: 'Rechnung', status: 'new', agent: 'Ada' }, { title: 'Angebot' }];
  expect(live.values('art_1').open).toMatchObject(open);
  expect(live.values('art_2').tasks).toMatchObject(open);
  // Two pages show the same kind for the same principal, so the second takes the value from the
  // map of that run instead of querying again.
  expect(tasks).toHaveBeenCalledOnce();
  expect(datasetHistory(live, 'art_1', 'open')).toEqual([]);

  // A finished task drops out of the open ones. The step is text from an agent's work and is not
  // among the fields that a figure contains.
  const task = store.updateTask(id, { status: 'done', step: 'Geheimer Zwischenstand' });
  if (task) engine.emit({ type: 'task.updated', task });
  vi.advanceTimersByTime(500);
  expect(eventsOf('artifact.data').at(-1)?.dataset?.value).toMatchObject([{ title: 'Angebot' }]);

  // A disabled page is left out of the run, so it misses this task. Switching it on must bring the
  // value up to date at once, as no timer advances afterwards.
  live.disable('art_2');
  newTask('Später');
  vi.advanceTimersByTime(500);
  live.setLive('art_2', true);
  expect(live.values('art_2').tasks).toMatchObject([{ title: 'Später' }, { title: 'Angebot' }]);
});

test('a failing source turns red and back without a new value, and an update is repeated after a disk outage', () => {
  const { live, store, newTask, eventsOf } = sourceScene();
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // An ordinary error is stored at the source as its state, and the last value, here the empty
  // list, stays in place.
  const tasks = vi.spyOn(store, 'tasks').mockImplementation(() => {
    throw new Error('kaputt');
  });
  newTask('Angebot');
  vi.advanceTimersByTime(500);
  expect(live.dataset('art_1', 'open')).toMatchObject({ value: [], freshness: 'error', error: 'kaputt' });
  expect(eventsOf('artifact.summary').at(-1)?.summary.freshness).toBe('error');
  tasks.mockRestore();

  // SQLite now refuses writes while reads still work. Even the error state can't be stored, so the
  // failure leaves the run and the same kinds are scheduled again.
  store.db.pragma('query_only = true');
  live.onEvent({ type: 'task.updated' } as never);
  vi.advanceTimersByTime(500);
  expect(log).toHaveBeenCalled();
  store.db.pragma('query_only = false');
  // No further event follows, so only the scheduled retry can bring the task onto the page. The
  // minute leaves enough time for it.
  vi.advanceTimersByTime(60_000);
  expect(live.dataset('art_1', 'open')).toMatchObject({ value: [{ title: 'Angebot' }], freshness: 'fresh' });
  expect(eventsOf('artifact.summary').at(-1)?.summary.freshness).toBe('fresh');
  log.mockRestore();
});

test('people and rounds get only their own figures', () => {
  const { live, store, engine, ada, newTask } = sourceScene();
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia], [ada]);
  const { agent: miasAgent, chat: miasChat } = testAgent(store, { name: 'Bo', visibility: 'private' }, mia);
  newTask('Für Olga');
  newTask('In der Runde', round);
  const routine = (title: string, chatId: string) => {
    const { workspaceId } = engine;
    const values = { workspaceId, agentId: ada, chatId, title, kind: 'agent', text: '' } as const;
    const more = { schedule: 'täglich 08:00', alsoAtNight: false, messageId: null };
    store.createRoutine({ ...values, ...more, trigger: 'time' });
  };
  routine('Morgens', store.chatForAgent(ada, OWNER_ID)?.id ?? '');
  routine('Rundenpost', round);
  // Tasks and routines have a title and agents a name, so one helper can list all three kinds.
  const titles = (kind: NorvSourceKind, principal: string) =>
    (norvValue(live.engine.store, kind, principal) as { title?: string; name?: string }[]).map(
      ({ title, name }) => title ?? name,
    );
  // The owner gets the tasks of their own chat and of the round, newest first. The round gets only
  // its own, and Mia, who is in the round, must not see the owner's.
  expect(titles('tasks', OWNER_ID)).toEqual(['In der Runde', 'Für Olga']);
  expect([titles('tasks', round), titles('tasks', mia)]).toEqual([['In der Runde'], ['In der Runde']]);
  expect([titles('routines', OWNER_ID), titles('routines', round)]).toEqual([
    ['Morgens', 'Rundenpost'],
    ['Rundenpost'],
  ]);
  expect([titles('agents', mia), titles('agents', round)]).toEqual([['Ada', miasAgent.name], ['Ada']]);
  // Agents without costs are listed with 0, and the budget of a single agent is always given as
  // null.
  expect(norvValue(live.engine.store, 'costs', mia)).toEqual({
    monthEur: 0,
    perAgent: [
      { id: ada, name: 'Ada', eur: 0, budgetEur: null },
      { id: miasAgent.id, name: 'Bo', eur: 0, budgetEur: null },
    ],
    limitEur: 10,
    limitOn: true,
  });

  // Other people must not learn that an agent waits for Mia.
  store.setAgentStatus(ada, 'waiting');
  // The task that waits belongs to Mia's private chat, which the owner, also a member of the
  // round, can't see.
  store.setAgentActivity(ada, [{ id: 'tsk_1', chatId: miasChat.id }], false);
  const status = (principal: string) => norvValue(live.engine.store, 'agents', principal);
  // For Mia alone every status seen is "waiting", so it is shown. In the round the owner sees
  // "sleeping", and the first status other than "waiting" wins for everyone.
  expect([status(mia), status(round)]).toMatchObject([[{ status: 'waiting' }, {}], [{ status: 'sleeping' }]]);
});
