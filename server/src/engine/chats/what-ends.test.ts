/*
 * Checks that the list of losses shown before something is deleted, archived or left agrees with
 * what the action really changes. One scene fills several chats with tasks, cards, promises,
 * routines, pages and missions, and a snapshot function reduces all of it to a state per id. Each
 * case pairs a prediction with its action. The test takes the prediction and a first snapshot,
 * acts, takes a second snapshot and compares the differences, counted by kind, with the
 * prediction.
 */
import type { LossKind } from '@norv/shared/api/chats';
import type { LiveSchema } from '@norv/shared/records/live';
import { isUnfinished } from '@norv/shared/tasks';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { testDevice, testMission, testProject, testRound, testTask } from '#db/store/testing.ts';
import { testFolders } from '#services/config/testing.ts';
import { approval } from '#services/devices/push/testing.ts';
import { insertSteps, openMissionsIn, readMission, setStep } from '#services/missions/rows.ts';
import { restingHint } from '#services/routines/reasons.ts';
import { archiveAgent } from '../agents/archive-agent.ts';
import { partingFrom, partingFromTeam, removePerson } from '../agents/leave-round.ts';
import { inviteUser, removeUser } from '../agents/people.ts';
import type { Engine } from '../index.ts';
import { createCommitment } from '../wake/commitments.ts';
import { archiveProject } from './archive-project.ts';
import { deleteChat } from './delete-chat.ts';
import {
  endingWithAgent,
  endingWithChats,
  lossesFor,
  NOTHING,
  type Parting,
  partingFromProjects,
} from './losses.ts';

const PAGE: LiveSchema = {
  datasets: { lage: { source: { kind: 'norv', what: 'tasks' } } },
  triggers: { mittags: { when: { schedule: 'täglich 12:00' }, instruction: 'Sieh nach' } },
};

/** A page that a webhook fills, too. */
const SHOP: LiveSchema = {
  datasets: { ...PAGE.datasets, orders: {} },
  triggers: {
    ...PAGE.triggers,
    neu: { when: { dataset: 'orders', changed: true }, instruction: 'Sieh nach' },
  },
};

/**
 * A thing that is missing from a later snapshot counts as over too, so removing a row and marking
 * it as ended look the same to the test.
 */
type State = 'goes on' | 'paused' | 'over';

/** An office in which every chat has something of each kind. */
function office() {
  const test = testFolders();
  const { engine, store } = test;
  test.agent('Chef', { id: CEO_ID });
  const ada = test.agent('Ada');
  const [mia, tom] = [inviteUser(engine, 'Mia'), inviteUser(engine, 'Tom')];
  const project = testProject(store, 'prj_b', { location: 'external' });
  const deviceId = testDevice(store, 'dev_mia', { userId: mia });
  // This project sits on Mia's device. The snapshot notes a folder just for projects with a device
  // and calls it paused once that device has no user, which is how removing Mia can show up as a
  // pause.
  testProject(store, 'prj_c', { location: 'external', deviceId, path: '/Users/mia/code' });
  const chats = {
    ada: store.chatForAgent(ada.id, OWNER_ID)!.id,
    ceo: store.newNorvChat(CEO_ID, OWNER_ID).chat.id,
    project: store.newChat(ada.id, project, OWNER_ID).id,
    round: testRound(store, OWNER_ID, [mia], [ada.id]),
    mias: store.chatForAgent(ada.id, mia)!.id,
    miasRound: testRound(store, mia, [tom], [ada.id]),
    miasCeo: store.norvChat(null, mia)!.id,
  };
  for (const [name, chatId] of Object.entries(chats)) fill(engine, name, chatId, ada.id);
  // Work mode and a lead are set on this round alone. The snapshot calls a round without a lead
  // over, and one with a lead but no work mode paused.
  store.setGroupWork(chats.round, { mode: 'work' });
  store.setGroupLead(chats.round, ada.id);
  // Keeps the chat ids from the start but reads the store anew on each call, so a chat that has
  // been deleted is still looked up in the second snapshot.
  const states = () => statesOf(engine, Object.values(chats));
  return { ...test, ada: ada.id, mia, tom, project, chats, states };
}

