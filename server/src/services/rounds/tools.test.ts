/*
 * Plays whole rounds through the engine and checks what an agent's tool calls leave behind:
 * created tasks, system messages, notes, a colleague's next prompt, and the answer that goes back
 * to the calling agent. In most tests askingScene runs a callback inside Paula's first post, and a
 * person's message or a wake-up sets that post off. The posts run in a queue, so the checks have
 * to come after whenIdle. Started tasks are recorded as argument lists, which tells a task that
 * began at once from a mere request.
 */
import type { Level } from '@norv/shared/records/agent';
import { expect, it, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { storeTasks } from '#engine/tools/testing.ts';
import { createCommitment } from '#engine/wake/commitments.ts';
import { addMember } from './members.ts';
import { updateRound } from './setup.ts';
import { roundScene, type UseTool } from './testing.ts';

const REQUEST = { to: 'Emil', title: 'Angebote', description: 'Drei Angebote', reason: 'Emil kennt Firmen' };

/** A round in which Paula uses her tools once. All other agents only answer. */
function askingScene(use: (tool: UseTool) => Promise<unknown>, levels: Record<string, Level> = {}) {
  // Paula can get more than one turn. The flag is set before the callback is awaited, so a
  // callback that throws is not run again either.
  let used = false;
  const scene = roundScene(
    async (name, _prompt, tool) => {
      if (name === 'Paula' && !used) {
        used = true;
        await use(tool);
      }
      return `${name} hier`;
    },
    { agents: ['Paula', 'Emil', 'Ida'] },
  );
  const { store } = scene.engine;
  for (const [name, level] of Object.entries(levels)) {
    store.updateAgent(scene.agents[name]?.id ?? '', { level });
  }
  // Each entry of created is the argument list of one tasks.create call, in the order in which
  // startTask passes it.
  return { ...scene, created: storeTasks(scene.engine) };
}

it("starts a trusted colleague's task for the asking agent, using the current levels", async () => {
  let answer = '';
  const { engine, store, chatId, agents, write, notes, created } = askingScene(async (use) => {
    // The level changes after the round's tools were created.
    store.updateAgent(agents.Emil?.id ?? '', { level: 'L2' });
    // The blanks, the @ and the mixed case must not keep findColleague from matching Emil. The raw
    // title has 155 characters.
    answer = await use('request_task', { ...REQUEST, to: ' @eMIL ', title: `Ein  ${'x'.repeat(150)}` });
  });
  const asked = write('@Paula los');
  await whenIdle(engine);
  const [task] = created;
  // The double blank becomes one, then the title is cut at 120 characters: 4 for "Ein " and 116 x.
  const title = `Ein ${'x'.repeat(116)}`;
  expect(task).toEqual([
    expect.objectContaining({ id: agents.Emil?.id }),
    chatId,
    { title, description: 'Drei Angebote' },
    asked.id,
    expect.stringMatching(/^\[.*\] Olga: @\[Paula\]/),
    { by: agents.Paula?.id, sourceChatId: chatId, sourceMessage: asked.id },
    expect.objectContaining({ chain: [] }),
  ]);
  expect(answer).toMatch(/^Auftrag „Ein x+“ für Emil gestartet .*höchstens mit deiner Stufe \(L1\)/);
  // A note quotes at most 80 characters of the title: 4 for "Ein ", 75 x, and the ellipsis as the
  // last one.
  expect(notes()).toContain(`Paula → Auftrag für Emil: Ein ${'x'.repeat(75)}…`);
  const taskId = store.tasksForChat(chatId)[0]?.id;
  expect(store.task(taskId ?? '')?.delegatedBy).toBe(agents.Paula?.id);
});

it('asks any other colleague, whose next prompt has the whole description', async () => {
  // 7 + 300 × 18 = 5407 characters, which is below the limit of 15,000 and still long enough to
  // reveal a shortened quote.
  const description = `Anfang ${'Zeile mit Inhalt. '.repeat(300)}`;
  const answers: string[] = [];
  const { engine, write, prompts, created, said, store, chatId } = askingScene(async (use) => {
    // One character over the limit. The refusal comes before anything is written, so only the
    // second call leaves a request in the round.
    expect(await use('request_task', { ...REQUEST, description: 'x'.repeat(15_001) })).toContain('zu lang');
    answers.push(await use('request_task', { ...REQUEST, description }));
  });
  write('@Paula los');
  await whenIdle(engine);
  expect(created).toEqual([]);
  expect(answers[0]).toMatch(/^Bitte an Emil gestellt \(Emil steht auf L1, da startet nichts direkt\)/);
  // requestTask trims the description, so the blank after the last sentence is gone in the message
  // and in the prompt.
  const whole = description.trimEnd();
  expect(store.messages(chatId).find(({ author, card }) => author === 'system' && !card)?.text).toBe(
    `Paula bittet Emil um Hilfe: „Angebote“ — Emil kennt Firmen\n\n${whole}`,
  );
  // The request is both a message in the round and the reason for Emil's turn, but it must give
  // him one turn, not two.
  expect(prompts('Emil')).toHaveLength(1);
  expect(prompts('Emil')[0]).toContain(whole);
  expect(prompts('Emil')[0]).toMatch(/Paula bittet dich um einen Auftrag: „Angebote“\. Entscheide selbst/);
  expect(said().at(-1)).toBe('Emil: Emil hier');
});

it('replaces mentions by names in texts for people', async () => {
  const scene = askingScene(async (use) => {
    const ida = scene.at('Ida');
    const request = { title: `Für ${ida}`, description: `Frag ${ida}`, reason: `${ida} fehlt` };
    await use('request_task', { ...REQUEST, ...request });
    await use('close_round', { summary: `Dank an ${ida}`, results: [`${ida} zieht um`] });
    await use('group_pass', { reason: `warte auf ${ida}` });
  });
  const { engine, store, chatId, agents, write, notes } = scene;
  // roundTools offers close_round only to the lead of a round in work mode, so both have to be set
  // before Paula's post begins.
  updateRound(engine, chatId, { mode: 'work', goal: 'Umziehen', leadId: agents.Paula?.id });
  write('@Paula los');
  await whenIdle(engine);
  const messages = store.messages(chatId);
  expect(messages.find(({ author, card }) => author === 'system' && !card)?.text).toBe(
    'Paula bittet Emil um Hilfe: „Für @Ida“ — @Ida fehlt\n\nFrag @Ida',
  );
  expect(messages.find(({ card }) => card?.type === 'round-result')?.card).toMatchObject({
    summary: 'Dank an @Ida',
    results: ['@Ida zieht um'],
  });
  expect(notes()).toContain('Paula passt: warte auf @Ida');
});

it('archives the answers to a question, but nothing for an agent that passes', async () => {
  // Paula's script returns the tool's answer as her text. That text must not reach the archive
  // either.
  const { engine, write, notes } = roundScene((name, _prompt, use) =>
    name === 'Paula' ? use('group_pass') : 'Am Montag',
  );
  const archived = vi.spyOn(engine.memory, 'indexPass');
  write('@Paula @Emil wann kommt der Wagen?');
  await whenIdle(engine);
  expect(notes()).toContain('Paula passt');
  // The question is archived as well, so the calls are narrowed to messages by agents.
  const answers = archived.mock.calls.filter(([, , { author }]) => author === 'agent');
  expect(answers.map(([, , answer]) => answer.text)).toEqual(['Am Montag']);
});

it('starts no task from a wake-up, whatever the level', async () => {
  let answer = '';
  const { engine, chatId, agents, created, prompts } = askingScene(
    async (use) => {
      answer = await use('request_task', REQUEST);
    },
    { Emil: 'L3' },
  );
  // requestTask looks at the wake-up before it looks at the level, so Emil's L3 does not help: he
  // gets a turn instead of a task.
  engine.groups.wake(chatId, agents.Paula?.id ?? '', 'Zeit', () => {});
  await whenIdle(engine);
  expect(answer).toMatch(/^Bitte an Emil gestellt \(aus einem Weckruf startet nichts direkt\)/);
  expect(created).toEqual([]);
  expect(prompts('Emil')).toHaveLength(1);
});

it('remembers in each task on whose word its agent acts, until a person asks', async () => {
  const ask = (use: UseTool) => use('request_task', REQUEST);
  const order = (use: UseTool) => use('create_task', { title: 'Mail', description: 'Schick die Liste' });
  // All agents share this list, and each turn takes the next entry: Paula asks, Emil mentions Ida,
  // Ida and then Emil create a task. The fifth entry is Emil's answer to a person. With the last
  // two, Paula asks again and Emil acts on the ended task. Later turns say nothing.
  const posts = [ask, () => '@Ida schick die Liste', order, order, order, ask, order];
  const scene = roundScene((_name, _prompt, use) => posts.shift()?.(use) ?? '', {
    agents: ['Paula', 'Emil', 'Ida'],
  });
  const { engine, store, chatId, agents, picks, write } = scene;
  const { Paula, Emil, Ida } = agents;
  const chat = store.chat(chatId);
  if (!Paula || !Emil || !Ida || !chat) throw new Error('unreachable');
  const created = storeTasks(engine);
  // Emptying the list makes each call return only the tasks created since the previous one.
  const flags = () => created.splice(0).map(([agent, , , , , , origin]) => [agent.name, origin]);

  // Paula has promised something while she handled a colleague's result.
  const promise = { what: 'Ich frage Emil', when: engine.now().toISOString() };
  const { commitment } = createCommitment(engine, Paula, chat, promise, 'agent', {
    flags: { handBack: true },
  });
  // The moderator's choice gives Emil a second turn after Ida's, in which he creates his own task.
  picks.push({ next: ['Emil'] });
  engine.fulfillCommitment(commitment?.id ?? '');
  await whenIdle(engine);
  // The chain grows with each agent that has spoken: Ida acts on the word of Paula and Emil, and
  // Emil's later task has Ida in it, too. The flag from the commitment stays set all the way.
  expect(flags()).toEqual([
    ['Ida', expect.objectContaining({ handBack: true, chain: [Paula.id, Emil.id] })],
    ['Emil', expect.objectContaining({ handBack: true, chain: [Paula.id, Emil.id, Ida.id] })],
  ]);

  write('@Emil schick die Liste');
  await whenIdle(engine);
  expect(flags()).toEqual([['Emil', expect.objectContaining({ handBack: false, chain: [] })]]);

  // From L2 on, Paula's request starts a task directly, so there is a delegated task that can end.
  store.updateAgent(Emil.id, { level: 'L3' });
  write('@Paula los');
  await whenIdle(engine);
  const [task] = store.tasksForChat(chatId).filter(({ delegatedBy }) => delegatedBy === Paula.id);
  if (!task) throw new Error('No task for Emil');
  // Drops the record of the delegated task itself. Only what Emil creates after its end is of
  // interest.
  flags();
  engine.groups.taskEnded({ ...task, status: 'done' });
  await whenIdle(engine);
  expect(flags()).toEqual([['Emil', expect.objectContaining({ chain: [Paula.id] })]]);
});

it('answers malformed calls with a reason and writes nothing into the round', async () => {
  const answers: string[] = [];
  const { engine, agents, store, chatId, write } = askingScene(async (use) => {
    const ask = async (args: object) => answers.push(await use('request_task', { ...REQUEST, ...args }));
    // A missing name is read as empty text, and a list with one name as that name, so both end in
    // the answer that lists the colleagues.
    await ask({ to: undefined });
    await ask({ to: ['Bert'] });
    await ask({ to: 'ida' });
    await ask({ to: 'Paula' });
    await ask({ title: null });
    await ask({ description: ' ' });
    // An archived agent is still listed in the round, so findColleague finds Emil by the id in the
    // mention. The refusal comes from the check after it.
    store.archiveAgent(agents.Emil?.id ?? '');
    await ask({ to: `@[Emil](${agents.Emil?.id})` });
  });
  addMember(engine, chatId, testAgent(store, { name: 'Ida' }).agent.id);
  // Counted after Ida has joined, so that a line about her joining is not taken for a request.
  const before = store.messages(chatId).length;
  write('@Paula los');
  await whenIdle(engine);
  // Both Idas are listed with their ids, and Paula, who asks, is left out. The end anchor would
  // reveal any further name.
  const colleagues = /Emil \(agt_\w+\), Ida \(agt_\w+\), Ida \(agt_\w+\)$/.source;
  expect(answers).toEqual([
    expect.stringMatching(`^„“ ist nicht in dieser Runde. Kollegen hier: ${colleagues}`),
    expect.stringMatching(`^„Bert“ ist nicht in dieser Runde. Kollegen hier: ${colleagues}`),
    expect.stringMatching(`^„ida“ gibt es mehrmals in der Runde — nimm die ID: ${colleagues}`),
    'Das bist du selbst — eigene Arbeit legst du mit create_task an.',
    'title und description fehlen — der Kollege sieht nur, was du hier mitgibst.',
    'title und description fehlen — der Kollege sieht nur, was du hier mitgibst.',
    'Emil gibt es nicht mehr.',
  ]);
  const lines = store.messages(chatId).slice(before);
  expect(lines.filter(({ author, card }) => author === 'system' && !card)).toEqual([]);
});
