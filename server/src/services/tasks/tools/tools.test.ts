/*
 * Exercises the tools that an agent calls during a task: plan and progress, delivering a result,
 * questions, app requests and approvals. Most tests start a task on a bench, call tools over HTTP
 * as the model would, and then look at the store, the logged steps or the next run's prompt. The
 * harness does nothing by itself, so a test decides when a run ends and which calls share a model
 * message. A call that waits for a person must stay unawaited until the test has answered its
 * card, or the test would hang.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, vi } from 'vitest';
import { testTask } from '#db/store/testing.ts';
import type { Engine } from '#engine/index.ts';
import { approval } from '#services/devices/push/testing.ts';
import { answerQuestion } from '../cards/decide.ts';
import { PAUSE } from '../cards/texts.ts';
import { MAIL, SEND } from '../check/testing.ts';
import { addTaskMessage } from '../create.ts';
import type { CardOutcome } from '../types.ts';
import { reportStepTool } from './progress.ts';
import { namedTool, taskBench } from './testing.ts';

const RESULT = { title: 'Drei Hotels', content: 'Hotel A' };

/**
 * Polls, because the tool call that creates the card is still pending and gives no sign when the
 * card is stored.
 */
function openCard({ store }: Engine, taskId: string) {
  return vi.waitUntil(() => store.openCardsForTask(taskId)[0], { timeout: 10_000, interval: 5 });
}

function put(path: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'x');
}

it('keeps finished steps of a plan finished in later reports', async () => {
  const { engine, begin } = await taskBench();
  const { run, taskId } = await begin();
  const task = () => engine.store.task(taskId);
  // A plain string instead of a list becomes a plan with one step.
  await run.call('set_plan', { steps: 'Nur eins' });
  expect(task()?.plan).toEqual([{ text: 'Nur eins', done: false }]);

  // The empty step is dropped and the long one is cut to 140 characters, which leaves three steps.
  await run.call('set_plan', { steps: ['a', '', 'b', 'c'.repeat(200)] });
  // Numbers in `done` count from 1 after the empty step is gone, so 2 marks `b`. The 9 is beyond
  // the plan, and the last two entries are not numbers, so they mark nothing.
  await run.call('report_step', { text: 'Suche', done: [2, 9, 'x', { valueOf: 1 }] });
  // This report has no `done`, yet `b` must stay finished below. Its 300 characters are cut to
  // 200.
  expect(await run.call('report_step', { text: 'y'.repeat(300) })).toBe('ok');
  expect(task()?.step).toHaveLength(200);
  expect(task()?.plan).toEqual([
    { text: 'a', done: false },
    { text: 'b', done: true },
    { text: 'c'.repeat(140), done: false },
  ]);
});

it('sends many steps in a row as two updates, of which the second has the last step', async () => {
  const { engine, begin } = await taskBench();
  const { taskId } = await begin();
  // The handler is called directly with the live context, so that all 20 reports start together
  // without HTTP between them.
  const context = engine.tasks.state.active.get(taskId)!.context;
  // Both spies are set after `begin`, so what the start of the task reads and sends does not
  // count.
  const reads = vi.spyOn(engine.store, 'task');
  const emit = vi.spyOn(engine, 'emit');
  const sent = () =>
    emit.mock.calls.flatMap(([event]) => (event.type === 'task.updated' ? [event.task.step] : []));
  const { handler } = reportStepTool(engine, context);
  await Promise.all(
    Array.from({ length: 20 }, (_, i) => handler({ text: `Beleg ${i}` }, undefined as never)),
  );
  expect(sent()).toEqual(['Beleg 0']);
  await vi.waitUntil(() => sent().length > 1, { timeout: 10_000 });
  expect(sent()).toEqual(['Beleg 0', 'Beleg 19']);
  // One read for each update that is sent. The 18 reports in between cost no read of the task.
  expect(reads).toHaveBeenCalledTimes(2);
});

