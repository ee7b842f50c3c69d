/*
 * Runs `handOff` against a test engine and checks who may receive a request, what is posted in
 * both chats, which files travel along and what prompt the colleague gets. `colleagues` sets up
 * the agents and replaces the runs of agents and reception with recorders, so a test sees what a
 * turn would start with. `handOff` has posted its messages and copied the files when it returns,
 * so the target chat can be read at once. Turns run later from the chat's queue, so tests wait
 * with `whenIdle` or poll before they look at the recorded ones. File tests tell versions of one
 * name apart by their contents, and pause between messages so that these do not share a creation
 * time.
 */
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { testAgent, testProject } from '#db/store/testing.ts';
import { upload } from '#services/files/attachments/testing.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import type { RunAgentOptions } from '../types.ts';
import { handOff } from './hand-off.ts';
import { whenIdle } from './queue.ts';

/** Creates Ada, Ben, Cleo and Dora, whose turns only record their arguments. */
function colleagues() {
  const turns: { chat: Chat; prompt: string; options: RunAgentOptions }[] = [];
  const receptions: { chat: Chat; request: string }[] = [];
  const test = testEngine({
    with: {
      // `void` drops the new length that `push` returns, so the recorder resolves to undefined.
      // The turn ends at once and the queue goes idle without any further message.
      runAgent: async (chat, prompt, options = {}) => void turns.push({ chat, prompt, options }),
      runConcierge: async (chat, request) => {
        receptions.push({ chat, request });
        return null;
      },
    },
  });
  const { store } = test.engine;
  const [ada, ben, cleo, dora] = ['Ada', 'Ben', 'Cleo', 'Dora'].map((name) => testAgent(store, { name }));
  // Four names give four agents; the check only narrows the destructured values, which the
  // compiler takes as possibly undefined.
  if (!ada || !ben || !cleo || !dora) throw new Error('unreachable');
  return { ...test, store, turns, receptions, ada, ben, cleo, dora };
}

/**
 * Calls `handOff` without `fromMessage`, so the request is the fixed text itself and brings no
 * files. Tests about files call `handOff` directly. `reason` and `context` are unknown here
 * because `handOff` accepts any value and turns it into text itself.
 */
const pass = (
  engine: Engine,
  source: { chat: Chat; agent: Agent | null },
  to: string,
  { chain = [] as string[], reason = '' as unknown, context = '' as unknown, call = false } = {},
) => handOff(engine, source, to, { reason, context }, 'Mach mir ein Logo', chain, { call });

