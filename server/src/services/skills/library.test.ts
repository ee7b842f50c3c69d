/*
 * Exercises the library, assignment and catalogue operations through the store that testSkills
 * returns, and compares the skills, version lists and refusals that come back. The steps of a test
 * build on each other: revision numbers, folder names and assignments expected later depend on the
 * calls before them, so inserting or reordering a call shifts the expected values. Skills are
 * mostly made for MIA, with OWNER_ID as the second person who shows what is visible, shared or
 * refused. Refused calls go through one helper that turns the thrown error into a string.
 */
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { statement } from '#db/statements.ts';
import { testAgent } from '#db/store/testing.ts';
import { skillMd } from '../../../../test/fakes/services/skill-repositories.ts';
import { agentSkills, assignAllowed, setAgentSkill } from './assign.ts';
import {
  createSkill,
  deleteSkill,
  readSkill,
  restoreSkill,
  saveSkill,
  setSkillShared,
  skillDetails,
  skillLibrary,
  skillVersion,
} from './library.ts';
import { installSkill, skillCatalog } from './sources/catalog.ts';
import { put, testSkills } from './testing.ts';

const MIA = 'usr_mia';

/**
 * Runs only synchronous work: a promise that rejects later would still count as 'ok'.
 */
const refusal = (work: () => unknown): string => {
  try {
    work();
  } catch (error) {
    // Status and message are checked together, so an error without a status yields a string
    // starting with "undefined" and fails the comparison.
    return `${(error as { status?: number }).status} ${(error as Error).message}`;
  }
  return 'ok';
};

test('every change is a new version, and restoring one brings back its files', () => {
  const { skills, store } = testSkills();
  // The slug is not a string, so insert ignores it and derives the folder name from the header's
  // name, which gives 'a'.
  const { id } = createSkill(skills, { skillMd: skillMd('a', 'category: Büro\n'), slug: 7 }, MIA);
  const files = [
    { path: 'SKILL.md', content: skillMd('b', 'norv_name: Zwei\n'), encoding: 'utf8' },
    { path: 'run.sh', content: 'ls', encoding: 'utf8' },
  ];
  // The new header has no category, so 'Büro' from revision 1 stays. The folder name also stays
  // 'a' although the name changes, and run.sh raises the trust level to 'scripts'.
  expect(saveSkill(skills, id, { files, note: ' Mit Skript ' })).toMatchObject({
    ...{ name: 'Zwei', category: 'Büro', trust: 'scripts', revision: 2, files: 2, slug: 'a' },
  });
  // Saving only the SKILL.md text keeps the other files, hence still two. A note that is not a
  // string falls back to 'Bearbeitet'.
  expect(saveSkill(skills, id, { skillMd: skillMd('c'), note: ['x'] })).toMatchObject({
    files: 2,
    revision: 3,
  });
  // The files hash the same as before, so no version is added and the note is dropped.
  expect(saveSkill(skills, id, { skillMd: skillMd('c'), note: 'Nochmal' }).revision).toBe(3);
  // Another window has saved since this one read the skill.
  expect(refusal(() => saveSkill(skills, id, { skillMd: skillMd('x'), revision: 2 }))).toMatch(/^412 /);
  // Revision 3 is the current one, and only a lower number is refused with 412.
  expect(saveSkill(skills, id, { skillMd: skillMd('c'), revision: 3 }).revision).toBe(3);

  const { versions } = skillDetails(skills, id);
  expect(versions.map(({ revision, note, author }) => [revision, note, author])).toEqual([
    [3, 'Bearbeitet', 'human'],
    [2, 'Mit Skript', 'human'],
    [1, 'Angelegt', 'human'],
  ]);
  // The list runs from newest to oldest, so index 2 is revision 1. Restoring copies its files into
  // a new revision 4, and the trust level drops again because run.sh is gone.
  expect(restoreSkill(skills, id, versions[2]!.id)).toMatchObject({
    revision: 4,
    name: 'a',
    trust: 'markdown_only',
  });
  const { current } = skillDetails(skills, id);
  expect(current).toMatchObject({
    note: 'Zurück auf Revision 1',
    files: skillVersion(skills, id, versions[2]!.id).files,
  });

  // A version can be restored only in the skill it belongs to, even if its id exists.
  const other = createSkill(skills, { skillMd: skillMd('d') }, MIA);
  expect(refusal(() => restoreSkill(skills, other.id, versions[2]!.id))).toBe('404 Version nicht gefunden');
  expect(refusal(() => saveSkill(skills, id, { skillMd: 'ohne Kopf' }))).toMatch(/^400 SKILL\.md braucht/);
  expect(refusal(() => saveSkill(skills, id, {}))).toBe('400 Nichts zu speichern');
  expect(readSkill(skills, id).revision).toBe(4);
  // Saves that changed nothing or were refused leave no entry, and restoring adds none either.
  const audit = 'SELECT action FROM audit WHERE object = ? ORDER BY rowid';
  expect(
    statement<{ action: string }>(store.db, audit)
      .all(id)
      .map(({ action }) => action),
  ).toEqual(['skill.created', 'skill.saved', 'skill.saved']);
});

