/*
 * Plays scripted harness runs through a real engine and checks what people then see: the stored
 * messages, the live text, the agent's status and the notes in the chat. A test gets its engine
 * and chat from `talkingChat`, sends words with `ask` or `engine.sendMessage`, and reads the
 * result from the engine's store or from the recorded `runtime.runs`. `ask` gives back the
 * finished answer, while `sendMessage` returns earlier, so tests that use it must await `whenIdle`
 * before they look at the outcome. The tests of a starting computer add a fake that can be held,
 * refused or asked for its log, which makes the time before the harness starts observable.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Artifact } from '@norv/shared/records/artifact';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { WAITS_FOR_PEOPLE } from '#base/mcp/index.ts';
import { testProject, testTask } from '#db/store/testing.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { withContext } from '#runtime/session-ref.ts';
import { jobsWithPage } from '#services/computers/browser-tools/needed-page.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { whenIdle } from '../chats/queue.ts';
import { DONE, NO_QUOTA, scripted, talkingChat } from './testing.ts';

/**
 * Events for `scripted`, where each list is one run: the first list plays in the first run, the
 * second in the next. An empty list is a run that ends without any event.
 */
const say = (delta: string): RunEvent => ({ type: 'text', delta });
const call = (name: string, input: unknown = {}): RunEvent => ({ type: 'tool', name, input });

describe('an answer', () => {
  it('streams in pieces, so that a client that connects later misses and repeats nothing', async () => {
    const { engine, eventsOf, ask, agent } = await talkingChat({ runtime: new MockAdapter(0) });
    const seen: { start: string; at: number }[] = [];
    // The live text must already contain a piece when its event goes out. With 'Hallo' shown, the
    // piece ' du' has `at` 5, the live text is 'Hallo du', and its slice from 5 is the piece
    // itself. The entry then holds 'Hallo du' and 8, the state of a client that connects at this
    // moment.
    engine.bus.on('event', (event) => {
      if (event.type !== 'message.delta') return;
      const { messageId, delta, at = 0 } = event;
      const live = engine.liveTexts.get(messageId)?.shownText;
      expect(live?.slice(at)).toBe(delta);
      seen.push({ start: live ?? '', at: at + delta.length });
    });
    const answer = await ask('Wie spät ist es?');
    expect(answer).toMatchObject({ author: 'agent', agentId: agent.id, status: 'done' });
    expect(answer.text).toContain('Wie spät ist es?');

    const pieces = eventsOf('message.delta');
    expect(pieces.length).toBeGreaterThan(5);
    // Replays each possible connect. The client starts with the live text and appends the pieces
    // whose `at` is not below its length. A piece that is stored too late would leave a gap here,
    // and one with a wrong offset would be missing or doubled.
    for (const { start, at } of seen) {
      const later = pieces.filter((piece) => (piece.at ?? 0) >= at).map(({ delta }) => delta);
      expect(start + later.join('')).toBe(answer.text);
    }
    // The live text is gone once the answer is stored, so from then on the message in the store is
    // the one source.
    expect(engine.liveTexts.get(answer.id)).toBeUndefined();
    expect(engine.store.agent(agent.id)?.status).toBe('sleeping');
  });

  it('is saved while it grows, but not for every word', async () => {
    const { engine, ask } = await talkingChat({ runtime: scripted([...Array.from('abcdefgh', say), DONE]) });
    // Fakes the timeouts alone, so that the delay between two saves is under the test's control
    // while promises and the other timers run as usual. The hook restores them even if an
    // expectation fails.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const saved: string[] = [];
    engine.bus.on('event', (event) => {
      if (event.type !== 'message.delta') return;
      // Reads the store before the clock moves on, so an entry is what was saved when the piece
      // went out. Repeated states are left out, which makes the length of the list count the
      // writes.
      const text = engine.store.message(event.messageId)?.text ?? '';
      if (saved.at(-1) !== text) saved.push(text);
      vi.advanceTimersByTime(200);
    });
    expect((await ask('Hallo')).text).toBe('abcdefgh');
    // The first entry is the empty bubble, stored before there is any text. Eight letters then
    // lead to two saves on the way, and the last letter is stored with the finished answer.
    expect(saved).toEqual(['', 'abcd', 'abcdefg']);
  });

  it("shows the run's error below the text so far", async () => {
    const { ask } = await talkingChat({
      runtime: scripted([say('Moment'), { type: 'error', message: 'kaputt' }], []),
    });
    // An error after some text goes below it in italics, so that the words already shown stay. The
    // second run brings no events at all, and this too must end as an error instead of an empty
    // answer that looks done.
    expect(await ask('Hallo')).toMatchObject({ text: 'Moment\n\n_Fehler: kaputt_', status: 'error' });
    expect(await ask('Hallo')).toMatchObject({ text: 'Fehler: Lauf ohne Ergebnis beendet', status: 'error' });
  });
});

