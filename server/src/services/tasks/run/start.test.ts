/*
 * Lets tasks run on a bench up to the start of the harness and checks what the harness receives:
 * its tools, system prompt and prompt. A test first stubs the engine's services, because the
 * equipment and the prompts are put together while `begin` or `nextRun` is awaited. `run.input`
 * then holds what the runtime was given, `steps` the notes in the task's chat, and `run.end` lets
 * the run finish. Tests in which no harness may start create the task themselves, wait for
 * `engine.tasks.idle` and look at `started` and the stored task.
 */
import { setTimeout } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, vi } from 'vitest';
import type { Engine } from '#engine/index.ts';
import { withDeliveryNote } from '#prompts/delivery-note.ts';
import { WAITING_FOR_BUDGET } from '#services/budget/texts.ts';
import { testDevice } from '#services/computer-use/testing.ts';
import { setAgentSkill } from '#services/skills/assign.ts';
import { createSkill, setSkillShared } from '#services/skills/library.ts';
import { FakeComputers, localContainer } from '../../../../../test/fakes/computers.ts';
import { startHelper } from '../../../../../test/fakes/helper.ts';
import { skillMd } from '../../../../../test/fakes/services/skill-repositories.ts';
import { GO_ON_WHERE_CUT_OFF } from '../prompts.ts';
import { mcpRequest, namedTool, type TaskSetUp, taskBench } from '../tools/testing.ts';
import { hasShell, type ShellFacts } from './equip.ts';
import { taskScene } from './testing.ts';

/**
 * The names are in the order in which a run lists them. The expected strings are compared as a
 * whole, so moving a name within a group fails the test just as dropping it does.
 */
const OWN = 'set_plan report_step report_result ask_question request_app';
const BROWSER = 'announce request_takeover login';
const PAGES = 'artifact artifact_data artifact_team artifact_ask show';
const OFFICE = 'read_document create_document create_spreadsheet create_presentation';
const SETTINGS = 'remember forget propose_setting';

/** Makes all other services offer their tools. */
function offerAllTools({ artifacts, memory, publicLinks, tasks }: Engine): void {
  vi.spyOn(artifacts, 'tool').mockReturnValue([namedTool('artifact')]);
  vi.spyOn(memory, 'tool').mockReturnValue(namedTool('recall'));
  vi.spyOn(publicLinks, 'tool').mockReturnValue([namedTool('public_link')]);
  // Uses the same constant as the expected lists, so the stub and the expectation cannot differ.
  vi.spyOn(tasks, 'computerTools').mockReturnValue(BROWSER.split(' ').map((name) => namedTool(name)));
}

/** A bench whose runs execute in a container with a browser. */
async function inContainer(setUp: TaskSetUp = {}) {
  // `with` comes after the spread and replaces one in `setUp`, so a test that needs another `with`
  // has to call `taskBench` itself.
  const bench = await taskBench({ ...setUp, with: { computer: new FakeComputers() } });
  vi.spyOn(bench.engine, 'claudeLocation').mockReturnValue({ location: 'container', reason: null });
  bench.engine.warned.add('llm-own-login');
  return bench;
}

