import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { statement } from '#db/statements.ts';
import { testAgent } from '#db/store/testing.ts';
import { skillMd } from '../../../../test/fakes/services/skill-repositories.ts';
import { put, testSkills } from './testing.ts';

const MIA = 'usr_mia';

const refusal = (work: () => unknown): string => {
  try {
    work();
  } catch (error) {
    return `${(error as { status?: number }).status} ${(error as Error).message}`;
  }
  return 'ok';
};

test('every change is a new version, and restoring one brings back its files', () => {
  const { skills, store } = testSkills();
  const { id } = skills.create({ skillMd: skillMd('a', 'category: Büro\n'), slug: 7 }, MIA);
  const files = [
    { path: 'SKILL.md', content: skillMd('b', 'norv_name: Zwei\n'), encoding: 'utf8' },
    { path: 'run.sh', content: 'ls', encoding: 'utf8' },
  ];
  expect(skills.save(id, { files, note: ' Mit Skript ' })).toMatchObject({
    ...{ name: 'Zwei', category: 'Büro', trust: 'scripts', revision: 2, files: 2, slug: 'a' },
  });
  expect(skills.save(id, { skillMd: skillMd('c'), note: ['x'] })).toMatchObject({ files: 2, revision: 3 });
  expect(skills.save(id, { skillMd: skillMd('c'), note: 'Nochmal' }).revision).toBe(3);
  // Another window has saved since this one read the skill.
  expect(refusal(() => skills.save(id, { skillMd: skillMd('x'), revision: 2 }))).toMatch(/^412 /);
  expect(skills.save(id, { skillMd: skillMd('c'), revision: 3 }).revision).toBe(3);

  const { versions } = skills.detail(id);
  expect(versions.map(({ revision, note, author }) => [revision, note, author])).toEqual([
    [3, 'Bearbeitet', 'human'],
    [2, 'Mit Skript', 'human'],
    [1, 'Angelegt', 'human'],
  ]);
  expect(skills.restore(id, versions[2]!.id)).toMatchObject({
    revision: 4,
    name: 'a',
    trust: 'markdown_only',
  });
  const { current } = skills.detail(id);
  expect(current).toMatchObject({
    note: 'Zurück auf Revision 1',
    files: skills.version(id, versions[2]!.id).files,
  });

  const other = skills.create({ skillMd: skillMd('d') }, MIA);
  expect(refusal(() => skills.restore(other.id, versions[2]!.id))).toBe('404 Version nicht gefunden');
  expect(refusal(() => skills.save(id, { skillMd: 'ohne Kopf' }))).toMatch(/^400 SKILL\.md braucht/);
  expect(refusal(() => skills.save(id, {}))).toBe('400 Nichts zu speichern');
  expect(skills.skill(id).revision).toBe(4);
  const audit = 'SELECT action FROM audit WHERE object = ? ORDER BY rowid';
  expect(
    statement<{ action: string }>(store.db, audit)
      .all(id)
      .map(({ action }) => action),
  ).toEqual(['skill.created', 'skill.saved', 'skill.saved']);
});

test('a person sees their own and the team’s skills, and a deleted skill frees its folder name', () => {
  const { skills } = testSkills();
  const own = skills.create({ skillMd: skillMd('Notizen') }, MIA);
  const owners = skills.create({ skillMd: skillMd('Notizen') }, OWNER_ID);
  expect([own.slug, owners.slug]).toEqual(['notizen', 'notizen-2']);
  expect(skills.library(MIA).map(({ id }) => id)).toEqual([own.id]);

  skills.setShared(owners.id, true, OWNER_ID);
  expect(skills.library(MIA)).toHaveLength(2);
  expect([own.id, owners.id, 'skl_x'].map((id) => skills.ownerOf(id))).toEqual([MIA, null, undefined]);

  skills.delete(own.id);
  expect(refusal(() => skills.skill(own.id))).toBe('404 Skill nicht gefunden');
  expect(skills.create({ skillMd: skillMd('Notizen') }, MIA).slug).toBe('notizen');
});

