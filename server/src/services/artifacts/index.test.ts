/*
 * Tests how artifacts are saved, revised, read, renamed, deleted and moved, and how files of a
 * task's result become pages. The tests run against a test engine and look at what a save leaves
 * behind: files in the work folder, records in the store, cards in the chat and events. A call of
 * scene builds a new engine with two agents, and result adds a task with files on top of it. Most
 * saves rely on the defaults of scene, so a test names only the input that matters to it.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import type { LiveSchema } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, expect, it, vi } from 'vitest';
import { testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { setMembers } from '#services/live/members.ts';
import { sharedFolder } from './files.ts';
import { removeArtifact, renameArtifact } from './manage.ts';
import { MARKDOWN_TOO_COMPLEX, MarkdownPages } from './markdown/index.ts';
import { markdownAsPage } from './markdown/testing.ts';
import { detectKind } from './save-rules.ts';
import { EXTERNAL_ARTIFACT_REFUSED, type SaveInput } from './types.ts';

/**
 * The dataset has no writable setting, which lets a later test tell whether an earlier setting was
 * kept.
 */
const SCHEMA: LiveSchema = { datasets: { karten: {} } };
const html = (text: string) => `<!doctype html><p>${text}</p>`;

// One test replaces a method on the prototype of MarkdownPages. Without this, the replacement
// would also affect the engines of later tests.
afterEach(() => vi.restoreAllMocks());

/** Creates two agents, Ada and Ben, with their chats. `save` saves an artifact for either of them. */
function scene() {
  const test = testEngine();
  const { engine } = test;
  const { store, artifacts } = engine;
  const ada = testAgent(store);
  const ben = testAgent(store, { name: 'Ben' });
  // An empty input saves the page Plan with the text 1, so repeating it means saving the same
  // content again. The input is spread last, so even an explicit undefined replaces a default.
  const saveAs =
    ({ agent, chat }: typeof ada) =>
    (input: Partial<SaveInput>, location = { chatId: chat.id, taskId: null as string | null }) =>
      artifacts.save(agent.id, location, { title: 'Plan', content: html('1'), ...input });
  // Messages without a card are dropped, so the list shows the cards in the order of the messages.
  const cards = (chatId = ada.chat.id) => store.messages(chatId).flatMap(({ card }) => card ?? []);
  const work = engine.config.keyWorkDir(ada.agent.id);
  return { ...test, store, artifacts, ada, ben, save: saveAs(ada), saveAsBen: saveAs(ben), cards, work };
}

it('makes one artifact with two versions of two Markdown texts that are saved at the same time', async () => {
  const { store, artifacts, save, cards, work, eventsOf } = scene();
  // In a replacement string, $& stands for the matched text. The second text would come out
  // changed if it were inserted into the page that way.
  const texts = ['# Erster', 'Zweiter $& Text'] as const;
  // The second save starts before the first has finished. Both must still end up in the same
  // artifact.
  const [first] = await Promise.all([save({ content: texts[0] }), save({ content: texts[1] })]);
  const { id } = first.artifact;
  expect(store.artifacts()).toMatchObject([{ id, version: 2, kind: 'html', title: 'Plan' }]);
  expect(readdirSync(join(work, 'artifacts', id)).sort()).toEqual(['v1.html', 'v2.html']);
  const saved = [artifacts.read(id, 1).content, artifacts.read(id).content];
  // Either text may become version 1, so both sides are sorted before they are compared.
  expect(saved.sort()).toEqual(texts.map((text) => markdownAsPage('Plan', text)).sort());
  expect(cards()).toMatchObject([{ version: 1 }, { version: 2 }]);
  expect(eventsOf('artifact.updated')).toHaveLength(2);
});

