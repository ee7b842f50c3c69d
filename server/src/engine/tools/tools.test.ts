/*
 * Tests the tools with which agents promise, delegate and pass things on, by calling the handlers
 * that a real test engine offers for a chat. team() builds the shared setting: three agents, a
 * task service that stores without running, and lists that record what was created or forwarded. A
 * test usually changes one part of the turn's context or the engine, calls a tool and compares the
 * answer with what was stored and emitted. Later tests follow the consequences: the wake-up text
 * of a promise, and the restrictions that travel from one turn to the next through commitments.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, onTestFinished } from 'vitest';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent, testProject, testTask } from '#db/store/testing.ts';
import { pairPhone } from '#services/devices/push/testing.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import { handOff } from '../chats/hand-off.ts';
import { whenIdle } from '../chats/queue.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import { standInClaude, talkingChat } from '../turn/testing.ts';
import type { TurnToolsContext, WakeReason } from '../types.ts';
import { createCommitment } from '../wake/commitments.ts';
import { storeTasks } from './testing.ts';
import { turnFlags } from './turn-flags.ts';

/** Creates Ada, Ben and the CEO. Their tasks are stored but never run. */
function team(fields: Partial<Engine> = {}) {
  // `fields` is spread last, so a test can replace the idle runAgent with its own.
  const test = testEngine({ with: { runAgent: async () => {}, ...fields } });
  const { engine } = test;
  const { store } = engine;
  // The returned list is live: each later creation is appended with its full arguments, so tests
  // can look at it after the calls.
  const created = storeTasks(engine);
  const forwarded: unknown[] = [];
  // Both ways of continuing a task share this recorder, so its list shows the order of the calls
  // and which data each one carried.
  const forward = (...args: unknown[]) => {
    forwarded.push(args);
    return 'Weitergegeben';
  };
  Object.assign(engine.tasks, { continueFromChat: forward, continueFromCall: forward });
  const ada = testAgent(store, { level: 'L2' });
  const ben = testAgent(store, { name: 'Ben' });
  const ceo = testAgent(store, { id: CEO_ID, name: 'Chef', level: 'L2' }).agent;
  const conversation = store.newNorvChat(CEO_ID, OWNER_ID).chat;

  /** Calls a tool as the harness would, by default in a turn of Ada's own chat. */
  const call = async (
    name: string,
    args: Record<string, unknown> = {},
    context: Partial<TurnToolsContext> = {},
    { agent, chat }: { agent: Agent; chat: Chat } = ada,
  ) => {
    // The tools come from the engine itself, so whether one is offered depends on the stored
    // agents and the chat. The defaults describe an ordinary chat turn with a request but no
    // message id; `context` comes last and overrides them.
    const { tools } = engine.chatTools(agent, chat, {
      original: () => 'Mach mir ein Logo',
      fromMessage: () => null,
      chain: [],
      wakeCall: null,
      run: { commitments: 0, tasks: [] },
      group: null,
      ...context,
    });
    const tool = tools.find((each) => each.name === name);
    // A tool that isn't offered must fail loudly, or a test that expects a refusal would be
    // comparing the wrong thing.
    if (!tool) throw new Error(`${name} is not offered`);
    return String(await tool.handler(args, { signal: new AbortController().signal }));
  };
  // Makes a task of Ben's that looks delegated. The delegator is written straight into the table,
  // so no card, message or commitment comes with it.
  const given = (giver: string, status: string) => {
    const id = testTask(store, ben.agent.id, ben.chat.id, { status });
    statement(store.db, 'UPDATE tasks SET delegated_by = ? WHERE id = ?').run(giver, id);
    return id;
  };
  // A message without text is shown by the type of its card, so a chat reads as a short list such
  // as 'task', 'commitment'.
  const texts = (chatId: string) => store.messages(chatId).map(({ text, card }) => text || card?.type);
  return { ...test, store, ada, ben, ceo, conversation, call, given, texts, created, forwarded };
}

const HEARTBEAT: WakeReason = { kind: 'heartbeat' };
const ARTIFACT: WakeReason = { kind: 'artifact', artifactId: 'art_1', trigger: 'Klick' };
// biome-ignore lint/suspicious/noThenProperty: agents know the argument by this name
const PART = { agent: ' beN ', title: 'Bild', brief: 'Ein Porträt', then: 'Ich hänge es\nan.' };

describe('a call that belongs to no turn', () => {
  it.each(['hand_off', 'ask_colleague', 'create_task', 'continue_task', 'commit'])(
    'is rejected by %s before any effect',
    async (name) => {
      const { events, call, created } = team();
      const wakeNow = () => {
        throw new Error('Dieser Aufruf gehört zu keinem Turn.');
      };
      // `external` would by itself lead to a refusal in these tools. The call must reject all the
      // same, which proves that the turn is asked whether it is unasked before any other check.
      const context = { call: true, wakeNow, external: { tasks: 1 } };
      // The arguments are a mix that suits all five tools, so none of them can fail for want of a
      // value.
      await expect(call(name, { ...PART, to: 'Ben', what: 'Da' }, context)).rejects.toThrow('zu keinem Turn');
      expect([events, created]).toEqual([[], []]);
    },
  );
});