function fill(engine: Engine, name: string, chatId: string, agentId: string): void {
  const { store, workspaceId } = engine;
  const person = store.chatOwner(chatId)!;
  // In a round the first of its people writes, otherwise the person who owns the chat.
  const writer = store.isRound(chatId) ? [...store.roundPeople(chatId)][0]! : person;
  store.addMessage({ chatId, author: 'human', userId: writer, text: 'Macht mal' });
  // The set drops duplicates: a private chat gets one paused task, while a round gets two if its
  // writer is not its owner. This gives a round work requested by different people.
  for (const requestedBy of new Set([person, writer])) {
    testTask(store, agentId, chatId, { status: 'paused', requestedBy });
  }
  // Finished work is over before and after the action, so a prediction that counted it would fail
  // the comparison.
  testTask(store, agentId, chatId, { status: 'done' });
  store.addMessage({ chatId, author: 'agent', agentId, text: '', card: approval(`Mail ${name}`) });
  createCommitment(
    engine,
    store.agent(agentId)!,
    store.chat(chatId)!,
    { what: `Frist ${name}`, when: '2026-09-24T08:00' },
    'agent',
  );
  const { id: routine } = store.createRoutine({
    ...{
      workspaceId,
      agentId,
      chatId,
      title: `Liste ${name}`,
      kind: 'agent',
      text: 'Prüfe',
      messageId: null,
    },
    ...{ schedule: 'täglich 08:00', alsoAtNight: false },
  });
  // Makes sure of the premise. A routine that did not start out active would weaken the comparison
  // without any test failing.
  expect(store.routine(routine)?.status).toBe('active');
  const artifact = { id: `art_${name}`, agentId, chatId, title: `Seite ${name}`, path: `/${name}`, bytes: 1 };
  store.createArtifact({ ...artifact, kind: 'html' });
  // Rounds get the page with two rules, the other chats the one with a single rule, so the counts
  // of rules differ between the cases.
  engine.live.enable(artifact.id, store.isRound(chatId) ? SHOP : PAGE);
  if (store.chat(chatId)?.type === 'norv') runMission(engine, chatId, agentId, person);
}

/** The step of a mission runs in the chat of its agent. */
function runMission({ store }: Engine, chatId: string, agentId: string, person: string): void {
  const mission = testMission(store, chatId, person);
  // The task is in the agent's own chat with the person, not in the chat that holds the mission.
  // Deleting one of the two chats thus touches work that is tied to the other.
  const task = testTask(store, agentId, store.chatForAgent(agentId, person)!.id, { requestedBy: person });
  const step = { key: 'zelt', title: 'Zelt', brief: 'Miete eins', agentId, agentName: 'Ada' };
  insertSteps(store, mission, [{ ...step, after: [], checkpoint: false }]);
  // The step gets its id on insertion, so it is read back before it can be linked to the task.
  const [{ id = '' } = {}] = readMission(store, mission)?.steps ?? [];
  setStep(store, id, { status: 'running', task_id: task });
}

/** Returns each thing that people can look at, with its kind and whether it still goes on. */
function statesOf(engine: Engine, chatIds: readonly string[]): Map<string, [LossKind, State]> {
  const { store, live } = engine;
  const states = new Map<string, [LossKind, State]>();
  // Being over wins over being paused. Noting the same id again replaces the earlier entry.
  const note = (kind: LossKind, id: string, isOver: boolean, isPaused = false) =>
    states.set(id, [kind, isOver ? 'over' : isPaused ? 'paused' : 'goes on']);
  for (const chatId of chatIds) {
    // The check for deletion comes first, so a deleted chat is over whatever members it still has.
    // A chat that never had a lead is over in both snapshots and so adds nothing to the counts.
    const isLed =
      !store.chatDeleted(chatId) && store.groupMembers(chatId).some(({ role }) => role === 'lead');
    note('work-round', chatId, !isLed, !engine.groups.workMode(chatId));
    for (const task of store.tasksForChat(chatId)) note('task', task.id, !isUnfinished(task));
  }
  // Just open cards are listed here. One that is closed or removed drops out of the second
  // snapshot and is then read as over; missions and pages below work the same way.
  for (const { id } of store.openCards(null, 'approval')) note('undecided', id, false);
  for (const { id, status } of store.commitments({})) note('promise', id, status !== 'open');
  for (const routine of store.routines()) {
    // A routine can rest without its own status saying so; a hint from `restingHint` therefore
    // counts as a pause as well.
    const isPaused = routine.status === 'paused' || restingHint(engine, routine) !== null;
    note('routine', routine.id, routine.status === 'ended', isPaused);
  }
  const missions = new Set(openMissionsIn(store, chatIds).map(({ id }) => id));
  for (const id of missions) note('mission', id, false);
  for (const { id, deviceId } of store.projects()) {
    if (deviceId) note('folder', id, false, store.deviceUser(deviceId) === null);
  }
  for (const { id } of store.liveArtifacts()) {
    note('page', id, false);
    const page = live.findLive(id)!;
    // Archiving a project leaves the page itself going on but puts its rules to rest, even those
    // that are not paused one by one.
    const isResting = page.projectId ? Boolean(store.projectArchived(page.projectId)) : false;
    for (const { name, paused } of live.triggerStates(page)) {
      // Rule names repeat from page to page, so the key joins page id and rule name, as in
      // "art_ada mittags".
      note('page-rule', `${id} ${name}`, false, paused || isResting);
    }
  }
  return states;
}

