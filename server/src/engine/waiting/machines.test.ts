/*
 * Exercises what the engine does with an agent's answer when the laptop it works on drops out and
 * comes back. The shared setup wires a test engine to a runtime whose runs stay open until the
 * test ends them, plus a fake laptop whose state the test flips by hand. A typical scene sends a
 * message, takes hold of the run by its zero-based index, closes the laptop, ends the run with an
 * error or an answer, and waits until the engine is idle before it looks at chat, prompts or
 * waiting turns. Run indices count on through a whole test, so an additional or absent run shifts
 * the later ones.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { testAgent, testDevice, testTask } from '#db/store/testing.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { runBegins } from '#services/node/hub/run-files.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { whenIdle } from '../chats/queue.ts';
import { testEngine } from '../testing.ts';
import { heldRuntime } from '../turn/testing.ts';
import type { RunLocation } from '../types.ts';
import { createCommitment } from '../wake/commitments.ts';

/**
 * The error with which a held run ends when its laptop goes away. Tests close the laptop before
 * they send it, so the engine already sees a closed connection when the error arrives.
 */
const GONE = {
  type: 'error',
  message: 'CLI konnte nicht gestartet werden: Mac-Verbindung getrennt',
} as const;

/** A chat whose agent works on the owner's laptop while that is connected. */
function laptopChat() {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { runtime, run, runs } = heldRuntime();
  const computer = new FakeComputers();
  const { engine } = testEngine({ runtime, with: { computer } });
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  // There is no WHERE, so this changes the agents that exist at this moment. An agent that a test
  // adds later keeps the location it was created with.
  store.db.prepare("UPDATE agents SET location = 'auto'").run();
  testDevice(store, 'dev_mac');
  const hello = { name: 'MacBook', docker: true, modelCalls: true };
  // One mutable object stands for the connection during the whole test. The functions below change
  // it and its hello in place, so whoever holds a reference sees the new state.
  const laptop = { deviceId: 'dev_mac', closed: false, isSettled: true, hello };
  /** The machine that each run has named, and whether the agent's computer runs on the server. */
  const named: unknown[] = [];
  const server = { hasComputer: false };
  engine.runLocation = async (_agent, { machine }) => {
    named.push(machine);
    // A closed laptop is never there. An open one is used if the run names it, or if the agent has
    // no computer on the server. With hasComputer true and machine null, the run therefore stays
    // on the server even while the laptop is connected.
    const isThere = !laptop.closed && (machine === laptop.deviceId || !server.hasComputer);
    const here = {
      norvUrl: '',
      free: () => {},
      browser: false,
      withoutComputer: null,
      computerKey: agent.id,
    };
    return { ...here, machine: isThere ? laptop : null } as unknown as RunLocation;
  };
  // Opens or closes the laptop and tells the waiting list about it. By default an open laptop also
  // counts as settled; set(true, false) gives one that has only just come back. The splice
  // replaces the first node or removes it, so repeated calls don't pile up entries, and offer
  // comes last because it has to meet the new state.
  const set = (isOpen: boolean, isSettled = isOpen) => {
    Object.assign(laptop, { closed: !isOpen, isSettled });
    computer.nodes.splice(0, 1, ...(isOpen ? [laptop as unknown as NodeConnection] : []));
    engine.waiting.offer();
  };
  set(true);
  /** Loses the laptop after the first words of a run. */
  const cutOff = async (index: number, delta: string) => {
    const { send, end } = await run(index);
    send({ type: 'text', delta });
    set(false);
    end(GONE);
    await whenIdle(engine);
  };
  // The texts of the agent's messages in this chat, read afresh on each call. An empty array makes
  // flatMap drop what others wrote.
  const answers = () =>
    store.messages(chat.id).flatMap(({ author, text }) => (author === 'agent' ? text : []));
  // Docker can stop while the connection stays open: this changes just the hello that the laptop
  // object shares, then offers the waiting turns again.
  const setDocker = (isRunning: boolean) => {
    hello.docker = isRunning;
    engine.waiting.offer();
  };
  return { engine, agent, chat, computer, run, runs, set, cutOff, setDocker, answers, named, server };
}