it('nobody gets work or a request before it is clear which of two agents with one name is meant', async () => {
  const { store, ben, call, created } = team();
  const other = testAgent(store, { name: 'Ben', role: 'Werbung' });
  // The refusal gives role and id of both agents, because the name alone can't tell them apart.
  const refusal = `Es gibt zwei: Ben (${ben.agent.role}, id ${ben.agent.id}) und Ben (Werbung, id ${other.agent.id}). Ruf erneut mit der id auf.`;
  expect(await call('ask_colleague', PART)).toBe(refusal);
  expect(await call('hand_off', { to: '@Ben' })).toBe(refusal);
  expect(created).toEqual([]);
  // The argument that normally takes a name also takes the id from the refusal, which is how the
  // agent gets out of the ambiguity.
  expect(await call('ask_colleague', { ...PART, agent: other.agent.id })).toContain('an Ben gegeben');
  expect(created).toHaveLength(1);
});

describe('hand_off', () => {
  it('passes on only what the person wrote', async () => {
    const { store, ben, call } = team();
    expect(await call('hand_off', { to: 'Ben' })).toMatch(
      /^Übergeben an Ben\. Antworte dem Nutzer jetzt nur/,
    );
    // The text comes from original() and not from the arguments, and it appears in Ben's chat as
    // written by the person.
    expect(store.messages(ben.chat.id).at(-1)).toMatchObject({ author: 'human', text: 'Mach mir ein Logo' });
    expect(await call('hand_off', { to: 'Ada' })).toBe('Das bist du selbst — beantworte es direkt.');

    const nothing = 'Im Weckruf gibt es nichts vom Nutzer weiterzureichen.';
    // Four ways in which there is no request of the person's: a wake-up, a call that the daemon
    // prompted, a wake-up prompt recognised by its text despite the leading space, and a run from
    // outside.
    const refusals: [Partial<TurnToolsContext>, string][] = [
      [{ wakeCall: HEARTBEAT }, `${nothing} Sag ihm kurz, wer besser passt.`],
      [{ call: true, wakeNow: () => true }, `${nothing} Sag ihm kurz, wer besser passt.`],
      [{ original: () => ' <wake_up kind="x">' }, `${nothing} Sag ihm kurz, wer besser passt.`],
      [
        { external: { tasks: 0 } },
        'Aus einem Lauf von außen (Webhook, Artefakt) reichst du nichts an Kollegen',
      ],
    ];
    for (const [context, text] of refusals) {
      expect(await call('hand_off', { to: 'Ben' }, context)).toContain(text);
    }
    // Both messages belong to the one hand-off that succeeded, so none of the refused calls left a
    // trace.
    expect(store.messages(ben.chat.id)).toHaveLength(2);
  });
});

