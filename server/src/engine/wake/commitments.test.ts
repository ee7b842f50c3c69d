/*
 * Tests commitments from storing to settling, along with the two checks on answers that promise
 * something without storing it and the question whether an agent is busy. Every test starts with
 * its own `promising()`, so no records, events or wake-ups carry over from one to the next.
 * Wake-ups are only collected, which lets a test compare the whole list and so notice one too
 * many. Dates are written against the fixed clock of that setup, and expected times are in UTC
 * while the texts show Berlin time.
 */
import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { statement } from '#db/statements.ts';
import { testAgent, testTask } from '#db/store/testing.ts';
import { testEngine } from '../testing.ts';
import type { CommitmentWish } from '../types.ts';
import {
  colleaguesPromisesText,
  createCommitment,
  endCommitment,
  safetyNet,
  tellOfMissingReminder,
} from './commitments.ts';

/** Creates an agent whose wake-ups are only recorded. The clock shows 12:00 in Berlin. */
function promising() {
  // Ids of the commitments for which a wake-up was requested, in order. Any other kind of wake-up
  // adds an empty string, so an exact comparison also fails on an unexpected one.
  const woken: string[] = [];
  const test = testEngine({
    with: { wake: (_agent, reason) => void woken.push('commitmentId' in reason ? reason.commitmentId : '') },
  });
  const { engine } = test;
  const { agent, chat } = testAgent(engine.store);
  // `what` has a default that the wish can override, so tests about times or tasks need to give
  // only those. The source is `agent`, which matters for blocked tasks: `createCommitment` doesn't
  // wake for them at once.
  const commit = (wish: CommitmentWish, options = {}) =>
    createCommitment(engine, agent, chat, { what: 'Ich melde mich', ...wish }, 'agent', options);
  const task = (title: string, status = 'running', of = { agentId: agent.id, chatId: chat.id }) => {
    // `testTask` is given only a status here, so the title is written straight to the table
    // afterwards.
    const id = testTask(engine.store, of.agentId, of.chatId, { status });
    statement(engine.store.db, 'UPDATE tasks SET title = ? WHERE id = ?').run(title, id);
    return id;
  };
  return { ...test, store: engine.store, agent, chat, commit, task, woken };
}

/**
 * The result ends in `Z`, so it names an exact instant and isn't read as Berlin time.
 */
const inMs = (now: Date, ms: number) => new Date(now.getTime() + ms).toISOString();
/**
 * Has to equal `AHEAD_MAX_MS` in `commitments.ts`, because the tests check that limit to the
 * millisecond.
 */
const YEAR = 366 * 86_400_000;

it('an agent knows what colleagues have promised its person or do regularly, and nobody else', () => {
  const { engine, store, agent, chat, commit } = promising();
  commit({ what: 'Ich bestelle 30 Bänke', when: '2026-09-24T08:00:00+02:00' });
  // The text names Wednesday at 16:00 while the routine runs on Fridays at 15:00. The expected `Fr
  // 15:00` thus proves that the time in the list comes from the schedule.
  const text = 'Ich schreibe den Eltern, dass mittwochs um 16 Uhr Probe ist';
  store.createRoutine({
    ...{ workspaceId: engine.workspaceId, agentId: agent.id, chatId: chat.id, messageId: null },
    ...{ title: 'Probe', kind: 'agent', text, schedule: 'freitags 15:00', alsoAtNight: false },
  });
  const henk = testAgent(store, { name: 'Henk' }).agent.id;
  const textFor = (person: string, id = henk) => colleaguesPromisesText(engine, id, person);
  expect(textFor(OWNER_ID)).toContain(
    `- Ada, 24.09.26, 08:00: „Ich bestelle 30 Bänke“\n- Ada, Fr 15:00: „${text}“`,
  );
  // The agent's own promises are left out here, even though the person is the right one.
  expect(textFor(OWNER_ID, agent.id)).toBe('');
  expect(textFor('usr_mia')).toBe('');
  // Commitments and routines pass through the same `isTold` filter, which asks whether their agent
  // was incognito, so both entries disappear together.
  store.setAgentIncognito(agent.id, true);
  expect(textFor(OWNER_ID)).toBe('');
});