test('a person sees their own and the team’s skills, and a deleted skill frees its folder name', () => {
  const { skills } = testSkills();
  const own = createSkill(skills, { skillMd: skillMd('Notizen') }, MIA);
  const owners = createSkill(skills, { skillMd: skillMd('Notizen') }, OWNER_ID);
  // Folder names are unique across all people, so the second skill gets a suffix although its
  // owner differs.
  expect([own.slug, owners.slug]).toEqual(['notizen', 'notizen-2']);
  expect(skillLibrary(skills, MIA).map(({ id }) => id)).toEqual([own.id]);

  setSkillShared(skills, owners.id, true, OWNER_ID);
  expect(skillLibrary(skills, MIA)).toHaveLength(2);
  // The three results must stay distinct: a person's id, null for a team skill, and undefined for
  // an unknown one.
  expect([own.id, owners.id, 'skl_x'].map((id) => skills.ownerOf(id))).toEqual([MIA, null, undefined]);

  deleteSkill(skills, own.id);
  expect(refusal(() => readSkill(skills, own.id))).toBe('404 Skill nicht gefunden');
  expect(createSkill(skills, { skillMd: skillMd('Notizen') }, MIA).slug).toBe('notizen');
});

test('only the owner may assign team skills, or a member’s first skill at an agent', () => {
  const { skills, store } = testSkills();
  const { id: agent } = testAgent(store).agent;
  const own = createSkill(skills, { skillMd: skillMd('a') }, MIA).id;
  const team = setSkillShared(
    skills,
    createSkill(skills, { skillMd: skillMd('b') }, OWNER_ID).id,
    true,
    OWNER_ID,
  ).id;
  const asked = (skill: string, person: string, at?: string) => assignAllowed(skills, skill, person, at);
  expect([asked(own, MIA, agent), asked(own, MIA), asked(own, OWNER_ID), asked(team, MIA)]).toEqual([
    ...['shell', 'ok', 'hidden', 'team'],
  ]);
  const hers = testAgent(store, { name: 'Bo', visibility: 'private' }, MIA).agent.id;
  expect(asked(own, MIA, hers)).toBe('private');
  // setAgentSkill does not ask assignAllowed itself; callers do. Once the agent has this team
  // skill, the member's own skill is no longer her first there, so the answer changes from 'shell'
  // to 'ok'.
  setAgentSkill(skills, agent, team, true);
  expect(asked(own, MIA, agent)).toBe('ok');

  const [version] = skillDetails(skills, own).versions;
  setAgentSkill(skills, agent, own, true, version!.id);
  // Assigning again without a version removes the pin, so versionId is null below.
  setAgentSkill(skills, agent, own, true);
  expect(agentSkills(skills, agent, MIA)).toEqual([
    { skillId: own, active: true, versionId: null },
    { skillId: team, active: true, versionId: null },
  ]);
  expect(refusal(() => setAgentSkill(skills, agent, team, true, version!.id))).toBe(
    '404 Version nicht gefunden',
  );
  deleteSkill(skills, team);
  // Deleting the team skill also unassigned it. The member's skill is still assigned, but it does
  // not load for another person.
  expect([skills.hasSkills(agent), skills.pluginCalls(agent, OWNER_ID)]).toEqual([true, []]);
});

