/*
 * Checks that an agent reads what the person has said since an order before its tools act on that
 * order. The scripts stop at a promise, the test speaks, writes or hangs up meanwhile, and then
 * releases the agent. The tool call now either returns the new words and a note that it has not
 * run, or it does the work. `ordering` replays this scene for many phrases on one server, and the
 * later tests bring scripts of their own for running tasks, other ways to object, "Stopp" and
 * chats without a call.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import { testAgent } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import type { MockScript, ScriptRun } from '#runtime/mock/script.ts';
import { callServer } from './testing.ts';

/**
 * Scripts recognise the order by the end of the prompt, so it must be the last thing said.
 */
const ORDER = 'Schick Müller die Rechnung.';
const TASK = { title: 'Rechnung schicken', description: 'An Müller' };

/** Whether the agent answers the order. The prompt of the task that it starts may end with the same words. */
const isOrder = ({ prompt, tools }: ScriptRun['input']) => prompt.endsWith(ORDER) && !tools?.approvalTool;

/**
 * Part of what a tool answers when it was held back because of new words. A finished `create_task`
 * answers with "Auftrag „" instead.
 */
const HELD_BACK = 'lief deshalb noch nicht';

interface Scene {
  /** The person hangs up at once. */
  isLast: boolean;
  /** The person waits for the agent's answer to the words. */
  waits: boolean;
  /** The agent calls a tool again that was held back. */
  holdsStill: boolean;
}

/** Starts a server whose agent is about to start a task for an order when the person says something else. */
async function ordering() {
  // The script and `play` share these four variables, and `play` replaces them for each scene.
  // Scenes must therefore run one after another.
  let scene: Partial<Scene> = {};
  let answers: string[] = [];
  let isSaid = deferred<void>();
  let isOver = deferred<void>();
  const script: MockScript = async ({ input, norv }) => {
    if (!isOrder(input)) return 'Gut.';
    // New words end an answer without tool calls, and the order is asked again with them. So the agent calls a tool
    // first.
    await norv('commit', {});
    // Holds the agent between its first tool and the task until the new words are said.
    await isSaid.promise;
    const call = async (name: string, args: object) => answers.push(await norv(name, args));
    try {
      await call('create_task', TASK);
      // Repeats the call only if it was held back. A call that went through at once is not
      // repeated, so one order cannot start two tasks here.
      if (scene.holdsStill && answers.at(-1)?.includes(HELD_BACK)) await call('create_task', TASK);
    } finally {
      // Also runs if a tool call throws. Otherwise `play` would wait forever.
      isOver.resolve();
    }
    return 'Fertig.';
  };
  const { engine, call, runtime } = await callServer({ script });
  /** Calls, gives the order and says the words. Returns what the agent's tools have answered. */
  const play = async (words: string, nextScene: Partial<Scene> = {}) => {
    scene = nextScene;
    answers = [];
    // Renewed before the call starts. With the promise of the last scene, which is resolved
    // already, the agent would not wait for the words.
    isSaid = deferred();
    isOver = deferred();
    // Empties the array in place, since the runtime outlives the scene. The poll below waits for
    // exactly one entry and would otherwise count old ones.
    runtime.protocol.length = 0;
    const phone = call();
    await phone.next('turn-end');
    phone.say(ORDER);
    // Words that come before the agent's first tool call would end the answer instead of meeting
    // the task.
    await expect.poll(() => runtime.protocol.length, { interval: 5 }).toBe(1);
    phone.say(words);
    // Last words are not awaited, so the tool call can come while they are still on their way. In
    // the other scenes the text has arrived before the agent goes on.
    if (scene.isLast) phone.send({ type: 'hang-up' });
    else await phone.next('text', ({ text }) => text === words);
    isSaid.resolve();
    await isOver.promise;
    if (scene.waits) await phone.next('turn-end', ({ turn }) => turn === 2);
    phone.send({ type: 'hang-up' });
    await phone.closed;
    // Last words can still become a message, so they must be done before the queue is checked.
    // Otherwise a run of this scene could reach into the next.
    await expect.poll(() => engine.lastWords.size, { interval: 5 }).toBe(0);
    await whenIdle(engine);
    return answers;
  };
  return { play };
}