describe('a commitment', () => {
  it('is shown and settled on its card in the chat', () => {
    const { engine, store, agent, chat, commit, events, eventsOf } = promising();
    const { message, commitment } = commit({
      what: ' Ich\nerinnere  dich ',
      when: '2026-09-24T08:00:00+02:00',
    });
    // The stored text is on one line: `singleLine` has removed the outer spaces, the line break
    // and the double space.
    expect(message).toBe(
      `Zusage gespeichert (${commitment?.id}). Norvd weckt dich am 24.09.26, 08:00; dann löst du sie ein.`,
    );
    const card = { type: 'commitment', text: 'Ich erinnere dich', trigger: 'time', status: 'open' };
    expect(events).toMatchObject([{ type: 'message.new', message: { agentId: agent.id, card } }]);
    // 08:00 at +02:00 is 06:00 UTC. The card needs the commitment's id and is therefore added
    // second, so `messageId` is written back afterwards and must be in the returned record.
    expect(commitment).toMatchObject({
      due: '2026-09-24T06:00:00.000Z',
      messageId: eventsOf('message.new')[0]?.message.id,
    });

    const id = commitment?.id ?? '';
    const settled = endCommitment(engine, id, 'Ada wurde gelöscht.');
    const end = { status: 'cancelled', hint: 'Ada wurde gelöscht.' };
    expect(settled).toMatchObject({ ...end, completed: expect.any(String) });
    expect(eventsOf('message.updated')).toMatchObject([{ message: { card: { ...card, ...end } } }]);
    // Settling rewrites the existing card instead of adding a second message.
    expect(store.messages(chat.id)).toHaveLength(1);
  });

  // Offsets are subtracted: 08:00 at -0530 gives 13:30 UTC. Digits beyond milliseconds are cut
  // off. Times without an offset follow Berlin's clock on that day, so 01:30 on 25 October 2026 is
  // still summer time and gives 23:30 UTC the day before. On 28 March 2027 the clock jumps from
  // 02:00 to 03:00, so 02:30 doesn't exist and is refused. A 30 February is refused too, not moved
  // into March, and so is a date without a time.
  it.each([
    ['2027-01-05T08:00:00+01:00', '2027-01-05T07:00:00.000Z'],
    ['2027-01-05T08:00:30.123456Z', '2027-01-05T08:00:30.123Z'],
    ['2027-01-05T08:00-0530', '2027-01-05T13:30:00.000Z'],
    ['2027-07-05 08:00:15', '2027-07-05T06:00:15.000Z'],
    // The nights in which daylight saving time begins and ends.
    ['2026-10-25T01:30', '2026-10-24T23:30:00.000Z'],
    ['2027-03-28T01:30', '2027-03-28T00:30:00.000Z'],
    ['2027-03-28T02:30', null],
    ['Dienstag, 05.01.2027, 08:00 (Europe/Berlin)', null],
    ['05.01.2027 08:00', null],
    ['2027-02-30T08:00:00+01:00', null],
    ['2027-01-05T08:00+25:00', null],
    ['2027-01-05', null],
    ['2027', null],
  ])('for %s is due at %s', (when, due) => {
    const { commitment, message } = promising().commit({ when });
    expect(commitment?.due ?? null).toBe(due);
    if (!due) expect(message).toContain('ist kein gültiger Zeitpunkt — ISO 8601');
  });

  it('accepts times within a year, and reads those without a time zone as Berlin time', () => {
    const { commit, clock } = promising();
    const due = (when: unknown) => commit({ when }).commitment?.due ?? null;
    // Exactly 60 seconds late is still accepted, and one millisecond more is refused below. The
    // same holds for the limit of a year.
    expect(due(inMs(clock.now, -60_000))).not.toBeNull();
    expect(due(inMs(clock.now, YEAR))).not.toBeNull();
    expect(due('2026-12-24T08:00')).toBe('2026-12-24T07:00:00.000Z');
    // About 840 characters, well over the 300 at which notices cut a quote but under `TEXT_MAX`,
    // so the text must be stored whole.
    const what = `Ich erinnere dich an die Adressen: ${'Hafenstraße 12, '.repeat(50)}Ende`;
    expect(commit({ what, when: '2026-12-24T08:00' }).commitment?.text).toBe(what);
    const refused = [
      [inMs(clock.now, -60_001), /liegt in der Vergangenheit. Jetzt ist Mittwoch, 23.09.2026, 12:00/],
      [inMs(clock.now, YEAR + 1), /^Höchstens ein Jahr im Voraus\.$/],
      ['morgen früh', /^„morgen früh“ ist kein gültiger Zeitpunkt/],
      ['', /^Gib after_task/],
    ] as const;
    for (const [when, message] of refused) {
      expect(commit({ when })).toEqual({ ok: false, message: expect.stringMatching(message) });
    }
    // The text is checked before the time, so the invalid `jetzt` isn't what the answer complains
    // about.
    expect(commit({ what: ' \n', when: 'jetzt' }).message).toBe('Was sagst du zu? „what“ fehlt.');
    expect(commit({ what: 'x'.repeat(2001), when: '2026-12-24T08:00' }).message).toContain('zu lang');
  });

  it('can wait for a task, given by id, by title or as the latest open one', () => {
    const { commit, task, woken } = promising();
    const older = task('Logo');
    const blocked = task('Angebot', 'blocked');
    task('Fertig', 'done');
    const gone = task('Weg', 'cancelled');
    // `after_task` takes precedence over `when`, so the nonsense time is never parsed.
    const on = (after_task: string) => commit({ after_task, when: 'Unsinn' });

    expect(on('lOGO').commitment).toMatchObject({ trigger: 'task', taskId: older, due: null });
    expect(woken).toEqual([]);
    // `latest` skips the finished and the cancelled task, although both were created after the
    // blocked one.
    const latest = on('latest');
    expect(latest.commitment?.taskId).toBe(blocked);
    expect(latest.message).toContain('weckt dich, sobald „Angebot“ fertig ist (gerade hängt es);');
    // The agent knows that the task is stuck, so the commitment is marked as told and waits for
    // the result.
    expect(woken).toEqual([]);
    const finished = on('Fertig');
    expect(finished.message).toContain(
      'weckt dich gleich nach dieser Antwort (der Auftrag ist schon durch);',
    );
    expect(woken).toEqual([finished.commitment?.id]);
    expect(on(gone).message).toBe('„Weg“ wurde abgebrochen — da kommt nichts mehr.');
    // The pattern demands exactly two entries in either order, so ended tasks must not be listed.
    expect(on('Plan').message).toMatch(
      /^Keinen laufenden Auftrag „Plan“ von dir gefunden\. Laufende: (tsk_\w+ „(Logo|Angebot)“(, )?){2}\.$/,
    );
  });

  it("never waits for a task in another person's chat", () => {
    const { store, agent, commit, task } = promising();
    const ben = testAgent(store, { name: 'Ben' });
    const member = store.addUser('Mia');
    const theirs = store.newChat(agent.id, null, member);
    const hidden = task('Geheim', 'running', { agentId: agent.id, chatId: theirs.id });
    const colleagues = task('Bild', 'running', { agentId: ben.agent.id, chatId: ben.chat.id });

    expect(commit({ after_task: hidden }).message).toContain('Laufende: keine.');
    // `anyAgent` lifts the limit to the agent's own tasks, but not the one to chats that this
    // person may see.
    expect(commit({ after_task: hidden }, { anyAgent: true }).ok).toBe(false);
    expect(commit({ after_task: colleagues }).ok).toBe(false);
    expect(commit({ after_task: colleagues }, { anyAgent: true }).commitment?.taskId).toBe(colleagues);
  });

  it('wakes its agent only once while the wake-up is queued or running', () => {
    const { engine, commit, woken } = promising();
    const id = commit({ when: '2026-09-24T08:00:00+02:00' }).commitment?.id ?? '';
    engine.fulfillCommitment(id);
    // The first call has left a waiting turn for this commitment, so the second adds none. An
    // unknown id is ignored.
    engine.fulfillCommitment(id);
    engine.fulfillCommitment('cmt_none');
    expect(woken).toEqual([id]);
    endCommitment(engine, id);
    engine.fulfillCommitment(id);
    expect(woken).toEqual([id]);
  });
});

