import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { putMessage, testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { setAgentPrivacy } from '#engine/agents/agents.ts';
import { endedSessionRef } from '#runtime/session-ref.ts';
import { chatsOfRequest, chatsOfTask } from '#services/approval/work-chats.ts';
import { upload } from '#services/files/attachments/testing.ts';
import { markdownToDocx } from '#services/office/docx/index.ts';
import { spreadsheetToXlsx } from '#services/office/xlsx/index.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { handOff } from '../chats/hand-off.ts';
import { whenIdle } from '../chats/queue.ts';
import { testEngine } from '../testing.ts';
import { closeWarm } from '../warm/warm-close.ts';
import { chatSystem } from './chat-system.ts';
import { EXCERPT_MESSAGES, sessionHistory } from './session-history.ts';
import { DONE, scripted, standInClaude, talkingChat } from './testing.ts';

it('an agent without a shell gets pictures, PDFs and the texts of all other files in its input', async () => {
  const { runtime, starts } = standInClaude();
  const { engine, chat, ask } = await talkingChat({ runtime });
  const { id: picture } = await upload(engine, chat.id, 'a.png', 'Bild', { mime: 'image/png' });
  const { id: pdf } = await upload(engine, chat.id, 'b.pdf', 'Dokument', { mime: 'application/pdf' });
  // In latin1 the ü is the single byte FC, which is not valid UTF-8. The expected `Müller;5`
  // further down therefore shows that the encoding is detected and converted.
  const { id: table } = await upload(engine, chat.id, 'c.csv', Buffer.from('M\xfcller;5', 'latin1'));
  // The filler comes to about 75,000 characters (15 × 5000), far more than the prompt takes from
  // one file. The notice date stands behind it, so it must be missing from the prompt and can be
  // found only in the text file that the prompt points to.
  const rent = markdownToDocx(
    `# Mietvertrag\n\n| Posten | Betrag |\n|---|---|\n| Kaltmiete | 850,50 € |\n\n${'Lange Klausel. '.repeat(5000)}\n\nKündigung zum 31.03.`,
  );
  const { id: contract } = await upload(engine, chat.id, 'Vertrag.docx', rent);
  const sheets = [
    {
      name: 'März',
      rows: [
        ['Müller', 412.5],
        ['Weiß', 7],
      ],
    },
  ];
  const list = spreadsheetToXlsx(sheets);
  const { id: sheet } = await upload(engine, chat.id, 'd.xlsx', list);
  // Plain text under an `.xlsx` name is not a ZIP archive, so extraction fails. The turn must
  // still run and say in the prompt that this file can't be read.
  const { id: broken } = await upload(engine, chat.id, 'e.xlsx', 'Tabelle');
  engine.sendMessage(chat.id, 'Was ist das?', [picture, pdf, table, sheet, contract, broken]);
  await whenIdle(engine);
  expect(engine.store.messages(chat.id).at(-1)?.text).toBe('Du schreibst „Was ist das?“.');

  const { content } = JSON.parse(starts()[0] ?? '').message;
  const base64 = (text: string) => Buffer.from(text).toString('base64');
  // `toMatchObject` also compares the length of an array, so there must be exactly three blocks:
  // the picture, the PDF and one text block that holds the question and the contents of the four
  // other files.
  expect(content).toMatchObject([
    { type: 'image', source: { media_type: 'image/png', data: base64('Bild') } },
    { type: 'document', source: { data: base64('Dokument') }, title: 'b.pdf' },
    { type: 'text', text: expect.stringContaining('\nMüller;5\n') },
  ]);
  const { text } = content[2];
  // Rows are numbered and decimals are written the German way, so 412.5 from the sheet becomes
  // `412,5`. Trailing digits are tolerated, but not another separator.
  expect(text).toMatch(/\(Inhalt als Text\)\n## Tabellenblatt „März“\n1: Müller \| 412,5\d*\n2: Weiß \| 7/);
  expect(text).toMatch(/# Mietvertrag\n[\s\S]*\| Kaltmiete ?\| 850,50 €\n/);
  expect(text).toContain('(Inhalt nicht lesbar: „Kein ZIP');
  expect(text).not.toContain('Kündigung zum');
  // The path runs up to a closing bracket at the end of a line. This works because `text` comes
  // from parsed JSON and has real line breaks.
  const [, path = ''] = /mehr davon als Text unter (.*)\)\n/.exec(text) ?? [];
  expect(readFileSync(path, 'utf8')).toContain('Kündigung zum 31.03.');
  // The same file is named relative to the work folder when a task gets it, with `.txt` appended
  // to the full name, so `Vertrag.docx` becomes `Vertrag.docx.txt`.
  const inTask = engine.attachments.inTask(chat.id, null, join(engine.daemonOptions.dataDir, 'task'));
  expect(inTask).toContain('— Inhalt als Text in attachments/Vertrag.docx.txt');

  // The spy is set after the first turn, so the single expected call is the `Read` of the second
  // one. That read must be allowed without leaving a card open for the person.
  const check = vi.spyOn(engine.chatRun, 'check');
  await ask(`Lies sie\n---\n#tool Read ${JSON.stringify({ file_path: path })}`);
  expect(check).toHaveBeenCalledOnce();
  expect(await check.mock.results[0]?.value).toMatchObject({ behavior: 'allow' });
  expect(engine.store.openCards(null)).toEqual([]);
});

it('an agent can search a long table from Excel, whose umlauts are in the encoding of Windows', async () => {
  const { runtime, starts } = standInClaude();
  const { engine, chat } = await talkingChat({ runtime });
  // 5000 rows of 18 characters make 90,000, so the row with Müller lies beyond the part that the
  // prompt shows.
  const rows = `${'00001;Weiß;48,50\r\n'.repeat(5000)}01900;Müller;1.250,50`;
  const { id } = await upload(engine, chat.id, 'Häuser.csv', Buffer.from(rows, 'latin1'));
  engine.sendMessage(chat.id, 'Was schuldet Müller?', [id]);
  await whenIdle(engine);
  // This searches the raw start, in which line breaks may still be escaped as JSON. The pattern
  // therefore stops at the first closing bracket instead of looking for a line end.
  const [, path = ''] = /mehr davon als Text unter ([^)]*)\)/.exec(starts()[0] ?? '') ?? [];
  // Comparing with the original string proves that the text file is complete, converted to UTF-8
  // and still has its `\r\n` line ends.
  expect(readFileSync(path, 'utf8')).toBe(rows);
});

