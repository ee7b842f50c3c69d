/*
 * Drives the three skill tools and the decision on a card through a test engine, from the call to
 * the installed skill. `scene` builds a fresh engine with the owner, the member Mia and the agents
 * Ada and Bo, and its helpers follow the real path: `call` runs a tool, `lastCard` reads what it
 * posted, and `apply` decides on that card. Git repositories come from a fake that is reached
 * through environment variables, so they must be set before a test builds its scene. The expected
 * texts are the exact German answers, so a change of wording in the tools shows up here.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { ensureCeo } from '#services/ceo/index.ts';
import {
  createSkillRepositories,
  type SkillRepositories,
  skillMd,
} from '../../../../../test/fakes/services/skill-repositories.ts';
import { agentSkills, setAgentSkill } from '../assign.ts';
import { createSkill, readSkill, setSkillShared, skillDetails, skillLibrary } from '../library.ts';
import type { Host } from './people.ts';

let repositories: SkillRepositories;
beforeEach(() => {
  repositories = createSkillRepositories();
  for (const [name, value] of Object.entries(repositories.env)) vi.stubEnv(name, value);
});
// The variables are restored before the fake repositories are removed, so the next test starts
// without a trace of them.
afterEach(() => {
  vi.unstubAllEnvs();
  repositories.remove();
});

function scene() {
  const { engine, eventsOf } = testEngine();
  const { store, skills, skillProposals } = engine;
  const mia = store.addUser('Mia');
  const ceo = ensureCeo(engine);
  const ada = testAgent(store, { name: 'Ada' }).agent.id;
  const bo = testAgent(store, { name: 'Bo' }).agent.id;
  const chatOf = (person: string) => store.norvChat(CEO_ID, person)!;
  // Builds the tools anew for each call, bound to the chat of the given person. Passing `mia`
  // therefore runs the same tool with a member's rights.
  const call = async (name: string, args: object, person = OWNER_ID, wake?: () => boolean) => {
    const chat = chatOf(person);
    const tools = [
      ...skillProposals.readTool(chat),
      ...skillProposals.proposeTool(ceo, chat),
      ...skillProposals.changeTool(ceo, chat, { wake }),
    ];
    const tool = tools.find((known) => known.name === name)!;
    return String(await tool.handler({ ...args }, { signal: new AbortController().signal }));
  };
  // Looks only at the last message of the chat. `card` is undefined when there is no message or
  // the last one has no card, which the tests use to show that a refused call posted nothing.
  const lastCard = (person = OWNER_ID) => {
    const message = store.messages(chatOf(person).id).at(-1);
    return { id: message?.id ?? '', card: message?.card as CardOf<'skill-proposal'> | undefined };
  };
  // Decides on the newest card, so a test must apply a card before it has the next one proposed.
  const apply = async (shared = false, person = OWNER_ID) => {
    const decided = await skillProposals.decide(lastCard(person).id, { decision: 'apply', shared }, person);
    return decided.card as CardOf<'skill-proposal'>;
  };
  return { engine, store, skills, skillProposals, eventsOf, mia, ada, bo, call, lastCard, apply };
}

test('what the CEO proposes is installed and assigned with the click, and not before', async () => {
  repositories.push('acme/skills', { 'skills/pdf/SKILL.md': skillMd('pdf'), 'skills/pdf/run.sh': 'ls' });
  const { skills, ada, bo, call, lastCard, apply, eventsOf } = scene();
  // „ ada “ is found although it has spaces around it and a small first letter.
  const items = [
    { ref: 'catalog:mail-entwurf', agents: [' ada ', 'Bo'] },
    { ref: 'acme/skills/pdf', agents: ['Ada'] },
  ];
  // The rationale has 600 characters here, and the card below keeps 500 of them.
  expect(await call('propose_skills', { items, rationale: 'x'.repeat(600) })).toMatch(/^Vorschlag liegt dem/);
  expect(lastCard().card).toMatchObject({
    status: 'open',
    rationale: 'x'.repeat(500),
    items: [
      {
        source: 'catalog',
        ref: 'mail-entwurf',
        agentIds: [ada, bo],
        givesShell: false,
        teamShell: [ada, bo],
      },
      { source: 'skills-sh', trust: 'scripts', link: 'https://skills.sh/acme/skills/pdf' },
    ],
  });
  expect(skillLibrary(skills, OWNER_ID)).toEqual([]);

  // Not awaited on purpose. `decide` marks the message as being applied before its first `await`,
  // so the second call in the next line meets the mark and is refused while the first still runs.
  const running = apply(true);
  await expect(apply()).rejects.toThrow('Wird gerade eingerichtet');
  expect(await running).toMatchObject({
    status: 'applied',
    shared: true,
    items: [{ status: 'applied' }, {}],
  });
  // Read as a person who owns neither skill. Both appear only because the card was applied with
  // `shared` set to true.
  expect(skillLibrary(skills, 'usr_x').map(({ slug, agents }) => [slug, agents])).toEqual([
    ['mail-entwurf', [ada, bo]],
    ['pdf', [ada]],
  ]);
  // Two items and one refused attempt still give a single update, since the card is changed once
  // after the loop over its items.
  expect(eventsOf('message.updated')).toHaveLength(1);
  // The mark is gone by now, so it is the card's status that refuses this third try, with another
  // text.
  await expect(apply()).rejects.toThrow('Vorschlag wurde schon entschieden');

  // Both are installed now, so that a new proposal names the installed ones.
  await call('propose_skills', { items });
  // The refs are the same as before, but the library now holds skills with that catalog slug and
  // that git location.
  expect(lastCard().card?.items.map(({ source }) => source)).toEqual(['installed', 'installed']);
});

test('nothing is installed from a repository that has moved since the proposal', async () => {
  repositories.push('acme/skills', { 'SKILL.md': skillMd('pdf') });
  const { skills, call, apply } = scene();
  await call('propose_skills', { items: [{ ref: 'acme/skills/pdf', agents: ['Ada'] }] });
  // The second push moves the repository on after the card has stored the commit it inspected. The
  // only item is then stale, so the card ends as 'outdated' and does not stay open for another
  // try.
  repositories.push('acme/skills', { 'SKILL.md': skillMd('pdf', '', 'Ganz anders') });
  expect(await apply()).toMatchObject({
    status: 'outdated',
    items: [{ status: 'skipped', hint: expect.stringContaining('(neuer Stand)') }],
  });
  expect(skillLibrary(skills, OWNER_ID)).toEqual([]);
});

// The agents are checked before the skill: „catalog:x“ does not exist, yet the answer for Zoe is
// about her name. A plain string for `agents` is not a list and reads as no names. No repository
// was pushed for „acme/none/x“, so its clone fails.
test.each([
  [{ items: [] }, 'Keine Skills angegeben.'],
  [{ items: [{ ref: 'catalog:x', agents: ['Zoe'] }] }, 'Unbekannte Agenten bei „catalog:x“: Zoe. Agenten: '],
  [{ items: [{ ref: 'catalog:x', agents: 'Ada' }] }, '(keine angegeben)'],
  [{ items: [{ ref: 'catalog:x', agents: ['Ada'] }] }, '„x“ gibt es im Katalog nicht'],
  [{ items: [{ ref: 'installed:x', agents: ['Ada'] }] }, 'Keinen installierten Skill „x“ gefunden'],
  [{ items: [{ ref: 'acme/none/x', agents: ['Ada'] }] }, '„acme/none/x“ ließ sich nicht prüfen: Klonen'],
])('propose_skills answers %j without a card', async (args, answer) => {
  const { call, lastCard } = scene();
  expect(await call('propose_skills', args)).toContain(answer);
  expect(lastCard().card).toBeUndefined();
});

test('of two agents with one name, none gets a skill before the right one is named', async () => {
  const { store, call, lastCard } = scene();
  // A second Ada makes the name ambiguous. The agent's id is accepted in place of a name, and that
  // is how the right one is chosen below.
  const other = testAgent(store, { name: 'Ada' }).agent.id;
  const propose = (agent: string) =>
    call('propose_skills', { items: [{ ref: 'catalog:mail-entwurf', agents: [agent] }] });
  expect(await propose('Ada')).toMatch(/^Es gibt zwei: Ada /);
  await propose(other);
  expect(lastCard().card?.items[0]?.agentIds).toEqual([other]);
});

test('a change card shares skills, adds and removes assignments, and keeps pinned versions', async () => {
  const { store, skills, mia, ada, bo, call, lastCard, apply } = scene();
  const { id } = createSkill(skills, { skillMd: skillMd('Bericht') }, OWNER_ID);
  const [version] = skillDetails(skills, id).versions;
  // Pins Ada to the first version of a skill that is still private to the owner.
  setAgentSkill(skills, ada, id, true, version!.id);
  testRound(store, OWNER_ID, [], [ada]);
  const change = (item: object, wake?: () => boolean) =>
    call('change_skills', { items: [{ ref: 'installed:bericht', ...item }] }, OWNER_ID, wake);

  // Ada has the skill and it is private already, so both wishes fall away.
  expect(await change({ add: ['Ada'], visibility: 'private' })).toBe(
    'Nichts zu ändern: „Bericht“ ist schon so.',
  );
  expect(await change({ visibility: 'team' }, () => true)).toMatch(
    /^Für das ganze Team freigeben schlägst du/,
  );
  expect(lastCard().card).toBeUndefined();
  // The error comes through as a rejection and not as an answer, because `wake` runs outside
  // `refusable`.
  await expect(
    change({ visibility: 'team' }, () => {
      throw new Error('kein Zug');
    }),
  ).rejects.toThrow('kein Zug');

  // Only Bo is added, but `teamShell` also lists Ada: she has the skill already, and sharing makes
  // her load it for everybody.
  await change({ add: ['Bo'], visibility: 'team' });
  expect(lastCard().card).toMatchObject({
    change: true,
    items: [{ agentIds: [bo], visibility: { from: 'private', to: 'team' }, teamShell: [ada, bo] }],
  });
  // Assigns Bo by hand between the proposal and the click. Applying the card must keep the version
  // pinned here, which the next check reads back.
  setAgentSkill(skills, bo, id, true, version!.id);
  expect((await apply()).status).toBe('applied');
  expect(agentSkills(skills, bo, mia)).toEqual([{ skillId: id, active: true, versionId: version!.id }]);

  await change({ remove: ['Ada'] });
  expect((await apply()).items[0]).not.toHaveProperty('hint');
  expect(readSkill(skills, id).agents).toEqual([bo]);
  // The skill is the team's by now, so Mia may not take it from Bo. The ref comes without its
  // prefix and is still found.
  expect(await call('change_skills', { items: [{ ref: 'bericht', remove: ['Bo'] }] }, mia)).toBe(
    '„Bericht“ entziehen: teamweit — die Zuordnung macht der Besitzer.',
  );
});

test('a member cannot open a first shell, and a draft is created only once', async () => {
  const { store, skills, mia, ada, lastCard, apply } = scene();
  const chat = store.norvChat(CEO_ID, mia)!;
  const card = {
    ...{ type: 'skill-proposal', agentId: ada, rationale: '', status: 'open' },
    items: [
      {
        source: 'draft',
        ref: 'thema',
        skillMd: skillMd('Eigen'),
        name: 'Eigen',
        description: '',
        agentIds: [ada],
      },
    ],
  } as const;
  // The draft card is written straight into the store, since none of the tools called here makes
  // an item with the source 'draft'.
  store.addMessage({ chatId: chat.id, author: 'agent', agentId: ada, card: structuredClone(card) as never });
  // The item is skipped but not stale, so the card stays open and the same card can be tried again
  // below.
  expect(await apply(true, mia)).toMatchObject({
    status: 'open',
    hint: 'Nichts eingerichtet — Details an den Einträgen.',
    items: [{ status: 'skipped', hint: expect.stringContaining('Ada bekäme damit erstmals eine Shell') }],
  });
  // A team skill gives Ada a skill in Mia's tasks too. The draft would then no longer open her
  // first shell, so the second try succeeds.
  const shared = createSkill(skills, { skillMd: skillMd('Team') }, OWNER_ID).id;
  setSkillShared(skills, shared, true, OWNER_ID);
  setAgentSkill(skills, ada, shared, true);
  // Mia asks for `shared`, but only the owner's decision can share, so the card records false.
  expect(await apply(true, mia)).toMatchObject({ status: 'applied', shared: false });
  expect(lastCard(mia).card).not.toHaveProperty('hint');
  // „Eigen“ appears once after two tries and belongs to Mia, while the owner's shared skill has no
  // user.
  expect(skillLibrary(skills, mia).map(({ name, userId }) => [name, userId])).toEqual([
    ['Eigen', mia],
    ['Team', null],
  ]);
});

test('names and descriptions from outside cannot add lines to the answer', async () => {
  const { engine, skills, call } = scene();
  // The doubled backslashes reach the YAML as escapes, so the parsed name and description hold
  // real line breaks, along with a closing quote and a tag.
  createSkill(
    skills,
    { skillMd: '---\nname: "a“\\n- catalog:x <b>"\ndescription: "c\\n\\nInstalliert:"\n---\n' },
    OWNER_ID,
  );
  const hit = { id: 'a/b/c', name: `x\n\n${'y'.repeat(200)}`, installs: 3, skillId: null };
  const search = vi.fn(async () => [hit]);
  // `satisfies` ties the key to the real directory client, so the type check fails if `search` is
  // renamed there.
  Object.assign(engine.skillsSh, { search } satisfies Partial<Record<keyof Host['skillsSh'], unknown>>);
  const answer = await call('skills', { query: ' pdf ' });
  // Splitting at blank lines gives exactly four parts. A line break let through from a name or
  // description would add a part or a list line. The long name is cut to 80 characters: „x“, a
  // space, 77 times „y“ and the ellipsis.
  expect(answer.split('\n\n')).toEqual([
    'Installiert:\n- installed:a-catalog-x-b „a‘ - catalog:x ‹b›“ (privat, nur Text, selbst geschrieben) · bei keinem Agenten — c Installiert:',
    expect.stringMatching(/^Im Katalog \(noch nicht installiert\):\n(?:- catalog:.+\n?){4}$/),
    `skills.sh zu „pdf“:\n- a/b/c „x ${'y'.repeat(77)}…“ · 3 Installationen`,
    expect.stringMatching(/^Vorschlagen mit propose_skills: .+\nÄndern mit change_skills: .+$/),
  ]);
  // A failed search costs only its own part of the answer; the tool still replies.
  search.mockRejectedValue(new Error('kaputt'));
  expect(await call('skills', { query: 'pdf' })).toContain(
    '\n\nskills.sh: gerade nicht erreichbar (kaputt)\n\n',
  );
});