test('only the owner may assign team skills, or a member’s first skill at an agent', () => {
  const { skills, store } = testSkills();
  const { id: agent } = testAgent(store).agent;
  const own = skills.create({ skillMd: skillMd('a') }, MIA).id;
  const team = skills.setShared(skills.create({ skillMd: skillMd('b') }, OWNER_ID).id, true, OWNER_ID).id;
  const asked = (skill: string, person: string, at?: string) => skills.assignAllowed(skill, person, at);
  expect([asked(own, MIA, agent), asked(own, MIA), asked(own, OWNER_ID), asked(team, MIA)]).toEqual([
    ...['shell', 'ok', 'hidden', 'team'],
  ]);
  skills.setAgent(agent, team, true);
  expect(asked(own, MIA, agent)).toBe('ok');

  const [version] = skills.detail(own).versions;
  skills.setAgent(agent, own, true, version!.id);
  skills.setAgent(agent, own, true);
  expect(skills.agentSkills(agent, MIA)).toEqual([
    { skillId: own, active: true, versionId: null },
    { skillId: team, active: true, versionId: null },
  ]);
  expect(refusal(() => skills.setAgent(agent, team, true, version!.id))).toBe('404 Version nicht gefunden');
  skills.delete(team);
  expect([skills.hasSkills(agent), skills.pluginCalls(agent, OWNER_ID)]).toEqual([true, []]);
});

test('the catalogue updates a built-in skill until somebody changes or deletes it', () => {
  const { skills, root, store } = testSkills();
  const inCatalog = (slug: string, text: string) => put(join(root, 'catalog', slug, 'SKILL.md'), text);
  const names = ['bundled/edited', 'bundled/deleted', 'bundled/plain', 'optional/extra'];
  for (const name of names) inCatalog(name, skillMd(name));
  inCatalog('optional/broken', 'ohne Kopf');
  expect(skills.init()).toEqual({ added: 3, updated: 0 });
  const bySlug = (slug: string) => skills.library(MIA).find((skill) => skill.slug === slug)!;
  skills.save(bySlug('edited').id, { skillMd: skillMd('Eigenes') });
  skills.delete(bySlug('deleted').id);

  for (const name of names) inCatalog(name, skillMd(`${name} neu`));
  expect(skills.init()).toEqual({ added: 0, updated: 1 });
  expect(skills.init()).toEqual({ added: 0, updated: 0 });
  expect(skills.library(MIA).map(({ name, locallyModified }) => [name, locallyModified])).toEqual([
    ['bundled/plain neu', false],
    ['Eigenes', true],
  ]);

  const copy = skills.install('extra', MIA);
  expect(skills.install('extra', MIA).id).toBe(copy.id);
  expect(skills.install('extra', OWNER_ID)).toMatchObject({ slug: 'extra-2', userId: OWNER_ID });
  expect(skills.catalog(MIA).map(({ slug, installed }) => [slug, installed])).toEqual([
    ['deleted', false],
    ['edited', true],
    ['extra', true],
    ['plain', true],
  ]);
  expect(refusal(() => skills.install('broken', MIA))).toBe('404 Skill nicht im Katalog');

  // Built-in skills of earlier releases are removed, unless an agent uses them.
  const retired = ['ergebnis-schreiben', 'recherche-mit-quellen'];
  for (const slug of retired) inCatalog(`bundled/${slug}`, skillMd(slug));
  skills.init();
  skills.setAgent(testAgent(store).agent.id, bySlug(retired[1]!).id, true);
  skills.init();
  expect(
    skills
      .library(MIA)
      .filter(({ slug }) => retired.includes(slug))
      .map(({ slug }) => slug),
  ).toEqual([retired[1]]);
});

test('the shipped catalogue holds four skills that can be installed', () => {
  const { skills } = testSkills({ catalogDir: undefined });
  expect(skills.init()).toEqual({ added: 0, updated: 0 });
  const entries = skills.catalog(MIA);
  expect(entries.map(({ slug, name, category, bundled }) => [slug, name, category, bundled])).toEqual([
    ['angebot-kleinunternehmer', 'Angebot & Rechnung (Kleinunternehmer)', 'Finanzen', false],
    ['github-issue', 'GitHub-Issues und PR-Texte', 'Entwicklung', false],
    ['mail-entwurf', 'Geschäftsmails auf Deutsch', 'Kommunikation', false],
    ['meeting-protokoll', 'Meeting-Protokoll', 'Produktivität', false],
  ]);
  for (const { slug } of entries)
    expect(skills.install(slug, MIA)).toMatchObject({ slug, trust: 'markdown_only' });
});
