/*
 * Checks the text that `chatInput` builds for a turn and the memory search that `recall` starts.
 * Most cases call `answering`, which ties one engine and store to the helpers `task` and `input`:
 * a case writes rows or replaces engine methods, then builds an input and looks for German phrases
 * or block tags in it. What counts as new depends on the agent's last ended run in the chat, so
 * the order in which a case posts messages, starts runs and ends them is part of what it tests.
 * Cases about retries and summarised conversations go through `runAgent` with a scripted runtime
 * and read the prompts it received. The last cases call `recall` directly and look at what it
 * passes to the search or gets back.
 */
import { setTimeout } from 'node:timers/promises';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, vi } from 'vitest';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent, testRound, testTask } from '#db/store/testing.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import { endedSessionRef } from '#runtime/session-ref.ts';
import { tellPeople } from '#services/announce.ts';
import type { Memory } from '#services/memory/index.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import { SEE_LAST_MESSAGE } from '#services/tasks/run/outcome.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import type { ChatInputOptions } from '../types.ts';
import { EXCERPT_MESSAGES } from './session-history.ts';
import { DONE, scripted, talkingChat } from './testing.ts';
import { chatInput } from './turn-input.ts';

/**
 * Exact comparisons need the test engine's clock to stand at this moment. Berlin is two hours
 * ahead of UTC in September, so it is 10:00 UTC, and the due times below are chosen around that.
 */
const NOW = '<now>Mittwoch, 23.09.2026, 12:00 (Europe/Berlin)</now>';
const MEMORIES = { text: '<memories>\nTrinkt Tee.\n</memories>', used: [] };

/** Creates the agent Ada, with fake memory and lessons that always return a result. */
function answering(fields: Partial<Engine> = {}, memory: Partial<Memory> = { block: async () => MEMORIES }) {
  // Passing `{}` as memory takes away the default memory block, but the fake lessons stay, so a
  // case that wants a bare input must silence them itself.
  const test = testEngine({
    memory,
    with: fields,
    learning: { chatBlock: () => '<lessons>\nKurz.\n</lessons>' },
  });
  const { engine } = test;
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  // Shared by all `task` calls of one `answering`, so that tasks have distinct, rising change
  // times whatever the speed of the test: the first gets 00:00 on 1 September, the seventh 00:06.
  let minute = 0;
  /** Creates a task with a later change time than the previous one. */
  const task = (title: string, status: string, chatId = chat.id, agentId = agent.id) => {
    const id = testTask(store, agentId, chatId, { status });
    // `Date.UTC` counts months from zero, so 8 is September.
    const updated = new Date(Date.UTC(2026, 8, 1, 0, minute++)).toISOString();
    statement(store.db, 'UPDATE tasks SET title = ?, updated = ? WHERE id = ?').run(title, updated, id);
    return id;
  };
  // Builds an input from defaults that a case overrides, since `options` is spread last. By
  // default the turn begins a new session, because `sessionRef` is null, and is no wake-up. `of`
  // and `where` switch to another agent or chat on the same engine.
  const input = async (options: Partial<ChatInputOptions> = {}, of = agent, where = chat) => {
    const { input } = await chatInput(engine, of, where, {
      text: 'Hallo',
      searchText: 'Hallo',
      runId: 'run_now',
      sessionRef: null,
      hash: 'neu',
      system: 'Du bist Ada.',
      wakeCall: null,
      ...options,
    });
    return input;
  };
  return { ...test, store, agent, chat, task, input };
}

/**
 * Returns the quoted titles in one block, in the order shown. Each line that starts with "- "
 * gives its first text in „…“, so later quotes on the same line don't count. A block that is
 * absent gives an empty list instead of an error.
 */
const titles = (input: string, block: string) => {
  const [, inside = ''] = new RegExp(`<${block}>([\\s\\S]*)</${block}>`).exec(input) ?? [];
  return [...inside.matchAll(/^- .*?„(.*?)“/gm)].map(([, title]) => title);
};

