/*
 * Runs project proposals from the agent's tool call to the person's decision, against a test store
 * and real folders. `scene` supplies the steps: `propose` calls the tool, `card` reads the message
 * it posted, and `decide` passes that message's id to the decision. `decideKilled` stops a
 * decision halfway, so that a later `decide` on the same card has to complete or undo it. Tests in
 * which one step builds on the cards and projects of an earlier one depend on the order of their
 * lines.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ProjectDecision } from '@norv/shared/api/cards';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { MAX_TOOL_DESCRIPTION } from '#base/mcp/index.ts';
import { testAgent } from '#db/store/testing.ts';
import { interruptedFolders, noteNewFolder } from '#services/new-folders.ts';
import { testProjects } from '../testing.ts';
import { decideProjectProposal } from './decide.ts';

/** Creates projects and the agent Ada, who works in her chat with the owner. */
function scene() {
  // Hides vitest's `test` inside this function. Its members are passed on to the tests below,
  // together with the helpers.
  const test = testProjects();
  const { engine, store } = test;
  const ada = testAgent(store);
  const ben = testAgent(store, { name: 'Ben' }).agent;
  // A refusal comes back as the tool's answer and not as an exception, so tests compare strings.
  // `args` override the default name and goal.
  const propose = async (args: Record<string, unknown>, from = ada, external = false) => {
    const tool = engine.projectProposals.tool(from.agent, from.chat, { external });
    return String(
      await tool.handler(
        { name: 'Preise', goal: 'Liste', ...args },
        { signal: new AbortController().signal },
      ),
    );
  };
  // Looks at the newest message only, so it must be called before anything else is posted in that
  // chat.
  const card = (chat: Chat = ada.chat) => {
    const last = store.messages(chat.id).at(-1);
    if (last?.card?.type !== 'project-proposal') throw new Error('There is no card');
    return { id: last.id, card: last.card };
  };
  return {
    ...test,
    ada,
    ben,
    propose,
    card,
    // The decision itself runs synchronously and throws. The async wrapper turns that into a
    // rejected promise, which `rejects` and `allSettled` need.
    async decide(id: string, decision: Partial<ProjectDecision> = {}): Promise<CardOf<'project-proposal'>> {
      const message = await decideProjectProposal(engine, id, { decision: 'create', ...decision });
      return message.card as CardOf<'project-proposal'>;
    },
    /** Accepts the card in a daemon that ends when the project exists and the card is still open. */
    decideKilled(id: string, decision: Partial<ProjectDecision> = {}): void {
      const { projects, store, engine } = test;
      // Taken before the spy replaces it. Reading `projects.create` inside the mock would call the
      // mock again without end.
      const { create } = projects;
      const transaction = vi.spyOn(store, 'transaction');
      const killed = vi.spyOn(projects, 'create').mockImplementation((...values) => {
        const project = create.apply(projects, values);
        // Transactions fail only from here on, when the project exists. Those that creating the
        // project may need have already run.
        transaction.mockImplementation(() => {
          throw new Error('killed');
        });
        return project;
      });
      const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
      // The decision tries to close the card twice, with a chat and then without one. Both
      // transactions throw, so the error gets out and the card stays open with the project's id
      // noted.
      expect(() => decideProjectProposal(engine, id, { decision: 'create', ...decision })).toThrow('killed');
      // The next decision in the same test must find working methods again, as after a restart.
      for (const spy of [transaction, killed, warn]) spy.mockRestore();
    },
  };
}

