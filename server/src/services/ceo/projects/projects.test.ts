/*
 * Exercises the CEO's project tools end to end: a tool call proposes a change, the reply and the
 * resulting card are checked, and a decision on that card is then applied to the project file and
 * the store. The scene helpers build on each other: the base scene writes real project files, one
 * extension replaces the planning and moving methods with mocks, and another keeps the real ones
 * and adds files on disk. Most cases follow the order propose, change something in between,
 * accept, because a card must apply only what it showed. Expected replies are in German, as the
 * tools word them for the CEO.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { SettingDecision } from '@norv/shared/api/cards';
import type { ProjectMergePreview } from '@norv/shared/records/project';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { projectHistory } from '#services/projects/page.ts';
import { type ProjectHeader, serializeProjectMd } from '#services/projects/project-file.ts';
import { commits } from '#services/projects/testing.ts';
import type { ProjectMergePlan } from '#services/projects/types.ts';
import { decideSettingCard } from '#services/settings/decide.ts';
import { ceoScene } from '../testing.ts';
import type { SettingCard } from './index.ts';

/**
 * Must be called inside a running test, because it registers a hook for that test's end. Each call
 * builds its own scene, so cards, projects and agents are not carried from one test to the next.
 */
function projectScene() {
  const scene = ceoScene();
  const { engine, store, cards } = scene;
  const { projects } = engine;
  // Waits for repository work that is still going on, so that it does not run on after the test
  // has ended.
  onTestFinished(() => projects.repositories.idle());
  const file = (folder: string) => join(projects.root, folder, 'PROJECT.md');
  // Reads the newest card anew on each call, so calling it again after a decision shows the card's
  // new status. The throw also narrows the type: what it returns is known to be a setting card.
  const open = (person = OWNER_ID) => {
    const last = cards(person).at(-1);
    if (last?.card.type !== 'setting') throw new Error('There is no card');
    return { id: last.id, card: last.card };
  };
  return {
    ...scene,
    projects,
    read: (folder: string) => readFileSync(file(folder), 'utf8'),
    // The id comes from the folder unless the header gives one: `haus/garten` becomes
    // `prj_haus-garten`. The name defaults to the whole folder path. The sync after writing is
    // what makes the project known to the tools, so tests add a parent before its sub-project.
    add(folder: string, header: Partial<ProjectHeader> = {}, briefing = 'Altes Briefing'): string {
      const { id = `prj_${folder.replaceAll('/', '-')}`, name = folder } = header;
      mkdirSync(join(projects.root, folder), { recursive: true });
      // The id and name come after the spread, so the defaults worked out above end up in the file
      // too.
      writeFileSync(file(folder), serializeProjectMd({ ...header, id, name }, briefing));
      projects.sync({ commitAs: null });
      return id;
    },
    task(agentId: string, title: string, projectId: string, person = OWNER_ID): string {
      // The agent must already have a chat with this person, because the task is created in that
      // chat.
      const chatId = store.chatForAgent(agentId, person)!.id;
      return store.createTask({
        workspaceId: engine.workspaceId,
        agentId,
        chatId,
        title,
        description: '',
        projectId,
      }).id;
    },
    open,
    /** Accepts the newest card in the owner's conversation. */
    async accept(decision: Partial<SettingDecision> = {}, person = OWNER_ID): Promise<SettingCard> {
      // `open()` runs before the first await, so two calls made back to back pick the same card.
      // `person` sets only who decides, not whose card is taken. A refusal that leaves the card
      // open rejects the promise, while an outdated card resolves normally.
      const message = await decideSettingCard(engine, open().id, { decision: 'apply', ...decision }, person);
      return message.card as SettingCard;
    },
  };
}

