/*
 * Plays whole work rounds through the engine and checks how they begin, wait for tasks, give the
 * lead its turn and end: with a result card, with a card that asks a person, or by a stop.
 * workScene sets up a round that Paula leads, and its callback scripts what each agent says and
 * which tools it uses, while picks holds the moderator's next choices. A test acts through
 * messages, ended tasks or the clock and waits for whenIdle before it reads notes, prompts and
 * cards. Where something has to happen in the middle of a post, heldPosts keeps that post open
 * until the test answers it.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, vi } from 'vitest';
import { testTask } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { storeTasks } from '#engine/tools/testing.ts';
import { scripted } from '#engine/turn/testing.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { addPerson, removeMember, setMuted } from './members.ts';
import { pauseRound, resumeRound } from './pass/controls.ts';
import { updateRound } from './setup.ts';
import { heldPosts, type Picks, type RoundScene, roundScene, type Say } from './testing.ts';
import { roundResultSeen } from './work.ts';

// The daemon may run in any time zone, and its texts use the one of Berlin.
vi.hoisted(() => {
  // Hoisted, so that the zone is set before the imported modules are evaluated. With UTC, a text
  // that used the process's own zone would show 11:00 instead of 13:00.
  process.env.TZ = 'UTC';
});

/** A work round of three, which Paula leads. */
function workScene(say: Say): RoundScene {
  const scene = roundScene(say, { agents: ['Paula', 'Emil', 'Ida'] });
  // The change to work mode sets the round going without any message. A test that writes a message
  // or stores a task right after it still comes before the lead's first turn.
  updateRound(scene.engine, scene.chatId, {
    leadId: scene.agents.Paula?.id,
    mode: 'work',
    goal: 'Umziehen',
  });
  return scene;
}

const WAITS = 'Arbeitsrunde wartet auf einen Auftrag — sie geht weiter, sobald einer fertig ist.';

it.each(['new', 'changed'])('begins by itself in a %s round', async (how) => {
  const { engine, store, chatId, agents, prompts } = roundScene(async (_name, _prompt, use) => {
    await use('close_round', { summary: 'Erledigt' });
    return 'Fertig.';
  });
  const work = { mode: 'work', goal: 'Umziehen', leadId: agents.Paula?.id };
  // Nobody writes a message here. The change or the creation alone must give Paula her turn.
  if (how === 'changed') updateRound(engine, chatId, work);
  else engine.groups.create({ ...work, memberIds: Object.values(agents).map(({ id }) => id) }, OWNER_ID);
  await whenIdle(engine);
  expect(prompts('Paula')).toEqual([expect.stringContaining('Arbeitsrunde mit dem Ziel „Umziehen“')]);
  // Looks for the card among the owner's open cards, because a newly created round has another id
  // than chatId.
  expect(store.openCards(OWNER_ID)).toMatchObject([{ card: { type: 'round-result' } }]);
});

const results = ({ store, chatId }: RoundScene) =>
  store.messages(chatId).flatMap(({ id, card }) => (card?.type === 'round-result' ? { id, card } : []));