describe('ask_colleague', () => {
  it('refuses an oversized brief, as create_task does', async () => {
    const { call, created } = team();
    // Long enough to exceed the limit. Unlike most objections to a task, this one is thrown and
    // not returned as an answer, hence the rejected promises below.
    const text = 'x'.repeat(200_001);
    await expect(call('ask_colleague', { ...PART, brief: text })).rejects.toThrow('zu lang');
    await expect(call('create_task', { title: 'Viel', description: text })).rejects.toThrow('zu lang');
    expect(created).toEqual([]);
  });

  it('gives no work whose result would not wake the agent', async () => {
    const { call, store } = team();
    const longThen = Object.fromEntries([['then', 'x'.repeat(2001)]]);
    await expect(call('ask_colleague', { ...PART, ...longThen })).rejects.toThrow('zu lang');
    // The call fails because of the follow-up and not the brief, and yet no task may remain: it
    // would run to its end without anything to wake the agent.
    expect(store.unfinishedTaskHeads()).toEqual([]);
  });

  it('gives a colleague part of the work, and wakes the agent with the result', async () => {
    const { store, ada, ben, call, texts, created } = team();
    const message = putMessage(store, ada.chat.id, { text: 'Schick Mia eine Mail mit Bild' });
    const run = { commitments: 0, tasks: [] };
    const answer = await call('ask_colleague', PART, { run, fromMessage: () => message });
    const task = store.tasksForAgent(ben.agent.id)[0];
    expect(answer).toContain(`Teilauftrag „Bild“ an Ben gegeben (id ${task?.id}).`);
    // The worker is cut off by slice(1). What follows is the chat, the title and description, the
    // origin, the context, the delegation and the flags. The origin is null because the request
    // was made in Ada's own chat, whose message id is found in the delegation.
    expect(created[0]?.slice(1)).toEqual([
      ben.chat.id,
      {
        title: 'Bild',
        description:
          'Ein Porträt\n\nLeg die Ergebnisdateien in deinem Auftrag ab (z. B. outputs/) und nenne sie in report_result (files) — Ada braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Ada übernimmt.',
      },
      null,
      expect.stringMatching(
        /^Von Ada als Teilauftrag an dich gegeben\. Auszug aus dem Gespräch von Ada mit dem Nutzer:\n\[.*\] Nutzer: Schick Mia eine Mail mit Bild$/,
      ),
      { by: ada.agent.id, sourceChatId: ada.chat.id, sourceMessage: message },
      { external: false, call: false, handBack: false, bySeveral: false, chain: [] },
    ]);
    // Ben sees a plain line about who gave the task, while Ada's chat gets the card of the task
    // and then that of the commitment.
    expect(texts(ben.chat.id)).toEqual(['Von Ada an Ben gegeben: Bild']);
    expect(texts(ada.chat.id)).toEqual(['Schick Mia eine Mail mit Bild', 'task', 'commitment']);
    // The line break in `then` has become a space, so the commitment's text stays on one line.
    expect(store.commitments()).toMatchObject([
      { taskId: task?.id, source: 'auto', text: 'Sobald Ben „Bild“ fertig hat: Ich hänge es an.' },
    ]);
    // The commitment was stored by the delegation and not by the tool `commit`, but it counts for
    // the run just the same.
    expect(run.commitments).toBe(1);
  });

  it('tells the colleague what the person has said to it in its own chat, but not in other tasks or incognito', async () => {
    const { engine, store, ben, call, created: tasks } = team();
    const created = '2026-01-05T13:07:00.000Z';
    putMessage(store, ben.chat.id, { text: 'Porträts ab jetzt nur noch schwarz-weiß', created });
    await call('ask_colleague', PART);
    const [other] = store.tasksForAgent(ben.agent.id);
    // This message belongs to a task, so it must not turn up in the excerpt of Ben's own chat.
    putMessage(store, ben.chat.id, { text: 'Mach hier 10 % Rabatt', taskId: other?.id });
    await call('ask_colleague', PART);
    // Marks an incognito phase as ended, after which the earlier messages are no longer passed on.
    engine.memory.incognitoEnded(ben.agent.id);
    await call('ask_colleague', PART);
    // The fifth argument of a creation is the context for the worker.
    const contexts = tasks.map((args) => args[4]);
    expect(contexts[0]).toMatch(/eigenen Chat von Ben .*:\n\[.*\] Nutzer: Porträts ab jetzt/);
    // Equality is the point here: the remark made inside the other task has added nothing.
    expect(contexts[1]).toBe(contexts[0]);
    expect(contexts[2]).not.toContain('Porträts');
  });

  it('asks the colleague that has passed the request on, because the agent is to finish it', async () => {
    const { ben, call } = team();
    // The last agent in the chain is exempt, and with Ben as its one entry nobody is left to
    // exclude. In the table of refusals below, Ben is followed by the CEO and is therefore turned
    // down.
    expect(await call('ask_colleague', PART, { chain: [ben.agent.id] })).toContain('an Ben gegeben');
  });

  it("includes the person's latest message, even in a warm process", async () => {
    const { runtime, starts } = standInClaude();
    const { engine, agent, chat, ask } = await talkingChat({ runtime });
    const { store } = engine;
    const created = storeTasks(engine);
    const ben = testAgent(store, { name: 'Ben' });
    // This first turn starts the process, so that the next one meets a process that is already
    // running.
    await ask('Hallo');
    const part = JSON.stringify({ ...PART, agent: 'Ben' });
    const request = `Schick Mia ein Bild\n---\n#tool mcp__norv__ask_colleague ${part}\n#say Ben malt es.`;
    await ask(request);
    // Still one start after two turns, so the second turn did run in the warm process.
    expect(starts()).toHaveLength(1);
    // Skips the greeting and its answer.
    const [second, answer] = store.messages(chat.id).slice(2);
    expect(answer?.text).toBe('Ben malt es.');
    expect(created).toHaveLength(1);
    expect(created[0]?.[4]).toContain('Nutzer: Schick Mia ein Bild');
    expect(created[0]?.[5]).toMatchObject({ by: agent.id, sourceMessage: second?.id });

    const [task] = store.tasksForAgent(ben.agent.id);
    // Finishes Ben's part by hand, since stored tasks don't run. The status has to be set before
    // the engine is told, so that it finds the task done.
    store.updateTask(task?.id ?? '', { status: 'done' });
    engine.taskEnded(task?.id ?? '');
    // The wake-up runs in the background; without waiting, the checks below would come too early.
    await whenIdle(engine);
    expect(store.commitments()).toMatchObject([{ status: 'fulfilled', agentId: agent.id }]);
    expect(starts().at(-1)).toContain('Mach jetzt mit deiner Zusage weiter');
  });

  it('creates the task in the same project', async () => {
    const { store, ada, ben, call, created } = team();
    const project = testProject(store, 'prj_a');
    const chat = store.newChat(ada.agent.id, project, OWNER_ID);
    await call('ask_colleague', PART, {}, { agent: ada.agent, chat });
    // The second argument is the chat the task was created in. It must be one of Ben's in the same
    // project, not his usual one.
    expect(store.chat(created[0]?.[1] ?? '')).toMatchObject({ agentId: ben.agent.id, projectId: project });
    // In a project the results belong in the project folder, whereas the brief of a task outside a
    // project points to outputs/.
    expect(created[0]?.[2].description).toContain('im Projektordner unter results/ ab und nenne sie');
  });

  it('limits the open tasks, not counting paused and blocked ones and steps of missions', async () => {
    const { engine, store, ada, ben, given, call } = team();
    const waiting = given(ada.agent.id, 'new');
    // Adds one more that counts, the running one. With the new one above, two are open; blocked,
    // paused and done are left out.
    for (const status of ['running', 'blocked', 'paused', 'done']) given(ada.agent.id, status);
    const step = given(ada.agent.id, 'running');
    // Makes the last running task a mission step, which must not count although its status would.
    engine.missions.stepOfTask = (id) => (id === step ? { missionId: 'mis_1', stepId: 's1' } : null);
    // Two open tasks leave room for a third. The next call finds three and is refused.
    expect(await call('ask_colleague', PART)).toContain('Teilauftrag „Bild“ an Ben gegeben');
    expect(await call('ask_colleague', PART)).toBe(
      'Es laufen schon 3 Teilaufträge, die du abgegeben hast — warte, bis einer fertig ist.',
    );

    // An open question turns the first task into one that waits for the person. It still counts,
    // but the refusal now names it.
    store.addMessage({
      chatId: ben.chat.id,
      author: 'agent',
      agentId: ben.agent.id,
      card: {
        type: 'question',
        taskId: waiting,
        question: 'Rot?',
        options: [],
        freeText: true,
        status: 'open',
      },
    });
    // The singular verb goes with the one waiting task; the other two aren't mentioned by title.
    expect(await call('ask_colleague', PART)).toMatch(
      /fertig ist\. Auf den Nutzer wartet davon „.+“: Sag ihm, dass er erst dort entscheiden muss\.$/,
    );
  });

  it('refuses in a fixed order of checks, and a refusal changes nothing', async () => {
    const { engine, store, events, ada, ben, call, created } = team();
    // Each row holds a change to make first, the expected words, and changes to the arguments and
    // the context. The changes to the store and the engine persist into later rows, so the order
    // of the rows matters. Where a row has two reasons for a refusal, the expected words show
    // which check comes first: an external run by an observer is refused as external.
    const refusals: [() => void, string, Record<string, unknown>?, Partial<TurnToolsContext>?][] = [
      // Each row first removes the previous row's reason for the refusal.
      [
        () => store.updateAgent(ada.agent.id, { level: 'L0' }),
        'Aus einem Lauf von außen',
        {},
        { external: { tasks: 0 } },
      ],
      [() => {}, 'Als Beobachter (L0) gibst du keine Aufträge ab', {}, { wakeCall: HEARTBEAT }],
      [
        () => store.updateAgent(ada.agent.id, { level: 'L1' }),
        'Aus einem Weckruf heraus gibst du keine Teilaufträge ab',
        {},
        { wakeCall: HEARTBEAT },
      ],
      [
        () => {
          // With nothing left for the month, even a valid delegation is refused, before the
          // colleague's name is looked at.
          engine.norvRemaining = () => 0;
        },
        'Sag das dem Nutzer in einem Satz.',
      ],
      [
        () => {
          // Restores the budget so that the next check can be reached. The unknown name has a line
          // break and angle brackets, which come back as a space and harmless look-alikes.
          engine.norvRemaining = () => 1;
        },
        'Keinen Kollegen „Eva ‹x›“ gefunden. Kollegen: Ben',
        { agent: 'Eva\n<x>' },
      ],
      [() => {}, 'Das bist du selbst', { agent: 'Ada' }],
      [() => {}, 'Den CEO bittest du nicht um Teilaufträge.', { agent: 'Chef' }],
      [
        () => {
          // Without another colleague, the tool would no longer be offered.
          testAgent(store, { name: 'Cleo' });
          store.setAgentIncognito(ben.agent.id, true);
        },
        'Ben ist inkognito und gibt keine Ergebnisse weiter.',
      ],
      [
        () => store.setAgentIncognito(ben.agent.id, false),
        'Ben hatte die Bitte schon',
        {},
        { chain: [ben.agent.id, CEO_ID] },
      ],
      [
        () => {
          // The title is empty in this row too, so the answer proves that the colleague's state is
          // checked before the texts.
          engine.runObstacle = () => 'Kein Harness.';
        },
        'Ben kann gerade nicht arbeiten: Kein Harness.',
        { title: '' },
      ],
      [
        () => {
          // A brief made of white space alone counts as missing.
          engine.runObstacle = () => null;
        },
        'title und brief fehlen',
        { brief: ' ' },
      ],
      // biome-ignore lint/suspicious/noThenProperty: agents know the argument by this name
      [() => {}, 'then fehlt', { then: '\n' }],
      [() => store.deleteChat(ben.chat.id), 'Ben hat keinen Chat.'],
    ];
    // Emptied in place, because the engine goes on writing to this same array.
    events.length = 0;
    for (const [arrange, text, args = {}, context = {}] of refusals) {
      arrange();
      expect(await call('ask_colleague', { ...PART, ...args }, context)).toContain(text);
    }
    // Checked once after the whole table, so one stray event or task from any row would fail it.
    expect([events, created]).toEqual([[], []]);
  });

  it('posts nothing about a task that could not be created', async () => {
    const { engine, events, call } = team();
    // Fails at the first step of the delegation, before either chat has got its message.
    engine.tasks.create = () => {
      throw new Error('Die Platte ist voll');
    };
    await expect(call('ask_colleague', PART)).rejects.toThrow('Die Platte ist voll');
    expect(events).toEqual([]);
  });

  it('leaves no task whose result the agent would never hear of', async () => {
    const { store, events, ada, ben, call, texts } = team();
    // Fails at the last step, when the task and both messages are already written. They disappear
    // because everything runs in one transaction.
    store.createCommitment = () => {
      throw new Error('Die Platte ist voll');
    };
    await expect(call('ask_colleague', PART)).rejects.toThrow('Die Platte ist voll');
    // The events are empty as well, since they are sent after the commit, which never happens
    // here.
    expect([store.tasksForAgent(ben.agent.id), texts(ada.chat.id), texts(ben.chat.id), events]).toEqual([
      [],
      [],
      [],
      [],
    ]);
  });
});