// Each row holds the input, the status and the message. The second one has 1,000,001 characters
// but 2,000,001 bytes, because ä takes two bytes in UTF-8. It exceeds the limit by one byte, which
// shows that bytes are counted.
it.each([
  [{ content: ' \n' }, 400, 'Leerer Inhalt'],
  [{ content: `${'ä'.repeat(1_000_000)}a` }, 413, 'Zu groß (2000 kB, max. 2 MB)'],
  [{ title: ' ' }, 400, 'Titel fehlt'],
  [{ artifactId: 'art_fremd' }, 404, 'Kein Artefakt „art_fremd“ gefunden, an dem du mitwirkst.'],
  [{ live: true }, 400, 'Für ein Live-Artefakt fehlt schema.'],
  [{ live: false, schema: SCHEMA }, 400, 'live false und schema widersprechen sich — eins von beiden.'],
  [{ kind: 'markdown' as const, schema: SCHEMA }, 400, 'Live geht nur bei HTML-Seiten.'],
])('refuses %o and leaves nothing behind', async (input, status, message) => {
  const { save, cards, work, events } = scene();
  // Setting up the scene may already cause events, so only those after this point count.
  const before = events.length;
  await expect(save(input)).rejects.toMatchObject({ status, message });
  expect([cards(), events.length - before, existsSync(join(work, 'artifacts'))]).toEqual([[], 0, false]);
});

it("finds the agent's own page by its title, ignoring case, and writes only what has changed", async () => {
  const { save, cards } = scene();
  await save({});
  // The same title and content write nothing, which is why only two cards exist further down.
  expect(await save({})).toMatchObject({ unchanged: true, created: false });
  // The content is the same as before, but the new spelling of the title is enough for version 2.
  // White space around the title and within the description of the change is tidied.
  expect(await save({ title: ' PLAN ', change: ' neuer\n Titel ' })).toMatchObject({
    unchanged: false,
    artifact: { version: 2, title: 'PLAN' },
  });
  expect(cards()).toHaveLength(2);
  expect(cards()[1]).toMatchObject({ title: 'PLAN', change: 'neuer Titel' });
  await expect(save({ kind: 'markdown' })).rejects.toMatchObject({
    message:
      '„PLAN“ ist eine HTML-Seite — die Art kann nicht wechseln. Nimm einen anderen Titel für ein neues Artefakt.',
  });
});

it('does not replace the page of another project that has the same title', async () => {
  const { store, save, ada } = scene();
  const [first, second] = ['prj_a', 'prj_b'].map((id) => {
    const chatId = store.newChat(ada.agent.id, testProject(store, id), OWNER_ID).id;
    return { chatId, taskId: null };
  });
  const { artifact } = await save({}, first);
  // With undefined, the default location applies, which is Ada's own chat. There too, the title
  // must not lead to the page of the first project.
  for (const place of [second, undefined]) {
    expect(await save({ content: html('2') }, place)).toMatchObject({ created: true });
  }
  // Back in the first project's chat, the title leads to the existing page although two others
  // have the same one by now.
  expect(await save({ content: html('3') }, first)).toMatchObject({
    artifact: { id: artifact.id, version: 2 },
  });
});

it('gives a report with the title of a live page its own page, because customers may see the live one', async () => {
  const { save } = scene();
  // The call of norv.subscribe marks the content as belonging to the live page. The later saves
  // set neither live nor an id, so content and title alone must lead to the right page.
  const board = (text: string) => html(`${text}<script>norv.subscribe('karten', draw)</script>`);
  const { artifact: page } = await save({ content: board('1'), live: true, schema: SCHEMA });
  const { artifact: report, created } = await save({ content: '# Maier zahlt nie' });
  expect([created, report.live]).toEqual([true, undefined]);
  const linked = '<html><link rel="stylesheet" href="norv.css"><p>Maier';
  // HTML that only links the stylesheet does not subscribe to anything. It continues the report
  // instead of replacing the live page.
  expect((await save({ content: linked })).artifact).toMatchObject({ id: report.id, version: 2 });
  expect((await save({ content: board('2') })).artifact).toMatchObject({ id: page.id, version: 2 });
});

it('keeps content as Markdown on request, and continues that document', async () => {
  const { artifacts, save } = scene();
  const { artifact } = await save({ kind: 'markdown', content: '# Eins' });
  // On its own, this text would be taken for HTML because of its beginning. Without a kind in the
  // input, the kind of the existing document wins.
  await save({ content: '<!doctype html> ist hier nur Text' });
  expect(artifacts.read(artifact.id)).toMatchObject({
    version: 2,
    content: '<!doctype html> ist hier nur Text',
  });
  expect(artifacts.read(artifact.id, 2).path).toMatch(/v2\.md$/);
  // Numbers that cannot be a version lead to the latest one instead of an error.
  for (const version of [0, -1, 1.5, Number.NaN])
    expect(artifacts.read(artifact.id, version).version).toBe(2);
});