it.each(['ended', 'lost'])(
  'an agent still knows the files of earlier messages after its session is %s',
  async (end) => {
    const { runtime, starts } = standInClaude();
    const { engine, chat, ask } = await talkingChat({ runtime });
    const { store } = engine;
    // Waits after each message, so that each one gets its own turn and the files belong to
    // earlier, answered messages when the last question comes.
    const send = async (text: string, ...files: [name: string, data: string | Uint8Array][]) => {
      const sent = await Promise.all(files.map(([name, data]) => upload(engine, chat.id, name, data)));
      const ids = sent.map(({ id }) => id);
      engine.sendMessage(chat.id, text, ids);
      await whenIdle(engine);
      return ids;
    };
    const [contract = ''] = await send('Der Vertrag', [
      'Vertrag.docx',
      markdownToDocx('Kaltmiete: 850,50 €'),
    ]);
    await send('Noch zwei', ['Alt.xls', 'x'], ['Konto.csv', 'Miete;900']);

    // The warm process has to go first. As long as it continues the session, `prepare` leaves out
    // the history, and with it the earlier files that are tested here.
    await closeWarm(engine, chat.id);
    if (end === 'lost') rmSync(process.env.FAKE_HOME ?? '', { recursive: true });
    else {
      store.setSessionRef(chat.id, endedSessionRef(store.sessionRef(chat.id) ?? ''));
      // An agent that had a shell needed no text of the file.
      rmSync(`${engine.attachments.path(contract).path}.txt`);
    }
    await ask('Wie hoch ist die Kaltmiete?');
    const last = starts().at(-1) ?? '';
    // A start is recorded either as JSON or as plain text, so both forms are reduced to the
    // prompt. The history with the files must come before the `---` and the new question after it.
    // The contract's rent must be there even in the case that has just deleted its text file, so
    // the text is extracted again.
    expect(last.startsWith('{') ? JSON.parse(last).message.content[0].text : last).toMatch(
      /^Bisheriger .*name="Konto.csv".*Miete;900.*"Alt.xls".* als \.xlsx .*"Vertrag.docx".*: 850,50 €.*---\n.*Wie hoch/s,
    );
  },
);