it('a message whose laptop is lost before the first word is answered at once, in the same answer', async () => {
  const { engine, chat, run, set, answers } = laptopChat();
  engine.sendMessage(chat.id, 'Hallo');
  const { end } = await run(0);
  // No text was sent before the loss, so there is no partial answer to keep. The engine starts a
  // second run by itself, and the chat shows its text alone, without an error message.
  set(false);
  end(GONE);
  (await run(1)).answer('Gern');
  await whenIdle(engine);
  expect(answers()).toEqual(['Gern']);
});

it('an answer that is cut off goes on once the laptop has been back for a while, or with the next message', async () => {
  const { engine, chat, run, runs, set, answers, cutOff } = laptopChat();
  engine.sendMessage(chat.id, 'Fass den Bericht zusammen');
  await cutOff(0, 'Ich lese');
  expect(answers()).toEqual([
    'Ich lese\n\n_Fehler: Die Verbindung zu MacBook ist abgebrochen. Es geht weiter, sobald die Verbindung wieder da ist oder du etwas schreibst._',
  ]);
  // The laptop is connected but not yet settled. That must not start the waiting turn, so the
  // count stays at one run until the next call marks it as settled.
  set(true, false);
  await whenIdle(engine);
  expect(runs).toHaveLength(1);
  set(true);
  const next = await run(1);
  expect(next.input.prompt).toMatch(/Deine letzte Antwort brach ab/);
  next.answer('Fertig');
  await whenIdle(engine);
  expect(answers().at(-1)).toBe('Fertig');

  engine.sendMessage(chat.id, 'Und jetzt die Mail');
  await cutOff(2, 'Ich lese');
  // This message arrives while the laptop is still away. Its run takes over the interrupted work,
  // which is why the prompt holds both the note on the cut-off answer and the new text.
  engine.sendMessage(chat.id, 'Danke, bis später!');
  const onServer = await run(3);
  expect(onServer.input.prompt).toMatch(/Deine letzte Antwort brach ab.*Danke, bis später!/s);
  onServer.answer('Die Mail ist geschrieben');
  await whenIdle(engine);
  // The interrupted turn was used up by run 3. The laptop's return must not start a fifth run or
  // leave a turn waiting.
  set(true);
  await whenIdle(engine);
  expect(runs).toHaveLength(4);
  expect(engine.store.waitingTurns()).toEqual([]);
});

it('an answer that loses its laptop twice keeps all of its parts', async () => {
  const { engine, chat, run, set, answers, cutOff } = laptopChat();
  engine.sendMessage(chat.id, 'Schreib das Gutachten');
  for (const [index, delta] of ['Teil 1', 'Teil 2'].entries()) {
    await cutOff(index, delta);
    set(true);
    engine.waiting.retryNow();
  }
  (await run(2)).answer('Teil 3');
  await whenIdle(engine);
  // A cut-off part also carries the error text after it. Six characters are exactly the length of
  // "Teil 1", so the slice compares the parts without that ending.
  expect(answers().map((text) => text.slice(0, 6))).toEqual(['Teil 1', 'Teil 2', 'Teil 3']);
});

it('an answer that waits for its laptop goes on although the person has written to a task meanwhile', async () => {
  const { engine, agent, chat, run, set, cutOff } = laptopChat();
  engine.sendMessage(chat.id, 'Fass den Bericht zusammen');
  await cutOff(0, 'Ich lese');
  const taskId = testTask(engine.store, agent.id, chat.id, { status: 'waiting' });
  // Written straight to the store, so it starts no run of its own. It carries a taskId and must
  // not count as the person's next chat message, which would replace the waiting answer.
  engine.store.addMessage({ chatId: chat.id, taskId, author: 'human', text: 'Nimm Variante B' });
  set(true);
  const next = await run(1);
  expect(next.input.prompt).toContain('Mach mit deiner letzten Antwort weiter');
  next.answer();
  await whenIdle(engine);
});