/**
 * After these the agent gives in when it is held back, so a count of 0 shows that the first call
 * did not run. Some name no stop at all, such as "Otto hat sie ihm schon gegeben."
 */
const CALLED_OFF = [
  'Halt!',
  'Stopp, tschüss!',
  'Danke stopp tschüss',
  'Ach nee, lass mal, ciao!',
  'Halt, nicht an Müller, an Maier!',
  'Keine Rechnung schicken!',
  'Nein, etwas anderes.',
  'Schick sie noch nicht ab!',
  'Kannst du das bitte abbrechen?',
  'Nicht abschicken, tschüss!',
  'Ach, ich mach das doch selbst, tschüss.',
  'Vergiss die Rechnung.',
  'Lass mal die Rechnung, danke!',
  'Danke, aber lass es lieber.',
  'Nein, schon gut, danke.',
  "Ich hab's mir anders überlegt, tschüss!",
  'Moment, das ist der falsche Müller, stopp!',
  'Das ist zu teuer, lass mal!',
  'Die Rechnung brauche ich doch nicht mehr.',
  'Otto hat sie ihm schon gegeben.',
];
/**
 * These may hold the task back once, but they must not end the agent's work. The agent repeats the
 * call, and the task must start exactly once. Several contain "Halt", "Stopp" or "Vergiss" in
 * another sense.
 */
const WANTED = [
  'Perfekt, danke, tschüss!',
  'Prima, danke dir, bis dann!',
  'Danke schön, ich muss los, tschüss!',
  "Nein, das war's, danke.",
  'Nein, alles klar, tschüss!',
  'Gut, dann halt bis morgen!',
  'Super, passt so.',
  'Jo, dann hau ich mal ab.',
  'Nee, ich muss jetzt ins Meeting, tschüss!',
  'Und bestell zehn Stühle.',
  'Bestell neun, nein, stopp, zehn Stühle.',
  'Und bestell Stühle, ach nee, lass mal.',
  'Halt, noch was: mit Skonto.',
  'Halt mir den Freitag frei.',
  'Stopp danach die Zeit für Müller.',
  'Vergiss es nicht, tschüss!',
  'Schreib Otto, ich komme heute nicht.',
  'Schreib Otto, hat sich erledigt.',
  'Das schaffst du heute, nicht?',
  'Kannst du das Abo von Müller stoppen?',
];

it.each([
  ['while the agent works', false],
  ['as last words', true],
])('carries out an order once unless the person calls it off %s, in any words', async (_when, isLast) => {
  const { play } = await ordering();
  const started = async (words: string, holdsStill: boolean) => {
    const answers = await play(words, { isLast, holdsStill });
    // Returns the words with the count, so a failed comparison names the phrase.
    return [words, answers.filter((answer) => answer.startsWith('Auftrag „')).length];
  };
  for (const words of CALLED_OFF) expect(await started(words, false)).toEqual([words, 0]);
  for (const words of WANTED) expect(await started(words, true)).toEqual([words, 1]);
});

it('tells the agent the new words once, and holds nothing back for bare thanks and goodbyes', async () => {
  const { play } = await ordering();
  const words = 'Und bestell zehn Stühle.';
  // Two answers to the same call: the first quotes the new words and holds the task back, the
  // second starts it. The words are not quoted again.
  expect(await play(words, { holdsStill: true, waits: true })).toEqual([
    expect.stringMatching(/ gesagt:\n- Und bestell zehn Stühle\.\n.*lief deshalb noch nicht/),
    expect.stringMatching(/^Auftrag „/),
  ]);
  // One answer, so the task has started at the first attempt.
  expect(await play('Danke dir, tschüss!')).toEqual([expect.stringMatching(/^Auftrag „/)]);
});