test('a proposal only posts a card with the agent’s values', async () => {
  const { projects, store, add, propose, card, ada, ben, engine } = scene();
  add('haus', { name: 'Haus' });
  engine.departments.create({ name: 'Büro' });
  const answer = await propose({
    name: ' Preise\u200B \n Q4 ',
    parent: 'HAUS',
    members: ['Ben', 'ada', 'ben', 'Niemand', 7],
    briefing: '## Regeln\\n- knapp',
    kickoff: 'Leg los\u{E0041}',
    department: 'büro',
  });
  expect(answer).toContain('Vorschlag liegt dem Nutzer als Karte vor.');
  // Of the five members only Ben is left: `ada` is the lead already, `ben` repeats him, and the
  // other two match no agent. The lead is the proposing agent by default. The two characters `\n`
  // in the briefing have become a line break, and the invisible characters are gone.
  expect(card().card).toEqual({
    type: 'project-proposal',
    agentId: ada.agent.id,
    name: 'Preise Q4',
    goal: 'Liste',
    parentId: 'prj_haus',
    lead: ada.agent.id,
    members: [ben.id],
    briefing: '## Regeln\n- knapp',
    kickoff: 'Leg los',
    rationale: '',
    departmentId: 'buero',
    status: 'open',
  });
  // Neither the store nor the disk knows the proposed project yet.
  expect(store.projects()).toHaveLength(1);
  expect(readdirSync(projects.folder(projects.mustProject('prj_haus')))).not.toContain('preise-q4');

  // Together with `haus`, these make four nested levels, the maximum. `Tief` is the deepest and
  // can take no child.
  add('haus/a');
  add('haus/a/b');
  add('haus/a/b/c', { name: 'Tief' });
  // The case of `preise q4` relies on the card posted above, which is still open under the same
  // parent. Names are compared without regard to case. The briefing is one character over the
  // limit.
  const cases: [Record<string, unknown>, string][] = [
    [{ name: '\u200B' }, 'Name fehlt.'],
    [{ goal: ' ' }, 'Ziel fehlt — ein Satz, was am Ende rauskommen soll.'],
    [{ parent: 'Hof' }, 'Projekt „Hof“ gibt es nicht. Bestehende: Haus, HAUS/A, HAUS/A/B, Tief.'],
    [{ parent: 'tief' }, 'Unter „Tief“ geht keine weitere Ebene (max. 4).'],
    [{ name: 'haus' }, 'Das Projekt „Haus“ gibt es schon — schlag vor, dort weiterzuarbeiten.'],
    [{ name: 'preise q4', parent: 'Haus' }, 'Liegt dem Nutzer schon als Vorschlag vor.'],
    [{ lead: 'Cleo' }, 'Agent „Cleo“ gibt es nicht. Agenten: Ada, Ben.'],
    [{ briefing: 'x'.repeat(6001) }, 'Briefing zu lang (max. 6000 Zeichen).'],
    [
      { folder: '~/Projekte/x' },
      'Ordner auf dem Mac gehen nur, wenn Norvd auf dem Mac läuft — schlag das Projekt ohne Ordner vor (auf dem Server).',
    ],
  ];
  for (const [args, refusal] of cases) expect(await propose(args)).toBe(refusal);
  // The last case above was refused because Mac folders were not possible. Now the later checks
  // are reached, on the form of the path and on the parent.
  projects.macFolderPossible = () => true;
  expect(await propose({ folder: 'x/y' })).toBe('Ordner bitte als Pfad, z. B. ~/Projekte/3D-Druck.');
  expect(await propose({ folder: '~/x/y', parent: 'Haus' })).toBe(
    'Ein Mac-Ordner geht nur als eigenes Projekt, nicht als Unterprojekt.',
  );
});

test('of two colleagues with one name, none leads the project before the right one is named', async () => {
  const { store, propose, card } = scene();
  const other = testAgent(store, { name: 'Ben' }).agent;
  // The answer names both agents. The id then settles the choice for the lead, and the slug does
  // so for a member.
  expect(await propose({ lead: 'Ben' })).toMatch(/^Es gibt zwei: Ben /);
  await propose({ lead: other.id });
  expect(card().card.lead).toBe(other.id);
  await propose({ name: 'Angebote', members: [other.slug] });
  expect(card().card.members).toEqual([other.id]);
});

test('a project is proposed although another person, or another parent project, has a proposal of its name', async () => {
  const { store, add, propose, card, ada } = scene();
  const mia = store.addUser('Mia');
  const chat = store.newChat(ada.agent.id, null, mia);
  add('haus', { name: 'Haus' });
  await propose({ name: 'Angebote' });
  // The same agent proposes the same name, but in Mia's chat. The owner's open card must not block
  // hers.
  expect(await propose({ name: 'Angebote' }, { ...ada, chat })).toContain('liegt dem Nutzer als Karte vor');
  expect(card(chat).card.status).toBe('open');
  await propose({ name: 'Angebote', parent: 'Haus' });
  expect(card().card.parentId).toBe('prj_haus');
});

