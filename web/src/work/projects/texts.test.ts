import type { MirrorSync, Project } from '@norv/shared/records/project';
import { expect, test } from 'vitest';
import { aChat, anAgent, aProject, aRound } from '../../../../test/fakes/records.ts';
import { projectSums } from '../../client/project-tree.ts';
import { summary } from './list/project-row.tsx';
import { listedProjects } from './list/projects-list.tsx';
import { syncText } from './mirror/mirror-status-card.tsx';
import { briefingHint, pathHint } from './new/words.ts';
import { roundWords } from './page/project-chat-row.tsx';

/** A root with one project in it, which has two more. */
function tree(fields: Partial<Project> = {}): readonly [Project, Project, Project, Project] {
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

test('the line of a project sums up everything below it, and an empty one says so', () => {
  const projects = tree();
  const [root, , busy, { id }] = projects;
  expect(summary(root, projectSums(projects, root.id), 'Ada')).toBe('3 Unterprojekte · 1 läuft · Ada');
  expect(summary({ ...busy, status: 'paused' }, projectSums(projects, id), undefined)).toBe('pausiert');
  expect(summary({ ...root, goal: '' }, projectSums(projects, id), undefined)).toBe('Noch leer');
  expect(listedProjects(projects, '')).toEqual([root]);
  expect(listedProjects(projects, 'größe').map((project) => project.id)).toEqual([id]);
});

test('a new project is told whose briefings reach it', () => {
  const hint = (fields: Partial<Project>) => {
    const projects = tree(fields);
    return briefingHint(projects, projects[1]).split('.')[0];
  };
  expect(hint({})).toBe('Erbt das Briefing von 2 Eltern');
  expect(hint({ name: 'Preise', inherits: false })).toBe('Erbt das Briefing von „Preise“');
});

test('a folder of one’s own is looked for only where it can lie', () => {
  const local = { name: 'Server', mac: false };
  expect(pathHint({ local, devices: [], isRelayOnly: false })).toContain('öffne die Norvd-App');
  expect(pathHint({ local, devices: [], isRelayOnly: true })).not.toContain('App');
});

test('a sync says what it did', () => {
  const nothing: MirrorSync = {
    offline: false,
    pulled: 0,
    pushed: 0,
    deleted: 0,
    conflicts: [],
    forwarded: 0,
    error: null,
  };
  expect(syncText(nothing)).toBe('Spiegel ist aktuell');
  expect(syncText({ ...nothing, forwarded: 2, pushed: 1 })).toBe(
    'Abgeglichen: 2 Commits von origin · 1 zurückgeschrieben',
  );
});

test('a round shows who spoke last, or who is in it', () => {
  const agent = anAgent({ name: 'Ada' });
  const group = aRound({
    members: [{ agentId: agent.id, role: 'member', muted: false }],
    people: [{ userId: 'usr_mia', name: 'Mia', role: 'member' }],
  });
  const words = (userId: string | null, text = '**Ja**') => {
    const said = { author: 'human', agentId: null, userId, text, created: agent.created } as const;
    return roundWords(aChat({ type: 'group', group, lastMessage: said }), [agent], 'usr_owner');
  };
  expect([words('usr_owner'), words('usr_mia'), words('usr_gone'), words(null, '')]).toEqual([
    'Du: Ja',
    'Mia: Ja',
    'Ehemaliges Mitglied: Ja',
    'Du: …',
  ]);
  expect(roundWords(aChat({ type: 'group', group, lastMessage: null }), [agent], 'usr_owner')).toBe('Ada');
});