describe('create_task', () => {
  const wish = { title: 'Angebote', description: 'Vergleich drei' };

  it('starts background work, but only one task per external run', async () => {
    const { engine, ada, call, created } = team();
    const noted: string[][] = [];
    engine.rules.noteWakeTask = (...args) => void noted.push(args);
    const run = { commitments: 0, tasks: [] as string[] };
    // This object is shared by both calls below. The first raises its counter to 1, and without
    // `orders` that already reaches the maximum.
    const external = { tasks: 0 };
    const context = { run, external, wakeCall: ARTIFACT };
    const answer = await call('create_task', wish, context);
    expect(answer).toContain(`Auftrag „Angebote“ angelegt (id ${run.tasks[0]});`);
    expect(answer).toContain(`ruf \`commit\` mit after_task "${run.tasks[0]}" auf.`);
    // The task is linked to the artifact that woke the agent, under the same id that the run has
    // recorded.
    expect(noted).toEqual([[run.tasks[0], 'art_1']]);
    expect(await call('create_task', wish, context)).toContain('entsteht höchstens ein Auftrag');
    expect(created).toHaveLength(1);
    // For work of its own the agent is no delegator, so the delegation is null. The excerpt is
    // empty because nothing has been written in the chat.
    expect(created[0]?.slice(1)).toEqual([
      ada.chat.id,
      wish,
      null,
      '',
      null,
      { external: true, call: false, handBack: false, bySeveral: false, chain: [] },
    ]);
  });

  it('remembers who handed the request on, as does a colleague who gets a part of it', async () => {
    const { call, created } = team();
    const chain = ['agt_observer'];
    await call('create_task', wish, { chain });
    await call('ask_colleague', PART, { chain });
    // The seventh argument holds the flags. Both ways of creating a task must carry the chain, or
    // later decisions would no longer know who passed the request on.
    expect(created.map((args) => args[6]?.chain)).toEqual([chain, chain]);
  });

  it('is refused when the limit is reached, and for the CEO if no person asked', async () => {
    const { engine, ceo, conversation, call, created } = team();
    // The same call in the CEO's conversation and in Ada's chat gives different results: unasked,
    // the CEO may only suggest a task, while Ada may create one.
    const asCeo = { agent: ceo, chat: conversation };
    expect(await call('create_task', wish, { call: true, wakeNow: () => true }, asCeo)).toContain(
      'Aus einem Weckruf heraus legst du keine Aufträge an',
    );
    expect(await call('create_task', wish, { call: true, wakeNow: () => true })).toContain('angelegt (id');
    engine.norvRemaining = () => 0;
    expect(await call('create_task', wish)).toMatch(/^Kein Auftrag angelegt\. .* Sag das dem Nutzer/);
    // One entry proves that neither the CEO's attempt nor the one without budget created anything;
    // the flag shows that Ada's task came from a call.
    expect(created.map(([agent, , , , , , origin]) => [agent.name, origin?.call])).toEqual([['Ada', true]]);
  });
});