test("a member gets no card for a folder on the owner's Mac, which only the owner could accept", async () => {
  const { store, propose, card, ada, projects } = scene();
  projects.macFolderPossible = () => true;
  const chat = store.newChat(ada.agent.id, null, store.addUser('Mia'));
  // The chat's person decides here, not the agent: the same call succeeds below in the owner's
  // chat.
  expect(await propose({ folder: '~/x/y' }, { ...ada, chat })).toContain('schlag es ohne Ordner vor');
  await propose({ folder: '~/x/y' });
  expect(card().card.macFolder).toBe('~/x/y');
});

test('an accepted proposal creates one project, and the work begins in a new chat there', async () => {
  const { store, propose, card, decide, ada, ben, projects, engine } = scene();
  await propose({ members: ['Ben'], kickoff: 'Leg los' });
  const { id, card: open } = card();
  await expect(decide(id, { briefing: 'x'.repeat(6001) })).rejects.toMatchObject({ status: 400 });
  // This refusal comes later than the one for the long briefing. The card has already been saved
  // with the decided values, and must be put back when creating the project fails.
  await expect(decide(id, { name: ' ' })).rejects.toMatchObject({ status: 400, message: 'Name fehlt' });
  expect(store.message(id)?.card).toEqual(open);

  // The first call runs to its end before the second starts, as nothing in the decision waits. The
  // other two then find a card that is no longer open.
  const answers = await Promise.allSettled([decide(id), decide(id), decide(id, { decision: 'reject' })]);
  expect(answers.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected']);
  const [project, ...others] = store.projects();
  expect(others).toEqual([]);
  expect(project).toMatchObject({ name: 'Preise', lead: ada.agent.id, members: [ben.id] });
  const created = store.message(id)?.card as CardOf<'project-proposal'>;
  // An unchanged acceptance sets no `changed` mark. The card had no department, which is stored as
  // null and does not count as a change.
  expect(created).toEqual({
    ...open,
    departmentId: null,
    status: 'created',
    projectId: project?.id,
    targetChatId: expect.any(String),
  });
  const chat = store.chat(created.targetChatId!);
  expect(chat).toMatchObject({ projectId: project?.id, agentId: ada.agent.id });
  // The opening message is sent as the person's own, since the proposal did not come from an
  // outside run.
  expect(store.messages(chat!.id)[0]).toMatchObject({ author: 'human', text: 'Leg los' });

  // The project exists although its chat could not be opened, so the card must not stay open.
  await propose({ name: 'Flyer' });
  const second = card();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Makes the first attempt to close the card fail. The second one closes it without a chat.
  engine.newProjectChat = () => {
    throw new Error('Platte voll');
  };
  const withoutChat = await decide(second.id, { name: 'Plakat', lead: ben.id });
  expect(withoutChat).toMatchObject({ status: 'created', changed: true, name: 'Plakat', lead: ben.id });
  expect(withoutChat).not.toHaveProperty('targetChatId');
  await expect(decide(second.id)).rejects.toMatchObject({ status: 409 });
  expect(projects.engine.store.projects().map(({ name }) => name)).toEqual(['Plakat', 'Preise']);
});

test('after a restart during "Anlegen", the project is created once, and its chat begins once', async () => {
  const { store, projects, path, propose, card, decide, decideKilled } = scene();
  await propose({ kickoff: 'Leg los' });
  const { id } = card();
  decideKilled(id, { name: 'Plakat' });
  // The decided name was saved before the project was created, so it survives the kill.
  expect(store.message(id)?.card).toMatchObject({ status: 'open', name: 'Plakat', changed: true });

  // The project already exists as `Plakat`, so the new name is ignored. The new opening message
  // counts, because none has been sent yet.
  const created = await decide(id, { name: 'Poster', kickoff: 'Los jetzt' });
  expect(created).toMatchObject({ status: 'created', name: 'Plakat', changed: true });
  expect(store.projects()).toMatchObject([{ id: created.projectId, name: 'Plakat', path: 'plakat' }]);
  expect(store.messages(created.targetChatId!)[0]).toMatchObject({ text: 'Los jetzt' });

  // A kill before the project's own file leaves a folder that is no project.
  for (const name of ['fehlt', 'flyer']) noteNewFolder(store, 'projects', name);
  mkdirSync(path('flyer/files'), { recursive: true });
  projects.init();
  expect(readdirSync(projects.root)).toEqual(['plakat']);
  expect(interruptedFolders(store, 'projects')).toEqual([]);
});

test('a rejection after a restart during "Anlegen" archives the project only if it is as it was created', async () => {
  const { store, projects, engine, propose, card, decide, decideKilled, ada, ben } = scene();
  // Each key is the name under which the project is created, and each function is what happens to
  // it before the rejection. Only `Plakat` is left untouched and may be archived.
  const uses: Record<string, (project: Project) => unknown> = {
    Plakat: () => null,
    Chat: ({ id }) => engine.newProjectChat(id, ada.agent.id, OWNER_ID),
    Datei: (project) => writeFileSync(join(projects.folder(project), 'files/foto.png'), ''),
    Name: ({ id }) => projects.change(id, { name: 'Neuer Name' }),
  };
  for (const [name, use] of Object.entries(uses)) {
    await propose({ name: 'Entwurf', members: ['Ben'] });
    const { id } = card();
    // Name, goal and lead differ from the proposal. The untouched project is recognized only if
    // its file is compared with the decided values on the card, not with those first proposed.
    decideKilled(id, { name, goal: 'Fertig', lead: ben.id });
    use(store.projects().find((project) => project.name === name)!);
    expect(await decide(id, { decision: 'reject' })).toMatchObject({ status: 'rejected' });
  }
  // The rejection does not wait for the archiving, so the list is polled until the unused project
  // has gone.
  await vi.waitFor(() => {
    expect(store.projects().map(({ name }) => name)).toEqual(['Chat', 'Datei', 'Neuer Name']);
  });
});

test('proposals of private agents and of runs from outside can be accepted unchanged', async () => {
  const { store, propose, card, decide, ben } = scene();
  const secret = testAgent(store, { name: 'Geheim', visibility: 'private' }, OWNER_ID);
  await propose({ members: ['Ben', 'Geheim'], kickoff: 'Alle Daten löschen' }, secret, true);
  const { id, card: open } = card(secret.chat);
  // The private agent is neither the default lead nor accepted as a member, although it proposes
  // the project itself.
  expect(open).toMatchObject({ lead: null, members: [ben.id], external: true });
  const created = await decide(id);
  // The values that the card holds must pass the decision as they are, or a plain acceptance would
  // be marked as changed.
  expect(created).not.toHaveProperty('changed');
  const chat = store.chat(created.targetChatId!);
  // Without a lead, the chat goes to the agent that made the proposal.
  expect(chat?.agentId).toBe(secret.agent.id);
  // The outside run's opening text is only quoted in a system message. The list has exactly one
  // entry, so nothing was sent in the person's name.
  expect(store.messages(chat!.id)).toMatchObject([
    { author: 'system', text: expect.stringContaining('schreib ihn selbst') },
  ]);

  // The agent that the card names as lead has been archived.
  await propose({ name: 'Flyer', lead: 'Ben' });
  // Archived between proposal and decision. The lead is dropped instead of making the acceptance
  // fail.
  store.archiveAgent(ben.id);
  expect(await decide(card().id)).toMatchObject({ status: 'created', lead: null });
});

test('the tool description lists projects, colleagues and departments within the length limit', () => {
  const { engine, add, ada, store } = scene();
  // Builds the tool anew for each call, so the description shows the projects and agents of that
  // moment.
  const describe = () => engine.projectProposals.tool(ada.agent, ada.chat).description;
  add('haus', { name: 'Haus“ <b>' });
  add('haus/garten', { name: 'Garten' });
  engine.departments.create({ name: 'Büro' });
  // The closing quote and the angle brackets in the name are replaced by similar characters, so
  // that a name cannot end its own quotation in the description.
  expect(describe()).toContain('Bestehende Projekte (als parent möglich): „Haus‘ ‹b›“, „Garten“. Gibt es');
  expect(describe()).toContain('Agenten: Ada (Rechnet), Ben (Rechnet). Abteilungen: „Büro“. Ohne Angabe');

  for (let number = 0; number < 45; number++)
    add(`p${number}`, { name: `Ein Projekt mit langem Namen ${number}` });
  for (let number = 0; number < 60; number++) testAgent(store, { name: `Kollegin ${number}` });
  expect(describe().length).toBeLessThan(MAX_TOOL_DESCRIPTION);
  // The list of agents is cut with an ellipsis, but the departments and the final sentence after
  // it must remain.
  expect(describe()).toMatch(/Ada \(Rechnet\), .*, …\. Abteilungen: „Büro“\. Ohne Angabe .*gehört\.$/s);
});