it('an answer that waits for its laptop goes on only once if a decision on a card comes first', async () => {
  const { engine, agent, chat, run, runs, set, cutOff } = laptopChat();
  engine.sendMessage(chat.id, 'Schick allen Kunden die Mail');
  await cutOff(0, 'Die erste ist raus');
  const place = { ref: 'msg_1', agentId: agent.id, chatId: chat.id };
  // The card's decision starts a run although the laptop is away. This run has to finish the
  // interrupted work too, as its prompt says that nothing will go on by itself later.
  engine.waiting.add({ ...place, cause: 'card', text: 'Abgelehnt: Mail an Huber.' });
  const decided = await run(1);
  expect(decided.input.prompt).toMatch(
    /mach jetzt da weiter.*Später geht es nicht von selbst weiter.*Huber/s,
  );
  decided.answer('Alle Mails sind raus');
  await whenIdle(engine);
  set(true);
  await whenIdle(engine);
  // Two runs in all: the cut-off one and the one for the card. The laptop's return finds nothing
  // left to continue.
  expect([runs.length, engine.store.waitingTurns()]).toEqual([2, []]);
});

it('a call leaves an answer that waits for its laptop, and the note for it', async () => {
  const { engine, chat, run, set, cutOff } = laptopChat();
  engine.sendMessage(chat.id, 'Schick allen Kunden die Mail');
  await cutOff(0, 'Die erste ist raus');
  const call = { searchText: 'Sind sie raus?', onDelta() {}, onTool() {}, onObstacle() {}, onEnd() {} };
  // Not awaited here, because the promise depends on the held run below. Waiting for it before
  // answer is called would block the test.
  const spoken = engine.runAgent(chat, 'Sind sie raus?', { call });
  const { input, answer } = await run(1);
  expect(input.prompt).not.toContain('mach jetzt da weiter');
  answer('Noch nicht alle');
  await spoken;
  set(true);
  const next = await run(2);
  // The call's run neither carried the request to go on nor used up the waiting turn. Run 2
  // therefore still gets both the note to check the last step and the request to continue.
  expect(next.input.prompt).toMatch(/Sieh nach, ob dein letzter Schritt noch getan wurde.*Mach mit deiner/s);
  next.answer();
  await whenIdle(engine);
});

it.each([
  { name: 'written files on their way', tool: 'Edit', isBack: false, isTold: true },
  { name: 'files that were only read', tool: 'Read', isBack: false, isTold: false },
  { name: 'all files back', tool: 'Edit', isBack: true, isTold: false },
])('a complete answer with $name when its laptop closes: missing files are told: $isTold', async (scene) => {
  const { engine, chat, run, set } = laptopChat();
  engine.sendMessage(chat.id, 'Trag Huber in die Liste ein');
  const { send, answer } = await run(0);
  // Records the run as one that began on the laptop, which stands for files that are not back yet.
  // It has to happen while the run is active, since its runId comes from engine.active.
  if (!scene.isBack) runBegins(engine.store, 'dev_mac', engine.active.get(chat.id)!.runId, []);
  send({ type: 'tool', name: scene.tool, input: {} });
  set(false);
  // The run ends with a full answer instead of an error, so nothing has to be continued. What is
  // left to decide is whether files were still on their way: Edit without the files back leads to
  // a notice, Read does not.
  answer('Ist eingetragen');
  await whenIdle(engine);
  const lines = engine.store.messages(chat.id).filter(({ author }) => author === 'system');
  expect(lines.map(({ text }) => text)).toEqual(
    scene.isTold
      ? [expect.stringMatching(/^Die Verbindung zu .* brach ab, bevor alle Dateien hier waren/)]
      : [],
  );
  engine.sendMessage(chat.id, 'Schick die Liste an Maier');
  const next = await run(1);
  // The agent is warned in its next prompt in exactly those cases in which the chat shows the
  // notice.
  expect(next.input.prompt.includes('bevor du sie benutzt oder verschickst')).toBe(scene.isTold);
  next.answer();
  await whenIdle(engine);
});