it('waits for a task, gives the lead one turn after a failed one, and ends with a result card', async () => {
  const scene = workScene(async (name, _prompt, use) => {
    if (name !== 'Paula') return 'Ich suche Angebote.';
    // 296 + 1 + 10 = 307 characters. A result that is too long is refused instead of being cut,
    // and the round stays open for the second call.
    const long = `${'x'.repeat(296)} 1.250,50 €`;
    expect(await use('close_round', { summary: 'Ende', results: [long] })).toContain('zu lang');
    const answer = await use('close_round', {
      summary: ' Wir ziehen im Mai um. ',
      results: ['Angebot  von Meier', 3, null, '', ...Array(25).fill('x')],
    });
    expect(answer).toMatch(/^Arbeitsrunde abgeschlossen — die Karte/);
    return 'Fertig.';
  });
  const { engine, store, chatId, agents, write, notes, prompts, said, eventsOf } = scene;
  // Emil's unfinished task is what the round waits for after his post.
  const taskId = testTask(store, agents.Emil?.id ?? '', chatId);
  write('@Emil such Angebote');
  await whenIdle(engine);
  expect(notes().at(-1)).toBe(WAITS);
  // A waiting round counts as idle: no post runs, and the lead is not asked while the task is
  // still open.
  expect(store.lastCycle(chatId)?.status).toBe('idle');
  expect(prompts('Paula')).toEqual([]);

  // taskEnded gets only the id, so the new status has to be in the store before the call.
  store.updateTask(taskId, { status: 'blocked' });
  engine.taskEnded(taskId);
  await whenIdle(engine);
  expect(prompts('Paula')).toEqual([
    expect.stringMatching(/Der Auftrag „Auftrag“ von Emil ist blockiert — entscheide als Leitung/),
  ]);
  // The first entry is the person's own message.
  expect(said().slice(1)).toEqual(['Emil: Ich suche Angebote.', 'Paula: Fertig.']);
  expect(notes().slice(-2)).toEqual([
    'Auftrag blockiert → Paula ist dran',
    'Arbeitsrunde abgeschlossen — die Runde ruht.',
  ]);
  const [result] = results(scene);
  expect(result?.card).toMatchObject({
    goal: 'Umziehen',
    summary: 'Wir ziehen im Mai um.',
    posts: 2,
    status: 'open',
  });
  // Of the 29 values that Paula sent, null and the empty text are dropped, the number becomes text
  // and the double blank becomes one. That leaves 27, of which the card keeps the first 20.
  expect(result?.card.results.slice(0, 3)).toEqual(['Angebot von Meier', '3', 'x']);
  expect(result?.card.results).toHaveLength(20);
  // Closing turns the round back into a conversation. The goal stays, but the start time is
  // cleared.
  expect(store.groupWork(chatId)).toMatchObject({ mode: 'talk', goal: 'Umziehen', workStartedAt: null });
  const find = () => engine.memory.search('Meier Mai', { userId: OWNER_ID, mode: 'keyword' });
  const found = [{ text: expect.stringMatching(/Wir ziehen im Mai um\..*Angebot von Meier/) }];
  expect(await find()).toMatchObject(found);
  // The result must also be found after the index has been built anew from what is stored, not
  // only through the entry made at the closing.
  await engine.memory.rebuild();
  expect(await find()).toMatchObject(found);

  expect(store.openCards(OWNER_ID)).toHaveLength(1);
  // The card stays open until somebody has seen it. After that it leaves the person's open cards,
  // and clients hear of the change.
  roundResultSeen(engine, result?.id ?? '');
  expect(store.openCards(OWNER_ID)).toEqual([]);
  expect(eventsOf('message.updated').at(-1)?.message.card).toMatchObject({ status: 'seen' });
});

it('goes on with its lead when the moderator gives no usable answer', async () => {
  const { engine, write, picks, notes } = workScene(async (name, _prompt, use) => {
    if (name === 'Paula') await use('close_round', { summary: 'Ende' });
    return 'Gut.';
  });
  // The moderator's choice has to be a list of names, and this is plain text. A second one is
  // queued so that a repeated question gets nothing usable either.
  const unusable = { next: 'Paula' } as unknown as Picks;
  picks.push(unusable, unusable);
  write('@Emil los');
  await whenIdle(engine);
  expect(notes().at(-1)).toBe('Arbeitsrunde abgeschlossen — die Runde ruht.');
});

it('limits what its lead has done to the levels of all who have spoken', async () => {
  const scene = workScene((name, _prompt, use) => {
    if (name !== 'Paula') return 'Jemand muss die Liste verschicken.';
    return use('create_task', { title: 'Mail', description: 'Schick die Liste' });
  });
  const { engine, store, chatId, agents, write } = scene;
  const created = storeTasks(engine);
  // Takes the flags of the tasks created since the last call, and empties the record.
  const chains = () => created.splice(0).map(([, , , , , , flags]) => flags?.chain);
  const others = [agents.Emil?.id, agents.Ida?.id];
  write('@Emil @Ida los');
  await whenIdle(engine);
  // Nobody has asked Paula by name. She gets her turn as the lead, after Emil and Ida, so both are
  // in the chain of the task that she creates.
  expect(chains()).toEqual([others]);

  const [task] = store.tasksForChat(chatId);
  // The end of the task gives the lead another turn. It must still carry Emil and Ida, or the
  // limit from their levels would be lost on the way through a task.
  store.updateTask(task?.id ?? '', { status: 'blocked' });
  engine.taskEnded(task?.id ?? '');
  await whenIdle(engine);
  // The chain may hold more agents by now, and their order does not matter.
  expect(chains()).toEqual([expect.arrayContaining(others)]);
});