it('a new session lists the files that were sent long before its excerpt', async () => {
  const { engine, chat } = await talkingChat({ runtime: standInClaude().runtime });
  const contract = await upload(engine, chat.id, 'Vertrag.pdf', 'Kaltmiete');
  engine.attachments.bind([contract], putMessage(engine.store, chat.id, { text: 'Der Vertrag' }));
  // Exactly as many newer messages as the excerpt holds push the contract's message out of it.
  // With fewer, the file could appear just because its message is still quoted.
  for (let i = 0; i < EXCERPT_MESSAGES; i++) putMessage(engine.store, chat.id, { text: 'Danke' });
  const history = (tools: boolean) => sessionHistory(engine, chat.id, null, { tools, hasShell: false });
  expect(history(true)).toContain(`path="${engine.attachments.path(contract.id).path}"`);
  // Without tools the agent could not open the path, so the file is not listed.
  expect(history(false)).not.toContain('Vertrag.pdf');
});

it('the memory is searched for what the person has spoken', async () => {
  const { engine, chat } = await talkingChat({ runtime: standInClaude().runtime });
  const search = vi.spyOn(engine.memory, 'block');
  const { id } = await upload(engine, chat.id, '', 'Ton', { voice: true, durationMs: 4600 });
  // The transcript has to be stored before the message is sent, because `searchTextOf` reads it
  // from the attachment when the turn starts.
  engine.store.attachmentTranscript(id, 'Wann kommt Krause?', 'ok', null);
  engine.sendMessage(chat.id, '', [id]);
  await whenIdle(engine);
  expect(search.mock.calls.map(([text]) => text)).toEqual(['Wann kommt Krause?']);
});

it('the memory is searched for a handed-over request without the words around it', async () => {
  const { engine, chat, agent } = await talkingChat({ runtime: standInClaude().runtime });
  testAgent(engine.store, { name: 'Ben' });
  const search = vi.spyOn(engine.memory, 'block');
  const note = { reason: 'Ben macht die Rechnungen', context: 'Krause ist der Maler' };
  expect(handOff(engine, { chat, agent }, 'Ben', note, 'Was kostet er?', [], {})).toMatchObject({ ok: true });
  await whenIdle(engine);
  // The request and its context are joined line by line, while the reason for the hand-over stays
  // out. One entry in the list also means that the hand-over causes a single search.
  expect(search.mock.calls.map(([text]) => text)).toEqual(['Was kostet er?\nKrause ist der Maler']);
});

it('an agent reads how a request has changed where the person made it, once they answer its question', async () => {
  const { runtime, starts } = standInClaude();
  const { engine, chat, agent } = await talkingChat({ runtime });
  const { chat: other } = testAgent(engine.store, { name: 'Ben' });
  for (const request of ['Schreib Kurz', 'Montag um 9']) {
    const fromMessage = putMessage(engine.store, chat.id, { text: request });
    handOff(engine, { chat, agent }, 'Ben', { reason: 'Er schreibt das' }, request, [], { fromMessage });
    await whenIdle(engine);
  }
  // Splitting at a text gives two parts when it occurs exactly once. So the request is not told a
  // second time as something the person has also written.
  expect(starts().at(-1)?.split('Montag um 9')).toHaveLength(2);
  // Timestamps have a resolution of one millisecond. The pause keeps the correction from sharing
  // its time with the hand-over before it.
  await setTimeout(5);
  putMessage(engine.store, chat.id, { text: 'Lieber Dienstag' });
  engine.sendMessage(other.id, 'kurz@kunde.example');
  await whenIdle(engine);
  expect(starts().at(-1)).toMatch(/noch geschrieben\. .*: \(an \w+\) Lieber Dienstag.*kurz@kunde/s);
  expect(starts().at(-1)?.split('Lieber Dienstag')).toHaveLength(2);
});