describe('the tools of a run', () => {
  // Each row has a title, the bench's set-up and the complete list. Measured against the owner's
  // row, a project adds `project_note`, a member loses `public_link`, and a round also loses
  // `propose_rule`. An external task gets the same list as a round, even in a project. Codex lacks
  // `request_approval`, because its adapter has no approval tool.
  it.each<[string, TaskSetUp, string]>([
    [
      'the owner',
      {},
      `${OWN} ${BROWSER} request_approval ${PAGES} ${OFFICE} create_pdf ${SETTINGS} propose_rule public_link recall`,
    ],
    [
      'the owner in a project',
      { place: 'project' },
      `${OWN} ${BROWSER} request_approval ${PAGES} ${OFFICE} create_pdf ${SETTINGS} propose_rule project_note public_link recall`,
    ],
    [
      'a member',
      { place: 'member' },
      `${OWN} ${BROWSER} request_approval ${PAGES} ${OFFICE} create_pdf ${SETTINGS} propose_rule recall`,
    ],
    [
      'a shared round',
      { place: 'round' },
      `${OWN} ${BROWSER} request_approval ${PAGES} ${OFFICE} create_pdf ${SETTINGS} recall`,
    ],
    [
      'an external task in a project',
      { place: 'project', flags: { external: true } },
      `${OWN} ${BROWSER} request_approval ${PAGES} ${OFFICE} create_pdf ${SETTINGS} recall`,
    ],
    [
      'Codex',
      { agent: { harness: 'codex' } },
      `${OWN} ${BROWSER} ${PAGES} ${OFFICE} create_pdf ${SETTINGS} propose_rule public_link recall`,
    ],
  ])('for %s are listed in order, and gone after the run', async (_name, setUp, expected) => {
    const { engine, begin } = await inContainer(setUp);
    offerAllTools(engine);
    const { run } = await begin();
    const names = await run.toolNames();
    // `artifact_kit` is taken out before the comparison, so this test says nothing about whether
    // or where it is listed.
    expect(names.filter((name) => name !== 'artifact_kit').join(' ')).toBe(expected);
    // The tools that are offered but not on the allow list. Without an allow list every name would
    // land here and the next check would fail.
    const asking = names.filter((name) => !run.input.tools?.norvAllowed?.includes(name));
    // Expects `request_approval` alone where it is offered, and an empty list for Codex.
    expect(asking).toEqual(names.filter((name) => name === 'request_approval'));

    await run.end();
    // The address has to stop answering with the end of the run, so that a harness process that
    // lives on cannot call the tools.
    expect((await mcpRequest(run.input.tools?.norvMcpUrl, 'tools/list')).status).toBe(404);
  });

  it('do not include browser and PDFs without a container, nor the memory for an incognito agent', async () => {
    const { engine, agent, begin } = await taskBench();
    offerAllTools(engine);
    // Bound before the spy replaces the method. A call of `engine.store.agent` inside the mock
    // would reach the mock again and never return.
    const stored = engine.store.agent.bind(engine.store);
    vi.spyOn(engine.store, 'agent').mockImplementation((id) =>
      id === agent.id ? { ...agent, incognito: true } : stored(id),
    );
    // For an incognito agent `promptWithMemories` returns before it builds a query, so the memory
    // must not even be searched.
    const search = vi.spyOn(engine.memory, 'block');
    const { run } = await begin();
    for (const name of ['announce', 'create_pdf', 'recall'])
      expect(await run.toolNames()).not.toContain(name);
    // The allow list is passed separately from the offered tools, so it is checked as well.
    expect(run.input.tools?.norvAllowed).not.toContain('create_pdf');
    expect(run.input.tools?.extraMcp).toBeUndefined();
    expect(search).not.toHaveBeenCalled();
  });

  it('do not include the browser for Codex if the proxy that checks its calls fails', async () => {
    const { engine, begin, steps } = await inContainer({ agent: { harness: 'codex' } });
    // Without a proxy address `browserServer` returns null for Codex. It must not fall back to the
    // direct browser server, whose calls nothing would check.
    vi.spyOn(engine.computer as FakeComputers, 'stdioTarget').mockImplementation(() => {
      throw new Error('kein Docker');
    });
    const { run, taskId } = await begin();
    expect(run.input.tools?.extraMcp).toBeUndefined();
    // The system prompt must not mention browser tools that the run lacks.
    expect(run.input.system).not.toContain('browser_snapshot');
    expect(steps(taskId)).toContain('Browser nicht verfügbar: kein Docker');
  });

  it('include the apps, whose calls end when the task is paused', async () => {
    const { engine, begin } = await taskBench();
    vi.spyOn(engine.apps, 'gatewayTools').mockReturnValue([namedTool('linear__list')]);
    const { run, taskId } = await begin();
    const url = run.input.tools?.appsMcpUrl;
    expect((await mcpRequest(url, 'tools/list')).result?.tools).toMatchObject([{ name: 'linear__list' }]);
    // The run is not ended here. `cancel` signs the tools out before it cancels the harness, so
    // the address must be gone while the harness may still be stopping.
    engine.tasks.pause(taskId);
    expect((await mcpRequest(url, 'tools/list')).status).toBe(404);
  });
});