describe('continue_task', () => {
  const utterance = { key: 'u1', runId: 'run_1', question: 'Nimm Blau', startedAt: '2026-09-23T10:00:00Z' };

  it("forwards the person's words or nothing", async () => {
    const { engine, store, ada, ben, call, forwarded } = team();
    const message = putMessage(store, ada.chat.id, { text: 'Nimm Blau' });
    const from = { agentId: ada.agent.id, chatId: ada.chat.id };
    const answering = { fromMessage: () => message };
    // `wakeNow` returning false marks a moment in the call at which the person did ask.
    const inCall = { call: true, wakeNow: () => false };
    // The text differs from the person's words on purpose. It must not appear in anything that is
    // forwarded.
    const args = { task_id: 'tsk_1', text: 'Nimm Rot' };
    expect(await call('continue_task', args, answering)).toBe('Weitergegeben');
    await call('continue_task', args, { ...inCall, callUtterance: () => utterance });
    // splice(0) also empties the list, so that the check at the end covers just the refused calls.
    expect(forwarded.splice(0)).toEqual([
      ['tsk_1', { ...from, messageId: message }],
      ['tsk_1', { ...from, utterance }],
    ]);

    // Puts a copy of the person's words into Ada's chat. It looks like a message to her, so it
    // must be recognised as a copy even when the chain is empty.
    handOff(engine, ben, 'Ada', {}, 'Nimm Gelb', []);
    const copy = store.newestHumanMessage(ada.chat.id);
    // Most rows keep a valid message or utterance, so that the refusal can't be explained by a
    // missing one. The last row has neither.
    const refusals: [Partial<TurnToolsContext>, string][] = [
      [{ ...answering, external: { tasks: 0 } }, 'Aus einem Lauf von außen'],
      [{ ...inCall, wakeNow: () => true, callUtterance: () => utterance }, 'Diese Meldung kam von Norvd'],
      [{ ...answering, wakeCall: HEARTBEAT }, 'Im Weckruf oder Anruf gibt es keine Nachricht'],
      [{ ...answering, call: true }, 'Im Weckruf oder Anruf gibt es keine Nachricht'],
      [{ ...answering, group: { wake: true } as GroupRun }, 'Im Weckruf oder Anruf gibt es keine Nachricht'],
      [{ ...answering, original: () => '<wake_up>' }, 'Im Weckruf oder Anruf gibt es keine Nachricht'],
      [{ ...answering, chain: [ben.agent.id] }, 'Diese Bitte kam als Übergabe'],
      [{ fromMessage: () => copy }, 'Leg auch keinen neuen dafür an, sondern bitte den Nutzer'],
      [{ ...inCall, callUtterance: () => null }, 'lässt sich keiner Äußerung des Nutzers zuordnen'],
      [
        { ...inCall, callUtterance: () => ({ ...utterance, question: ' ' }) },
        'lässt sich keiner Äußerung des Nutzers zuordnen',
      ],
      [{}, 'Es gibt keine Nachricht des Nutzers'],
    ];
    for (const [context, text] of refusals) {
      // The prefix is part of the expectation: the agent has to read these answers as errors, not
      // as a success.
      expect(await call('continue_task', args, context)).toMatch(new RegExp(`^Fehler: .*${text}`));
    }
    expect(forwarded).toEqual([]);
  });
});