it('lets a colleague revise the version that it has read, and stores the result in a separate folder', async () => {
  const test = scene();
  const { store, save, saveAsBen, artifacts, ben, cards } = test;
  const taskId = testTask(store, test.ada.agent.id, test.ada.chat.id);
  const { artifact } = await save({}, { chatId: test.ada.chat.id, taskId });
  // The explicit undefined removes the default title, so the id alone names the page.
  const input = { artifactId: artifact.id, title: undefined, content: html('2') };
  // Before Ben is a member, the answer is the same as for an artifact that does not exist.
  await expect(saveAsBen(input)).rejects.toMatchObject({ status: 404 });
  setMembers(test.engine.live, artifact.id, { add: [ben.agent.id], remove: [] }, 'human');
  // Membership is not enough: Ada made the latest version, so Ben must state which version his is
  // based on.
  await expect(saveAsBen(input)).rejects.toMatchObject({
    status: 409,
    message: `„Plan“ hat zuletzt Ada gebaut (v1). Lies die aktuelle Fassung (id ${artifact.id}, read: true) und gib base_version 1 mit.`,
  });
  await expect(saveAsBen({ ...input, live: true })).rejects.toMatchObject({ status: 403 });
  // The artifact keeps the task in which Ada created it, although Ben saves from his own chat.
  expect((await saveAsBen({ ...input, baseVersion: 1 })).artifact).toMatchObject({ version: 2, taskId });
  expect(artifacts.read(artifact.id).path).toBe(join(sharedFolder(test.engine, artifact.id), 'v2.html'));
  expect(cards(ben.chat.id)).toMatchObject([{ version: 2, title: 'Plan' }]);
  // Ada now states version 1 while Ben's version 2 is the latest, so her save would overwrite his
  // work unseen.
  await expect(save({ ...input, baseVersion: 1 })).rejects.toMatchObject({
    message: expect.stringContaining('ist inzwischen v2 von Ben — du baust auf v1 auf.'),
  });

  // If both work on a live page, its title means that page. Its webhook would not write to a second page.
  const board = { live: true, schema: SCHEMA, title: 'Laden' };
  const { artifact: page } = await save(board);
  setMembers(test.engine.live, page.id, { add: [ben.agent.id], remove: [] }, 'human');
  // The refusal proves that the title was resolved to Ada's page. Otherwise Ben would simply get a
  // new page of his own.
  await expect(saveAsBen(board)).rejects.toMatchObject({ status: 403 });

  // A run in a round finds the page neither by id nor by title.
  const round = { chatId: testRound(store, OWNER_ID, [], [test.ada.agent.id]), taskId: null };
  await expect(save(input, round)).rejects.toMatchObject({ status: 404 });
  // The title Plan exists already, yet the run in the round gets a new page.
  expect(await save({}, round)).toMatchObject({ created: true });
});

it('lets an agent revise its own live page from another chat or task only after reading it', async () => {
  const { store, save, ada } = scene();
  const page = { live: true, schema: SCHEMA };
  await save(page);
  // Within the same chat, a second version needs no baseVersion.
  await save({ ...page, content: html('2') });
  const { id: chatId } = ada.chat;
  const task = { chatId, taskId: testTask(store, ada.agent.id, chatId) };
  const revised = { ...page, content: html('3') };
  await expect(save(revised, task)).rejects.toMatchObject({
    message: expect.stringContaining(
      'hast du zuletzt in einem anderen Gespräch oder Auftrag gebaut (v2). Lies',
    ),
  });
  expect((await save({ ...revised, baseVersion: 2 }, task)).artifact.version).toBe(3);
  // The task made version 3 itself, so it may continue without baseVersion. For the chat, the
  // latest version is now a foreign one, and its next save is refused.
  expect((await save({ ...page, content: html('4') }, task)).artifact.version).toBe(4);
  await expect(save({ ...page, content: html('5') })).rejects.toMatchObject({ status: 409 });
});