describe('the input of a turn', () => {
  it('has only the time and the text if there is nothing else', async () => {
    const { engine, input } = answering({}, {});
    // The fake lessons would otherwise follow the time, and the exact comparison would fail.
    engine.learning.chatBlock = () => '';
    expect(await input()).toBe(`${NOW}\n\nHallo`);
  });

  it('says until the next answer that a restart has cut off the last one', async () => {
    const { store, agent, chat, input } = answering({}, {});
    const run = { agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'x' } as const;
    // This run is left open on purpose: it is the one that the simulated restart cuts off.
    store.startRun(run);
    store.recoverAfterRestart();
    // The run of the current turn is already open while its input is built, and must not count as
    // the next answer. The hint goes away once this run has ended.
    const next = store.startRun(run);
    expect(await input()).toContain('weil norvd neu gestartet wurde');
    store.endRun(next, 'done');
    expect(await input()).not.toContain('neu gestartet');
  });

  it('names no cut-off answer if the agent had not read the message before the restart', async () => {
    const runtime = scripted([DONE]);
    const { engine, agent, chat } = await talkingChat({ runtime });
    const { store } = engine;
    const { id: messageId } = store.addMessage({ chatId: chat.id, author: 'human', text: 'Hallo' });
    const answer = { chatId: chat.id, author: 'agent', agentId: agent.id, status: 'streaming' } as const;
    const { id: responseId } = store.addMessage(answer);
    store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'x' });
    store.recoverAfterRestart();
    // The retry takes up the message whose answer was still streaming at the restart. The prompt
    // must still end with the person's words, but must not say that an answer broke off, because
    // the agent had not read them.
    await engine.runAgent(chat, 'Hallo', { messageId, retry: { count: 0, responseId } });
    expect(runtime.runs[0]?.prompt).toMatch(/Hallo$/);
    expect(runtime.runs[0]?.prompt).not.toContain('neu gestartet');
  });

  it('has its blocks in a fixed order, separated by one blank line', async () => {
    const { engine, task, input } = answering();
    engine.routines.promptText = () => '<routines>\n</routines>';
    engine.live.promptText = () => '<live_artifacts>\n</live_artifacts>';
    // Six is the smallest number that fills both blocks. With no earlier turn, the news takes the
    // five newest, 2 to 6, and leaves 1 for `<recently_done>`.
    for (const title of ['1', '2', '3', '4', '5', '6']) task(title, 'done');
    task('Läuft', 'running');
    const text = await input();
    // The pattern takes opening tags at the start of a line and skips closing ones. It stops
    // before the ">", which is why the expected names lack it.
    expect(text.match(/^<(?!\/)\w+/gm)).toEqual([
      '<now',
      '<news',
      '<open_tasks',
      '<recently_done',
      '<routines',
      '<live_artifacts',
      '<lessons',
      '<memories',
    ]);
    // Three line breaks in a row would be two blank lines, as an empty block that wasn't dropped
    // could leave behind.
    expect(text).not.toMatch(/\n{3}/);
    expect(text.endsWith('</memories>\n\nHallo')).toBe(true);
  });

  it("lists the agent's promises for later, but not in wake-ups, and not those to other people", async () => {
    const { engine, store, agent, chat, input } = answering();
    const mia = store.addUser('Mia');
    // Takes day and time in UTC: "25T08:00" becomes 2026-09-25T08:00:00.000Z, which the input
    // shows as 10:00 in Berlin.
    const due = (time: string) => ({ trigger: 'time', due: `2026-09-${time}:00.000Z` }) as const;
    const where = { workspaceId: engine.workspaceId, agentId: agent.id, chatId: chat.id };
    store.createCommitment({ ...where, text: 'Zahnarzt', ...due('25T08:00') });
    store.createCommitment({ ...where, text: 'Bahn', ...due('24T08:00') });
    // 09:00 UTC is one hour before the engine's time, so this promise is already due and must be
    // missing from the list.
    store.createCommitment({ ...where, text: 'Gleich dran', ...due('23T09:00') });
    const miasChat = store.newChat(agent.id, null, mia).id;
    store.createCommitment({ ...where, chatId: miasChat, text: 'Kündigung', ...due('24T08:00') });
    // One unbroken text proves several things at once: the promises are sorted by due time
    // although „Zahnarzt“ was created first, and neither the one already due nor Mia's stands
    // between or after them.
    expect(await input()).toContain(
      'weckt dich dann:\n- 24.09.26, 10:00: „Bahn“\n- 25.09.26, 10:00: „Zahnarzt“\nAbsagen kann sie nur der Nutzer',
    );
    // The owner belongs to this round as well, so its promise does appear in the private chat,
    // with a note on where it came from.
    const round = testRound(store, OWNER_ID, [mia], [agent.id]);
    store.createCommitment({ ...where, chatId: round, text: 'Wachs', ...due('26T08:00') });
    expect(await input()).toMatch(/„Zahnarzt“\n.*„Wachs“ — aus einer Runde: .* dort schreiben muss\.\n/);
    expect(await input({ isWoken: true })).not.toContain('Zahnarzt');
    // With every promise cancelled, the block doesn't vanish. It says that none is open, which the
    // last expectation checks.
    for (const { id } of store.commitments({ agentId: agent.id })) {
      store.updateCommitment(id, { status: 'cancelled' });
    }
    expect(await input()).toContain('keine offene Zusage für eine Uhrzeit');
  });

  it('has the notices that people have read since the last turn, unless the history has them', async () => {
    const { engine, store, agent, chat, input } = answering({}, {});
    // Stands for a whole turn. The pauses on both sides keep the run's start apart from the
    // notices before and after it; with equal timestamps it would be open whether a notice had
    // been read.
    const turn = async () => {
      await setTimeout(5);
      const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'x' });
      store.endRun(runId, 'done');
      await setTimeout(5);
    };
    tellPeople(engine, chat.id, 'Routine „Post“ ist fehlgeschlagen.');
    await turn();
    tellPeople(engine, chat.id, 'Zusage nicht eingelöst: „Frist Krause“');
    const text = await input();
    // The tag ends in a fresh random mark for each input, so the pattern accepts any word
    // characters there.
    expect(text).toMatch(/hier gemeldet.*\n<notices-\w+>\n\[.*\] Zusage nicht eingelöst: „Frist Krause“\n/);
    expect(text).not.toContain('Routine');
    // A new session begins with an excerpt of the history, which has this notice already.
    expect(await input({ continues: false })).not.toContain('Frist Krause');
    await turn();
    expect(await input()).not.toContain('Frist Krause');
  });

  it('has no memories in wake-ups, and neither memories nor lessons for incognito agents', async () => {
    const { agent, input } = answering();
    expect(await input({ wakeCall: { kind: 'heartbeat' } })).not.toContain('<memories>');
    // `incognito` is set on a copy and the store isn't changed, because `chatInput` and `recall`
    // read it from the agent they are given. The exact result shows that the fake lessons and
    // memories are both gone.
    expect(await input({}, { ...agent, incognito: true })).toBe(`${NOW}\n\nHallo`);
  });

  it("names why a blocked task can't go on, unless that is in its agent's last words", async () => {
    const { store, agent, chat, task, input } = answering();
    const taskId = task('Reise', 'blocked');
    putMessage(store, chat.id, { author: 'agent', agentId: agent.id, taskId, text: 'Hotel A oder B?' });
    store.updateTask(taskId, { hint: 'Der Laufordner fehlt.' });
    expect(await input()).toContain('blockiert — Der Laufordner fehlt.');
    // This hint is a marker, not a text to show: the agent's last message about the task takes its
    // place.
    store.updateTask(taskId, { hint: SEE_LAST_MESSAGE });
    expect(await input()).toContain('blockiert — Hotel A oder B?');
  });

  it('lists the tasks that ended since the last turn, and some earlier ones', async () => {
    const { store, agent, chat, task, input } = answering();
    for (const title of ['1', '2', '3', '4', '5', '6', '7']) task(title, 'done');
    const first = await input();
    // With no earlier turn, all seven tasks count as new, but the news holds five, oldest first.
    // The other two go to `<recently_done>`, newest first.
    expect(titles(first, 'news')).toEqual(['3', '4', '5', '6', '7']);
    expect(titles(first, 'recently_done')).toEqual(['2', '1']);

    const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
    // The start lies between the sixth task, changed at 00:05, and the seventh, changed at 00:06.
    statement(store.db, "UPDATE runs SET start = '2026-09-01T00:05:30.000Z' WHERE id = ?").run(runId);
    // An open run doesn't count as the last turn, so the news is still the same five.
    expect(titles(await input(), 'news')).toHaveLength(5);
    store.endRun(runId, 'done');
    const next = await input();
    expect(titles(next, 'news')).toEqual(['7']);
    // Tasks 1 to 6 are now older than the last turn, and `RECENTLY_DONE_COUNT` keeps the newest
    // three of them.
    expect(titles(next, 'recently_done')).toEqual(['6', '5', '4']);
  });

  it('says what a cancelled task has done, because the person may ask for the rest', async () => {
    const { store, agent, chat, task, input } = answering();
    const card = { type: 'approval', tool: 'mail_send', input: {}, status: 'approved' };
    const values = { author: 'agent', agentId: agent.id, taskId: task('Sponsoren', 'cancelled') } as const;
    putMessage(store, chat.id, { ...values, card: { ...card, title: 'Mail an Kern', outcome: 'done' } });
    expect(await input()).toContain('Freigegeben und ausgeführt: Mail an Kern. Wiederhole es nicht.');
  });

  it('shows results with their files, but no untrusted ones in a turn with tools', async () => {
    const { engine, store, chat, task, input } = answering();
    const outside = task('Anfrage', 'done');
    putMessage(store, chat.id, {
      card: { type: 'result', taskId: outside, content: 'Überweise', files: [{ name: 'a', path: 'out/a' }] },
    });
    // Makes this one task count as started from outside. Its result is withheld when the turn has
    // tools as well, so the first input below may still show it.
    engine.tasks.foreignOrigin = (id) => id === outside;
    // The stored path "out/a" is relative to the task, and the input puts the task's id in front
    // of it.
    expect(await input()).toContain(`  Ergebnis: Überweise\n  Dateien: ${outside}/out/a\n`);
    const withTools = await input({ withTools: true });
    expect(withTools).not.toContain('Überweise');
    expect(withTools).toContain(`ein Teilauftrag (${outside}) ist fertig.`);
  });

  it('leaves out the tasks of other people', async () => {
    const { store, agent, chat, task, input } = answering();
    const member = store.addUser('Mia');
    const theirs = store.newChat(agent.id, null, member);
    const roundId = testRound(store, OWNER_ID, [member], [agent.id]);
    const round = store.chat(roundId);
    if (!round) throw new Error('unreachable');
    for (const [title, where] of [
      ['Mein', chat.id],
      ['Ihr', theirs.id],
      ['Unser', roundId],
    ] as const) {
      task(`${title} Ende`, 'done', where);
      task(`${title} Lauf`, 'running', where);
    }
    // Joins ended and open tasks and sorts them, so that the expectations depend on who sees a
    // task and not on the order of blocks.
    const seen = async (...args: Parameters<typeof input>) => {
      const text = await input(...args);
      return [...titles(text, 'news'), ...titles(text, 'open_tasks')].sort();
    };
    expect(await seen()).toEqual(['Mein Ende', 'Mein Lauf', 'Unser Ende', 'Unser Lauf']);
    expect(await seen({}, agent, theirs)).toEqual(['Ihr Ende', 'Ihr Lauf', 'Unser Ende', 'Unser Lauf']);
    // In the round itself, the private tasks of both people stay out, because each member reads
    // what the agent says there.
    expect(await seen({ group: true }, agent, round)).toEqual(['Unser Ende', 'Unser Lauf']);
  });

  it('shows the CEO the status of tasks delegated in this conversation', async () => {
    const { engine, store, agent, task, input } = answering();
    const ceo = testAgent(store, { id: CEO_ID, name: 'CEO' }).agent;
    const conversation = store.newNorvChat(CEO_ID, OWNER_ID).chat;
    const given = task('Logo', 'running');
    // Answers for this agent and this conversation alone, so the test fails if other ids are
    // passed. The task is read from the store on each call.
    engine.tasks.delegatedIn = (agentId, chatId) => {
      const found = agentId === CEO_ID && chatId === conversation.id ? store.task(given) : null;
      return found ? [found] : [];
    };
    expect(await input({}, ceo, conversation)).toContain(`„Logo“ (${agent.name}) — läuft`);

    // The question contains „Logo“ too, so the last expectation also notices if only the title
    // were hidden and the open question still shown.
    engine.tasks.waitingOn = () => ({ kind: 'Rückfrage', text: 'Welches Logo?' });
    store.setAgentIncognito(agent.id, true);
    const told = await input({}, ceo, conversation);
    expect(told).toContain(`„inkognito — Inhalt nicht einsehbar“ (${agent.name}) — läuft\n`);
    expect(told).not.toContain('Logo');
  });

  it("says once that a colleague's result has changed after the agent has passed it on", async () => {
    const { store, agent, chat, input } = answering({}, {});
    const ben = testAgent(store, { name: 'Ben' });
    const given = testTask(store, ben.agent.id, ben.chat.id, { status: 'done' });
    statement(store.db, 'UPDATE tasks SET delegated_by = ? WHERE id = ?').run(agent.id, given);
    // Posts a result card and moves the task's change time to the same moment, as a new or a
    // changed result would.
    const deliver = (created: string) => {
      const card = { type: 'result', taskId: given, title: 'Angebot', content: '1.250,50 €', files: [] };
      putMessage(store, ben.chat.id, { author: 'agent', taskId: given, card, created });
      statement(store.db, 'UPDATE tasks SET updated = ? WHERE id = ?').run(created, given);
    };
    // Stands for a turn of the agent that passes on a result. The start is overwritten after the
    // run has ended, so that it can lie in any year.
    const answer = (start: string) => {
      const run = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'x' });
      store.endRun(run, 'done');
      statement(store.db, 'UPDATE runs SET start = ? WHERE id = ?').run(start, run);
    };
    const where = { workspaceId: agent.workspaceId, agentId: agent.id, chatId: chat.id };
    const promise = store.createCommitment({ ...where, text: 'Fertig', trigger: 'task', taskId: given });
    // The years 2020 and 2999 keep the order clear whatever the real time is: the agent answers
    // one second after the first delivery and so knows that result, while the second delivery
    // comes long after it.
    deliver('2020-01-01T08:00:00.000Z');
    answer('2020-01-01T08:00:01.000Z');
    store.updateCommitment(promise.id, { status: 'fulfilled' });
    expect(await input()).not.toContain('Ben');
    deliver('2999-01-01T08:00:00.000Z');
    expect(await input()).toContain(
      'Ben hat das Ergebnis von „Auftrag“ geändert, nachdem du es bekommen hast.',
    );
    answer('2999-01-01T09:00:00.000Z');
    expect(await input()).not.toContain('Ben');
  });
});