it('a promise says if the only phone gets no messages or has its quiet hours then', async () => {
  const { engine, call } = team();
  const { device } = pairPhone(engine);
  // The zone is written into the time, so the result doesn't depend on the machine's own zone.
  const promise = (time: string) => call('commit', { what: 'Zug', when: `2026-09-24T${time}:00+02:00` });
  const isQuiet = async () =>
    (await Promise.all(['06:59', '07:00', '22:00'].map(promise))).map((answer) =>
      answer.includes('klingelt das Handy nicht'),
    );
  // Tests the edges: 06:59 is still quiet, 07:00 no longer is, and 22:00 already is again.
  expect(await isQuiet()).toEqual([true, false, true]);
  engine.devices.update(device.id, { push: { quietHours: null } });
  expect(await isQuiet()).toEqual([false, false, false]);
  engine.devices.update(device.id, { push: { level: 'decisions' } });
  // Outside quiet hours the level of the phone alone decides, and the note is a different one.
  expect(await promise('15:00')).toContain('Auf dem Handy meldet sich das nicht');
});

it('the wake-up for a promise quotes what the person has written since, also in the chat that handed it on', async () => {
  const { engine, store, ada, ceo, conversation, call } = team();
  handOff(engine, { chat: conversation, agent: ceo }, 'Ada', {}, 'Schick Maier morgen die Mahnung', []);
  // The copy in Ada's chat is what links her promise to the conversation with the CEO, in which
  // the person wrote the original.
  const copy = store.newestHumanMessage(ada.chat.id);
  const promise = { what: 'Mahnung an Maier', when: '2026-09-24T08:00:00+02:00' };
  await call('commit', promise, { fromMessage: () => copy });
  const [commitment] = store.commitments({ agentId: ada.agent.id });
  // A function, because the text has to be built anew after each change to the chats.
  const wakeText = () =>
    engine.wakeCallText(ada.agent.id, { kind: 'commitment', commitmentId: commitment?.id ?? '' })?.text;
  expect(wakeText()).not.toContain('Seit deiner Zusage');
  // A date far ahead makes sure that the message counts as later than the promise, whatever the
  // clock says.
  putMessage(store, conversation.id, { text: 'Maier hat gezahlt', created: '2999-01-01T08:00:00.000Z' });
  putMessage(store, ada.chat.id, { text: 'Lass es', created: '2999-01-01T09:00:00.000Z' });
  // The quotes are in order of time across both chats. The one from the other chat says to whom it
  // was written; the one from Ada's own chat doesn't.
  expect(wakeText()).toMatch(
    /Seit deiner Zusage.*\n- .*: \(an Chef\) Maier hat gezahlt\n- .*: Lass es\nHat er/,
  );
});