it("shows the agent's activity and reply on the live artifact", async () => {
  // The run has no text event, so the reply has to come from the text of the end event.
  const runtime = scripted([call('WebSearch'), { ...DONE, text: '@[Mia](usr_1) Die Zahlen stimmen.' }]);
  const { engine, agent, chat } = await talkingChat({ runtime });
  // Makes any artifact id count as live, so the test needs no stored artifact.
  engine.store.artifact = () => ({ live: true }) as Artifact;
  const seen: object[] = [];
  engine.live.activity = (activity) => seen.push(activity);
  engine.sendMessage(chat.id, 'Stimmt das?', [], { artifactId: 'art_1' });
  await whenIdle(engine);
  const on = { artifactId: 'art_1', agentId: agent.id };
  expect(seen).toEqual([
    { ...on, state: 'working', label: 'liest das Artefakt' },
    { ...on, state: 'working', label: 'sucht im Web' },
    { ...on, state: 'idle', reply: '@Mia Die Zahlen stimmen.' },
  ]);
});

describe('a harness with an exhausted quota', () => {
  it('leaves its empty bubble to the next harness', async () => {
    // The first run reports the exhausted quota before any output, and the second list is the run
    // of the harness that takes over.
    const { engine, chat, ask } = await talkingChat({ runtime: scripted([NO_QUOTA], [say('Da.'), DONE]) });
    expect(await ask('Hallo')).toMatchObject({ text: 'Da.', status: 'done' });
    const messages = engine.store.messages(chat.id);
    // One agent message for two runs shows that the second run filled the bubble of the first. The
    // system note stands after it, because the bubble was stored before the quota was known to be
    // exhausted.
    expect(messages.map(({ author }) => author)).toEqual(['human', 'agent', 'system']);
    expect(messages.at(-1)?.text).toMatch(/^Claude-Limit, nächster Versuch .* — Ada antwortet über Codex\.$/);
  });

  it('for one model leaves the answer to another model of the same harness', async () => {
    // The limit concerns a single model, so the harness itself remains usable and the next run
    // changes from `opus` to `sonnet`.
    const limit = { resetAt: null, kind: 'seven_day_opus' };
    const runtime = scripted([{ ...NO_QUOTA, limit } as RunEvent], [say('Da.'), DONE]);
    const { ask } = await talkingChat({ runtime }, { model: 'opus' });
    expect(await ask('Hallo')).toMatchObject({ text: 'Da.', status: 'done' });
    expect(runtime.runs.map(({ model }) => model)).toEqual(['opus', 'sonnet']);
  });

  it('is not mentioned in the chat if a woken agent has nothing to say', async () => {
    const { engine, chat } = await talkingChat({ runtime: scripted([NO_QUOTA], [say('STILL'), DONE]) });
    // Calls `runAgent` directly, so no message of a person is stored. The chat must stay empty:
    // 'STILL' is not shown as an answer, and a note about the change of harness would announce an
    // answer that nobody gets.
    await engine.runAgent(chat, 'Schau nach Arbeit', { wakeCall: { kind: 'heartbeat' } });
    expect(engine.store.messages(chat.id)).toEqual([]);
  });

  // What happens before the quota runs out decides whether a retry is allowed. A word has already
  // been shown, and a tool call may have had side effects that a second run would repeat. In the
  // second case there is no text, so the error stands alone without italics.
  it.each([
    {
      what: 'a word',
      first: say('Ich'),
      text: 'Ich\n\n_Fehler: Das Kontingent des Modells ist aufgebraucht_',
    },
    {
      what: 'a tool call',
      first: call('WebSearch'),
      text: 'Fehler: Das Kontingent des Modells ist aufgebraucht',
    },
  ])('is not replaced by another one after $what', async ({ first, text }) => {
    const runtime = scripted([first, NO_QUOTA], [say('Da.'), DONE]);
    const { ask } = await talkingChat({ runtime });
    expect(await ask('Hallo')).toMatchObject({ text, status: 'error' });
    // The second list would have answered 'Da.', so one run proves that the turn did not go on to
    // it.
    expect(runtime.runs).toHaveLength(1);
  });

  it('is reported as an error if no other harness is available', async () => {
    const runtime = scripted([NO_QUOTA]);
    const { ask } = await talkingChat({ runtime });
    expect(await ask('Hallo')).toMatchObject({
      text: 'Fehler: Das Kontingent des Modells ist aufgebraucht',
      status: 'error',
    });
    // The turn makes three attempts, all of which hit the quota, before it gives up and puts the
    // error into the bubble.
    expect(runtime.runs).toHaveLength(3);
  });

  it('leaves no open bubble if its costs have reached the limit', async () => {
    // The failed run has costs of its own, and these use up the budget. The retry is therefore
    // refused although the second list could answer, and the bubble that was kept open for it has
    // to be closed with the reason.
    const usage = { tokensIn: 1, tokensOut: 1, usd: 50, model: null };
    const runtime = scripted([{ ...NO_QUOTA, usage } as RunEvent], [say('Da.'), DONE]);
    const { engine, agent, chat, ask } = await talkingChat({ runtime });
    const answer = await ask('Hallo');
    expect(answer.status).toBe('error');
    expect(answer.text).toMatch(/^Die Kostengrenze ist erreicht/);
    // The chat has only the question and the answer, and no system message that repeats the error.
    expect(engine.store.messages(chat.id)).toHaveLength(2);
    expect(runtime.runs).toHaveLength(1);
    // The refused retry must also reset the status, or the agent would look busy with no turn
    // running.
    expect(engine.store.agent(agent.id)?.status).toBe('sleeping');
  });
});