// The deadline of 11:00 UTC is 13:00 in Berlin, which has summer time in early October. One second
// later the time alone is enough; on the next morning the text needs the weekday and the date,
// too.
it.each([
  { now: '2026-10-05T11:00:01.000Z', time: '13:00' },
  { now: '2026-10-06T06:10:00.000Z', time: 'Mo., 05.10., 13:00' },
])('names its time limit as the people in Berlin have set it: $time', async ({ now, time }) => {
  const { engine, chatId, clock, write, notes } = workScene(() => 'Gut.');
  updateRound(engine, chatId, { deadline: '2026-10-05T11:00:00.000Z' });
  clock.now = new Date(now);
  write('@Emil los');
  await whenIdle(engine);
  expect(notes().at(-1)).toContain(`Die Zeitgrenze der Arbeitsrunde (${time}) ist erreicht.`);
});

it.each([
  ['archived', 'cancelled', 'abgebrochen'],
  ['taken out of the round', 'done', 'fertig'],
  ['stopped by a person', 'cancelled', 'abgebrochen'],
] as const)('continues when the agent of its last task is %s', async (how, status, state) => {
  // Only the prompt about the ended task contains this word, so Paula closes the round then and
  // not in an earlier turn.
  const { engine, store, chatId, agents, write, prompts, notes } = workScene(async (name, prompt, use) => {
    if (name === 'Paula' && prompt.includes('entscheide')) await use('close_round', { summary: 'Ende' });
    return 'Gut.';
  });
  const emil = agents.Emil?.id ?? '';
  const taskId = testTask(store, emil, chatId);
  write('@Emil los');
  await whenIdle(engine);
  expect(notes().at(-1)).toBe(WAITS);
  // Emil is gone before his task ends. The round must still take the end of that task as its own,
  // and name him in the lead's prompt.
  if (how === 'archived') engine.groups.agentArchived(emil);
  if (how === 'taken out of the round') removeMember(engine, chatId, emil);
  store.updateTask(taskId, { status });
  engine.taskEnded(taskId);
  await whenIdle(engine);
  expect(prompts('Paula').at(-1)).toContain(`Der Auftrag „Auftrag“ von Emil ist ${state} — entscheide`);
  // The archived agent's task is cancelled, too, but only after a person's stop is the lead told
  // not to start the work again unasked.
  expect(prompts('Paula').at(-1)?.includes('nicht von euch aus noch einmal')).toBe(
    how === 'stopped by a person',
  );
  expect(notes()).toContain(`Auftrag ${state} → Paula ist dran`);
});

describe('a lead that fails to lead', () => {
  // The number of runs says how often Paula is prompted before the round gives up on her.
  const cases: Record<string, { say: Say; muted?: true; runs: number; card: RegExp }> = {
    'passes twice': {
      // The reason is a number on purpose: a value of the wrong type must still count as a pass.
      say: async (name, _prompt, use) => (name === 'Paula' ? use('group_pass', { reason: 5 }) : 'Gut'),
      runs: 2,
      card: /^\[stuck open\] Paula hat als Leitung zweimal gepasst/,
    },
    'fails each time': {
      say: (name) => (name === 'Paula' ? Promise.reject(new Error('kein Netz')) : 'Gut'),
      runs: 2,
      card: /^\[stuck open\] Paula leitet die Arbeitsrunde, konnte aber zweimal nicht antworten: .*kein Netz/,
    },
    'is muted': {
      // A muted lead is not prompted at all, so the round turns to a person without a single try.
      say: () => 'Gut',
      muted: true,
      runs: 0,
      card: /^\[stuck open\] Paula leitet die Arbeitsrunde, ist aber stumm geschaltet/,
    },
  };

  it.each(Object.entries(cases))(
    'and %s leaves it to a person',
    async (_name, { say, muted, runs, card }) => {
      const { engine, chatId, agents, write, prompts, notes } = workScene(say);
      if (muted) setMuted(engine, chatId, agents.Paula?.id ?? '', true);
      write('@Emil los');
      await whenIdle(engine);
      expect(prompts('Paula')).toHaveLength(runs);
      // Notes in brackets are cards, shown with their kind and status. There must be exactly one.
      expect(notes().filter((note) => note.startsWith('['))).toEqual([expect.stringMatching(card)]);
    },
  );

  // The person's message already was Paula's try. A second prompt about the same message would
  // only fail again, so there is one run, and the text does not say that she failed twice.
  it('is not asked again after it has failed on the newest message', async () => {
    const { engine, write, prompts, notes } = workScene(() => Promise.reject(new Error('kein Netz')));
    write('@Paula los');
    await whenIdle(engine);
    expect(prompts('Paula')).toHaveLength(1);
    expect(notes().at(-1)).toMatch(
      /^\[stuck open\] Paula leitet die Arbeitsrunde, konnte aber nicht antworten/,
    );
  });
});