describe('a promise without a call of `commit`', () => {
  // The line break inside the second sentence doesn't split it, since sentences end only at
  // whitespace after `.`, `!` or `?`. It becomes a space when the text is stored.
  const said = 'Die Analyse läuft. Ich stelle sie dir dann\nrein! Bis gleich.';

  it('becomes a commitment on a task that the agent has created in the same turn', () => {
    const { engine, store, agent, chat, task } = promising();
    const begun = task('Analyse');
    // Also running, but not passed as a new task, so it must not be chosen.
    task('Neuer');
    safetyNet(engine, agent, chat, said, [begun]);
    // An open commitment on the task already exists, so the repeated call adds nothing.
    safetyNet(engine, agent, chat, said, [begun]);
    expect(store.commitments()).toMatchObject([
      { taskId: begun, source: 'auto', text: 'Ich stelle sie dir dann rein!' },
    ]);
  });

  it('never waits for an older task, which may have nothing to do with it', () => {
    const { engine, store, agent, chat, task } = promising();
    task('Analyse');
    safetyNet(engine, agent, chat, 'Hier ist der Entwurf. Ich schicke ihn ab, sobald du zustimmst.', []);
    expect(store.commitments()).toEqual([]);
  });

  it('is ignored if it only announces the result, or if the task has ended', () => {
    const { engine, store, agent, chat, task } = promising();
    safetyNet(engine, agent, chat, said, [task('Fertig', 'done')]);
    // The task is new and running, so only the wording can keep a commitment from being created.
    safetyNet(engine, agent, chat, 'Ich melde mich mit dem Ergebnis.', [task('Logo')]);
    expect(store.commitments()).toEqual([]);
  });
});