it('a stop also ends an answer that waits for its laptop', async () => {
  const { engine, chat, run, runs, set, cutOff } = laptopChat();
  engine.sendMessage(chat.id, 'Schick allen Kunden die Mail');
  await cutOff(0, 'Die erste ist raus');
  expect(engine.sendMessage(chat.id, '/stopp').text).toBe('Gestoppt.');
  set(true);
  await whenIdle(engine);
  expect(runs).toHaveLength(1);
  engine.sendMessage(chat.id, 'Danke');
  const next = await run(1);
  // The s flag lets the dots match line breaks, so the pattern also checks the order: first the
  // cut-off, then the stop, then the new message.
  expect(next.input.prompt).toMatch(/brach ab.*Danach hat dein Gegenüber diese Antwort gestoppt.*Danke/s);
  next.answer();
  await whenIdle(engine);
});

it('an agent that goes on after its laptop was lost knows which approved action was still carried out', async () => {
  const { engine, chat, run, set, cutOff } = laptopChat();
  const message = engine.sendMessage(chat.id, 'Schick Huber die Mail');
  await cutOff(0, 'Ich schicke sie');
  // The outcome arrives between the loss and the return of the laptop. It is kept for the next
  // run's prompt and told once: run 1 contains it, run 2 no longer does.
  engine.chatRun.tellOutcome(message, 'done', 'Die Mail ging noch raus. Wiederhole sie nicht.');
  set(true);
  const next = await run(1);
  expect(next.input.prompt).toMatch(/Die Mail ging noch raus.*Mach mit deiner letzten Antwort weiter/s);
  next.answer('Sie ist raus');
  await whenIdle(engine);
  engine.sendMessage(chat.id, 'Danke');
  const later = await run(2);
  expect(later.input.prompt).not.toContain('ging noch raus');
  later.answer('Gern');
  await whenIdle(engine);
});

it('a promise whose wake-up is cut off with its laptop is kept later, by an agent that knows of the first try', async () => {
  const { engine, agent, chat, run, answers, cutOff } = laptopChat();
  const wish = { what: 'die Frist prüfen', when: new Date(engine.now().getTime() + 60_000).toISOString() };
  const { id } = createCommitment(engine, agent, chat, wish, 'agent').commitment ?? {};
  const promise = () => engine.store.commitment(id ?? '');
  // Fulfils the promise directly, so the test needn't wait for the minute until it is due.
  engine.fulfillCommitment(id ?? '');
  await cutOff(0, 'Ich prüfe');
  expect(promise()).toMatchObject({ status: 'open', hint: 'Die Verbindung zu MacBook ist abgebrochen' });

  // The laptop is still closed here, since cutOff shut it and nothing opened it again. The retry
  // runs without it, and the promise goes from open to fulfilled.
  engine.waiting.retryNow();
  const again = await run(1);
  expect(again.input.prompt).toMatch(/Ein Weckruf brach ab.*die Frist prüfen/s);
  again.answer('Sie ist am 12. Januar');
  await whenIdle(engine);
  expect([promise()?.status, answers().at(-1)]).toEqual(['fulfilled', 'Sie ist am 12. Januar']);
});

it('an answer that is cut off goes on on its laptop, although its agent has worked on the server meanwhile', async () => {
  const { engine, agent, chat, computer, run, runs, set, named, server, cutOff } = laptopChat();
  engine.sendMessage(chat.id, 'Fass den Bericht zusammen');
  await cutOff(0, 'Ich lese');

  // From here on the agent has a computer on the server, so just a run that names the laptop can
  // get there.
  server.hasComputer = true;
  engine.wake(agent.id, { kind: 'heartbeat' });
  const woken = await run(1);
  expect(woken.input.prompt).not.toMatch(/Deine letzte Antwort brach ab/);
  woken.answer('STILL');
  await whenIdle(engine);
  // Marks the agent's computer as in use until the returned function is called. Meanwhile the
  // laptop's return must not start the waiting answer, so there are still two runs.
  const isWorking = computer.use(agent.id);
  set(true);
  await whenIdle(engine);
  expect(runs).toHaveLength(2);
  isWorking();
  // After the release the test offers the waiting turns again, and this time the answer can start.
  engine.waiting.offer();
  const next = await run(2);
  expect(next.input.prompt).toMatch(/Deine letzte Antwort brach ab/);
  next.answer('Fertig');
  await whenIdle(engine);
  // Run 0 names no machine. The heartbeat names the laptop but finds it closed and works on the
  // server. Run 2 names it again and gets it, so the work on the server in between has not made
  // the engine forget the laptop.
  expect(named).toEqual([null, 'dev_mac', 'dev_mac']);

  // The next answer names the machine, too, and does without it while it is away.
  engine.sendMessage(chat.id, 'Und jetzt die Mail');
  (await run(3)).answer('Geschrieben');
  await whenIdle(engine);
  set(false);
  // With the laptop away, run 4 still names it and is placed on the server. Run 5 then names none,
  // because the answer before it was given without the laptop.
  for (const [index, machine] of ['dev_mac', null].entries()) {
    engine.sendMessage(chat.id, 'Danke');
    (await run(4 + index)).answer('Gern');
    await whenIdle(engine);
    expect(named.at(-1)).toBe(machine);
  }
});