describe('a turn whose computer is starting', () => {
  // Sets up a turn that has to wait for a computer before its harness starts. `Object.assign`
  // renames the scripted runtime in place, so `runtime.runs` still counts its runs.
  async function starting() {
    const computer = new FakeComputers();
    // Use another name than `mock`, because the mock runtime needs no computer.
    const runtime = Object.assign(scripted([say('Da.'), DONE]), { name: 'claude-cli' as const });
    const chat = await talkingChat({
      runtime,
      daemonOptions: { claudeLocation: 'container' },
      with: { computer },
    });
    // Waits until the fake's log contains the word. Earlier entries match as well, so this marks
    // the first time that a step is reached, not a later one.
    const reached = (type: string) => vi.waitFor(() => expect(computer.log.join()).toContain(type));
    return { ...chat, computer, runtime, reached };
  }

  it('keeps the open page if a person has returned it or approved a step there', async () => {
    const { engine, agent, chat, computer } = await starting();
    // Records that the agent has used the browser for this chat in an earlier run, which is the
    // page that may have to survive the start.
    engine.browserUses.push({ key: agent.id, job: chat.id, runId: 'run_1', at: engine.now().getTime() });
    const isNeeded: boolean[] = [];
    // Keeps a bound copy before the method is replaced. Without it the wrapper would call itself.
    const ensure = computer.ensure.bind(computer);
    computer.ensure = (...args) => {
      isNeeded.push(jobsWithPage(engine, agent.id).length > 0);
      return ensure(...args);
    };
    const place = { ref: 'msg_card', agentId: agent.id, chatId: chat.id };
    // No message is sent here. The waiting entry alone leads to the turn, as after a decision on a
    // card.
    engine.store.transaction(() => engine.waiting.add({ ...place, cause: 'card', text: 'Freigegeben.' }));
    await whenIdle(engine);
    // The page counts as needed at the one moment when the computer is requested, and no longer
    // once the turn is over.
    expect([isNeeded, jobsWithPage(engine, agent.id)]).toEqual([[true], []]);
  });

  it('can be stopped, and then starts no harness', async () => {
    const { engine, agent, chat, computer, runtime, reached } = await starting();
    // The computer stays pending until `open` is called, which keeps the first turn between its
    // begin and the start of its harness.
    const open = computer.hold();
    engine.sendMessage(chat.id, 'Hallo');
    await reached('ensure');
    expect(engine.sendMessage(chat.id, '/stopp').text).toBe('Gestoppt.');
    // This message is queued while the stopped turn still waits for the computer, so it also shows
    // that a stop does not carry over to the next turn.
    engine.sendMessage(chat.id, 'Und jetzt?');
    open();
    await whenIdle(engine);
    const answers = engine.store.messages(chat.id).filter(({ author }) => author === 'agent');
    expect(answers).toMatchObject([
      { text: '', status: 'cancelled' },
      { text: 'Da.', status: 'done' },
    ]);
    // The single run belongs to the second message. The stopped turn must not start its harness
    // when the computer becomes ready after all.
    expect(runtime.runs).toHaveLength(1);
    // Both turns release the computer, the stopped one too, and the first does so before the
    // second takes it.
    expect(computer.log.filter((line) => /^(use|free)/.test(line))).toEqual(
      ['use', 'free', 'use', 'free'].map((what) => `${what} ${agent.id}`),
    );
    expect(engine.sendMessage(chat.id, '/stopp').text).toBe('Es läuft gerade nichts.');
  });

  it('stays on this machine if the project lies in a folder of its own, which no node has', async () => {
    const { engine, agent, computer } = await starting();
    const { store } = engine;
    const ownFolder = join(engine.daemonOptions.dataDir, 'own');
    mkdirSync(ownFolder);
    writeFileSync(join(ownFolder, 'Plan.md'), 'Montag');
    // The order matters: the log keeps growing, so a pin from the external project would still be
    // found if that case came first.
    for (const [location, path] of [
      ['norv', 'prj_a'],
      ['external', ownFolder],
    ] as const) {
      const project = testProject(store, `prj_${location}`, { location, path });
      engine.sendMessage(store.newChat(agent.id, project, OWNER_ID).id, 'Hallo');
      await whenIdle(engine);
      expect(computer.log.includes(`pin ${agent.id}`)).toBe(location === 'external');
    }
  });

  it("tells the person if the computer does not show the new project's folder yet", async () => {
    const { engine, agent, computer } = await starting();
    const { store } = engine;
    const path = engine.daemonOptions.dataDir;
    writeFileSync(join(path, 'Plan.md'), 'Montag');
    const project = testProject(store, 'prj_new', { location: 'external', path });
    const chat = store.newChat(agent.id, project, OWNER_ID);
    // Puts the fake in the state of a computer that does not have the folder of the new project
    // yet.
    computer.hasOldFolders = true;
    engine.sendMessage(chat.id, 'Was liegt hier?');
    await whenIdle(engine);
    const told = store.messages(chat.id).filter(({ author }) => author === 'system');
    expect(told).toMatchObject([
      { text: expect.stringContaining('zeigt den Ordner dieses neuen Projekts erst') },
    ]);
  });

  it('shows its agent as working, but as waiting to the person whose chat it is waiting for', async () => {
    const { engine, agent, chat, computer, reached } = await starting();
    const { store } = engine;
    const mia = store.addUser('Mia');
    // Gives the agent a waiting task in Mia's chat, so that her view of the agent differs from the
    // owner's.
    testTask(store, agent.id, store.newChat(agent.id, null, mia).id, { status: 'waiting' });
    const seen = () => [OWNER_ID, mia].map((person) => store.agentFor(store.agent(agent.id)!, person).status);
    const open = computer.hold();
    engine.sendMessage(chat.id, 'Hallo');
    await reached('ensure');
    expect(seen()).toEqual(['working', 'waiting']);
    // Simulate a turn of the same agent ending in another chat.
    engine.updateAgentStatus(agent.id);
    // The turn in the held chat has not ended, so a fresh computation of the status must still
    // find it and not put the agent to sleep.
    expect(seen()).toEqual(['working', 'waiting']);
    open();
    await whenIdle(engine);
    expect(seen()).toEqual(['sleeping', 'waiting']);
  });

  it('reports why the computer was refused', async () => {
    const { engine, agent, computer, runtime, ask } = await starting();
    computer.refuse('Der Mac ist aus.');
    // Silences the one log line that the refusal causes. A further error would still be printed.
    vi.spyOn(console, 'error').mockImplementationOnce(() => {});
    const text = 'Fehler: Start gescheitert: Der Mac ist aus.';
    expect(await ask('Hallo')).toMatchObject({ text, status: 'error' });
    expect(runtime.runs).toHaveLength(0);
    expect(engine.store.agent(agent.id)?.status).toBe('sleeping');
  });
});