describe('report_result', () => {
  it('lists only files that the person may open, and names the others to the agent', async () => {
    const { engine, agent, memberChatId, projectDir, begin, steps } = await taskBench({ place: 'project' });
    const { store } = engine;
    const { run, taskId, runDir } = await begin();
    // The folder of another task, which belongs to the member's chat but lies inside the same
    // project folder.
    const foreign = `.norv/tasks/${testTask(store, agent.id, memberChatId)}`;
    for (const path of ['plan.md', `${foreign}/lohn.pdf`, '../other/x.pdf']) put(join(projectDir, path));
    put(join(runDir, 'outputs/a.pdf'));
    // A harmless-looking path in the project that leads into the other task's folder. It must be
    // refused by where it leads, not by how it is spelt.
    symlinkSync(join(projectDir, foreign), join(projectDir, 'link'));

    const answer = await run.call('report_result', {
      title: 't'.repeat(200),
      content: 'a\\nb',
      files: ['plan.md', 'outputs/a.pdf', 'fehlt', '../other/x.pdf', `${foreign}/lohn.pdf`, 'link/lohn.pdf'],
      links: [{ url: 'https://example.com' }, { title: 'ohne' }, null],
    });
    expect(answer).toContain(`ohne „fehlt“, „../other/x.pdf“, „${foreign}/lohn.pdf“, „link/lohn.pdf“.`);
    const card = store.resultCard(taskId);
    // Paths are stored relative to the project folder. `plan.md` is found there, while
    // `outputs/a.pdf` lies in the run's folder and gets its prefix.
    expect(card?.files.map(({ path }) => path)).toEqual(['plan.md', `.norv/tasks/${taskId}/outputs/a.pdf`]);
    // The agent sent a backslash and an `n` as two characters, and the card holds a real line
    // break.
    expect(card).toMatchObject({
      content: 'a\nb',
      links: [{ title: 'https://example.com', url: 'https://example.com' }],
    });
    // The title of 200 characters is cut to 160. The delivery is the sole step logged.
    expect(steps(taskId)).toEqual([`Ergebnis geliefert: ${'t'.repeat(160)}`]);
    await run.end();
    expect(store.task(taskId)?.status).toBe('done');
  });

  it('people find a result also if its agent says nothing more, or its project was archived meanwhile', async () => {
    const { engine, chat, chatId, project, begin } = await taskBench({ place: 'project' });
    const { store } = engine;
    const first = await begin();
    await first.run.call('report_result', RESULT);
    // The run ends without any text from the agent, so the card itself has to be the chat's last
    // message.
    await first.run.end();
    const lastText = (id: string) => store.chat(id)?.lastMessage?.text;
    expect(lastText(chatId)).toBe('Ergebnis: Drei Hotels');

    const second = await begin();
    // Archived while the second run is still working, so its result arrives in a project that is
    // already put away.
    store.archiveProject(project!.id);
    await second.run.call('report_result', RESULT);
    // Looks at `chat`, the owner's own chat with the agent, and not at `chatId`, the project chat
    // that holds the card.
    expect(lastText(chat.id)).toBe(`Projekt „${project!.name}“: Ergebnis „Drei Hotels“ ist da.`);
  });

  it('refuses a result whose length would block the daemon', async () => {
    const { engine, begin } = await taskBench();
    const { run, taskId } = await begin();
    // The length is in a link and the content stays short, which shows that the limit covers all
    // arguments.
    const links = [{ url: `https://example.com/${'a'.repeat(1_000_000)}` }];
    expect(await run.call('report_result', { ...RESULT, links })).toMatch(/zu lang für den Chat/);
    expect(engine.store.resultCard(taskId)).toBeNull();
  });

  it('holds the result back for new words of the person, and when the check before delivery finds faults', async () => {
    const { engine, begin, supplement, steps } = await taskBench();
    const { run, taskId } = await begin();
    const check = vi.spyOn(engine.learning, 'beforeResult');
    // Written before the call, so the first look for unread words stops it and the check must not
    // run.
    supplement(taskId, 'mit Frühstück');
    expect(await run.call('report_result', RESULT)).toMatch(/^Noch nicht abgegeben\. .*mit Frühstück/);
    expect(check).not.toHaveBeenCalled();

    check.mockResolvedValueOnce({ result: 'returned', note: 'Preise fehlen', message: 'Bessere nach.' });
    expect(await run.call('report_result', RESULT)).toBe('Bessere nach.');
    // These words arrive while the check is running. The second look, after the check, has to
    // catch them although the check was content.
    check.mockImplementationOnce(async () => {
      supplement(taskId, 'mit Parkplatz');
      return { result: 'revised' };
    });
    expect(await run.call('report_result', RESULT)).toMatch(/^Noch nicht abgegeben\. .*mit Parkplatz/);
    expect(engine.store.resultCard(taskId)).toBeNull();

    // Null means that the check has nothing to say, and the result goes out.
    check.mockResolvedValueOnce(null);
    expect(await run.call('report_result', { ...RESULT, files: ['x'] })).toMatch(/^Ergebnis an den Nutzer/);
    // Three entries for four calls, because the first call never reached the check. The last is
    // not short because it names a file, although `x` does not exist.
    expect(check.mock.calls.map(([, , { short }]) => short)).toEqual([true, true, false]);
    expect(steps(taskId)).toContain('Vor der Abgabe ist aufgefallen: Preise fehlen');
  });

  it('delivers nothing if the task is paused during the check, and leaves the words for the next run', async () => {
    const { engine, begin, supplement, nextRun } = await taskBench();
    const { run, taskId } = await begin();
    // The pause aborts the call while the check runs. `reportResult` must see that before it looks
    // for unread words again, or they would count as told to a run that is over.
    vi.spyOn(engine.learning, 'beforeResult').mockImplementation(async () => {
      supplement(taskId, 'nur bis 100 €');
      engine.tasks.pause(taskId);
      return { result: 'passed' };
    });
    expect(await run.call('report_result', RESULT)).toBe('Abgebrochen.');
    expect(engine.store.resultCard(taskId)).toBeNull();
    await run.end();

    engine.tasks.resume(taskId);
    const next = await nextRun();
    expect(next.input.prompt).toContain('nur bis 100 €');
    // A bare `ok` shows that words already in the prompt are not appended to a tool result again.
    expect(await next.call('report_step', { text: 'weiter' })).toBe('ok');
  });
});