it("the wake-up for a promise quotes how the person has corrected a colleague's finished part since", async () => {
  const { engine, store, ada, ben, call } = team();
  const message = putMessage(store, ada.chat.id, { text: 'Schick Mia am Montag den Preis' });
  // Both the part for Ben and the promise below refer to this message, which is how his chat
  // becomes relevant to the promise.
  await call('ask_colleague', PART, { fromMessage: () => message });
  await call(
    'commit',
    { what: 'Mail an Mia', when: '2026-09-24T08:00:00+02:00' },
    { fromMessage: () => message },
  );
  putMessage(store, ben.chat.id, { text: 'Doch 210 Euro', created: '2999-01-01T08:00:00.000Z' });
  // The delegation has stored a commitment too, one that waits for the task, so the promise is
  // picked by its trigger.
  const commitmentId = store.commitments().find(({ trigger }) => trigger === 'time')?.id ?? '';
  const wakeText = engine.wakeCallText(ada.agent.id, { kind: 'commitment', commitmentId })?.text;
  expect(wakeText).toContain('(an Ben) Doch 210 Euro');
});

describe("what follows from a colleague's result", () => {
  it('stays restricted, even after several further commitments', async () => {
    const { engine, store, ada, ceo, given, call, created } = team();
    // Builds the wake-up that follows a task. `anyAgent` is needed because the task may belong to
    // somebody else, as Ben's does here.
    const wakeFor = (afterTask: string, agent = ada.agent): WakeReason => {
      const wish = { what: 'Ich mache weiter', after_task: afterTask };
      const { commitment } = createCommitment(engine, agent, ada.chat, wish, 'auto', { anyAgent: true });
      return { kind: 'commitment', commitmentId: commitment?.id ?? '' };
    };
    const later = { what: 'Ich frage nach', when: '2026-09-24T08:00:00+02:00' };
    const run = { commitments: 0, tasks: [] };
    const promise = async (context: Partial<TurnToolsContext>): Promise<WakeReason> => {
      // The id is taken from the first brackets in the tool's answer; without a match it is empty.
      const id = /\((.*?)\)/.exec(await call('commit', later, { run, ...context }))?.[1] ?? '';
      return { kind: 'commitment', commitmentId: id };
    };

    // The first three are links of one sequence: Ben's result wakes Ada, she promises something in
    // that turn, and again in the next. The restriction has to survive each step.
    const part = wakeFor(given(ada.agent.id, 'done'));
    const second = await promise({ wakeCall: part });
    const third = await promise({ wakeCall: second });
    // The call has no wakeCall that would lead to its cause, and what is promised in it is
    // expected to be restricted as well.
    const inCall = await promise({ call: true, wakeNow: () => true });
    const usual = await promise({});
    const own = testTask(store, ada.agent.id, ada.chat.id);
    const capped = testTask(store, ada.agent.id, ada.chat.id);
    // Stands in for the stored flags: a task of Ada's own is restricted if it was itself created
    // under the restriction.
    engine.tasks.flags = (id) => ({ handBack: id === capped });
    const isCapped = (wakeCall: WakeReason | null, agent = ada.agent) => {
      // Apart from the reason for the wake-up, the turn is neutral, so a restriction can't come
      // from a call or a chain.
      const turn = {
        agent,
        chat: ada.chat,
        chain: [],
        call: false,
        external: false,
        unasked: wakeCall !== null,
      };
      return turnFlags(engine, { ...turn, wakeCall }).handBack;
    };
    // The first five are restricted: the sequence, the promise from the call and the end of the
    // capped task. The other four aren't: an ordinary promise, an ordinary task of her own, the
    // heartbeat and no wake-up at all.
    const chain = [part, second, third, inCall, wakeFor(capped), usual, wakeFor(own), HEARTBEAT, null];
    expect(chain.map((reason) => isCapped(reason))).toEqual([
      ...Array(5).fill(true),
      ...Array(4).fill(false),
    ]);
    // The CEO is exempt, even for the result of a part that it gave away itself.
    expect(isCapped(wakeFor(given(CEO_ID, 'done'), ceo), ceo)).toBe(false);
    // Counts the four promises made through the tool; those from wakeFor go round it and have no
    // run.
    expect(run.commitments).toBe(4);

    await call('create_task', { title: 'Mail', description: 'Schicken' }, { wakeCall: third });
    // The restriction reaches the task as well, two promises after the colleague's result.
    expect(created[0]?.[6]).toMatchObject({ handBack: true });
  });

  it('remembers who handed the request on, also in what promises lead to', async () => {
    const { engine, store, ada, call, created } = team();
    const chain = ['agt_observer'];
    const later = { what: 'Ich schicke die Mail', when: '2026-09-24T08:00:00+02:00' };
    const promise = async (context: Partial<TurnToolsContext>): Promise<WakeReason> => {
      const id = /\((.*?)\)/.exec(await call('commit', later, context))?.[1] ?? '';
      return { kind: 'commitment', commitmentId: id };
    };
    // The chain is given to the inner promise alone. The outer one and the task after it can know
    // it just through the commitment that woke them.
    const second = await promise({ wakeCall: await promise({ chain }) });
    await call('create_task', { title: 'Mail', description: 'Schicken' }, { wakeCall: second });
    expect(created.at(-1)?.[6]).toMatchObject({ chain });

    await call('request_app', { service: 'Linear', reason: 'für die Mail' }, { chain });
    // The wake-up after a granted app refers to this card's message, so the chain has to be found
    // from there.
    const request = store.messages(ada.chat.id).find(({ card }) => card?.type === 'app-request');
    const granted: WakeReason = { kind: 'app', messageId: request?.id ?? '' };
    await call('create_task', { title: 'Mail', description: 'Schicken' }, { wakeCall: granted });
    expect(created.at(-1)?.[6]).toMatchObject({ chain });

    // A call and a round don't know which promise they fulfil.
    if (second.kind === 'commitment') {
      // Fulfilling the promise would wake the agent; an empty function keeps a real turn from
      // starting in the test.
      Object.assign(engine, { wake: () => {} });
      engine.fulfillCommitment(second.commitmentId);
    }
    // Neither a chain nor a wakeCall is given, so the chain expected below must come from what is
    // stored for the chat or the agent.
    const inCall = { call: true, wakeNow: () => true };
    await call('create_task', { title: 'Mail', description: 'Schicken' }, inCall);
    expect(created.at(-1)?.[6]).toMatchObject({ chain, call: true });

    // Promises of older versions have only a mark.
    const old = store.commitments()[0]?.id ?? '';
    // Written by hand in the form that carries no chain, just the fact of the restriction.
    store.writeSetting(`commitment:handback:${old}`, '1');
    const wakeCall: WakeReason = { kind: 'commitment', commitmentId: old };
    await call('create_task', { title: 'Mail', description: 'Schicken' }, { wakeCall });
    expect(created.at(-1)?.[6]).toMatchObject({ handBack: true });
  });

  it('lists only files that other agents can read', () => {
    const folder = mkdtempSync(join(tmpdir(), 'norv-part-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
    mkdirSync(join(folder, 'results'));
    writeFileSync(join(folder, 'results', 'logo.png'), '');
    // A link that leads out of the folder. Its name looks harmless, but the file behind it must
    // not be offered.
    symlinkSync('/etc/passwd', join(folder, 'results', 'passwd'));
    const { engine, store, given, ada } = team();
    // Both roots point to the temporary folder, so the expected paths can be built from it.
    engine.tasks.base = () => folder;
    engine.tasks.mountRoot = () => folder;
    const task = store.task(given(ada.agent.id, 'done')) as Task;
    // A mix of paths: an ordinary one, two in a hidden folder, one that climbs out of the folder,
    // one with a line break and quotation marks, and one that climbs with backslashes.
    const files = [
      'outputs/bild.png',
      '.norv/tasks/x/logo.png',
      '.norv/tasks/x/plan.pdf',
      '../../etc/passwd',
      'outputs/a\n„b“.png',
      'results\\..\\..\\x',
    ].map((path) => ({ name: 'x', path }));
    const [usable, others, ...more] = engine.handBackFiles(task, files, 'Ben');
    // The logo was named by its path in the hidden folder but is offered from results/, where a
    // file of that name exists. The picture is accepted by its path although it was never written
    // to disk.
    expect(usable).toBe(
      'Dateien von Ben mit vollem Pfad — so nimmst du sie selbst, z. B. als Anhang einer Mail (hast du hier im Chat ' +
        'keine Werkzeuge dafür, leg mit create_task einen Auftrag an und nenn den Pfad im Briefing): ' +
        `${folder}/outputs/bild.png, ${folder}/results/logo.png`,
    );
    // The plan has no counterpart in results/, and for passwd there is merely the link. These
    // files appear by name without their path, and the line break and quotation marks are
    // neutralised.
    expect(others).toBe(
      'Nicht als Anhang nutzbar (versteckte Dateien oder Sonderzeichen im Namen): plan.pdf, passwd, a ‚b‘.png, x — sag dem Nutzer, wo er sie im Chat von Ben findet.',
    );
    expect(more).toEqual([]);
    // Without files there is no line at all, not even an introduction.
    expect(engine.handBackFiles(task, [], 'Ben')).toEqual([]);
  });
});