describe('a harness that has to start a new session', () => {
  it('gets the earlier messages, but not the one that the prompt contains', async () => {
    const runtime = scripted([say('Ja.'), DONE]);
    const { engine, chat, ask } = await talkingChat({ runtime });
    // Renders the history that a harness without a session would get. The empty first argument
    // leaves nothing but the history in the result.
    const historyOf = (run: number) => withContext('', runtime.runs[run]?.contextWithoutSession);
    await ask('Schick Ben die Rechnung');
    // The chat holds just the question, which the prompt already contains, so there is nothing
    // earlier to tell.
    expect(historyOf(0)).toBe('');

    // This prompt is not a message of the chat, so nothing may be left out of the history, not
    // even the newest words of the person.
    engine.enqueue(chat.id, () => engine.runAgent(chat, 'Freigegeben: Mail an Ben. Führe sie erneut aus.'));
    await whenIdle(engine);
    expect(historyOf(1)).toContain('Schick Ben die Rechnung');

    await ask('Danke dir');
    expect(historyOf(2)).toContain('Schick Ben die Rechnung');
    // Here the prompt is the newest message. If the history had it too, the model would read it
    // twice.
    expect(historyOf(2)).not.toContain('Danke dir');
  });
});

// For a shell call the command decides, not the tool: `curl` fetches from the network, `ls` does
// not.
it.each([
  ['WebFetch', {}, true],
  ['mcp__norv__read_chat', {}, true],
  ['mcp__apps__mail_search', {}, true],
  ['mcp__browser__browser_snapshot', {}, true],
  ['Bash', { command: 'curl -s example.com' }, true],
  ['Bash', { command: 'ls' }, false],
  ['mcp__norv__commit', {}, false],
  ['Read', { file_path: 'a.md' }, false],
])('%s %o can return text from outsiders: %s', async (name, input, foreign) => {
  const { engine, chat, ask } = await talkingChat({ runtime: scripted([call(name, input), DONE], [DONE]) });
  await ask('Hallo');
  // The mark outlives the turn that set it, and the next turn, which calls no tool, clears it.
  expect(engine.foreignTurns.has(chat.id)).toBe(foreign);
  await ask('Und?');
  expect(engine.foreignTurns.has(chat.id)).toBe(false);
});

it('registers its tools with progress notifications, so that the harness waits for approval cards', async () => {
  const { engine, ask } = await talkingChat({ runtime: scripted([DONE]) });
  const register = vi.spyOn(engine.mcp, 'registerLazy');
  await ask('Hallo');
  // The list has exactly one entry, so this also checks that a turn registers its tools once.
  expect(register.mock.calls.map(([, info]) => info?.progress)).toEqual([WAITS_FOR_PEOPLE]);
});

it('names a promised reminder that was not stored, after the answer', async () => {
  const said = { type: 'text', delta: 'Klar, ich erinnere dich morgen um 9.' } as const;
  const { engine, chat, ask } = await talkingChat({ runtime: scripted([said, DONE]) });
  await ask('Erinnere mich morgen um 9');
  const texts = engine.store.messages(chat.id).map(({ text }) => text);
  // The run promises a reminder but calls no tool. Its words stay as they are, and the correction
  // follows as a message of its own.
  expect(texts.slice(1)).toEqual([said.delta, expect.stringContaining('keine Erinnerung')]);
});