describe('ask_question', () => {
  // Numbers become text. `freeText: false` holds if there is an option to choose, but without
  // options it is overruled, since the person could not answer otherwise.
  it.each([
    [{ options: [1, 2, 3, 4] }, { options: ['1', '2', '3', '4'], freeText: true }],
    [{ options: ['A'], freeText: false }, { freeText: false }],
    [{ freeText: false }, { options: [], freeText: true }],
  ])('with %j gets the answer in the same call', async (args, card) => {
    const { engine, begin } = await taskBench();
    const { run, taskId } = await begin();
    const answer = run.call('ask_question', { question: 'Welches?', ...args });
    const message = await openCard(engine, taskId);
    expect(message.card).toMatchObject(card);
    expect(engine.store.task(taskId)).toMatchObject({ status: 'waiting', step: 'wartet auf deine Antwort' });
    // In the first case `A` is none of the four options, so it is accepted as free text.
    answerQuestion(engine, message.id, 'A');
    expect(await answer).toBe('Der Nutzer antwortet: A');
    expect(engine.store.task(taskId)?.status).toBe('running');
  });

  // Each case breaks one limit: the length of the question, the number of options (four pass in
  // the test above) or the length of an option. The call is refused instead of cutting the text.
  it.each([{ question: 'x'.repeat(2001) }, { options: [1, 2, 3, 4, 5] }, { options: ['x'.repeat(501)] }])(
    'shows no person a part of a question as if it were all',
    async (args) => {
      const { engine, begin } = await taskBench();
      const { run, taskId } = await begin();
      await expect(run.call('ask_question', { question: 'Welches?', ...args })).resolves.toMatch(
        /max\.|Höchstens/,
      );
      expect(engine.store.openCardsForTask(taskId)).toEqual([]);
    },
  );

  it('names its task if the agent has another one, or an approval of the chat waits', async () => {
    const { engine, agent, chatId, begin } = await taskBench();
    // Returns the card as it was when it opened, before the answer changed it.
    const ask = async ({ run, taskId }: Awaited<ReturnType<typeof begin>>) => {
      const answer = run.call('ask_question', { question: 'Welches Zimmer?' });
      const { id, card } = await openCard(engine, taskId);
      answerQuestion(engine, id, '12');
      await answer;
      return card;
    };
    const petersen = await begin('Heim Petersen');
    expect(await ask(petersen)).toMatchObject({ question: 'Welches Zimmer?' });
    const card = approval('Kaution Peters');
    const { id } = engine.store.addMessage({ chatId, author: 'agent', agentId: agent.id, card });
    expect(await ask(petersen)).toMatchObject({ question: 'Heim Petersen · Welches Zimmer?' });
    // The approval is decided now, so from here on the second task is the reason for the name in
    // front of the question.
    engine.store.updateMessage(id, { card: approval('Kaution Peters', { status: 'rejected' }) });
    const petermann = await begin('Heim Petermann');
    expect(await ask(petersen)).toMatchObject({ question: 'Heim Petersen · Welches Zimmer?' });
    expect(await ask(petermann)).toMatchObject({ question: 'Heim Petermann · Welches Zimmer?' });
  });

  it('ends when the task is paused, leaves its card open, and allows no further tool call', async () => {
    const { engine, begin } = await taskBench();
    const { run, taskId } = await begin();
    const answer = run.call('ask_question', { question: 'Welches?' });
    await openCard(engine, taskId);
    engine.tasks.pause(taskId);
    expect(await answer).toBe('Abgebrochen.');
    // The pause has also ended the run for the tool server, so a late call gets an error text and
    // reaches no tool.
    expect(await run.call('report_result', RESULT)).toBe('Lauf unbekannt oder beendet');
    await run.end();
    expect(engine.store.openCardsForTask(taskId)).toHaveLength(1);
  });

  it('gives the answer to the next run if the connection was lost before the agent could read it', async () => {
    const { engine, begin, nextRun } = await taskBench();
    const { run, taskId } = await begin();
    const answer = run.call('ask_question', { question: 'Welches?' });
    answerQuestion(engine, (await openCard(engine, taskId)).id, 'Das in Bonn');
    await answer;
    // An empty delta is no sign that the model has read the answer. Together with the error, the
    // answer still counts as unread.
    run.events.push({ type: 'text', delta: '' });
    run.events.push({ type: 'error', message: 'Mac-Verbindung getrennt' });
    // Closed by hand, because `run.end` would first push a regular end of the run.
    run.events.close();
    await engine.tasks.idle();
    engine.tasks.resume(taskId);
    expect((await nextRun()).input.prompt).toContain('Der Nutzer antwortet: Das in Bonn');
  });

  it('answers PAUSE at once in an external task, and the next tool call ends the run', async () => {
    const { engine, begin } = await taskBench({ flags: { external: true } });
    const { run, taskId } = await begin();
    expect(await run.call('ask_question', { question: 'Welches?' })).toBe(PAUSE);
    // The question itself returned at once and left the run alive. This next call is not carried
    // out, and it cancels the harness.
    expect(await run.call('report_result', RESULT)).toBe(PAUSE);
    expect(run.isCancelled).toBe(true);
    expect(engine.store.resultCard(taskId)).toBeNull();
  });
});