it('treats a lead that passes after asking a colleague as waiting for that colleague', async () => {
  // Counts Paula's turns: in the first she asks Ida and passes, in the second she closes the
  // round.
  let asked = 0;
  const { engine, write, prompts, notes } = workScene(async (name, _prompt, use) => {
    if (name !== 'Paula') return 'Mache ich.';
    asked += 1;
    if (asked > 1) await use('close_round', { summary: 'Erledigt' });
    else {
      // Ida's level starts nothing directly, so the request gives her a turn in the running pass.
      // The empty reason is allowed.
      await use('request_task', { to: 'Ida', title: 'Liste', description: 'Kartons zählen', reason: '' });
      await use('group_pass', { reason: 'warte auf Ida' });
    }
    return '';
  });
  write('@Emil los');
  await whenIdle(engine);
  expect(prompts('Ida')).toHaveLength(1);
  // The pass does not end in a card for a person: Ida has her turn, then Paula is asked again.
  expect(prompts('Paula')).toHaveLength(2);
  expect(notes().at(-1)).toBe('Arbeitsrunde abgeschlossen — die Runde ruht.');
});

it('can be closed only by the current lead, and only once', async () => {
  const answers: string[] = [];
  const scene = workScene(async (name, _prompt, use) => {
    if (name !== 'Paula') return 'Gut';
    const { engine, chatId, agents } = scene;
    // Paula got her tools when she was the lead, so close_round has to check the current lead at
    // the time of each call.
    updateRound(engine, chatId, { leadId: agents.Ida?.id });
    answers.push(await use('close_round', { summary: 'Ende' }));
    updateRound(engine, chatId, { leadId: agents.Paula?.id });
    // The first call has results but no summary. It is refused and leaves the round open, so the
    // second one can close it.
    answers.push(await use('close_round', { results: 'x' }), await use('close_round', { summary: 'Ende' }));
    // The round is closed, so a task that ends now belongs to the conversation after it.
    engine.taskEnded(testTask(engine.store, agents.Emil?.id ?? '', chatId, { status: 'done' }));
    answers.push(await use('close_round', { summary: 'Ende' }));
    return 'Das war’s.';
  });
  scene.write('@Paula los');
  await whenIdle(scene.engine);
  expect(answers).toEqual([
    'Abschließen darf nur die Leitung (Ida). Sag ihr, dass dein Teil fertig ist.',
    'summary fehlt — was ist zum Ziel herausgekommen?',
    expect.stringMatching(/^Arbeitsrunde abgeschlossen/),
    'Diese Runde ist keine Arbeitsrunde (mehr) — es gibt nichts abzuschließen.',
  ]);
  // Of five calls, one has closed the round. The task that ended after it gives nobody a turn.
  expect(results(scene)).toHaveLength(1);
  expect(scene.prompts('Emil')).toEqual([]);
  expect(scene.notes().at(-1)).toBe('Arbeitsrunde abgeschlossen — die Runde ruht.');
});

it.each([
  ['paused', false],
  ['paused and continued', true],
])('ends when it was %s while its lead closed it', async (_how, isContinued) => {
  const held = heldPosts();
  const { engine, store, chatId, write, picks, said, notes } = workScene(async (name, _prompt, use) => {
    if (name !== 'Paula') return 'Ich noch!';
    // Paula's post waits here until the test answers it, so close_round runs after the round has
    // been paused.
    const text = await held.say(name);
    await use('close_round', { summary: 'Ende' });
    return text;
  });
  // This choice must remain unused: once the round is closed, the moderator's pick gives Ida no
  // turn.
  picks.push({ next: ['Ida'] });
  write('@Paula @Emil los');
  const post = await held.next();
  pauseRound(engine, chatId, OWNER_ID);
  if (isContinued) resumeRound(engine, chatId, 'continue', OWNER_ID);
  // Emil was asked in the first message and is mentioned again here, yet the closed round gives
  // him no turn.
  post.answer('Danke @Emil!');
  await whenIdle(engine);
  // The person's message and Paula's post.
  expect(said()).toHaveLength(2);
  expect(notes().at(-1)).toBe('Arbeitsrunde abgeschlossen — die Runde ruht.');
  expect(store.lastCycle(chatId)?.status).toBe('idle');
});