test('the catalogue updates a built-in skill until somebody changes or deletes it', () => {
  const { skills, root, store } = testSkills();
  const inCatalog = (slug: string, text: string) => put(join(root, 'catalog', slug, 'SKILL.md'), text);
  const names = ['bundled/edited', 'bundled/deleted', 'bundled/plain', 'optional/extra'];
  for (const name of names) inCatalog(name, skillMd(name));
  inCatalog('optional/broken', 'ohne Kopf');
  // Only the three bundled skills are added; the optional ones wait for installSkill.
  expect(skills.init()).toEqual({ added: 3, updated: 0 });
  const bySlug = (slug: string) => skillLibrary(skills, MIA).find((skill) => skill.slug === slug)!;
  saveSkill(skills, bySlug('edited').id, { skillMd: skillMd('Eigenes') });
  deleteSkill(skills, bySlug('deleted').id);

  for (const name of names) inCatalog(name, skillMd(`${name} neu`));
  // Of the three bundled skills, only 'plain' is updated: 'edited' has a current version by a
  // person, and 'deleted' is not brought back.
  expect(skills.init()).toEqual({ added: 0, updated: 1 });
  expect(skills.init()).toEqual({ added: 0, updated: 0 });
  expect(skillLibrary(skills, MIA).map(({ name, locallyModified }) => [name, locallyModified])).toEqual([
    ['bundled/plain neu', false],
    ['Eigenes', true],
  ]);

  const copy = installSkill(skills, 'extra', MIA);
  // Installing twice returns the copy the person already has. Another person gets a copy of their
  // own, with the next free folder name.
  expect(installSkill(skills, 'extra', MIA).id).toBe(copy.id);
  expect(installSkill(skills, 'extra', OWNER_ID)).toMatchObject({ slug: 'extra-2', userId: OWNER_ID });
  // The unreadable entry 'broken' is left out of the list, and the deleted skill is offered as not
  // installed.
  expect(skillCatalog(skills, MIA).map(({ slug, installed }) => [slug, installed])).toEqual([
    ['deleted', false],
    ['edited', true],
    ['extra', true],
    ['plain', true],
  ]);
  expect(refusal(() => installSkill(skills, 'broken', MIA))).toBe('404 Skill nicht im Katalog');

  // Built-in skills of earlier releases are removed, unless an agent uses them.
  const retired = ['ergebnis-schreiben', 'recherche-mit-quellen'];
  for (const slug of retired) inCatalog(`bundled/${slug}`, skillMd(slug));
  skills.init();
  // The first init must leave this skill in the library, since bySlug looks it up here. The
  // assignment is what keeps it through the second init.
  setAgentSkill(skills, testAgent(store).agent.id, bySlug(retired[1]!).id, true);
  skills.init();
  expect(
    skillLibrary(skills, MIA)
      .filter(({ slug }) => retired.includes(slug))
      .map(({ slug }) => slug),
  ).toEqual([retired[1]]);
});

test('the shipped catalogue holds four skills that can be installed', () => {
  // An explicit undefined makes the constructor fall back to the real catalogue folder. Nothing in
  // it is bundled, so init adds nothing.
  const { skills } = testSkills({ catalogDir: undefined });
  expect(skills.init()).toEqual({ added: 0, updated: 0 });
  const entries = skillCatalog(skills, MIA);
  expect(entries.map(({ slug, name, category, bundled }) => [slug, name, category, bundled])).toEqual([
    ['angebot-kleinunternehmer', 'Angebot & Rechnung (Kleinunternehmer)', 'Finanzen', false],
    ['github-issue', 'GitHub-Issues und PR-Texte', 'Entwicklung', false],
    ['mail-entwurf', 'Geschäftsmails auf Deutsch', 'Kommunikation', false],
    ['meeting-protokoll', 'Meeting-Protokoll', 'Produktivität', false],
  ]);
  for (const { slug } of entries)
    expect(installSkill(skills, slug, MIA)).toMatchObject({ slug, trust: 'markdown_only' });
});