it.each<[CardOutcome, RegExp, string?]>([
  [{ kind: 'answer', text: 'Frei.' }, /^Frei\. Neue Werkzeuge .* mit Linear fort\.$/, 'Frei.'],
  [{ kind: 'rejected', rationale: 'Nein.', byCeo: false }, /^Nein\.$/],
  [{ kind: 'instead', text: 'Lass es' }, /„Lass es“.* Linear bekommst du nicht\. .*noch einmal darum/],
  [{ kind: 'timeout' }, /^PAUSE/],
])('request_app answers the outcome %j', async (outcome, answer, restart) => {
  const { engine, chatId, begin, steps } = await taskBench();
  const { run, taskId } = await begin();
  const card = engine.store.addMessage({ chatId, author: 'agent', text: 'Karte' });
  // Both the request and the wait are replaced, so the test covers just how an outcome becomes the
  // agent's answer and whether `restart` is set.
  vi.spyOn(engine.requests, 'requests').mockReturnValue({ card, message: '', name: 'Linear' });
  vi.spyOn(engine.tasks, 'humanWait').mockResolvedValue(outcome);
  expect(await run.call('request_app', { service: 'linear', reason: 'für Tickets' })).toMatch(answer);
  expect(steps(taskId)).toEqual(['Fragt nach Linear: für Tickets']);
  // Set for the granted app alone, to the person's text. The other rows expect undefined.
  expect(engine.tasks.state.active.get(taskId)?.context.restart).toBe(restart);
});