it('makes a page live after its version is stored, and refuses that for external runs', async () => {
  const test = scene();
  const { save, cards, eventsOf } = test;
  // The schema alone makes the page live, live: true is not needed.
  await save({ schema: { datasets: { karten: { writable: 'user' } } } });
  // The card in the event must already say live. It would not if the message were sent before the
  // page became live.
  expect(eventsOf('message.new').at(-1)).toMatchObject({ message: { card: { live: true } } });
  // The new schema leaves out writable. The earlier setting stays in force, and keptWritable tells
  // the agent so.
  expect(await save({ content: html('2'), schema: { datasets: { karten: {} } } })).toMatchObject({
    wasLive: true,
    keptWritable: ['karten'],
    artifact: { schema: { datasets: { karten: { writable: 'user' } } } },
  });
  await expect(save({ fromOutside: true })).rejects.toMatchObject({ message: EXTERNAL_ARTIFACT_REFUSED });
  expect((await save({ content: html('2'), live: false })).artifact.liveOff).toBe(true);
  // Switching live off with the same content adds no version, so there are still two cards, and
  // both have changed.
  expect(cards()).toMatchObject([{ live: false }, { live: false }]);
  // A page that was live before stays closed to external runs even while it is switched off.
  await expect(save({ fromOutside: true })).rejects.toMatchObject({ status: 403 });
  expect((await save({ content: html('2'), live: true })).artifact.live).toBe(true);
});

it('writes nothing through a link, and still works after the files were deleted', async () => {
  const { artifacts, save, work } = scene();
  const { id } = (await save({})).artifact;
  rmSync(join(work, 'artifacts'), { recursive: true });
  // The content equals version 1, but its file is gone and cannot be compared. A new version is
  // therefore written instead of reporting no change.
  expect((await save({})).artifact.version).toBe(2);
  expect(artifacts.read(id).content).toBe(html('1'));
  expect(() => artifacts.read(id, 1)).toThrow('Version 1 nicht gefunden');

  // The target lies beside the work folder, so anything written through the link would show up
  // there.
  const elsewhere = join(dirname(work), 'elsewhere');
  mkdirSync(elsewhere);
  rmSync(join(work, 'artifacts'), { recursive: true });
  symlinkSync(elsewhere, join(work, 'artifacts'));
  const refused = { status: 409, message: 'Der Ordner des Artefakts ist eine Verknüpfung.' };
  await expect(save({ content: html('3') })).rejects.toMatchObject(refused);
  // A new artifact needs a folder of its own below the link and must be refused just like a new
  // version.
  await expect(save({ title: 'Neu' })).rejects.toMatchObject(refused);
  expect(readdirSync(elsewhere)).toEqual([]);
});

it('stores no version without its card', async () => {
  const { store, save, cards } = scene();
  await save({});
  // Only the next audit call fails. The version must be undone together with everything that was
  // stored before the failure.
  vi.spyOn(store, 'audit').mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  await expect(save({ content: html('2') })).rejects.toThrow('disk full');
  expect([store.artifacts()[0]?.version, cards().length]).toEqual([1, 1]);
  // If the failed save had left its version behind, the same content would now count as unchanged.
  expect(await save({ content: html('2') })).toMatchObject({ unchanged: false, artifact: { version: 2 } });
});

it('renames and deletes an artifact together with its cards', async () => {
  const { engine, artifacts, save, cards, eventsOf } = scene();
  const { artifact } = await save({});
  const path = artifacts.read(artifact.id).path;
  // The double space and the 200 letters exceed the limit for titles, so the result is cut to 120
  // characters.
  expect(renameArtifact(engine, artifact.id, ` Neuer  ${'x'.repeat(200)}`).title).toHaveLength(120);
  expect(() => renameArtifact(engine, artifact.id, ' ')).toThrow('Titel fehlt');
  // A new title is no new version, and the time of the last update stays too.
  expect(renameArtifact(engine, artifact.id, 'Alt')).toMatchObject({ version: 1, updated: artifact.updated });
  removeArtifact(engine, artifact.id);
  expect(cards()).toMatchObject([{ title: 'Alt', deleted: true }]);
  expect(eventsOf('artifact.removed')).toMatchObject([{ artifactId: artifact.id }]);
  expect(() => artifacts.read(artifact.id)).toThrow('Artefakt nicht gefunden');
  // Deleting removes the artifact from the store and marks its cards, but the file of the version
  // remains.
  expect(readFileSync(path, 'utf8')).toBe(html('1'));
  // The deleted artifact no longer takes up its title.
  expect(await save({ title: 'Alt' })).toMatchObject({ created: true });
});