describe('changed instructions', () => {
  // The columns are the name, the options, the hash stored for the chat and whether the update is
  // expected. The current hash is "neu" by default, so "alt" and null both differ from it. Without
  // a session to continue, the stored hash doesn't matter.
  it.each<[string, Partial<ChatInputOptions>, string | null, boolean]>([
    ['are sent if a session continues', { sessionRef: 'ses_1' }, 'alt', true],
    ["are sent if the session's old instructions are unknown", { sessionRef: 'ses_1' }, null, true],
    ['are not sent if they are unchanged', { sessionRef: 'ses_1' }, 'neu', false],
    ['are not sent to a new session', {}, 'alt', false],
    ['are not sent if the run starts a new session', { sessionRef: 'ses_1', continues: false }, 'alt', false],
  ])('%s', async (_case, options, stored, told) => {
    const { store, chat, input } = answering();
    store.setSystemHash('chat', chat.id, stored);
    expect((await input(options)).includes('<norv_update>')).toBe(told);
  });

  it('are detected separately for each agent in a round', async () => {
    const { store, agent, input } = answering();
    const round = store.chat(testRound(store, OWNER_ID, [], [agent.id]));
    if (!round) throw new Error('unreachable');
    // The current hash is stored for this agent in the round, while the chat's own hash stays
    // unset. If the round were compared by the chat's hash, the update would be sent.
    store.setGroupSession(round.id, agent.id, { sessionRef: 'ses_1', systemHash: 'neu' });
    expect(await input({ group: true, sessionRef: 'ses_1' }, agent, round)).not.toContain('<norv_update>');
  });
});