it('goes on with everybody who was asked when the first other person joins during a post', async () => {
  const held = heldPosts();
  const { engine, store, chatId, write, notes } = workScene(held.say);
  // Nobody has written yet. This is the turn that Paula gets because the work round begins by
  // itself.
  const lead = await held.next();
  write('@Emil @Ida was habt ihr?');
  lead.answer('Los');
  // Emil's post has begun and stays unanswered while Mia joins.
  expect((await held.next()).name).toBe('Emil');
  addPerson(engine, chatId, store.addUser('Mia'));
  // Emil comes up a second time because his open post is begun again once Mia is there. Ida, who
  // was asked in the same message, must not get lost, and then the lead follows.
  for (const name of ['Emil', 'Ida', 'Paula']) {
    const post = await held.next();
    expect(post.name).toBe(name);
    post.answer('Gut');
  }
  expect(notes()).toContain('Mia ist dazugekommen und sieht den bisherigen Verlauf');
  // Without the stop, the lead's next held post would stay open after the test.
  engine.groups.stop(chatId);
});

it('stays stopped when it was stopped while it waited for a task', async () => {
  const { engine, store, chatId, agents, write, prompts } = workScene(() => 'Gut');
  // The task is stored before the round takes its first turn. The round therefore waits at once,
  // and Paula has no prompt at all.
  const taskId = testTask(store, agents.Emil?.id ?? '', chatId);
  await whenIdle(engine);
  expect(store.lastCycle(chatId)?.waitsForTasks).toBe(true);
  // A stop ends the round but not the tasks of its agents, so the answer names those that still
  // run.
  expect(write('/stop').text).toMatch(/^Runde gestoppt\. Nicht gestoppt: „Auftrag“ bei Emil/);
  store.updateTask(taskId, { status: 'cancelled' });
  engine.taskEnded(taskId);
  await whenIdle(engine);
  expect(prompts('Paula')).toEqual([]);
});

it('begins again if a person restarts it while its lead writes the last words', async () => {
  const held = heldPosts();
  const scene = workScene(async (name, _prompt, use) => {
    // Closes the round only in Paula's first post, which is then held open. The post after the
    // restart leaves the new goal alone.
    if (scene.prompts('Paula').length === 1) await use('close_round', { summary: 'Ende' });
    return held.say(name);
  });
  const { engine, chatId, prompts } = scene;
  const last = await held.next();
  // The round is closed already, but the post that closed it is still being written. Its end must
  // not undo the restart.
  updateRound(engine, chatId, { mode: 'work', goal: 'Auspacken' });
  last.answer('Fertig.');
  await held.next();
  expect(prompts('Paula').at(-1)).toContain('Arbeitsrunde mit dem Ziel „Auspacken“');
  engine.groups.stop(chatId);
});