it("an agent reads how a colleague's part has changed before the person has the whole sent", async () => {
  const { runtime, starts } = standInClaude();
  const { engine, chat, agent } = await talkingChat({ runtime });
  const { chat: other, agent: ben } = testAgent(engine.store, { name: 'Ben' });
  const friday = engine.now().getTime() - 3 * 24 * 60 * 60_000;
  const say = (chatId: string, second: number, values: object) =>
    putMessage(engine.store, chatId, {
      created: new Date(friday + second * 1000).toISOString(),
      ...values,
    });
  // The task is already done, yet what the person wrote in Ben's chat afterwards must still reach
  // the agent that delegated it.
  const taskId = testTask(engine.store, ben.id, other.id, { status: 'done', delegatedBy: agent.id });
  say(chat.id, 1, { text: 'Mach ein Angebot, Ben rechnet das Material' });
  say(chat.id, 2, { author: 'agent', agentId: agent.id, taskId, card: { type: 'task', taskId } });
  for (const second of [3, 4, 5]) say(chat.id, second, { text: 'Ist es fertig?' });
  say(other.id, 6, { text: 'Doch Gold' });
  say(other.id, 7, { text: '2 m²', taskId });
  engine.sendMessage(chat.id, 'Schick es raus');
  await whenIdle(engine);
  // Both of Ben's messages are expected, the one tied to the task and the one without a `taskId`,
  // in the order in which they were written.
  expect(starts().at(-1)).toMatch(
    /noch geschrieben\. .*: \(an Ben\) Doch Gold.*: \(an Ben\) 2 m².*Schick es raus/s,
  );
});

it("an agent in a project also reads what people have written to a colleague's chat outside the project", async () => {
  const { engine, agent } = await talkingChat();
  const { store } = engine;
  const { chat: outside, agent: ben } = testAgent(store, { name: 'Ben' });
  const project = testProject(store, 'prj_garden');
  const { id: chat } = store.newChat(agent.id, project, OWNER_ID);
  const { id: part } = store.newChat(ben.id, project, OWNER_ID);
  const taskId = testTask(store, ben.id, part, { status: 'done', delegatedBy: agent.id });
  putMessage(store, chat, { text: 'Ben rechnet das Angebot, schick es um 14 Uhr' });
  putMessage(store, chat, { author: 'agent', agentId: agent.id, taskId, card: { type: 'task', taskId } });
  expect(chatsOfRequest(engine, chat, null)).toEqual([chat, part, outside.id]);
  setAgentPrivacy(engine, ben.id, { incognito: true }, OWNER_ID);
  // Incognito removes both of Ben's chats, including the one inside the project where the
  // delegated part was done.
  expect(chatsOfRequest(engine, chat, null)).toEqual([chat]);
});

it('an agent reads what people have changed in its round, before it sends something from its own chat', async () => {
  const { runtime, starts } = standInClaude();
  const { engine, chat, agent } = await talkingChat({ runtime });
  const mia = engine.store.addUser('Mia');
  const round = testRound(engine.store, OWNER_ID, [mia], [agent.id]);
  const say = (chatId: string, daysAgo: number, text: string, userId?: string) => {
    const created = new Date(engine.now().getTime() - daysAgo * 24 * 60 * 60_000).toISOString();
    putMessage(engine.store, chatId, { text, created, ...(userId && { userId }) });
  };
  // This older message in the agent's own chat comes a day before Mia's in the round, so hers is
  // news from the chat's point of view.
  say(chat.id, 3, 'Hallo');
  say(round, 2, 'Es sind drei Masten', mia);
  engine.sendMessage(chat.id, 'Schick das Angebot raus');
  await whenIdle(engine);
  expect(starts().at(-1)).toMatch(
    /noch geschrieben\. .*: \(an die Runde ‚Runde‘\) Mia: Es sind drei Masten.*Schick das Angebot raus/s,
  );
  // Also while the mail's card waits.
  expect(chatsOfRequest(engine, chat.id, null)).toEqual([chat.id, round]);
  const given = testTask(engine.store, agent.id, chat.id, { delegatedBy: CEO_ID });
  // A task that the agent got from the CEO leads to the same round, although no person wrote the
  // request in this chat.
  expect(chatsOfTask(engine, engine.store.task(given)!)).toContain(round);
});