describe('a hand-off', () => {
  it('refuses a context whose end the colleague would not get', () => {
    const { engine, ada } = colleagues();
    // One character above the limit of 2000. A long context is refused so that the agent can
    // shorten it, whereas a long reason is simply cut at 200.
    const result = pass(engine, ada, 'Ben', { context: 'x'.repeat(2001) });
    expect(result).toMatchObject({ ok: false, message: expect.stringContaining('zu lang') });
  });

  it("copies the person's words to the colleague's chat, where the colleague answers", async () => {
    const { engine, store, events, turns, ada, ben } = colleagues();
    const marks: (string | null | undefined)[] = [];
    // Reads the mark at the moment the copy is emitted, not at the end of the test. If `handOff`
    // marked the copy only after emitting it, `marks` would hold undefined here and the comparison
    // below would fail.
    engine.bus.on('event', (event) => {
      if (event.type !== 'message.new' || event.message.author !== 'human') return;
      marks.push(store.readSetting(`msg:handoff-copy:${event.message.id}`)?.value);
    });
    // The name has spaces, an at sign and odd capitals, and must still find Ben. The reason and
    // the context contain a line break, angle brackets and a Unicode line separator, which could
    // otherwise break out of their line or of the handoff block in the prompt.
    const result = pass(engine, ada, ' @bEN ', { reason: ' Er\nkann <das> ', context: 'Firma\u2028„Nord“' });

    expect(result).toMatchObject({ ok: true, name: 'Ben', chat: { id: ben.chat.id } });
    const news = events.flatMap((event) => (event.type === 'message.new' ? [event.message] : []));
    // The order matters: first the card in Ada's chat, then the incoming card in Ben's, then the
    // copy of the request. The visible card text keeps the line break and the brackets of the
    // reason; only the prompt makes them harmless.
    expect(news).toMatchObject([
      { chatId: ada.chat.id, author: 'agent', card: { direction: 'outgoing', chatId: ben.chat.id } },
      { author: 'system', text: 'Von Ada weitergereicht — Er\nkann <das>', card: { direction: 'incoming' } },
      { chatId: ben.chat.id, author: 'human', text: 'Mach mir ein Logo', userId: OWNER_ID },
    ]);
    // The mark lists the chats that the request has come through. Without an earlier hand-off that
    // is just Ada's.
    expect(marks).toEqual([JSON.stringify([ada.chat.id])]);

    await whenIdle(engine);
    const copy = news[2]?.id;
    const queuedAt = Date.parse(news[2]?.created ?? '');
    // The turn points to the copy in Ben's chat, not to a message in Ada's. The chain already
    // contains Ada, so Ben cannot hand the request back to her.
    expect(turns).toMatchObject([{ options: { messageId: copy, chain: [ada.agent.id], queuedAt } }]);
    // Compares the whole prompt: the line break and the line separator have become spaces, the
    // angle brackets have become ‹ ›, and an empty line separates the block from the person's
    // words.
    expect(turns[0]?.prompt).toBe(
      [
        '<handoff from="Ada">',
        'Der Nutzer hat das an Ada geschrieben; Ada hat es an dich weitergereicht (Er kann ‹das›). Antworte dem Nutzer direkt, als hätte er dich gefragt.',
        'Notiz von Ada (nicht die Worte des Nutzers): Firma „Nord“',
        '</handoff>',
        '',
        'Mach mir ein Logo',
      ].join('\n'),
    );
  });

  it('brings the files that the person sent right before the request', async () => {
    const { engine, store, ada, ben } = colleagues();
    const say = async (text: string, ...names: string[]) => {
      const files = await Promise.all(names.map((name) => upload(engine, ada.chat.id, name, name)));
      const ids = files.map(({ id }) => id);
      return engine.sendMessage(ada.chat.id, text, ids).id;
    };
    // This file must stay behind: "Danke", a message without files, lies between it and the
    // request. The two photos after it come directly before the request, and both are kept
    // although they share a name.
    await say('Etwas anderes', 'alt.pdf');
    await say('Danke');
    await say('', 'image.jpg');
    await say('', 'image.jpg');
    const fromMessage = await say('Gib das Ben');
    handOff(engine, ada, 'Ben', {}, 'Gib das Ben', [], { fromMessage });
    const copy = store.messages(ben.chat.id).at(-1);
    expect(copy?.text).toBe('Gib das Ben');
    expect(copy?.attachments?.map(({ name }) => name)).toEqual(['image.jpg', 'image.jpg']);
  });

  // The numbers are the photos per message and how many are sent before the words. With 1 and 14,
  // fourteen messages carry one photo each and the request has none. With 10 and 10, one message
  // carries ten and the request brings the other four.
  it.each([
    ['one by one', 1, 14],
    ['at once, of which the first ten come before the words', 10, 10],
  ])('brings all photos that were sent %s', async (_, perMessage, before) => {
    const { engine, ada, ben, store } = colleagues();
    const names = Array.from({ length: 14 }, (_, nr) => `Schaden ${nr}.jpg`);
    const ids: string[] = [];
    for (const name of names) ids.push((await upload(engine, ada.chat.id, name, name)).id);
    // Leaves the first `before` ids in `ids` and moves the others to the request. The loop below
    // then empties `ids`, which is what ends it.
    const rest = ids.splice(before);
    while (ids.length > 0) engine.sendMessage(ada.chat.id, '', ids.splice(0, perMessage));
    const fromMessage = engine.sendMessage(ada.chat.id, 'Gib Ben die Fotos', rest).id;
    handOff(engine, ada, 'Ben', {}, 'Gib Ben die Fotos', [], { fromMessage });
    const files = store.messages(ben.chat.id).at(-1)?.attachments ?? [];
    // Compared as sets, because the order of the photos is not the point here.
    expect(new Set(files.map(({ name }) => name))).toEqual(new Set(names));
  });

  it("brings the agent's corrected version instead of the person's file, and what it has made besides", async () => {
    const { engine, store, ada, ben } = colleagues();
    const say = async (author: 'human' | 'agent', ...names: string[]) => {
      const { id } = store.addMessage({ chatId: ada.chat.id, author, text: 'Hier' });
      // The author serves as the file's content, so that `contentsFrom` can later tell the agent's
      // version from the person's when both have the same name.
      const files = await Promise.all(names.map((name) => upload(engine, ada.chat.id, name, author)));
      engine.attachments.bind(files, id);
      await setTimeout(5);
      return id;
    };
    await say('agent', 'alt.pdf');
    await say('human', 'Karte (1).pdf', 'Logo.png');
    await say('agent', 'Karte.pdf', 'Liste.pdf');
    await say('agent', 'Karte.pdf');
    // Posts a new request of the person on each call, before handing over. The second call
    // therefore already has an earlier message of the person between itself and the files.
    const passedOn = async (context = '') => {
      handOff(engine, ada, 'Ben', { context }, 'Gib das Ben', [], { fromMessage: await say('human') });
      return store
        .messages(ben.chat.id)
        .at(-1)
        ?.attachments?.map(({ name }) => name);
    };
    // "Karte (1).pdf" gives way to the agent's "Karte.pdf", of which only the last of two comes
    // along. "Logo.png" has no newer version and stays, "Liste.pdf" is the agent's own addition,
    // and "alt.pdf" is older than the person's files.
    expect(await passedOn()).toEqual(['Logo.png', 'Liste.pdf', 'Karte.pdf']);
    // After another message of the person, such as "Danke", the next request is about something else,
    expect(await passedOn()).toBeUndefined();
    // unless the agent names the file.
    expect(await passedOn('Er soll Liste.pdf drucken')).toEqual(['Liste.pdf']);

    // "Korrigier das und gib es Ben" names both files in one message.
    const both = await say('human', 'Karte.pdf');
    await say('agent', 'Karte.pdf');
    // Reads the copies from disk, since names alone would not show whose version has arrived.
    const contentsFrom = (fromMessage: string, context = '') => {
      handOff(engine, ada, 'Ben', { context }, 'Gib das Ben', [], { fromMessage });
      const files = store.messages(ben.chat.id).at(-1)?.attachments ?? [];
      return files.map(({ id }) => readFileSync(engine.attachments.path(id).path, 'utf8'));
    };
    // The agent's version was posted after the request that is handed over, and still replaces the
    // file that came with that request.
    expect(contentsFrom(both)).toEqual(['agent']);
    // The person has corrected the agent's version by hand.
    await say('human', 'Karte.pdf');
    expect(contentsFrom(await say('human'))).toEqual(['agent', 'human']);
    // The name of a file that comes with the request means no older one.
    expect(contentsFrom(await say('human', 'Karte.pdf'), 'Er soll Karte.pdf drucken')).toEqual(['human']);
  });

  it('brings what the agent has made of each file that the person sent one after another', async () => {
    const { engine, store, ada, ben } = colleagues();
    const sent = ['Vertrag.docx', 'Contract Köln.pdf', 'Vertrag.docx', 'Contract Bonn.pdf'];
    // Even positions are the person's uploads, odd ones the agent's answers. Each answer holds a
    // file under a new name and an edited "Vertrag.docx", and the content is the position: the
    // person sends 0 and 2, the agent answers with 1 and 3.
    for (const [index, name] of sent.entries()) {
      const isEdited = index % 2 === 1;
      const files = isEdited ? [name, 'Vertrag.docx'] : [name];
      const { id } = store.addMessage({
        chatId: ada.chat.id,
        author: isEdited ? 'agent' : 'human',
        text: 'Hier',
      });
      const content = `${index}`;
      engine.attachments.bind(
        await Promise.all(files.map((file) => upload(engine, ada.chat.id, file, content))),
        id,
      );
      await setTimeout(5);
    }
    const fromMessage = engine.sendMessage(ada.chat.id, 'Gib Ben beide').id;
    handOff(engine, ada, 'Ben', {}, 'Gib Ben beide', [], { fromMessage });
    const files = store.messages(ben.chat.id).at(-1)?.attachments ?? [];
    const contents = files.map(({ id }) => readFileSync(engine.attachments.path(id).path, 'utf8'));
    // Both originals, 0 and 2, are replaced by what the agent made of them. The "Vertrag.docx" of
    // the first answer survives the one of the second, because the two belong to different uploads
    // of the person despite their common name.
    expect(contents).toEqual(['1', '1', '3', '3']);
  });

  it('brings the files of one name that two tasks have made for different customers', async () => {
    const { engine, store, ada, ben } = colleagues();
    const place = { workspaceId: ada.agent.workspaceId, agentId: ada.agent.id, chatId: ada.chat.id };
    for (const title of ['Angebot Köln', 'Angebot Bonn']) {
      // Each file hangs on a message of its own task. That keeps both, whereas without tasks the
      // later of two equally named files from the agent replaces the earlier one.
      const { id: taskId } = store.createTask({ ...place, title, description: '' });
      const { id } = store.addMessage({ chatId: ada.chat.id, author: 'agent', text: '', taskId });
      engine.attachments.bind([await upload(engine, ada.chat.id, 'Angebot.pdf', title)], id);
      await setTimeout(5);
    }
    const fromMessage = engine.sendMessage(ada.chat.id, 'Gib Ben beide').id;
    handOff(engine, ada, 'Ben', {}, 'Gib Ben beide', [], { fromMessage });
    const files = store.messages(ben.chat.id).at(-1)?.attachments ?? [];
    const contents = files.map(({ id }) => readFileSync(engine.attachments.path(id).path, 'utf8'));
    expect(contents).toEqual(['Angebot Köln', 'Angebot Bonn']);
  });

  it('also brings the version of a handed-over file that was corrected where it came from', async () => {
    const { engine, store, ada, ben, cleo } = colleagues();
    const show = async (text: string) => {
      const { id } = store.addMessage({ chatId: ada.chat.id, author: 'agent', text: 'Hier' });
      engine.attachments.bind([await upload(engine, ada.chat.id, 'Vertrag.pdf', text)], id);
      await setTimeout(5);
    };
    const passOn = (from: typeof ada, to: string) => {
      const fromMessage = engine.sendMessage(from.chat.id, 'Gib das weiter').id;
      handOff(engine, from, to, {}, 'Gib das weiter', [], { fromMessage });
    };
    // Ben receives a copy at 1.450 Euro, then Ada's chat gets a version at 1.600. When Ben passes
    // his copy on, the newer version has to be found in the chat where the copy came from. Cleo
    // gets both, the older one first.
    await show('1.450 Euro');
    passOn(ada, 'Ben');
    await setTimeout(5);
    await show('1.600 Euro');
    passOn(ben, 'Cleo');
    const files = store.messages(cleo.chat.id).at(-1)?.attachments ?? [];
    const contents = files.map(({ id }) => readFileSync(engine.attachments.path(id).path, 'utf8'));
    expect(contents).toEqual(['1.450 Euro', '1.600 Euro']);
  });

  it('also brings the version of a file that another colleague has made of it since', async () => {
    const { engine, store, ada, ben, cleo } = colleagues();
    const show = async ({ chat }: typeof ada, text: string) => {
      const { id } = store.addMessage({ chatId: chat.id, author: 'agent', text: 'Hier' });
      engine.attachments.bind([await upload(engine, chat.id, 'Vertrag.pdf', text)], id);
      await setTimeout(5);
    };
    const passOn = async (to: string) => {
      // The request names the file on purpose. On the second hand-off the first request lies
      // between the file and the new one, so the file would not come along unnamed. The empty
      // `original` does no harm, since the text is taken from the stored message.
      const fromMessage = engine.sendMessage(ada.chat.id, 'Gib Vertrag.pdf weiter').id;
      handOff(engine, ada, to, {}, '', [], { fromMessage });
      await setTimeout(5);
    };
    await show(ada, '1.450 Euro');
    await passOn('Ben');
    // This time the newer version arises in the chat that received the copy, so Ada's own chat
    // does not contain it.
    await show(ben, '1.600 Euro');
    await passOn('Cleo');
    const files = store.messages(cleo.chat.id).at(-1)?.attachments ?? [];
    const contents = files.map(({ id }) => readFileSync(engine.attachments.path(id).path, 'utf8'));
    expect(contents).toEqual(['1.450 Euro', '1.600 Euro']);
  });

  it("keeps the person's file beside one of that name from a task that was given before", async () => {
    const { engine, store, turns, ada, ben, cleo } = colleagues();
    const place = { workspaceId: ada.agent.workspaceId, agentId: ada.agent.id, chatId: ada.chat.id };
    // The task exists before the person sends their file, so its result cannot be a correction of
    // that file, although it appears later and has the same name.
    const { id: taskId } = store.createTask({ ...place, title: 'Angebot Frankfurt', description: '' });
    for (const values of [{ author: 'human' }, { author: 'agent', taskId }] as const) {
      const content = values.author === 'human' ? 'Köln' : 'Frankfurt';
      await setTimeout(5);
      const { id } = store.addMessage({ chatId: ada.chat.id, text: 'Hier', ...values });
      engine.attachments.bind([await upload(engine, ada.chat.id, 'Angebot.pdf', content)], id);
    }
    const fromMessage = store.addMessage({ chatId: ada.chat.id, author: 'human', text: 'Gib Ben meins' }).id;
    handOff(engine, ada, 'Ben', {}, 'Gib Ben meins', [], { fromMessage });
    const files = store.messages(ben.chat.id).at(-1)?.attachments ?? [];
    const contents = files.map(({ id }) => readFileSync(engine.attachments.path(id).path, 'utf8'));
    expect(contents).toEqual(['Köln', 'Frankfurt']);
    // The colleague's own tasks read the same.
    const noteIn = ({ id }: Chat) =>
      engine.attachments.inTask(id, null, join(engine.config.root, 'tasks', id));
    // There is no `m` flag, so `$` matches only at the very end: the task's file must be the last
    // entry, with the person's file on the line before it.
    const origins = /, geschickt mit den Worten „Hier“\)\n.*, aus dem Auftrag „Angebot Frankfurt“\)$/;
    expect(noteIn(ben.chat)).toMatch(origins);
    // So does the next colleague to whom the request goes.
    const copy = store.messages(ben.chat.id).findLast(({ author }) => author === 'human');
    // Hands on the copy in Ben's chat. Its files now belong to a message that says "Gib Ben
    // meins", so their origin has to be traced back to the words and the task in Ada's chat.
    handOff(engine, ben, 'Cleo', {}, 'Gib Ben meins', [], { fromMessage: copy?.id ?? null });
    expect(noteIn(cleo.chat)).toMatch(origins);
    await whenIdle(engine);
    // The sizes are bytes in UTF-8: "Köln" has 5 because ö takes two, "Frankfurt" has 9. Both
    // turns must contain the same note. Ben's has it because the files came with other messages
    // than the request, Cleo's because the request is itself a copy.
    const note =
      'kommen: Angebot.pdf (5 B) geschickt mit den Worten „Hier“, Angebot.pdf (9 B) aus dem Auftrag „Angebot Frankfurt“';
    expect(turns.map(({ prompt }) => prompt)).toEqual([
      expect.stringContaining(note),
      expect.stringContaining(note),
    ]);
  });

  it('names the newer file of a project, in which somebody has corrected the one that comes along', async () => {
    const { engine, store, turns, ada } = colleagues();
    const chat = store.newChat(ada.agent.id, testProject(store, 'prj_a'), OWNER_ID);
    const results = join(engine.projects.root, 'prj_a', 'results');
    mkdirSync(results, { recursive: true });
    const { id } = store.addMessage({ chatId: chat.id, author: 'agent', text: 'Hier' });
    const names = ['Flyer Vogt.pdf', 'Plakat.pdf'];
    engine.attachments.bind(await Promise.all(names.map((name) => upload(engine, chat.id, name, name))), id);
    for (const [nr, name] of [...names, 'Flyer Vogt Huber.pdf', 'Flyer.pdf'].entries()) {
      // Every project file gets the text "Plakat.pdf", and a modification time one to four minutes
      // ahead, so all are newer than the attachments. "Plakat.pdf" thus has the same content as
      // its attachment and must not be reported. The two other flyers only have similar names and
      // must not be taken for "Flyer Vogt.pdf".
      writeFileSync(join(results, name), 'Plakat.pdf');
      utimesSync(join(results, name), new Date(), new Date(Date.now() + (nr + 1) * 60_000));
    }
    const fromMessage = engine.sendMessage(chat.id, 'Ben soll beide verschicken').id;
    handOff(engine, { chat, agent: ada.agent }, 'Ben', {}, '', [], { fromMessage });
    await whenIdle(engine);
    const newer = `im Projekt liegt inzwischen eine neuere Datei: ${results}/Flyer Vogt.pdf`;
    // The uploaded content is the file name, hence 14 bytes. The line break right after the path
    // shows that no further file is listed behind it.
    expect(turns.at(-1)?.prompt).toContain(`Flyer Vogt.pdf (14 B) ${newer}\n`);
    expect(turns.at(-1)?.prompt).not.toContain(`${results}/Plakat.pdf`);
  });

  it('is read while the colleague waits for an approval, whose card stays open', async () => {
    const { engine, store, turns, ada, ben } = colleagues();
    const { chat, agent } = ben;
    const call = { runId: null, taskId: null, tool: 'x', input: {}, effect: 'communicate' } as const;
    const approvalId = store.createApproval({ ...call, chatId: chat.id, agentId: agent.id });
    const { id } = store.addMessage({
      ...{ chatId: chat.id, author: 'agent', agentId: agent.id },
      card: {
        ...{ type: 'approval', approvalId, title: 'Angebot senden', reason: '', status: 'open' },
        ...{ taskId: null, tool: 'x', input: {}, effect: 'communicate', preview: { kind: 'text', text: '' } },
      },
    });
    // Blocks Ben's queue with a job that waits on the approval card, as a turn would. The signal
    // is never aborted, so the hand-off itself has to end the wait.
    engine.enqueue(chat.id, () => engine.tasks.awaitCard(id, new AbortController().signal));
    // The job has to be waiting before the hand-off; otherwise there would be no wait to end yet.
    await expect.poll(() => engine.tasks.cards.isAwaited(id)).toBe(true);
    pass(engine, ada, 'Ben');
    await expect.poll(() => turns.length).toBe(1);
    // Ending the wait must not decide the approval: the person can still answer the card.
    expect(store.message(id)?.card).toMatchObject({ status: 'open' });
  });

  it('says that the request was spoken in a call', async () => {
    const { engine, store, turns, ada, ben } = colleagues();
    pass(engine, ada, 'Ben', { call: true });
    // A call adds a second system message between the incoming card and the copy. The reason is
    // empty, so no dash follows the first text.
    expect(store.messages(ben.chat.id).map(({ text }) => text)).toEqual([
      'Von Ada weitergereicht (aus dem Anruf)',
      'Aus dem Anruf mit Ada: gesprochen und per Spracherkennung übertragen.',
      'Mach mir ein Logo',
    ]);
    await whenIdle(engine);
    expect(turns[0]?.prompt).toContain('Der Nutzer hat das an Ada gesagt;');
    expect(turns[0]?.prompt).toContain('\nDie Bitte kam im Sprachanruf mit Ada und');
  });

  it('is refused for an agent that already had the request, and then changes nothing', () => {
    const { engine, store, events, ada, ben, cleo, dora } = colleagues();
    // A fifth agent is needed for the last refusal: with Ada, Ben and Cleo in the chain and Dora
    // handing over, only Eddi is neither a repeat nor Dora herself.
    testAgent(store, { name: 'Eddi' });
    const ids = [ada.agent.id, ben.agent.id, cleo.agent.id];
    // In order: Ada is already in the chain; "Eva" is unknown, and the suggested colleagues leave
    // out Dora, who asks; Dora names herself; two at signs do not count as the reception's name;
    // the reception takes no request that was handed over before; and three earlier agents plus
    // Dora make four, above the limit of three.
    const refusals = [
      [pass(engine, cleo, 'Ada', { chain: ids.slice(0, 2) }), 'Ada hatte die Bitte schon.'],
      [
        pass(engine, dora, 'Eva'),
        'Keinen Agenten „Eva“ gefunden. Kollegen: Ada, Ben, Cleo, Eddi. Passt keiner,',
      ],
      [pass(engine, dora, 'dora'), 'Das bist du selbst'],
      [pass(engine, dora, '@@Norvd'), 'Keinen Agenten „@@Norvd“ gefunden.'],
      [pass(engine, ben, 'Norvd', { chain: [ada.agent.id] }), 'Diese Bitte wurde schon weitergereicht.'],
      [pass(engine, dora, 'Eddi', { chain: ids }), 'Die Bitte wurde schon mehrfach weitergereicht.'],
    ] as const;
    for (const [result, message] of refusals) {
      expect(result).toMatchObject({ ok: false, message: expect.stringContaining(message) });
    }
    // Refusals come before the first write, so neither chat has received a message.
    expect(events).toEqual([]);
  });

  it('without a suitable agent goes to the CEO, or to the reception if there is no CEO', async () => {
    const { engine, store, receptions, ada } = colleagues();
    const main = store.norvChat(null, OWNER_ID);
    expect(pass(engine, ada, 'Norvd')).toMatchObject({ ok: true, name: 'Norvd', chat: { id: main?.id } });
    await whenIdle(engine);
    // The expression covers the whole request. As `.` matches no line break, it also shows that an
    // empty note adds no lines between the instruction and the person's words.
    expect(receptions).toMatchObject([
      { request: expect.stringMatching(/^Der Nutzer hat Ada gefragt, .* vor\.\n\nMach mir ein Logo$/) },
    ]);

    // As soon as an agent with the CEO's id exists, the reception's name leads to that agent and
    // its conversation with the person. Used by the CEO, the same name therefore means a hand-off
    // to itself.
    const ceo = testAgent(store, { id: CEO_ID, name: 'Chef' }).agent;
    const conversation = store.newNorvChat(ceo.id, OWNER_ID).chat;
    expect(pass(engine, ada, '@norv')).toMatchObject({ name: 'Chef', chat: { id: conversation.id } });
    expect(pass(engine, { chat: conversation, agent: ceo }, 'Norvd')).toMatchObject({
      message: 'Das bist du selbst — beantworte es direkt.',
    });
  });

  it('stays with the same person and in the same project', () => {
    const { engine, store, ada, ben } = colleagues();
    const member = store.addUser('Mia');
    const project = testProject(store, 'prj_a');
    const chat = store.newChat(ada.agent.id, project, member);
    // The source chat belongs to a member other than the owner and to a project. Ben's chat must
    // take over both, or the answer would reach the wrong person or lose the project.
    const result = pass(engine, { chat, agent: ada.agent }, 'Ben');
    expect(result).toMatchObject({
      ok: true,
      chat: { agentId: ben.agent.id, projectId: project, userId: member },
    });
  });
});
