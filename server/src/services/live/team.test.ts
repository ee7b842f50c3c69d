/*
 * Checks that an agent's availability gives the same result wherever a live page needs a worker:
 * its triggers, its buttons, the state shown to people and the changes they make. The scenes start
 * from one page that names a second agent, then archive agents, edit membership or move the page
 * into a round or project. Time is advanced by hand with `pass`, so an edit shows its wake-ups or
 * waiting message only after that call. The later tests cover changes kept until a worker exists,
 * which chat a worker gets, and when open pages are told.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testProject, testRound } from '#db/store/testing.ts';
import { addMember, removeMember, setMuted } from '#services/rounds/members.ts';
import { startAction } from './actions.ts';
import { setMembers } from './members.ts';
import { wakeScene } from './testing.ts';
import { rulesOf, ruleWorker } from './triggers/rules.ts';

/** Ada's page, on which Bo contributes. Its trigger, button and dataset name Bo. */
function scene() {
  const test = wakeScene({ datasets: { n: { writable: 'user', wake: true } } });
  const { live, store, ada, addAgent } = test;
  const bo = addAgent('Bo');
  // The schema is enabled a second time because Bo's id exists only now. Since the earlier schema
  // did not name Bo, `enable` also adds him as a member of the page.
  live.enable('art_1', {
    datasets: { n: { writable: 'user', wake: true, owner: bo } },
    actions: { los: { instruction: 'Los', agent: bo } },
    triggers: { neu: { when: { dataset: 'n', changed: true }, instruction: 'Los', agent: bo } },
  });
  const intoRound = () => {
    // Each call creates another round and moves the page there, so a case has to call this once
    // and keep the id.
    const round = testRound(store, OWNER_ID, [], [ada, bo]);
    store.moveArtifact('art_1', round);
    return round;
  };
  return { ...test, bo, intoRound };
}

type Scene = ReturnType<typeof scene>;

const ADVICE = 'hol für „Brett“ unter „Mitwirkende…“ jemand anderen dazu';
const ROUND_ADVICE = 'hol für „Brett“ unter „Mitwirkende…“ jemanden aus der Runde dazu';

// Without a reason, `who` is the agent that gets woken. With one, `who` is still the agent
// reported for the page, but nobody is woken.
test.each<[string, (scene: Scene) => unknown, who: 'ada' | 'bo', reason?: string, remedy?: string]>([
  ['is named', () => {}, 'bo'],
  ['was taken out', ({ live, bo }) => setMembers(live, 'art_1', { add: [], remove: [bo] }, 'human'), 'ada'],
  ['was deleted', ({ store, bo }) => store.archiveAgent(bo), 'ada'],
  ['has left the round', ({ store, bo, intoRound }) => store.removeGroupMember(intoRound(), bo), 'ada'],
  [
    'was deleted like everybody else',
    ({ store, ada, bo }) => [bo, ada].map((id) => store.archiveAgent(id)),
    ...(['ada', 'Ada wurde gelöscht', ADVICE] as const),
  ],
  [
    'has left the round like everybody else',
    ({ store, ada, bo, intoRound }) => {
      // The round is opened before the loop; calling `intoRound` per agent would take each one out
      // of a different round.
      const round = intoRound();
      for (const id of [ada, bo]) store.removeGroupMember(round, id);
    },
    ...(['ada', 'Ada ist nicht in der Runde', ROUND_ADVICE] as const),
  ],
  [
    'was in a deleted round',
    ({ store, intoRound }) => store.deleteChat(intoRound()),
    ...(['ada', 'Die Runde von „Brett“ ist gelöscht', 'ohne sie arbeitet dort kein Agent mehr'] as const),
  ],
])(
  'trigger, button, display and changes have one answer if the agent %s',
  (_, change, who, reason, remedy) => {
    const test = scene();
    const { live, store, woken, edit, pass } = test;
    change(test);
    const page = live.artifact('art_1');
    const [rule] = rulesOf(live, page);
    const worker = ruleWorker(rule!, live.team(page));
    expect(worker).toMatchObject({ agentId: test[who], reason: reason ?? null });
    const [state] = live.triggerStates(page);
    // A working agent has a `reason` of null in the worker, but an undefined `problem` in the
    // trigger state.
    expect([state?.agentId, state?.problem]).toEqual([test[who], reason]);
    const press = () => startAction(live, 'art_1', 'los', null, { confirmed: true });
    if (reason) expect(press).toThrow(`${reason} — ${remedy}.`);
    else press();
    // This is a single edit, yet the expected message counts two, as `n` has both `wake` and a
    // trigger.
    edit('n', 1);
    pass(90);
    // The trigger also waits for its approval in the first case.
    const sql =
      "SELECT text FROM messages WHERE text LIKE '%wartet%' AND text NOT LIKE '%neu oder geändert%'";
    const told = store.db.prepare(sql).pluck().all();
    expect(told).toEqual(reason ? [`„Brett“ wartet (2 Anstöße) — ${reason}; ${remedy}`] : []);
    // A set, because the button and the edit may each wake the same agent.
    expect(new Set(woken.map(({ agentId }) => agentId))).toEqual(new Set(reason ? [] : [test[who]]));
  },
);