describe('the shell', () => {
  // The case in which the shell is allowed. Each row below changes only the facts that it names.
  const OWNERS: ShellFacts = {
    externalHarness: false,
    externalTask: false,
    inContainer: true,
    ownersComputer: true,
    hasSkills: false,
  };

  // Skills make up for a computer that is not the owner's: `ownersComputer: false` gives false
  // alone and true with `hasSkills`. They do not make up for a missing container or an external
  // task.
  it.each<[Partial<ShellFacts>, boolean]>([
    [{}, true],
    [{ inContainer: false, hasSkills: true }, false],
    [{ externalHarness: true }, false],
    [{ externalTask: true, hasSkills: true }, false],
    [{ ownersComputer: false }, false],
    [{ ownersComputer: false, hasSkills: true }, true],
  ])('with %j is allowed: %s', (facts, expected) => {
    expect(hasShell({ ...OWNERS, ...facts })).toBe(expected);
  });

  it.each<[TaskSetUp, string[], string[], string[]]>([
    [{}, [], ['Bash'], []],
    [{ place: 'member' }, [], [], []],
    [{ place: 'round' }, ['bericht'], ['Bash', 'Skill'], []],
    [
      { flags: { external: true } },
      ['bericht'],
      ['Skill'],
      ['Keine Shell in diesem Lauf (Auftrag von außen) — Befehle aus Skills laufen nicht.'],
    ],
  ])('of a task %j with the skills %j reaches the harness as %j', async (setUp, skills, extra, notes) => {
    const { engine, begin, steps } = await inContainer(setUp);
    vi.spyOn(engine.skills, 'materialize').mockReturnValue(skills);
    const { run, taskId } = await begin();
    // `harnessTools` lists `WORK_TOOLS` first, then `Bash` and `Skill`. Cutting off seven entries
    // leaves these two, so the number has to change with the length of `WORK_TOOLS`.
    expect(run.input.tools?.builtin.slice(7)).toEqual(extra);
    expect(steps(taskId)).toEqual(notes);
  });

  it.each([true, false])(
    'says in a round that private skills are left out (shared: %s)',
    async (isShared) => {
      const { engine, agent, begin, steps } = await inContainer({ place: 'round' });
      const { id } = createSkill(engine.skills, { skillMd: skillMd('Angebote') }, OWNER_ID);
      // The skill is assigned to the agent in both cases. Only sharing decides whether the note
      // appears.
      setSkillShared(engine.skills, id, isShared, OWNER_ID);
      setAgentSkill(engine.skills, agent.id, id, true);
      const { taskId } = await begin();
      const note = 'Private Skills wirken in Runden nicht, nur die für das ganze Team.';
      expect(steps(taskId)).toEqual(isShared ? [] : [note]);
    },
  );
});