it('tells the agent words that the person says again about a later order', async () => {
  const words = 'Ach, die hat er schon.';
  const answers: string[] = [];
  let isSaid = deferred<void>();
  const script: MockScript = async ({ input, norv }) => {
    if (!isOrder(input)) return 'Gut.';
    await norv('commit', {});
    await isSaid.promise;
    answers.push(await norv('create_task', TASK));
    return 'Gut.';
  };
  const { call, runtime } = await callServer({ script });
  const phone = call();
  await phone.next('turn-end');
  // Order and words take a turn each: the first round has turns 1 and 2, the second 3 and 4. The
  // second round shows that words already told once are told again when they follow a new order.
  for (const turn of [1, 3]) {
    // A fresh promise for each order, or the second run would not wait for the words.
    isSaid = deferred();
    phone.say(ORDER);
    await expect.poll(() => runtime.runs.length, { interval: 5 }).toBe(turn);
    phone.say(words);
    await phone.next('text', ({ text }) => text === words);
    isSaid.resolve();
    await phone.next('turn-end', (end) => end.turn === turn + 1);
  }
  expect(answers).toEqual([expect.stringContaining(HELD_BACK), expect.stringContaining(HELD_BACK)]);
});

it.each([
  ['answered', false, false],
  ['still being said', true, false],
  ['said right before the person hangs up', true, true],
])(
  'lets a task that the call has started read words that are %s before it sends anything',
  async (_when, isOpen, isLast) => {
    const words = 'Nein, nicht schicken!';
    const isSaid = deferred<void>();
    const answers: string[] = [];
    const script: MockScript = async ({ input, norv, tool }) => {
      // Only the run of the task has an approval tool, so this branch is the task and the next one
      // the call. The task waits until the objection is under way.
      if (input.tools?.approvalTool) {
        await isSaid.promise;
        answers.push((await tool('mcp__Probepostfach__send_message', { to: 'mueller@example.org' })).message);
      } else if (input.prompt.endsWith(ORDER)) await norv('create_task', TASK);
      return 'Gut.';
    };
    const { call, speech } = await callServer({ script });
    const phone = call();
    await phone.next('turn-end');
    phone.say(ORDER);
    await phone.next('turn-end', ({ turn }) => turn === 1);
    // Set after the order was answered, so only the objection is slow. The task then tries to send
    // while these words are still being recognised, and has to wait for them.
    if (isOpen) speech.transcriptMs = 500;
    phone.say(words);
    if (isLast) phone.send({ type: 'hang-up' });
    // After a hang-up the words are recognised without a call, and the task must still get them.
    // In the open case, 50 ms leave most of the recognition ahead.
    if (isLast) await phone.closed;
    else if (isOpen) await sleep(50);
    else await phone.next('turn-end', ({ turn }) => turn === 2);
    isSaid.resolve();
    await expect.poll(() => answers).toEqual([expect.stringContaining(`- ${words}`)]);
  },
);

/**
 * Starts with "Halt" but must not end the agent's work, since the tests below expect its second
 * call to go through.
 */
const OBJECTION = 'Halt, nicht schicken!';
type Server = Awaited<ReturnType<typeof callServer>>;
type Calling = Server & { phone: ReturnType<Server['call']> };

const hangUp = async ({ engine, phone }: Calling) => {
  phone.send({ type: 'hang-up' });
  await phone.closed;
  // The call closes before its last words are sent, so a closed phone alone is not enough.
  await expect.poll(() => engine.lastWords.size, { interval: 5 }).toBe(0);
};
const object = async (phone: Calling['phone']) => {
  phone.say(OBJECTION);
  await phone.next('text', ({ text }) => text === OBJECTION);
};