test("a person's changes wait until the page has an agent again", () => {
  const { live, store, woken, ada, bo, addAgent, edit, pass } = scene();
  for (const id of [bo, ada]) store.archiveAgent(id);
  edit('n', 1);
  pass(200);
  expect(woken).toEqual([]);
  const cem = addAgent('Cem');
  setMembers(live, 'art_1', { add: [cem], remove: [] }, 'human');
  pass(70);
  // The edit is not repeated after Cem joins, so finding its text here shows that it was kept.
  const text = woken.filter(({ agentId }) => agentId === cem).map((wakeUp) => wakeUp.text);
  expect(text.join('\n')).toContain('Der Nutzer hat „n“ im Viewer geändert.');
});

test('an agent of the project works in its own chat there, and looking at the page opens none', () => {
  const { live, store, bo } = scene();
  const project = testProject(store, 'prj_1', { members: [bo] });
  store.db.prepare('UPDATE artifacts SET project_id = ?').run(project);
  const page = live.artifact('art_1');
  const chats = () => store.chatsInProject([project], OWNER_ID).map(({ id }) => id);
  live.triggerStates(page);
  const worker = live.team(page).workerFor(bo);
  // Reading trigger states and choosing a worker must leave the project without chats; only
  // `openChat` may create one.
  expect(chats()).toEqual([]);
  const opened = worker.reason === null && worker.openChat();
  expect(chats()).toEqual([opened]);
  store.archiveProject(project);
  // The page is read again so that the team is worked out after the project was archived. Bo then
  // falls back to his own chat outside it.
  const later = live.team(live.artifact('art_1')).workerFor(bo);
  expect(later.reason === null && later.openChat()).toBe(store.chatForAgent(bo, OWNER_ID)?.id);
});

test('open pages learn at once who works there after an agent has left their round', () => {
  const { engine, live, store, bo, addAgent, eventsOf, intoRound } = scene();
  const round = intoRound();
  const wakes = () =>
    eventsOf('artifact.trigger')
      .at(-1)
      ?.triggers.map(({ agentId }) => agentId);
  addMember(engine, round, addAgent('Cem'));
  expect(wakes()).toEqual([bo]);
  removeMember(engine, round, bo);
  expect(wakes()).toEqual([live.maintainer(store.artifact('art_1')!)]);
  // Muting changes neither members nor workers, so the number of trigger events has to stay as it
  // is here.
  const sent = eventsOf('artifact.trigger').length;
  setMuted(engine, round, live.maintainer(store.artifact('art_1')!), true);
  expect(eventsOf('artifact.trigger')).toHaveLength(sent);
});