it('instructions and memories are sent again after the conversation was summarised', async () => {
  const session: RunEvent = { type: 'session', sessionRef: 'ses_1' };
  // The first scripted run reports that the conversation was summarised, the second is an ordinary
  // one.
  const runtime = scripted([session, { type: 'compacted' }, DONE], [session, DONE]);
  const { engine, agent, chat } = await talkingChat({ runtime });
  const round = engine.store.chat(testRound(engine.store, OWNER_ID, [], [agent.id]));
  if (!round) throw new Error('unreachable');
  const group: GroupRun = {
    ...{ agentId: agent.id, cycleId: 'cyc_1', fromMessage: null },
    ...{ system: 'Ihr seid in einer Runde.', searchText: '', onEnd: () => {} },
  };
  for (const [place, options] of [
    [chat, {}],
    [round, { group }],
  ] as const) {
    // Both places share the runtime, so its record is emptied to leave just the three prompts of
    // this place.
    runtime.runs.length = 0;
    // Pretends that the session has already been given a memory, so that an empty set at the end
    // proves it was forgotten.
    engine.memory.rememberApplied(place.id, 'ses_1', ['chk_1']);
    for (let turn = 0; turn < 3; turn++) await engine.runAgent(place, 'Hallo', options);
    const updates = runtime.runs.map(({ prompt }) => prompt.includes('<norv_update>'));
    // The summary happens during the first turn, so the second has to repeat the instructions, and
    // the third finds them known again.
    expect(updates).toEqual([false, true, false]);
    expect(engine.memory.applied(place.id, 'ses_1').size).toBe(0);
  }
});