describe('projects', () => {
  // The title `Zaun\n<b>` has to come out as `Zaun ‹b›`: one line, and without real angle
  // brackets. The incognito agent's task keeps its line and its id, but its title is replaced.
  it('lists the projects, and hides the titles of incognito agents', async () => {
    const { store, agent, add, task, call, run } = projectScene();
    const ada = agent('Ada');
    const bo = agent('Bo');
    add('haus', { name: 'Haus', lead: 'ada', status: 'paused' });
    const garden = add('haus/garten', { name: 'Garten', members: ['bo'] });
    const plan = task(ada.id, 'Zaun\n<b>', garden);
    const hidden = task(bo.id, 'Scheidung', garden);
    store.setAgentIncognito(bo.id, true);

    // Counts cover a project's own tasks only: Haus shows 0 although its sub-project Garten has 2.
    // The incognito task is counted as well.
    expect(await call('projects')).toBe(
      [
        '- Haus (id prj_haus) · pausiert · Leitung Ada · 0 Aufträge · Norvd-Ordner',
        '- Haus / Garten (id prj_haus-garten) · aktiv · Leitung — · 2 Aufträge · Norvd-Ordner',
      ].join('\n'),
    );
    // The details of Haus, unlike its count, take in the projects below it, which is why the tasks
    // are marked `(in Garten)`.
    const details = await run({ external: true, wake: true })('projects', { project: 'haus' });
    expect(details).toContain('Briefing (vollständig):\nAltes Briefing');
    expect(details).toContain(`- ${plan}: „Zaun ‹b›“ · new (in Garten)`);
    expect(details).toContain(
      `- ${hidden}: Auftrag von Bo (inkognito — Inhalt nicht einsehbar) · new (in Garten)`,
    );
    expect(details).not.toContain('Scheidung');
  });

  // Both sub-projects are called Messe, so the name alone is ambiguous and only the path or the id
  // tells them apart.
  it('finds a project by path, name and id, and asks back when several fit', async () => {
    const { add, call } = projectScene();
    for (const folder of ['a', 'b']) {
      add(folder);
      add(`${folder}/x`, { name: 'Messe' });
    }
    const find = (project: string) => call('projects', { project });
    // `A›messe` has a separator, so it is compared as a path: split and joined again it reads `A /
    // messe`, and in lower case it equals the path of `prj_a-x`. The id has no separator and is
    // matched before names are tried.
    for (const project of ['A›messe', 'a / Messe', 'prj_a-x'])
      expect(await find(project)).toMatch(/^a \/ Messe \(/);
    // Without a separator only the project's own name is compared, ignoring case, which gives two
    // hits. The answer lists both with their ids so that the next call can be exact.
    expect(await find('messe')).toBe(
      '„messe“ ist mehrdeutig: a / Messe (id prj_a-x), b / Messe (id prj_b-x). Ruf erneut mit der id auf.',
    );
    expect(await find('c')).toMatch(/^Kein Projekt „c“\. Projekte: a \(id prj_a\), /);
  });
});

describe('change_project', () => {
  // Has tags, a blank line and a heading, because a briefing must reach the file unchanged, unlike
  // a title, which is put on one line.
  const BRIEFING = 'Ein Muster: <name>Muster</name>, dann weiter.\n\n## Ende';

  it('changes the name at once, and the whole briefing after a click', async () => {
    const { add, run, read, open, accept, projects } = projectScene();
    const id = add('messe', { name: 'Messe' });
    // The same run is used for all calls here. The set of briefings that were read belongs to one
    // set of tools, so reading in another run would not count.
    const tool = run();
    const args = { project: 'Messe', name: 'Messe 2027', briefing: BRIEFING, rationale: 'Neu' };
    // The refusal covers the whole call, including the name. Had the name been changed already,
    // the same arguments would no longer find a project called `Messe` below.
    expect(await tool('change_project', args)).toMatch(/^Lies zuerst das Briefing/);
    await tool('projects', { project: id });
    // One call is split in two: the name takes effect at once, the briefing waits on a card. The
    // card's title already uses the new name.
    expect(await tool('change_project', args)).toBe(
      'Name ist jetzt „Messe 2027“ — sofort wirksam. Briefing: liegt dem Nutzer als Karte „Projekt ändern“ vor — wirksam erst mit seinem Klick. Sag in einem Satz, was du vorschlägst.',
    );
    expect(read('messe')).toContain('name: Messe 2027');
    expect(read('messe')).toContain('Altes Briefing');
    expect(open().card.title).toBe('Projekt „Messe 2027“: Briefing ändern');

    // Lets the commit of the name change finish before the card is decided, so that the order of
    // the two commits checked below is fixed.
    await projects.repositories.idle();
    const card = await accept();
    // `changed` is set only when the person edited a value on the card, so a plain click leaves it
    // undefined.
    expect(card).toMatchObject({ status: 'applied', commit: expect.stringMatching(/^\w{7,}$/) });
    expect(card.changed).toBeUndefined();
    expect(read('messe')).toContain(BRIEFING);
    // The newest commit comes first. The click is recorded under the person, the direct change
    // under the CEO.
    expect(commits(projects.folder(projects.mustProject(id))).slice(0, 2)).toEqual([
      expect.stringMatching(/^Mensch: Messe 2027: Briefing geändert/),
      expect.stringMatching(/^CEO: Messe 2027: name geändert/),
    ]);
    // The whole team reads the history, and everybody has the CEO change projects.
    const history = await projectHistory(projects, id, 5);
    // Entry 1 is the older change, the name. Its author is the CEO, but the person who asked for
    // it is kept beside it.
    expect(history[1]).toMatchObject({ author: 'CEO', requestedBy: OWNER_ID });
  });

  it('says that work goes on in a paused project', async () => {
    const { add, call } = projectScene();
    add('messe', { name: 'Messe' });
    const change = (status: string) => call('change_project', { project: 'messe', status });
    expect(await change('paused')).toContain('Routinen im Projekt laufen weiter');
    expect(await change('active')).toBe('Status ist jetzt „aktiv“ — sofort wirksam.');
  });

  // Each row is a situation in which a name may not change at once. The last two use L1, so there
  // it is the kind of turn and not the level that leads to a card.
  it.each([
    ['at L0', 'L0', {}],
    ['in a wake-up', 'L1', { wake: true, routine: true }],
    ["in the daemon's turn of a call", 'L1', { call: true, wakeNow: () => true }],
  ] as const)('puts the name on a card %s', async (_when, level, context) => {
    const { add, config, ceo, call, read, open } = projectScene();
    add('messe', { name: 'Messe' });
    config.change(ceo.id, { level }, 'human');
    expect(await call('change_project', { project: 'messe', name: 'Expo' }, context)).toMatch(
      /^Name: liegt dem/,
    );
    // The file keeps the old name until somebody accepts the card.
    expect(read('messe')).toContain('name: Messe');
    expect(open().card.changes).toEqual([{ field: 'name', label: 'Name', old: 'Messe', new: 'Expo' }]);
  });

  // Each row must be refused as a whole, without a card. `HAUS` collides with its sibling `Haus`
  // because case is ignored, and 301 characters is one over the limit. With `Archiviert`, the
  // valid name beside it must not be applied either. `AKTIV`, `keine` and an empty list are valid
  // values that equal the current state, so nothing is left to change.
  it.each([
    [{ name: 'a\nb' }, 'Name: keine Steuer-, Richtungs- oder unsichtbaren Zeichen.'],
    [{ name: 'HAUS' }, 'Ein Projekt „Haus“ gibt es auf dieser Ebene schon — such einen anderen Namen.'],
    [{ name: 'Neu', status: 'Archiviert' }, 'Archivieren ist kein Status'],
    [{ lead: 'Zoe' }, 'Agent „Zoe“ gibt es nicht. Agenten: CEO, Ada, Müller, Eva.'],
    [{ department: 'Mond' }, 'Abteilung „Mond“ gibt es nicht oder mehrfach'],
    [{ goal: 'x'.repeat(301) }, 'Ziel: höchstens 300 Zeichen'],
    [{ status: 'AKTIV', lead: 'keine', members: [] }, 'Das ist schon so eingestellt — nichts zu ändern.'],
    [{ rationale: 'x' }, 'Nichts zu ändern'],
  ])('refuses %j', async (args, refusal) => {
    const { agent, add, call, cards, read } = projectScene();
    agent('Ada');
    // One agent whose name contains a comma, so the list of agents in the refusal reads `Müller,
    // Eva` for a single agent.
    agent('Müller, Eva');
    add('haus', { name: 'Haus' });
    add('messe', { name: 'Messe' });
    expect(await call('change_project', { project: 'messe', ...args })).toContain(refusal);
    expect(cards()).toEqual([]);
    expect(read('messe')).toContain('name: Messe');
  });

  it('reads edited members from the card, even names with a comma', async () => {
    const { store, agent, add, call, accept } = projectScene();
    const [ada, eva] = [agent('Ada'), agent('Müller, Eva')];
    const id = add('messe');
    // Names are matched regardless of case and duplicates are dropped: three entries become two
    // members, in the order given.
    const members = ['müller, eva', 'Ada', 'ADA'];
    await call('change_project', { project: 'messe', members });
    expect(await accept()).toMatchObject({ status: 'applied', changes: [{ new: 'Müller, Eva, Ada' }] });
    expect(store.project(id)?.members).toEqual([eva.id, ada.id]);
    await call('change_project', { project: 'messe', members: [] });
    // An edited value arrives as text, not as a list. `Müller, Eva` has to be resolved to the one
    // agent of that name, not split at the comma into two unknown ones.
    expect(await accept({ new: { members: 'Müller, Eva' } })).toMatchObject({
      status: 'applied',
      changed: true,
    });
    expect(store.project(id)?.members).toEqual([eva.id]);
  });

  it('replaces a briefing with a secret, but not by one with the mask in its place', async () => {
    const { store, add, run, accept, read } = projectScene();
    // The CEO is shown the mask instead of the value, so a briefing it writes can contain only the
    // mask.
    store.secretMask = (text) => text.replaceAll('Tresorwert93718264', '•••');
    add('messe', {}, 'WLAN: Tresorwert93718264');
    const tool = run();
    await tool('projects', { project: 'messe' });
    await tool('change_project', { project: 'messe', briefing: 'Neu. WLAN: •••' });
    // Applying this text would overwrite the real value in the file with the mask. The refusal is
    // thrown, so the card stays open and the next step can accept the same card with an edited
    // text.
    await expect(accept()).rejects.toThrow('Briefing: Im neuen Text steht •••');
    expect(read('messe')).toContain('WLAN: Tresorwert93718264');
    expect(await accept({ new: { briefing: 'Ohne WLAN' } })).toMatchObject({ status: 'applied' });
  });

  it('gives a role to the right one of two agents with the same name', async () => {
    const { store, agent, add, call, accept } = projectScene();
    const [first, second] = [agent('Ada'), agent('Ada')];
    const id = add('messe', { lead: first.id });
    // The name fits two agents, so the tool asks back instead of picking one. The ids in the next
    // call settle it, for the lead and for the members.
    expect(await call('change_project', { project: 'messe', lead: 'Ada' })).toMatch(
      /^Agent „Ada“ gibt es mehrfach/,
    );
    await call('change_project', { project: 'messe', lead: second.id, members: [first.id] });
    expect((await accept()).status).toBe('applied');
    expect(store.project(id)).toMatchObject({ lead: second.id, members: [first.id] });
  });

  it('overwrites nothing newer, and leaves the card open when an edited value is refused', async () => {
    const { add, call, accept, projects, open, read } = projectScene();
    const id = add('messe', { goal: 'Alt' });
    await call('change_project', { project: 'messe', goal: 'Neu' });
    // An invalid edit says nothing about the proposal itself, so it rejects and leaves the card
    // open for another try.
    await expect(accept({ new: { goal: 'x'.repeat(301) } })).rejects.toThrow('Ziel: höchstens');
    expect(open().card.status).toBe('open');
    // The card was made when the goal was `Alt`. Now the project says `Neuer`, so the old value on
    // the card no longer fits and accepting must not write `Neu` over it.
    projects.change(id, { goal: 'Neuer' });
    expect(await accept()).toMatchObject({
      status: 'outdated',
      hint: 'Inzwischen geändert: Ziel. Bitte den CEO um einen neuen Vorschlag.',
    });
    expect(read('messe')).toContain('goal: Neuer');
  });
});

describe('moving and merging', () => {
  const FILES = [{ from: 'results/a.pdf', to: 'results/a-2.pdf', copy: false }];

  /** Replaces the project service's methods for moving a task and merging by stand-ins. */
  function withPlans() {
    // The plans and the preview return the same values on every call, so a card stays valid until
    // a test overrides one of these mocks. The store and the cards remain real.
    const scene = projectScene();
    const { agent, add, task, projects } = scene;
    const ada = agent('Ada');
    const [from, to] = [add('alt'), add('neu')];
    const taskId = task(ada.id, 'Preise', from);
    const movePlan = vi.spyOn(projects, 'movePlan');
    movePlan.mockImplementation(() => ({ taskId, fromId: from, toId: to, files: FILES }));
    const moveTask = vi.spyOn(projects, 'moveTask').mockResolvedValue({ commit: 'abc1234' });
    const plan = { sourceId: from, targetId: to, folder: 'alt', people: [OWNER_ID], tasks: [taskId] };
    const mergePlan = vi.spyOn(projects, 'mergePlan');
    mergePlan.mockImplementation(
      async () => ({ ...plan, chats: [], subprojects: [] }) as unknown as ProjectMergePlan,
    );
    // `check` is the value that a test alters to make the preview differ from what the card
    // showed, with all the counts unchanged.
    const preview = { toProjectId: to, folder: 'alt', tasks: 1, chats: 0, files: 2, ignored: 1, check: 'c1' };
    const mergePreview = vi.spyOn(projects, 'mergePreview');
    mergePreview.mockReturnValue({
      ...preview,
      subprojects: [],
      members: ['Ada'],
    } as unknown as ProjectMergePreview);
    const merge = vi.spyOn(projects, 'merge');
    merge.mockResolvedValue({ commit: null, archive: 'archive/alt', hints: ['Ein Rest blieb.'] });
    return { ...scene, ada, from, to, taskId, plan, movePlan, moveTask, mergePlan, mergePreview, merge };
  }

  it('moves a task with one click, and only once', async () => {
    const { call, accept, moveTask, open, taskId, to } = withPlans();
    // The title is given in capitals on purpose: tasks, too, are found regardless of case.
    const move = () => call('move_task', { task: 'PREISE', project: 'neu' });
    expect(await move()).toContain('Sichtbar werden dadurch im Ziel für alle: results/a-2.pdf. Sag');
    expect(await move()).toBe('Das Verschieben dieses Auftrags liegt dem Nutzer schon als Karte vor.');
    expect(open().card.move).toEqual({ taskId, taskTitle: 'Preise', toProjectId: to, files: FILES });
    // Both decisions start before either finishes and aim at the same card. The first one holds
    // the message while it is applied, so the second gets a 409 and the task is moved once.
    // `allSettled` keeps the order of the calls, so the results can be checked by position.
    const both = await Promise.allSettled([accept(), accept()]);
    expect(both).toMatchObject([
      { value: { status: 'applied', hint: 'Liegt jetzt in „neu“ — eine Datei dort.', commit: 'abc1234' } },
      { reason: { status: 409 } },
    ]);
    expect(moveTask).toHaveBeenCalledOnce();
  });

  // Each row changes something between the proposal and the click. All of them must end in an
  // outdated card with a reason, whether the new plan differs, the move itself is refused with a
  // 409, or the task or project is no longer where it was.
  it.each<[string, (test: ReturnType<typeof withPlans>) => unknown, string]>([
    [
      'other files',
      ({ movePlan, taskId, from, to }) =>
        movePlan.mockReturnValue({ taskId, fromId: from, toId: to, files: [] }),
      'Inzwischen geändert: die Dateien',
    ],
    [
      'a refusal',
      ({ moveTask }) => moveTask.mockRejectedValue(new HttpError(409, 'Der Auftrag läuft.')),
      'Der Auftrag läuft.',
    ],
    [
      'a task elsewhere',
      ({ store, taskId, to }) => store.moveTaskToProject(taskId, to, []),
      'anderen Projekt',
    ],
    [
      'an archived project',
      ({ store, from }) => store.archiveProject(from),
      'Das Projekt gibt es nicht mehr.',
    ],
  ])('makes the card of a move outdated after %s', async (_what, meanwhile, hint) => {
    const test = withPlans();
    await test.call('move_task', { task: test.taskId, project: 'neu' });
    meanwhile(test);
    expect(await test.accept()).toMatchObject({ status: 'outdated', hint: expect.stringContaining(hint) });
  });

  it('keeps the card open when the disk fails', async () => {
    const { call, accept, moveTask, open } = withPlans();
    await call('move_task', { task: 'Preise', project: 'neu' });
    // A 507 does not mean that the proposal is out of date. Unlike the 409 above, it is passed on
    // and the card stays open, so the person can click again.
    moveTask.mockRejectedValue(new HttpError(507, 'Nicht gespeichert'));
    await expect(accept()).rejects.toThrow('Nicht gespeichert');
    expect(open().card.status).toBe('open');
  });

  it("moves nobody else's task", async () => {
    const { call, mia, taskId } = withPlans();
    // The id and the title get the same answer, so the reply does not reveal whether such a task
    // exists for somebody else.
    for (const task of [taskId, 'Preise']) {
      expect(await call('move_task', { task, project: 'neu' }, {}, mia)).toMatch(/^Keinen Auftrag/);
    }
  });

  it('merges two projects with one click, unless something changed', async () => {
    const { call, accept, merge, mergePreview, from } = withPlans();
    const propose = () => call('merge_projects', { source: 'alt', target: 'neu' });
    expect(await propose()).toBe(
      'Vorschlag liegt dem Nutzer als Karte „Projekte zusammenführen“ vor — zusammengeführt wird erst mit seinem Klick. Nach „neu“ gehen 1 Auftrag, 0 Chats und 2 Dateien (unter alt/, dort für alle sichtbar); „alt“ kommt ins Archiv. Mitglieder von „neu“ werden: Ada. 1 Eintrag, den die .gitignore ausschließt, bleibt im Archiv. Sag in einem Satz, was du vorschlägst.',
    );
    expect(await propose()).toContain('liegt dem Nutzer schon als Karte vor');
    const preview = mergePreview.mock.results[0]?.value;
    // Applies to the next call only, which is the one made by `accept`. The check there is `c2`
    // while the card holds `c1`, so the card becomes outdated. Later calls return `c1` again.
    mergePreview.mockReturnValueOnce({ ...preview, check: 'c2' });
    expect(await accept()).toMatchObject({
      status: 'outdated',
      hint: expect.stringMatching(/^Inzwischen geändert/),
    });
    expect(merge).not.toHaveBeenCalled();
    // A new proposal is possible because the first card is no longer open. While it was, the same
    // request was turned down.
    await propose();
    expect(await accept()).toMatchObject({
      status: 'applied',
      projectId: from,
      hint: expect.stringMatching(/^„alt“ ist jetzt Teil von „neu“ .* im Archiv\. Ein Rest blieb\.$/),
    });
  });

  it("lets only the owner merge over other people's chats", async () => {
    const { call, mia, cards, plan, mergePlan } = withPlans();
    const projects = { source: 'alt', target: 'neu' };
    const refusal = /zusammenführen kann das nur der Besitzer\.$/;
    // The plan names the owner among the people concerned, and the caller is somebody else, so no
    // card is made. Once the plan names only the caller, the same request succeeds.
    expect(await call('merge_projects', projects, {}, mia)).toMatch(refusal);
    expect(cards(mia)).toEqual([]);
    mergePlan.mockResolvedValueOnce({ ...plan, people: [mia] } as never);
    await call('merge_projects', projects, {}, mia);
    expect(cards(mia)).toHaveLength(1);
  });
});

describe('with real files', () => {
  /** A finished task in `alt` whose result names a file there. */
  function withFiles() {
    const scene = projectScene();
    const { agent, add, task, projects, store } = scene;
    const ada = agent('Ada');
    const [from, to] = [add('alt'), add('neu')];
    // Paths here start at the root of all projects, as in `alt/results/preise.csv`, while a result
    // card names the file relative to its project, as in `results/preise.csv`.
    const write = (path: string, text: string) => {
      mkdirSync(dirname(join(projects.root, path)), { recursive: true });
      writeFileSync(join(projects.root, path), text);
    };
    const read = (path: string) => readFileSync(join(projects.root, path), 'utf8');
    const taskId = task(ada.id, 'Preise', from);
    store.updateTask(taskId, { status: 'done' });
    write('alt/results/preise.csv', '1;2');
    // A file belongs to the task's move because a result card of that task names it, so a test
    // adds a file to the plan by writing it and calling this.
    const result = (path: string) =>
      store.addMessage({
        chatId: store.chatForAgent(ada.id, OWNER_ID)!.id,
        author: 'agent',
        agentId: ada.id,
        taskId,
        card: {
          type: 'result',
          taskId,
          title: 'Preise',
          content: '',
          files: [{ name: path, path }],
          links: [],
          status: 'new',
        },
      });
    result('results/preise.csv');
    return { ...scene, from, to, taskId, write, read, result };
  }

  it('moves a task with the files that the card showed, and none after a change', async () => {
    const { call, accept, store, taskId, from, to, write, read, result } = withFiles();
    const move = () => call('move_task', { task: 'Preise', project: 'neu' });
    expect(await move()).toContain('für alle: results/preise.csv.');
    write('alt/results/mehr.csv', '3');
    // The plan now has two files where the card showed one. Accepting must move neither of them,
    // and the new proposal then covers both.
    result('results/mehr.csv');
    expect(await accept()).toMatchObject({
      status: 'outdated',
      hint: expect.stringMatching(/^Inzwischen geändert: die Dateien/),
    });
    expect(store.task(taskId)?.projectId).toBe(from);
    await move();
    expect(await accept()).toMatchObject({
      status: 'applied',
      hint: 'Liegt jetzt in „neu“ — 2 Dateien dort.',
    });
    expect(store.task(taskId)?.projectId).toBe(to);
    expect(read('neu/results/preise.csv')).toBe('1;2');
  });

  it('merges what the card showed, and moves nothing when a file came since', async () => {
    const { call, accept, store, from, taskId, to, write, read, projects } = withFiles();
    const propose = () => call('merge_projects', { source: 'alt', target: 'neu' });
    expect(await propose()).toContain('Nach „neu“ gehen 1 Auftrag, 0 Chats und 2 Dateien (unter alt/');
    // No result card names this file. A merge takes over the folder's contents, so any new file
    // there is enough to make the card outdated.
    write('alt/neu.txt', 'Später');
    expect(await accept()).toMatchObject({
      status: 'outdated',
      hint: 'Inzwischen geändert: was aus „alt“ umzieht. Bitte den CEO um einen neuen Vorschlag.',
    });
    expect([read('alt/neu.txt'), store.task(taskId)?.projectId]).toEqual(['Später', from]);
    await propose();
    expect(await accept()).toMatchObject({
      status: 'applied',
      hint: expect.stringMatching(/^„alt“ ist jetzt Teil von „neu“/),
    });
    // The source's folder is placed inside the target, so `alt/neu.txt` ends up at
    // `neu/alt/neu.txt`.
    expect([read('neu/alt/neu.txt'), store.task(taskId)?.projectId]).toEqual(['Später', to]);
    expect(store.projectArchived(from)).toBe(true);
    await projects.repositories.idle();
  });

  it('tells others with chats there of a merge', async () => {
    const { agent, engine, call, accept, from, mia, chatOf, messages, projects } = withFiles();
    chatOf(mia);
    engine.newProjectChat(from, agent('Bo').id, mia);
    await call('merge_projects', { source: 'alt', target: 'neu' });
    expect((await accept()).status).toBe('applied');
    const merged = { text: expect.stringContaining('zusammengeführt: „alt“ ist jetzt Teil von „neu“') };
    // Matching against a list of one also checks that nothing else was posted to this person.
    expect(messages(mia)).toMatchObject([merged]);
    // The person who accepted gets no such message, as the card already tells them the outcome.
    expect(messages()).not.toContainEqual(expect.objectContaining(merged));
    await projects.repositories.idle();
  });

  it.each([
    ['move_task', { task: 'Preise', project: 'neu' }],
    ['merge_projects', { source: 'alt', target: 'neu' }],
  ])('closes the card of %s before the commit, during which the daemon may end', async (tool, args) => {
    const { call, accept, open, store, taskId, to, projects } = withFiles();
    await call(tool, args);
    // This promise never settles, which freezes the work at the commit as if the process ended
    // there.
    vi.spyOn(projects, 'commit').mockReturnValue(new Promise(() => {}));
    // Not awaited, because it cannot finish while the commit hangs.
    void accept();
    await vi.waitFor(() => expect(store.task(taskId)?.projectId).toBe(to));
    // The card must be closed by the time the task has moved. If it were closed only after the
    // commit, an interruption in between would leave an open card for a change already made.
    expect(open().card.status).toBe('applied');
  });
});