it('an agent opens a picture itself that its running process cannot take', async () => {
  const { runtime, starts } = standInClaude();
  const { engine, chat, ask } = await talkingChat({ runtime });
  const picture = await upload(engine, chat.id, 'a.png', 'Bild', { mime: 'image/png' });
  // Binds the picture to a stored message without starting a turn. The next question then picks it
  // up as part of an unanswered message.
  engine.attachments.bind([picture], putMessage(engine.store, chat.id, { text: 'Schau' }));
  await ask('Und?');
  const { content } = JSON.parse(starts()[0] ?? '').message;
  // `toEqual` allows no further block, so the picture is not passed along. The prompt gives its
  // path instead and must not claim that it is attached directly.
  expect(content).toEqual([{ type: 'text', text: expect.stringContaining('Werkzeugen unter path öffnen') }]);
  expect(content[0].text).not.toContain('direkt bei');
});

it('an agent knows in its own chat which skills work only in tasks', async () => {
  const { engine, chat, agent } = await talkingChat({ runtime: standInClaude().runtime });
  // Replaces the skill lookup so that the same agent has a skill for the owner and none for Mia.
  // What the prompt says must depend on the person.
  engine.skills.namesFor = (_agentId, person) => (person === 'usr_owner' ? ['Angebote'] : []);
  const gate = engine.chatRun.gate(agent, chat, () => null);
  const system = (person: string, withTools = true) =>
    chatSystem(engine, agent, chat, person, null, null, withTools ? gate : null);
  expect(system('usr_owner')).toContain('„Angebote“. Sie wirken nur in Aufträgen im Hintergrund');
  // "Mach das als Auftrag" alone would tell the CEO nothing.
  expect(system('usr_owner')).toContain('der Bitte selbst im Wortlaut als context');
  expect(system('usr_mia')).not.toContain('Deine Skills');
  // Without tools, the agent starts the task itself.
  expect(system('usr_owner', false)).not.toContain('Deine Skills');
});

it('an agent with several people knows that it finds nothing of what it has done for the others', async () => {
  const { engine, chat, agent } = await talkingChat({ runtime: standInClaude().runtime });
  // Built anew on each call, so the same chat can be compared before and after the second person
  // joins.
  const system = () => chatSystem(engine, agent, chat, 'usr_owner', null, null, null);
  const told = 'heißt „nichts gefunden“ also nicht „nicht geschehen“';
  expect(system()).not.toContain(told);
  engine.store.addUser('Mia');
  expect(system()).toContain(told);
});

it('an agent in a round promises to work in a browser only if there are computers', async () => {
  const { engine, chat, agent } = await talkingChat({ runtime: standInClaude().runtime });
  const system = () => chatSystem(engine, agent, chat, 'usr_owner', null, null, null);
  const promise = 'einem Browser, dem der Nutzer live zusehen kann';
  expect(system()).not.toContain(promise);
  expect(system()).toContain('statt es zu versprechen');
  // The prompt is assembled from the engine's current state, so setting the computers afterwards
  // is enough to turn the advice against promising into the promise.
  engine.computer = new FakeComputers();
  expect(system()).toContain(promise);
});

it('Codex gets only pictures that are mounted in its container', async () => {
  const claude = { ...scripted([DONE]), name: 'claude-cli' } as const;
  const codex = { ...scripted([DONE]), name: 'codex-cli', attachments: { image: true, pdf: false } } as const;
  // Claude is the default runtime and Codex an additional one. The agent's `harness` decides that
  // the turn runs on Codex.
  const { engine } = testEngine({
    runtime: claude,
    with: { moreRuntimes: { codex }, computer: new FakeComputers() },
  });
  const { chat } = testAgent(engine.store, { harness: 'codex' });
  const picture = { mime: 'image/png' };
  // Both pictures are of a kind that Codex supports, but the second belongs to a round. `prepare`
  // drops attachments without an `anchor` for Codex, so `a.png` alone is passed, and the prompt
  // tells the agent to create a task for a file it can't open.
  const attachments = [
    await upload(engine, chat.id, 'a.png', 'a', picture),
    await upload(engine, testRound(engine.store, 'usr_owner'), 'b.png', 'b', picture),
  ];
  await engine.runAgent(chat, 'Schau', { attachments });
  expect(codex.runs).toMatchObject([{ attachments: [{ name: 'a.png' }] }]);
  expect(codex.runs[0]?.prompt).toContain('leg einen Auftrag an, der die Datei beim Namen nennt');
});