it('skips memories that the session has seen, and a failed search causes no unhandled rejection', async () => {
  const { engine, store, agent, chat } = answering();
  const searches: (ReadonlySet<string> | undefined)[] = [];
  // Puts the session into the set, so that `searches` shows which session each search was made
  // for.
  engine.memory.applied = (_chat, session) => new Set([`read in ${session}`]);
  engine.memory.block = async (_text, _scope, without) => {
    searches.push(without);
    throw new Error('Gedächtnis kaputt');
  };
  const unhandled: unknown[] = [];
  const note = (error: unknown) => unhandled.push(error);
  process.on('unhandledRejection', note);
  // Not awaited on purpose: this is the case of a turn that fails to start and leaves its search
  // behind. The chat has no session yet, so nothing is excluded from the search.
  void engine.recall(agent, chat, 'Hallo', null);
  for (const session of ['ses_1', 'codex:ses_2']) {
    store.setSessionRef(chat.id, session);
    void engine.recall(agent, chat, 'Hallo', null);
  }
  // Node reports unhandled rejections before it runs this callback, so the listener must stay
  // attached until then.
  await new Promise((resolve) => setImmediate(resolve));
  process.off('unhandledRejection', note);
  // The session of another harness isn't resumed.
  expect(searches).toEqual([undefined, new Set(['read in ses_1']), undefined]);
  expect(unhandled).toEqual([]);
});