it('goes on by itself once the model can be reached again', async () => {
  const scene = workScene(async (_name, _prompt, use) => {
    await use('close_round', { summary: 'Erledigt' });
    return 'Fertig.';
  });
  const { clock, engine, runtime, store, chatId, write, notes } = scene;
  // This runtime fails on each start, so the round meets the same outage again at every try.
  const away = scripted([{ type: 'error', message: 'API Error: 529 Overloaded', isUnreachable: true }]);
  const start = vi.spyOn(runtime, 'start').mockImplementation((input) => away.start(input));
  runtime.warmFrom = true;
  write('@Paula los');
  await whenIdle(engine);
  const begin = clock.now.getTime();
  const tries: number[] = [];
  for (let minutes = 1; minutes < 80; minutes++) {
    clock.now = new Date(begin + minutes * 60_000);
    const before = away.runs.length;
    // One tick for each minute. A minute counts as a try only if the tick has led to a new run.
    engine.heartbeat.tick();
    await whenIdle(engine);
    if (away.runs.length > before) tries.push(minutes);
  }
  // The gaps grow: 1 minute, then 5, then 15. Up to minute 79 there is no further try.
  expect(tries).toEqual([1, 6, 21]);
  // All failed tries together write one note, not one each.
  expect(notes().filter((note) => note.startsWith('Das Modell antwortet gerade nicht'))).toHaveLength(1);

  // The model is still away, but now there is a task to wait for. Nine more ticks write the
  // waiting note once.
  const taskId = testTask(store, scene.agents.Emil?.id ?? '', chatId);
  for (let minutes = 81; minutes < 90; minutes++) {
    clock.now = new Date(begin + minutes * 60_000);
    engine.heartbeat.tick();
    await whenIdle(engine);
  }
  expect(notes().filter((note) => note.startsWith('Arbeitsrunde wartet auf einen Auftrag'))).toHaveLength(1);

  // The model has to answer again before the task ends, because its end gives the lead the turn in
  // which it closes the round.
  start.mockRestore();
  engine.groups.taskEnded(store.updateTask(taskId, { status: 'done' })!);
  await whenIdle(engine);
  expect(store.openCards(OWNER_ID)).toMatchObject([{ card: { type: 'round-result' } }]);
  expect(store.lastCycle(chatId)).toMatchObject({ status: 'idle', waitsForTasks: false });
});

it.each([
  { what: 'by itself', words: '' },
  { what: 'with what a person has written meanwhile', words: '@Paula wie weit seid ihr?' },
])('goes on $what after its lead has lost the laptop on which it answered', async ({ words }) => {
  const { engine, runtime, write, notes, prompts } = workScene(async (_name, _prompt, use) => {
    await use('close_round', { summary: 'Erledigt' });
    return 'Fertig.';
  });
  const laptop = { deviceId: 'dev_mac', closed: false, hello: { name: 'MacBook', docker: true } };
  const { runLocation } = engine;
  // Only the first run is placed on the laptop. The saved method needs apply, since it has lost
  // its engine as this.
  vi.spyOn(engine, 'runLocation').mockImplementationOnce(async (...wish) => {
    const location = await runLocation.apply(engine, wish);
    return { ...location, machine: laptop as unknown as NodeConnection };
  });
  // The connection is closed before the run fails, so the error counts as a lost machine and not
  // as a failed answer. The person's words arrive while the run is still going.
  vi.spyOn(runtime, 'start').mockImplementationOnce((input) => {
    laptop.closed = true;
    if (words) write(words);
    return scripted([
      { type: 'text', delta: 'Ich bestelle' },
      { type: 'error', message: 'Weg' },
    ]).start(input);
  });
  write('@Paula los');
  await whenIdle(engine);
  const failure = 'Paula konnte nicht antworten: Die Verbindung zu MacBook ist abgebrochen.';
  // The failure is noted only if nobody has written meanwhile. Otherwise the new message leads to
  // the next turn, and the note is left out.
  expect(notes().includes(failure)).toBe(!words);
  const next = /Olga: .* los\n.*Sieh nach, welche Schritte schon getan sind/s;
  // The run on the laptop is not in this list. The one prompt that is has the old question again
  // and tells Paula to check which steps are done, as the lost run may have finished some.
  expect(prompts('Paula')).toEqual([expect.stringMatching(next)]);
  expect(notes().at(-1)).toBe('Arbeitsrunde abgeschlossen — die Runde ruht.');
});

it('asks a person after a restart if the end of its task was missed', async () => {
  const { engine, store, chatId, agents, write, notes } = workScene(() => 'Gut');
  const taskId = testTask(store, agents.Emil?.id ?? '', chatId);
  write('@Emil los');
  await whenIdle(engine);
  // Stands for a restart while the task is still open: the round keeps waiting and writes nothing
  // new.
  engine.groups.init();
  expect(notes().at(-1)).toBe(WAITS);
  // The status changes without a call to taskEnded, as if the task had ended while nobody
  // listened.
  store.updateTask(taskId, { status: 'done' });
  engine.groups.init();
  // A second restart must not ask the person again.
  engine.groups.init();
  expect(notes().filter((note) => note.startsWith('['))).toEqual([
    '[restart open] norvd wurde neu gestartet, während die Arbeitsrunde lief.',
  ]);
});
