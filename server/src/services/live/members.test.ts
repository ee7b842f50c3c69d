/*
 * Checks who counts as maintainer or contributor of a page after people change the team, agents
 * are archived, or the page moves to a round or project. Each test builds its own scene, changes
 * stored rows through `setMembers`, `setMaintainer` or the store itself, and then asks `live` who
 * works on the page. Those answers are worked out at each call, so archiving an agent or changing
 * a round alters them without any write to the page.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testAgent, testProject, testRound } from '#db/store/testing.ts';
import { archiveAgent } from '#engine/agents/archive-agent.ts';
import { instruct } from './actions.ts';
import { writeDataset } from './datasets/write.ts';
import { setMaintainer, setMembers } from './members.ts';
import { allSummaries } from './summary.ts';
import { liveScene } from './testing.ts';

test('changes members only if all given names are valid', () => {
  const { live, store, ada, addAgent, eventsOf } = liveScene({ datasets: { a: {} } });
  const bo = addAgent('Bo');
  const mia = store.addUser('Mia');
  // The private agent belongs to Mia, so the page's principal does not see it, and its name is
  // refused exactly like one that does not exist.
  testAgent(store, { name: 'Geheim', visibility: 'private' }, mia);
  const members = () => live.members(store.artifact('art_1')!);
  // Returns a function that is not run yet, so that `toThrow` can catch the error; the successful
  // cases call it themselves.
  const change =
    (add: string[], remove: string[] = []) =>
    () =>
      setMembers(live, 'art_1', { add, remove }, 'human');
  // Bo is valid and comes first, yet must not be added: `setMembers` resolves every name before
  // its transaction starts. The unchanged list below proves it for both refusals.
  expect(change(['Bo', 'Geheim'])).toThrow('Einen Agenten „Geheim“ gibt es nicht.');
  expect(change(['Bo'], ['Ada'])).toThrow('Den Pfleger kannst du nicht herausnehmen');
  expect(members()).toEqual([{ agentId: ada, role: 'maintainer', via: 'creator' }]);

  // Spaces, the @ and upper case don't matter when a name is resolved. Ada is already the
  // maintainer, so adding her is skipped and she keeps her single entry.
  expect(change([' @BO ', 'Ada'])()).toEqual([
    { agentId: ada, role: 'maintainer', via: 'creator' },
    { agentId: bo, role: 'contributor', via: 'invited' },
  ]);
  // Ada now has a member row as a contributor, but `via` still says that she created the page.
  expect(setMaintainer(live, 'art_1', bo, 'human')).toEqual([
    { agentId: bo, role: 'maintainer', via: 'assigned' },
    { agentId: ada, role: 'contributor', via: 'creator' },
  ]);
  // Bo is already the maintainer, so `setMaintainer` returns before it announces anything, and the
  // number of events must stay the same.
  const updates = eventsOf('artifact.updated').length;
  setMaintainer(live, 'art_1', 'Bo', 'human');
  expect(eventsOf('artifact.updated')).toHaveLength(updates);
  // The artifact's creator cannot be removed completely and remains a contributor.
  expect(change([], ['Ada'])()).toHaveLength(2);
  expect(live.mayWrite(live.artifact('art_1'), addAgent('Cem'))).toBe(
    'An „Brett“ wirkst du nicht mit — der Pfleger (Bo) oder der Nutzer kann dich dazuholen.',
  );
});

test('pages of an archived agent get another maintainer, and their files are moved', () => {
  const { live, store, ada, chat, addAgent } = liveScene({ datasets: { a: {} } });
  const [bo, cem] = [addAgent('Bo'), addAgent('Cem')];
  const values = { id: 'art_2', agentId: ada, chatId: chat.id, title: 'Allein', path: '/2', bytes: 1 };
  store.createArtifact({ ...values, kind: 'markdown' });
  setMembers(live, 'art_1', { add: [bo, cem], remove: [] }, 'human');
  const warning = vi.spyOn(console, 'warn').mockReturnValue();
  const moved: string[] = [];
  // Runs before the store archives Ada. The callback throws for each page, so this also shows that
  // a failed move neither stops the loop nor prevents the handover.
  live.agentArchived(ada, (artifactId) => {
    moved.push(artifactId);
    throw new Error('Platte voll');
  });
  warning.mockRestore();
  expect(moved.sort()).toEqual(['art_1', 'art_2']);
  store.archiveAgent(ada);
  const artifact = store.artifact('art_1')!;
  expect(live.members(artifact)).toEqual([
    { agentId: bo, role: 'maintainer', via: 'assigned' },
    { agentId: cem, role: 'contributor', via: 'invited' },
  ]);
  // Only art_1 went to Bo. Nobody but Ada worked on art_2, so it had no successor.
  expect(live.artifactsOf(bo)).toHaveLength(1);

  // Another active agent becomes the maintainer without any stored change.
  store.archiveAgent(bo);
  expect(live.maintainer(artifact)).toBe(cem);
  expect(allSummaries(live)).toMatchObject([{ agentId: cem }]);
  store.archiveAgent(cem);
  // With no active agent left, the stored maintainer is still returned, while the members and
  // summaries are empty.
  expect([live.maintainer(artifact), live.members(artifact), allSummaries(live)]).toEqual([bo, [], []]);
});

test('an agent that has left the round of a page is replaced until it comes back', () => {
  const { live, store, ada, addAgent } = liveScene({ datasets: { a: {} } });
  const bo = addAgent('Bo');
  const round = testRound(store, OWNER_ID, [], [ada, bo]);
  store.moveArtifact('art_1', round);
  const maintainer = () => live.maintainer(live.artifact('art_1'));
  store.removeGroupMember(round, ada);
  // Bo is in the round but not yet a member of the page, so he cannot stand in for Ada.
  expect(maintainer()).toBe(ada);
  setMembers(live, 'art_1', { add: ['Bo'], remove: [] }, 'human');
  expect(maintainer()).toBe(bo);
  store.addGroupMember(round, ada);
  // Standing in stored no new maintainer, so Ada gets her role back as soon as she rejoins.
  expect(maintainer()).toBe(ada);
});

test('a page without an agent refuses instructions until a person brings one in', () => {
  const { live, store, ada, write, addAgent, eventsOf } = liveScene({ datasets: { a: {} } });
  write('a', 1);
  // Archives in the store only, without `live.agentArchived`, so no handover takes place and the
  // page still names Ada.
  store.archiveAgent(ada);
  const send = () => instruct(live, 'art_1', 'Neue Spalte', null, OWNER_ID);
  expect(send).toThrow('Ada wurde gelöscht — hol für „Brett“ unter „Mitwirkende…“ jemand anderen dazu.');
  const bo = addAgent('Bo');
  setMembers(live, 'art_1', { add: ['Bo'], remove: [] }, 'human');
  // Bo was added as a mere contributor, but the summary sent after the change already names him,
  // because Ada is no longer active.
  expect(eventsOf('artifact.summary').at(-1)?.summary).toMatchObject({ agentId: bo, freshness: 'fresh' });
});

test('the agents of a project are members of its pages, beginning with the lead', () => {
  const { store, live, ada, addAgent } = liveScene();
  const [bo, cem] = [addAgent('Bo'), addAgent('Cem')];
  // Cem leads although Bo was created first, so the expected order below can only come from the
  // lead.
  const projectId = testProject(store, 'prj_1', { lead: cem, members: [bo] });
  store.db.prepare('UPDATE artifacts SET project_id = ?').run(projectId);
  const members = live.members(store.artifact('art_1')!).map(({ agentId, via }) => [agentId, via]);
  expect(members).toEqual([
    [ada, 'creator'],
    [cem, 'project'],
    [bo, 'project'],
  ]);
});

test('a page can still be opened after its only agent was deleted', async () => {
  const { engine, live, store, ada, chat, eventsOf } = liveScene();
  const input = {
    content: '<!doctype html>Zahlen',
    title: 'Zahlen',
    live: true,
    schema: { datasets: { a: {} } },
  };
  const { artifact } = await engine.artifacts.save(ada, { chatId: chat.id, taskId: null }, input);
  await archiveAgent(engine, ada);
  expect(engine.artifacts.read(artifact.id).content).toBe(input.content);
  expect([allSummaries(live), store.artifact(artifact.id)?.live]).toEqual([[], true]);
  // A webhook call has no actor and can still write to a page without agents; its event then
  // carries no summary.
  writeDataset(live, artifact.id, 'a', 'set', 1, { origin: 'webhook', actor: null });
  expect(eventsOf('artifact.data').at(-1)).not.toHaveProperty('summary');
});