it('an answer through a harness that is not signed in on the laptop does not go there', async () => {
  const { engine, chat, run, named } = laptopChat();
  engine.harness.lacksLogin = (_harness, deviceId) => deviceId === 'dev_mac';
  // The second message is the telling one. The setup places a run without a named machine on the
  // open laptop, and the next answer would then name it, as in the test above. The absent login
  // keeps it at null.
  for (const index of [0, 1]) {
    engine.sendMessage(chat.id, 'Hallo');
    (await run(index)).answer('Gern');
    await whenIdle(engine);
  }
  expect(named).toEqual([null, null]);
});

it("an agent that is woken on the laptop gets copies of the colleagues' files that its prompt names", async () => {
  const { engine, agent, chat, run } = laptopChat();
  const ben = testAgent(engine.store, { name: 'Ben' }).agent;
  const folder = join(engine.config.root, 'work', ben.id, 'tasks/tsk_1/outputs');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'Preise.csv'), 'Birke;12,50');
  const wish = {
    what: `${folder}/Preise.csv melden`,
    when: new Date(engine.now().getTime() + 60_000).toISOString(),
  };
  engine.fulfillCommitment(createCommitment(engine, agent, chat, wish, 'agent').commitment?.id ?? '');
  const { input, answer } = await run(0);
  // Finds the prompt's list line for the file and takes the path after the colon. The copy must
  // lie below the run's own working directory and have the same content as the colleague's file.
  // Without a match, copy is empty and reading it throws, so the test fails.
  const [, copy = ''] = /^- .+Preise\.csv: (.+)$/m.exec(input.prompt) ?? [];
  expect([copy.startsWith(`${input.cwd}/`), readFileSync(copy, 'utf8')]).toEqual([true, 'Birke;12,50']);
  answer('Birke kostet 12,50 Euro');
  await whenIdle(engine);
});

it('an answer that is cut off because Docker ends there goes on once it runs again', async () => {
  const { engine, chat, run, runs, setDocker, answers } = laptopChat();
  engine.sendMessage(chat.id, 'Fass den Bericht zusammen');
  const { send, end } = await run(0);
  send({ type: 'text', delta: 'Ich lese' });
  // Docker stops before the run ends, while the laptop stays connected. The error itself doesn't
  // mention Docker, so the reason shown in the chat has to come from the laptop's state.
  setDocker(false);
  end({ type: 'error', message: 'CLI beendet (Code 137) ohne Ergebnis.' });
  await whenIdle(engine);
  expect(answers()).toEqual([
    'Ich lese\n\n_Fehler: Docker auf MacBook läuft nicht mehr. Es geht weiter, sobald es wieder läuft oder du etwas schreibst._',
  ]);
  // An offer while Docker is still off must start nothing, although the laptop is open and
  // settled.
  engine.waiting.offer();
  await whenIdle(engine);
  expect(runs).toHaveLength(1);
  setDocker(true);
  (await run(1)).answer('Fertig');
  await whenIdle(engine);
  expect(answers().at(-1)).toBe('Fertig');
});