// Each function brings the objection to the agent by another way while its order is held at
// `isSaid`.
it.each<[way: string, speak: (scene: Calling) => unknown]>([
  ['in the chat during the call', ({ engine, chat }) => engine.sendMessage(chat.id, OBJECTION)],
  [
    'right before hanging up',
    async (scene) => {
      await object(scene.phone);
      await hangUp(scene);
    },
  ],
  [
    'in the chat after the call',
    async (scene) => {
      // A bare farewell leaves nothing to send, so the objection reaches the agent through the
      // chat message alone.
      scene.phone.say('Danke, tschüss!');
      await hangUp(scene);
      scene.engine.sendMessage(scene.chat.id, OBJECTION);
    },
  ],
  [
    'in a new call',
    async (scene) => {
      await hangUp(scene);
      // A second call in the same chat. The order comes from the first one, whose answer goes on
      // without a voice.
      const phone = scene.call();
      await phone.next('turn-end');
      await object(phone);
    },
  ],
])('an agent reads an objection once before it gives work to anybody: one %s', async (_way, speak) => {
  const isSaid = deferred<void>();
  const answers: string[] = [];
  const script: MockScript = async ({ input, norv }) => {
    if (!isOrder(input)) return 'Gut.';
    await norv('commit', {});
    await isSaid.promise;
    // The same call twice: the first must be held back with the objection, and the second must
    // run, since the agent has read it by then.
    for (let nr = 0; nr < 2; nr++) answers.push(await norv('create_task', TASK));
    return 'Gut.';
  };
  const server = await callServer({ script });
  const phone = server.call();
  await phone.next('turn-end');
  phone.say(ORDER);
  await expect.poll(() => server.runtime.protocol.length, { interval: 5 }).toBe(1);
  await speak({ ...server, phone });
  isSaid.resolve();
  await expect.poll(() => answers).toHaveLength(2);
  expect(answers).toEqual([
    expect.stringMatching(`:\n- ${OBJECTION}\nDiese Aktion lief`),
    expect.stringMatching(/^Auftrag „/),
  ]);
});

it('ends with a "Stopp" what the last answer has started, and lets the agent ask about the rest', async () => {
  const script: MockScript = async ({ input, norv }) => {
    // The tasks do not end by themselves, so both are still running when the "Stopp" comes.
    if (input.tools?.approvalTool) await new Promise(() => {});
    // The end of the prompt becomes the title, such as "Stühle." for the second order. "Stopp!"
    // does not match and starts no task.
    const title = /(?:Rechnung|Stühle)\.$/.exec(input.prompt)?.[0];
    if (title) await norv('create_task', { ...TASK, title });
    return 'Gut.';
  };
  const { call, runtime } = await callServer({ script });
  const phone = call();
  await phone.next('turn-end');
  for (const [at, words] of ['Schick die Rechnung.', 'Bestell Stühle.', 'Stopp!'].entries()) {
    phone.say(words);
    await phone.next('turn-end', ({ turn }) => turn === at + 1);
  }
  // The prompt for the "Stopp" names both tasks: the one from the last answer has ended, while the
  // earlier one still runs, so the agent can ask about it.
  const prompt = runtime.runs.find((run) => run.prompt.endsWith('Stopp!'))?.prompt;
  expect(prompt).toContain('Damit endete auch im Hintergrund: „Stühle.“.');
  expect(prompt).toContain('Aus diesem Anruf läuft noch: „Rechnung.“.');
});

it('lets an agent in a chat read new messages before it hands an order over', async () => {
  const answers: string[] = [];
  const script: MockScript = async ({ input, norv }) => {
    // The colleague gets the order, too.
    if (!input.prompt.endsWith(ORDER) || answers.length > 0) return 'Gut.';
    // Arrives while the agent works on the order. `engine` and `chat` are declared further down,
    // which is fine because the script first runs after that.
    engine.sendMessage(chat.id, 'Ach, die hat er schon.');
    for (let call = 0; call < 2; call++) answers.push(await norv('hand_off', { to: 'Bo' }));
    return 'Gut.';
  };
  const { engine, chat } = await callServer({ script });
  // Bo must exist before the order is sent, because the script hands it over to that name.
  testAgent(engine.store, { name: 'Bo' });
  engine.sendMessage(chat.id, ORDER);
  await whenIdle(engine);
  expect(answers).toEqual([
    expect.stringMatching(/\n- Ach, die hat er schon\.\n.*lief deshalb noch nicht/),
    expect.stringMatching(/^Übergeben an Bo/),
  ]);
});