type Office = ReturnType<typeof office>;

/**
 * Wraps a prediction that knows endings only, so that it has the same shape as those that also
 * list pauses.
 */
const ends = (ending: Parting['ends']): Parting => ({ ends: ending, pauses: NOTHING });

/**
 * Each entry holds a title, the prediction and the action. The prediction must work on the
 * untouched scene, as the action removes what it would look up.
 */
const ways: [string, (o: Office) => Parting, (o: Office) => unknown][] = [
  ...(['ada', 'ceo', 'project', 'round'] as const).map((name): (typeof ways)[number] => [
    `deleting the chat "${name}"`,
    ({ engine, chats }) => ends(endingWithChats(engine, [chats[name]])),
    ({ engine, chats }) => deleteChat(engine, chats[name], OWNER_ID),
  ]),
  [
    'deleting an agent',
    ({ engine, ada }) => ends(endingWithAgent(engine, ada)),
    ({ engine, ada }) => archiveAgent(engine, ada, OWNER_ID),
  ],
  [
    'archiving a project',
    ({ engine, project }) => partingFromProjects(engine, [project]),
    ({ engine, project }) => archiveProject(engine, project, OWNER_ID),
  ],
  [
    'leaving a round',
    ({ engine, chats, mia }) => partingFrom(engine, chats.round, mia),
    ({ engine, chats, mia }) => removePerson(engine, chats.round, mia),
  ],
  [
    'removing a person from the team',
    ({ engine, mia }) => partingFromTeam(engine, mia),
    ({ engine, mia }) => removeUser(engine, mia),
  ],
];

it.each(ways)('the question before %s lists what then ends', async (_what, parting, act) => {
  const scene = office();
  const { engine, states } = scene;
  // Has to be worked out before `act` runs; afterwards the things it counts would already be gone
  // or changed.
  const question = lossesFor(engine, parting(scene), OWNER_ID);
  const before = states();
  await act(scene);
  const after = states();
  const changed = (to: State) => {
    const counts = new Map<LossKind, number>();
    for (const [id, [kind, state]] of before) {
      const now = after.get(id)?.[1] ?? 'over';
      // The list leaves out rules that end together with their page.
      const isOwn = kind !== 'page-rule' || after.has(id);
      // Counts a thing only if its state changed and ended up as the one asked for. A paused task
      // that is now gone counts under "over", and a running routine that now rests counts under
      // "paused".
      if (state !== now && now === to && isOwn) counts.set(kind, (counts.get(kind) ?? 0) + 1);
    }
    return Object.fromEntries(counts);
  };
  const listed = (losses: typeof question.ends) =>
    Object.fromEntries(losses.map(({ kind, count }) => [kind, count]));
  expect(listed(question.ends)).toEqual(changed('over'));
  expect(listed(question.pauses)).toEqual(changed('paused'));
  // Without this, a case in which nothing was predicted and nothing happened would pass with two
  // empty lists.
  expect(question.ends.length + question.pauses.length).toBeGreaterThan(0);
});