it('moves all readable versions out of the work folder, and can still save new ones there', async () => {
  const { engine, artifacts, save, work } = scene();
  const { id } = (await save({})).artifact;
  await save({ content: html('2') });
  await save({ content: html('3') });
  // Version 2 cannot be moved any more. Its absence must not stop the others from being moved.
  rmSync(artifacts.read(id, 2).path);
  // The second call finds the versions already moved and must change nothing.
  for (const _ of [1, 2]) artifacts.moveToShared(id);
  // Without the work folder, versions 1 and 3 can only come from the shared folder. The listing at
  // the end has a gap where version 2 was.
  rmSync(work, { recursive: true });
  const shared = sharedFolder(engine, id);
  expect(artifacts.read(id, 1)).toMatchObject({ path: join(shared, 'v1.html'), content: html('1') });
  expect(artifacts.read(id, 3).content).toBe(html('3'));
  await save({ content: html('4') });
  expect(readdirSync(shared)).toEqual(['v1.html', 'v3.html', 'v4.html']);
});

// The last two rows show that a file name overrides the content: .HTM makes Markdown text HTML,
// and .txt makes a page Markdown. The header row guards against taking every tag that begins like
// head for a page.
it.each([
  [' \n<!DOCTYPE html>', undefined, 'html'],
  ['<style>a</style>', undefined, 'html'],
  ['<!-- tessel:css -->', undefined, 'html'],
  ['<header>', undefined, 'markdown'],
  ['<div>', undefined, 'markdown'],
  ['# Text', 'a/seite.HTM', 'html'],
  ['<html>', 'a.txt', 'markdown'],
])('takes %j in the file %s for %s', (content, fileName, kind) => {
  expect(detectKind(content, fileName)).toBe(kind);
});

/** Creates a finished task with these files. Returns the notices about turning its result into an artifact. */
function result(test: ReturnType<typeof scene>, files: Record<string, string>) {
  const { engine, store, artifacts, ada } = test;
  const location = { chatId: ada.chat.id, taskId: testTask(store, ada.agent.id, ada.chat.id) };
  const folder = engine.tasks.folder(ada.agent.id, location.taskId);
  mkdirSync(folder, { recursive: true });
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  // The names need not exist as files, so a test can also list a missing file or a path outside
  // the folder.
  const listed = (names: string[]) => names.map((name) => ({ name, path: name }));
  const notices: string[] = [];
  // By default, all files are offered under the title Bericht. Reasons for a failure are collected
  // in notices.
  const make = (names = Object.keys(files), title = 'Bericht') =>
    artifacts.fromResult(ada.agent.id, location, folder, title, listed(names), (text) => notices.push(text));
  return {
    folder,
    make,
    notices,
    source: () => artifacts.resultSource(location.taskId, listed(Object.keys(files))),
  };
}

it('turns the first Markdown or HTML file of a result into a page, which follows its corrections', async () => {
  const test = scene();
  const { folder, make, notices, source } = result(test, {
    'a.txt': 'a',
    'b.MD': 'Text',
    'c.html': html('c'),
  });
  // The text file is skipped, the upper-case extension is accepted, and the HTML file comes too
  // late in the list.
  expect(source()).toEqual({ name: 'b.MD', path: 'b.MD' });
  const { id = '', taskId = null } = (await make()) ?? {};
  expect(test.artifacts.read(id).content).toBe(markdownAsPage('Bericht', 'Text'));
  // The file has not changed, so converting it again keeps version 1.
  expect(await make()).toMatchObject({ id, version: 1 });
  writeFileSync(join(folder, 'b.MD'), 'Neuer Text');
  // The title is different this time. The page is found all the same, because the result belongs
  // to the same task.
  expect(await make(['b.MD'], 'Bericht, korrigiert')).toMatchObject({ id, version: 2 });
  expect(test.artifacts.read(id).content).toBe(markdownAsPage('Bericht, korrigiert', 'Neuer Text'));
  expect(test.cards()).toMatchObject([1, 2].map((version) => ({ type: 'artifact', taskId, version })));

  await test.save({ artifactId: id, content: html('vom Agenten') }, { chatId: test.ada.chat.id, taskId });
  // Once the agent has saved a page in the task itself, the result is no longer converted. That is
  // no failure, so no notice appears.
  expect([await make(), source(), notices]).toEqual([null, null, []]);
});