describe('a promised reminder that was not stored', () => {
  const said = 'Klar, ich erinnere dich morgen um 9.';

  it('is named to its person, unless the agent has anything stored for them', () => {
    const { engine, store, agent, chat, commit } = promising();
    const mia = store.newChat(agent.id, null, store.addUser('Mia'));
    // Drops messages without text, such as the commitment's card, so only written lines are
    // compared.
    const linesIn = ({ id }: Chat) => store.messages(id).flatMap(({ text }) => text || []);
    commit({ when: '2026-09-25T15:00:00' });
    // The agent may speak of it in another chat with the same person.
    const another = store.newChat(agent.id, null, OWNER_ID);
    // The agent's one commitment belongs to the owner. It covers both of the owner's chats, but
    // not Mia's.
    for (const each of [chat, another, mia]) tellOfMissingReminder(engine, agent, each, said);
    expect([chat, another, mia].map(linesIn)).toEqual([
      [],
      [],
      ['Von Ada ist keine Erinnerung für dich gespeichert. Bitte Ada noch einmal darum.'],
    ]);
  });

  it('may be a routine', () => {
    const { engine, store, agent, chat } = promising();
    store.createRoutine({
      ...{ workspaceId: engine.workspaceId, agentId: agent.id, chatId: chat.id, messageId: null },
      ...{ title: 'Plan', kind: 'agent', text: 'Plan', schedule: 'täglich 08:00', alsoAtNight: false },
    });
    tellOfMissingReminder(engine, agent, chat, said);
    expect(store.messages(chat.id)).toEqual([]);
  });
});

describe('an agent is busy', () => {
  it.each<[string, (test: ReturnType<typeof promising>) => void]>([
    [
      'with a turn in a round',
      ({ engine, agent }) => {
        // The key isn't the agent's chat, so only `agentId` connects this turn to the agent.
        engine.active.set('chat_round', { runId: 'run_1', agentId: agent.id, cancel: () => {} });
      },
    ],
    [
      'with a turn that is about to start',
      ({ engine, agent }) => {
        engine.starting.set('chat_round', { agentId: agent.id, begun: 0, stop: new AbortController() });
      },
    ],
    [
      'with a call in its chat',
      ({ engine, chat }) => {
        // Here it is the other way round: there is no `agentId`, and the agent has to be found
        // through its chat.
        engine.active.set(chat.id, { runId: 'run_1', cancel: () => {} });
      },
    ],
    ['with a queued turn', ({ engine, chat }) => engine.enqueue(chat.id, () => new Promise(() => {}))],
    ['with a running task', ({ task }) => void task('Logo')],
    [
      'with a task whose run is queued',
      ({ engine, task }) => {
        // The status `new` differs from the running task above. What makes the agent busy is the
        // replaced `busy`, which reports a run for this id.
        const waiting = task('Logo', 'new');
        engine.tasks.busy = (id) => id === waiting;
      },
    ],
  ])('%s', (_case, arrange) => {
    const test = promising();
    const other = testAgent(test.store, { name: 'Ben' }).agent;
    // Checked before `arrange`, so the later `true` can come only from the arranged work. The
    // second agent shows that it isn't counted for everyone.
    expect(test.engine.agentBusy(test.agent.id)).toBe(false);
    arrange(test);
    expect(test.engine.agentBusy(test.agent.id)).toBe(true);
    expect(test.engine.agentBusy(other.id)).toBe(false);
  });
});
