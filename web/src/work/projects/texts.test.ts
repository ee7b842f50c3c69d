/*
 * Checks the short German texts that projects, their mirror and their chats show, by calling the
 * functions that build them without rendering anything. The tests about project trees share one
 * fixture of three levels, and the others build their records in place.
 */
import type { Project, SyncResult } from '@norv/shared/records/project';
import { expect, test } from 'vitest';
import { aChat, anAgent, aProject, aRound } from '../../../../test/fakes/records.ts';
import { projectSums } from '../../client/rules/project-tree.ts';
import { summary } from './list/project-row.tsx';
import { listedProjects } from './list/projects-list.tsx';
import { syncText } from './mirror/mirror-status-card.tsx';
import { briefingHint, pathHint } from './new/texts.ts';
import { roundPreview } from './page/project-chat-row.tsx';

/** A project with one subproject, which has two subprojects itself. */
function tree(fields: Partial<Project> = {}): readonly [Project, Project, Project, Project] {
  // `fields` changes only the child in the middle. It is spread last, so a test can override the
  // preset values as well.
  const root = aProject({ path: 'a' });
  const child = aProject({ path: 'a/b', parentId: root.id, depth: 1, ...fields });
  const below = { parentId: child.id, depth: 2 };
  return [
    root,
    child,
    aProject({ path: 'a/b/c', running: 1, ...below }),
    aProject({ path: 'a/b/d', goal: 'Über Größe', ...below }),
  ];
}

test('the summary line of a project includes all subprojects, and says when the project is empty', () => {
  const projects = tree();
  // `id` belongs to `a/b/d`, which has no subprojects. Its sums are empty and serve below wherever
  // nothing should be counted.
  const [root, , busy, { id }] = projects;
  // The three are the child and its two subprojects, and the running one is `a/b/c`, two levels
  // down.
  expect(summary(root, projectSums(projects, root.id), 'Ada')).toBe('3 Unterprojekte · 1 läuft · Ada');
  // `busy` has `running: 1` itself, but the sums passed here are those of `a/b/d`. The line names
  // no running work, so the number comes from the sums and not from the record.
  expect(summary({ ...busy, status: 'paused' }, projectSums(projects, id), undefined)).toBe('pausiert');
  expect(summary({ ...root, goal: '' }, projectSums(projects, id), undefined)).toBe('Noch leer');
  // Without a search only the root is listed. A search also finds nested projects, here by the
  // goal “Über Größe”, regardless of case.
  expect(listedProjects(projects, '')).toEqual([root]);
  expect(listedProjects(projects, 'größe').map((project) => project.id)).toEqual([id]);
});

test('the dialog says whose briefings a new project inherits', () => {
  const hint = (fields: Partial<Project>) => {
    const projects = tree(fields);
    // Keeps the first sentence, so the rest of the hint can change without breaking the test. The
    // new project's parent is the child.
    return briefingHint(projects, projects[1]).split('.')[0];
  };
  // The child inherits, so its own briefing and the root's make two. In the next case it doesn't,
  // so the chain ends at the child, which is then called by name.
  expect(hint({})).toBe('Erbt das Briefing von 2 Eltern');
  expect(hint({ name: 'Preise', inherits: false })).toBe('Erbt das Briefing von „Preise“');
});

test('the hint about own folders mentions the app only when it can help', () => {
  const local = { name: 'Server', mac: false };
  expect(pathHint({ local, devices: [], isRelayOnly: false })).toContain('öffne die Norvd-App');
  expect(pathHint({ local, devices: [], isRelayOnly: true })).not.toContain('App');
});

test('the result of a sync is summarised', () => {
  const nothing: SyncResult = {
    offline: false,
    pulled: 0,
    pushed: 0,
    deleted: 0,
    removed: [],
    conflicts: [],
    kept: null,
    setAside: [],
    forwarded: 0,
    error: null,
  };
  expect(syncText(nothing)).toBe('Spiegel ist aktuell');
  expect(syncText(nothing, 'Nicht übernommen: a.mov')).toBe('Nicht übernommen: a.mov');
  // `pushed` includes the forwarded commits: 3 pushed less 2 forwarded leaves 1 written back.
  expect(syncText({ ...nothing, forwarded: 2, pushed: 3, removed: ['a', 'b'] })).toBe(
    'Abgeglichen: 2 Commits von origin · 1 zurückgeschrieben · 2 im Ordner gelöscht',
  );
});

test('a round shows its last message, or else its members', () => {
  const agent = anAgent({ name: 'Ada' });
  const group = aRound({
    members: [{ agentId: agent.id, role: 'member', muted: false }],
    people: [{ userId: 'usr_mia', name: 'Mia', role: 'member' }],
  });
  // The default text is in bold Markdown, so the expected “Ja” also shows that the marks are
  // removed.
  const words = (userId: string | null, text = '**Ja**') => {
    const said = { author: 'human', agentId: null, userId, text, created: agent.created } as const;
    return roundPreview(aChat({ type: 'group', group, lastMessage: said }), [agent], 'usr_owner');
  };
  // The viewer is `usr_owner`. `usr_gone` isn't among the people of the group, and a message
  // without a user counts as the viewer's own. An empty text becomes an ellipsis.
  expect([words('usr_owner'), words('usr_mia'), words('usr_gone'), words(null, '')]).toEqual([
    'Du: Ja',
    'Mia: Ja',
    'Ehemaliges Mitglied: Ja',
    'Du: …',
  ]);
  // Only the agent is named here, although Mia belongs to the group as well.
  expect(roundPreview(aChat({ type: 'group', group, lastMessage: null }), [agent], 'usr_owner')).toBe('Ada');
});