describe('the start of the harness', () => {
  it('adds live pages, lessons and memories only for a new session, and tells of changed instructions once', async () => {
    const { engine, agent, begin, nextRun } = await taskBench();
    vi.spyOn(engine.live, 'promptText').mockReturnValue('<live_artifacts/>');
    vi.spyOn(engine.learning, 'block').mockReturnValue('<lessons/>');
    vi.spyOn(engine.memory, 'block').mockResolvedValue({ text: '<memories/>', used: [] });
    const { run: first, taskId } = await begin();
    expect(first.input.prompt).toMatch(
      /^<now>.+<\/now>\n\n<live_artifacts\/>\n\n<lessons\/>\n\n<memories\/>\n\nLeg los\./,
    );

    let run = first;
    const resume = async () => {
      // The session must be reported before the run ends. Otherwise the next run has no session to
      // resume, and its prompt would get the pages, lessons and memories again.
      run.events.push({ type: 'session', sessionRef: 's1' });
      await run.end();
      engine.tasks.resume(taskId);
      run = await nextRun();
      // Removes the time, which differs from run to run, so that the rest can be compared exactly.
      return run.input.prompt.replace(/^<now>.*\n\n/, '');
    };
    // Changes the system prompt and so its hash. The next run finds another hash stored for the
    // task and puts the update before its prompt.
    engine.store.updateAgent(agent.id, { description: 'Du buchst nur Pensionen.' });
    expect(await resume()).toMatch(/^<norv_update>.*jetzige Systemanweisung.*<\/norv_update>\n\nSieh nach/s);
    expect(run.input.system).toContain('nur Pensionen');
    // By now the new hash is stored, so the second resumption gets the bare prompt without the
    // update.
    expect(await resume()).toBe(GO_ON_WHERE_CUT_OFF);
    expect(run.input.tools?.norvAllowed).toEqual(first.input.tools?.norvAllowed);
  });

  it("names none of the agent's live pages to a task from outside", async () => {
    const { engine, begin } = await taskBench({ flags: { external: true } });
    vi.spyOn(engine.live, 'promptText').mockReturnValue('<live_artifacts/>');
    expect((await begin()).run.input.prompt).not.toContain('<live_artifacts/>');
  });

  it('tells the container first which run its processes answer, because the model proxy books their costs', async () => {
    const { engine, begin } = await inContainer();
    const served: string[] = [];
    const started = vi.spyOn(engine.runtime, 'start');
    vi.spyOn(engine.computer as FakeComputers, 'execution').mockReturnValue({
      ...localContainer(),
      serves(runId) {
        // If the harness had started first, this would throw and `launch` would turn the error
        // into a failed run. The id would then not be added, and the check at the end would find
        // an empty list.
        expect(started).not.toHaveBeenCalled();
        served.push(runId);
      },
    });
    await begin();
    expect(served.map((runId) => engine.store.runStatus(runId))).toEqual(['running']);
  });

  it('searches the memory for what a colleague has ordered, without the note on the delivery', async () => {
    const { engine, agent, chat, nextRun } = await taskBench();
    const search = vi.spyOn(engine.memory, 'block');
    const description = withDeliveryNote('Für den Sommer', 'Ada', false);
    engine.tasks.create(agent, chat.id, { title: 'Preisliste', description }, null, '');
    await nextRun();
    // The query is the title, a line break and the description without its note. Comparing the
    // whole list also proves that there was only one search.
    expect(search.mock.calls.map(([text]) => text)).toEqual(['Preisliste\nFür den Sommer']);
  });

  it('is skipped if the task is paused during the memory search', async () => {
    const { engine, create, started } = await taskBench();
    const taskId = create();
    // The pause falls into the last stretch that `startHarness` awaits. The check of `run.stop`
    // after it has to notice this, since nothing later would prevent the start.
    vi.spyOn(engine.memory, 'block').mockImplementation(async () => {
      engine.tasks.pause(taskId);
      return null;
    });
    await engine.tasks.idle();
    expect(started).toEqual([]);
    expect(engine.store.task(taskId)?.status).toBe('paused');
  });

  it('blocks the task with the message of an adapter that throws, and keeps the prompt', async () => {
    const { engine, create, nextRun } = await taskBench();
    // Throws only once, so that the resumed run below reaches the bench's runtime. `launch` turns
    // the error into a harness whose only event is that error.
    vi.spyOn(engine.runtime, 'start').mockImplementationOnce(() => {
      throw new Error('Die Anweisungen sind zu lang');
    });
    const taskId = create();
    await engine.tasks.idle();
    expect(engine.store.task(taskId)).toMatchObject({
      status: 'blocked',
      hint: 'Fehler: Die Anweisungen sind zu lang',
    });
    engine.tasks.resume(taskId);
    expect((await nextRun()).input.prompt).toContain('Leg los.');
  });

  // Null means that no share is free at present: the task waits and does not count as ended. With
  // 0 the limit is used up, so the task is blocked and ends once.
  it.each([
    [null, { status: 'waiting', step: WAITING_FOR_BUDGET }, 0],
    [0, { status: 'blocked' }, 1],
  ])('is skipped for an external task whose budget share is %j', async (share, expected, ends) => {
    const { engine, create, started } = await taskBench({ flags: { external: true } });
    vi.spyOn(engine.externalBudget, 'reserve').mockReturnValue(share);
    // The stub never calls back, so nothing can wake the waiting task before it is checked.
    vi.spyOn(engine.externalBudget, 'whenFree').mockReturnValue();
    const taskEnded = vi.spyOn(engine, 'taskEnded');
    const taskId = create();
    await engine.tasks.idle();
    expect(started).toEqual([]);
    expect(engine.store.task(taskId)).toMatchObject(expected);
    expect(taskEnded).toHaveBeenCalledTimes(ends);
  });

  it("ends an external task's run at its time limit, and deletes its agent's public links", async () => {
    const { engine, begin } = await taskBench({
      flags: { external: true },
      daemonOptions: { externalRunMaxMs: 20 },
    });
    const forget = vi.spyOn(engine.publicLinks, 'forgetTasks');
    const { run, taskId } = await begin();
    // `forgetTasks` receives a condition, which is called here directly. It holds for the agent's
    // own task and not for an unknown id, for which the store has no agent to compare.
    expect([taskId, 'tsk_unknown'].map((id) => forget.mock.lastCall?.[0](id))).toEqual([true, false]);
    await vi.waitUntil(() => run.isCancelled, { timeout: 10_000 });
    await run.end();
    // The hint names 15 minutes although the limit on this bench is 20 ms.
    expect(engine.store.task(taskId)?.hint).toContain('Nach 15 Minuten angehalten');
  });

  it.each<[TaskSetUp, string]>([
    [{}, 'kein Rechner mit laufendem Norvd-Helfer verbunden'],
    [{ place: 'member' }, 'kein Rechner von dir mit laufendem'],
    [{ place: 'round' }, 'in Runden mit weiteren Menschen aus'],
    [{ flags: { external: true } }, 'aus — der Auftrag kommt aus einem Lauf von außen'],
  ])("notes why a task %j cannot use the person's own computer", async (setUp, reason) => {
    const { engine, begin, steps } = await taskBench(setUp);
    // Access is granted in every row, so each refusal comes from the reason that the row names.
    vi.spyOn(engine.tasks, 'computerAccess').mockReturnValue({
      level: 'see',
      apps: [],
      dirs: [],
      autonomy: 'careful',
    });
    const device = vi.spyOn(engine, 'computerUseDevice');
    const { taskId } = await begin();
    expect(steps(taskId)).toEqual([expect.stringContaining(`Mein Rechner: ${reason}`)]);
    // A device is looked up only where one could be used. In a round and for an external task the
    // refusal is settled before that, so the count is 0.
    expect(device).toHaveBeenCalledTimes(reason.startsWith('kein') ? 1 : 0);
  });
});

it("a run right after the daemon's start waits for the helper of the person's own Mac", async () => {
  const { device, tokenFile } = await testDevice();
  const scene = taskScene({}, { with: { localDevice: device } });
  scene.store.computerUseFor = () => ({ level: 'see', apps: [], dirs: [], autonomy: 'careful' });
  scene.create();
  // Gives the run time to begin without a helper. Started at once, the helper could be there
  // before the run looks for it, and the waiting would go untested.
  await setTimeout(200);
  await startHelper(tokenFile);
  const { input } = await scene.harness(0);
  expect(input.tools?.extraMcp).toHaveProperty('computer_use');
});