it('adds the reason to the timeline if a result did not become a page', async () => {
  const test = scene();
  const { folder, make, notices } = result(test, {
    'groß.md': 'x'.repeat(2_000_001),
    'seite.html': html('neu'),
  });
  // The link points to a file outside the folder, whose content must not end up in an artifact.
  symlinkSync('/etc/hostname', join(folder, 'link.md'));
  for (const name of ['groß.md', 'link.md', 'fehlt.md', '../daneben.md'])
    expect(await make([name])).toBeNull();
  const unread = 'die Datei fehlt, ist größer als 2 MB oder eine Verknüpfung liegt im Weg.';
  // Calling splice(0) returns the notices and empties the list, so the check at the end sees only
  // the later one.
  expect(notices.splice(0)).toEqual([
    `Aus „groß.md“ wurde kein Artefakt: ${unread}`,
    `Aus „link.md“ wurde kein Artefakt: ${unread}`,
    `Aus „fehlt.md“ wurde kein Artefakt: ${unread}`,
    'Aus „../daneben.md“ wurde kein Artefakt: die Datei liegt nicht in einem Ordner, den Norvd teilen darf.',
  ]);

  // This document has the title that make uses by default. The HTML file would have to change its
  // kind, and the error becomes a notice instead of being thrown.
  await test.save({ title: 'Bericht', kind: 'markdown', content: '# Bericht' });
  expect(await make(['seite.html'])).toBeNull();
  expect(notices).toEqual([
    'Aus „seite.html“ wurde kein Artefakt: „Bericht“ ist ein Markdown-Dokument — die Art kann nicht wechseln. Nimm einen anderen Titel für ein neues Artefakt.',
  ]);
});

it('quotes a result that is too complex to convert, but never replaces an existing page by such a quote', async () => {
  const test = scene();
  const refusal = { ok: false, reason: 'complex', error: MARKDOWN_TOO_COMPLEX } as const;
  // The replacement sits on the prototype, so it also reaches the instance that the engine has
  // already created.
  vi.spyOn(MarkdownPages.prototype, 'renderMarkdown').mockResolvedValue(refusal);
  const first = result(test, { 'a.md': '# <b>' });
  const { content } = test.artifacts.read((await first.make())?.id ?? '');
  expect(content).toContain('<h1>Bericht</h1>\n<p>Dieses Dokument ließ sich nicht');
  // The Markdown is shown as text, so its tags must be escaped.
  expect(content).toContain('<pre># &lt;b&gt;</pre>');
  expect(first.notices).toEqual([
    expect.stringContaining('„a.md“ ist als Seite mit dem Markdown-Text gespeichert'),
  ]);

  // A second task with the same title leads to the page of the first one. Its quote must not
  // replace that page.
  const second = result(test, { 'a.md': '# neu' });
  expect(await second.make()).toBeNull();
  expect(second.notices).toEqual([
    'Aus „a.md“ wurde keine neue Fassung: das Markdown ist zu aufwendig zum Umwandeln, die bestehende Fassung bleibt. Das Ergebnis steht im Chat.',
  ]);
  // An agent that saves directly gets the error and can simplify its text, so no quote is stored
  // here.
  await expect(test.save({ title: 'Neu', content: 'x' })).rejects.toMatchObject({
    status: 422,
    reason: 'complex',
  });
  // The one artifact is the quote from the first task. Neither the second result nor the refused
  // save has added another.
  expect(test.store.artifacts()).toHaveLength(1);
});