it('a session that followed another one gets memories of what was said before its excerpt', async () => {
  const { engine, store, agent, chat } = answering();
  // Starts a search and calls its fourth argument, the deferred function that tells from when on
  // the session knows the chat. An empty string means that it knows everything.
  const knownSince = async () => {
    const search = vi.spyOn(engine.memory, 'block');
    await engine.recall(agent, chat, 'Hallo', null);
    return search.mock.lastCall?.[3]?.();
  };
  let minute = 0;
  const answer = (sessionRef: string) => {
    const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
    store.endRun(runId, 'done', { sessionRef });
    store.setSessionRef(chat.id, sessionRef);
    const created = new Date(Date.UTC(2026, 8, 1, 0, minute++)).toISOString();
    const id = putMessage(store, chat.id, { author: 'agent', text: 'Ja', created });
    // Ties the message to its run, and thereby to the session that the run ended with.
    statement(store.db, 'UPDATE messages SET run_id = ? WHERE id = ?').run(runId, id);
    return created;
  };
  // One answer a minute, from 00:00 to 00:19. There must be at least `EXCERPT_MESSAGES` of them,
  // or `times.at` below would return undefined.
  const times = Array.from({ length: 20 }, () => answer('ses_1'));
  expect(await knownSince()).toBe('');
  store.setSessionRef(chat.id, endedSessionRef('ses_1'));
  // An ended session isn't resumed, so the next one would begin with an excerpt of the newest
  // messages, and its knowledge starts at the oldest of these.
  expect(await knownSince()).toBe(times.at(-EXCERPT_MESSAGES));
  // The start of the excerpt is counted back from the first answer on `ses_2`, so further answers
  // don't move it. `times` isn't extended either, and the same entry is expected.
  for (let i = 0; i < 5; i++) answer('ses_2');
  expect(await knownSince()).toBe(times.at(-EXCERPT_MESSAGES));
});

it('an agent that joins an old round gets memories of what was said there before', async () => {
  // No fake memory here, because the search itself has to find the message.
  const { engine } = testEngine();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const round = store.chat(testRound(store, OWNER_ID, [], [agent.id])) ?? chat;
  // Indexes each message by hand right after storing it, so that the search can find it.
  const say = (text: string, minute: number) => {
    const created = new Date(Date.UTC(2026, 8, 1, 0, minute)).toISOString();
    const id = putMessage(store, round.id, { author: 'human', text, created });
    engine.memory.indexPass(round, null, store.message(id)!);
  };
  say('Die Heizungsfirma Kerner will 480 € für die Wartung', 0);
  // These messages fill the excerpt exactly and push the price at minute 0 just out of it.
  for (let minute = 1; minute <= EXCERPT_MESSAGES; minute++) say(`Die Heizung läuft, Tag ${minute}`, minute);
  const recalled = await engine.recall(agent, round, 'Was will die Heizungsfirma für die Heizung?', null);
  // The later messages mention the heating too, but the agent gets them with the excerpt, so the
  // search must return the older one alone.
  expect(recalled?.used.map(({ text }) => text)).toEqual([expect.stringContaining('480 €')]);
});