it("appends the person's words to the next tool result once, unless that call was aborted", async () => {
  const { engine, begin, supplement, nextRun } = await taskBench();
  // The words and the pause both come while the tool is working, so its result returns to an
  // aborted call.
  const slow = namedTool('recall', async () => {
    supplement(taskId, 'ohne Hostels');
    engine.tasks.pause(taskId);
    return 'nichts';
  });
  // Must come before `begin`, since the run gets its tools when it starts.
  vi.spyOn(engine.memory, 'tool').mockReturnValue(slow);
  const { run, taskId } = await begin();
  supplement(taskId, 'mit Frühstück');
  expect(await run.call('report_step', { text: 'a' })).toMatch(/^ok\n\nDer Nutzer ergänzt: „mit Frühstück“/);
  expect(await run.call('recall')).toBe('nichts');
  await run.end();

  engine.tasks.resume(taskId);
  const { prompt } = (await nextRun()).input;
  expect(prompt).toContain('ohne Hostels');
  expect(prompt).not.toContain('mit Frühstück');
});

it('requires a new approval for every public link, and refuses links once other people are in the round', async () => {
  const { engine, begin } = await taskBench();
  const tool = vi.spyOn(engine.publicLinks, 'tool');
  await begin();
  // The hooks that the task passed to the link tool, taken from the spy so that they can be called
  // directly.
  const hooks = tool.mock.lastCall?.[0];
  const check = vi.spyOn(engine.tasks, 'check');
  check.mockResolvedValue({ behavior: 'allow', updatedInput: { path: 'b.png' }, approved: true });
  const classification = {
    effect: 'publish',
    title: 'Link',
    preview: { kind: 'fields', fields: [] },
  } as never;
  expect(await hooks?.check({ path: 'a.png' }, classification, new AbortController().signal)).toEqual({
    allowed: true,
    input: { path: 'b.png' },
    approved: true,
  });
  // The fifth argument is the preset of the approval check. `fresh` makes it ignore earlier
  // approvals of the tool.
  expect(check.mock.lastCall?.[4]).toMatchObject({ fresh: true, rule: 'default' });
  expect(hooks?.denied()).toBeNull();
  // Changed after the hooks were created, so `denied` must ask again at each call and not remember
  // its first answer.
  vi.spyOn(engine.store, 'sharedRound').mockReturnValue(true);
  expect(hooks?.denied()).toContain('nicht in Runden');
});

it.each(['answers a question', 'writes instead of deciding'])(
  'an action waits for the next message of the model if the person %s',
  async (what) => {
    const { engine, agent, begin } = await taskBench({ agent: { level: 'L1' } });
    const { store } = engine;
    store.updateAgent(agent.id, { connectors: ['Mail'] });
    const { run, taskId } = await begin();
    const isQuestion = what === 'answers a question';
    // Without an id the bench makes up a new one, which stands for a later message of the model.
    const asks = (messageId?: string) =>
      run.call('request_approval', { tool_name: 'WebFetch', input: { url: 'https://a.de' } }, messageId);
    const first = isQuestion
      ? run.call('ask_question', { question: 'Welches?' }, 'one')
      : run.call('request_approval', { tool_name: SEND, input: MAIL }, 'one');
    const card = await openCard(engine, taskId);
    if (isQuestion) answerQuestion(engine, card.id, 'Keines!');
    else addTaskMessage(engine, taskId, 'Keines!', OWNER_ID);
    expect(await first).toContain('Keines!');
    // Same message id as the first call, so the model requested this before it could read the
    // person's words. It is denied although the person never decided on it.
    expect(await asks('one')).toMatch(/"deny".*Keines!/);
    expect(await run.call('report_result', RESULT, 'one')).toMatch(/^Noch nicht abgegeben\. .*Keines!/);
    // The same action passes in a new message, because the model has had the words by then.
    expect(await asks()).toContain('"allow"');
    expect(store.resultCard(taskId)).toBeNull();
  },
);
