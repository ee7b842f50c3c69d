// Answers have to arrive late, in a certain order or not at all, so the daemon is a fake.

import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest';
import {
  type FakeDaemon,
  Refusal,
  startFakeDaemon,
  stopFakeDaemons,
} from '../../../../test/fakes/daemon/daemon.ts';
import { receiveFile, sendMessage as storeMessage } from '../../../../test/fakes/daemon/daemon-routes.ts';
import { openFakePage } from '../../../../test/fakes/daemon/page.ts';
import { aChat, aMessage } from '../../../../test/fakes/records.ts';

/**
 * Route key under which a test replaces the daemon's answer (`daemon.on`) or delays it
 * (`daemon.hold`). A replaced answer outlives its test, so a test that makes sending fail, or a
 * later one before it sends, puts `storeMessage` back.
 */
const SEND = 'POST /api/chats/:id/messages';
const file = new Blob(['x'], { type: 'text/plain' });

/**
 * One daemon and one set of modules serve the whole run, so drafts, queues and stored messages
 * pile up. Different chat letters keep most tests apart. Where a letter is used again, the checks
 * allow for what is already there, for example with `slice(-2)`, `slice(before)` or `toContain`.
 */
let daemon: FakeDaemon;
let outbox: typeof import('./outbox.ts');
let drafts: typeof import('../../client/draft.ts');
let store: typeof import('../../client/store.ts');
let dispatch: typeof import('../../client/events/dispatch.ts');
let queues: typeof import('../attachments/queue.ts');
let api: typeof import('../../client/api/index.ts').api;

// The order matters: the page needs the daemon's address, and the client modules are imported
// dynamically so that they are evaluated only once the page exists. A static import would run them
// first. The `typeof import` types above load nothing.
beforeAll(async () => {
  daemon = await startFakeDaemon({ app: { chats: [...'abcdefghijklmn'].map((id) => aChat({ id })) } });
  openFakePage(daemon.url);
  outbox = await import('./outbox.ts');
  drafts = await import('../../client/draft.ts');
  store = await import('../../client/store.ts');
  dispatch = await import('../../client/events/dispatch.ts');
  queues = await import('../attachments/queue.ts');
  ({ api } = await import('../../client/api/index.ts'));
});
afterAll(stopFakeDaemons);

/**
 * Gives undefined, not an empty list, for a chat without stored messages. The test of the refused
 * memo relies on that.
 */
const texts = (chatId: string) => daemon.state.messages[chatId]?.map(({ text }) => text);
/**
 * Reads the queue at the moment of the call, so each use shows the state between two steps.
 */
const queued = (chatId: string) =>
  queues.attachmentQueue(chatId).listRef.current.map(({ name, status }) => [name, status]);

/** Gives the page this storage until the end of the test, and returns its entries. */
function fakeStorage(name: 'localStorage' | 'sessionStorage'): Map<string, string> {
  // Tests get the live map, so they can check its size and search its values directly. The stub
  // has just three methods and cannot list its keys.
  const stored = new Map<string, string>();
  vi.stubGlobal(name, {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  // Runs after a failed test too, so the stub cannot leak into the next one.
  onTestFinished(() => void vi.unstubAllGlobals());
  return stored;
}

test('messages are sent in order, each with the attachments that were ready when it was written', async () => {
  const { add } = queues.attachmentQueue('a');
  await add(file, { name: 'eins' });
  // With the first answer held back, the second message has to queue up behind it, and files can
  // be added between the two.
  const answer = daemon.hold(SEND);
  const first = outbox.postMessage({ chatId: 'a' }, 'Erstens');
  await answer.arrived;
  await add(file, { name: 'zwei' });
  const second = outbox.postMessage({ chatId: 'a' }, 'Zweitens');
  await add(file, { name: 'drei' });
  // A file counts as sending from the moment its message is posted: "zwei" does so although the
  // request of its message still waits behind the first. "drei" came after both messages and
  // belongs to neither.
  expect(queued('a')).toEqual([
    ['eins', 'sending'],
    ['zwei', 'sending'],
    ['drei', 'done'],
  ]);
  answer.release();
  expect((await first)?.attachments?.map(({ name }) => name)).toEqual(['eins']);
  expect((await second)?.attachments?.map(({ name }) => name)).toEqual(['zwei']);
  expect(texts('a')).toEqual(['Erstens', 'Zweitens']);
  expect(queued('a')).toEqual([['drei', 'done']]);
});

test('a refused message and all messages after it return to the composer in order', async () => {
  const { add } = queues.attachmentQueue('b');
  await add(file, { name: 'eins' });
  // The promise runs its callback at once, so `refuse` is the real resolver before anything can
  // call it. The refusal can then wait until both messages are posted and a third text is in the
  // field.
  let refuse = () => {};
  const decided = new Promise<void>((resolve) => {
    refuse = resolve;
  });
  daemon.on(SEND, async () => {
    await decided;
    throw new Refusal(410, 'Dieser Chat wurde gelöscht.');
  });
  const first = outbox.postMessage({ chatId: 'b' }, 'Erstens');
  const second = outbox.postMessage({ chatId: 'b' }, 'Zweitens');
  drafts.setDraft('b', 'Drittens');
  refuse();
  expect(await Promise.all([first, second])).toEqual([undefined, undefined]);
  // Returned texts go in front of what was typed since, one per line. The file is "done" again,
  // and the single request shows that the second message was never tried.
  expect(drafts.draftOf('b')).toBe('Erstens\nZweitens\nDrittens');
  expect(queued('b')).toEqual([['eins', 'done']]);
  expect(daemon.requests.filter(({ path }) => path === '/api/chats/b/messages')).toHaveLength(1);
});

test('more files than a message can have go ahead of the text, in messages of their own', async () => {
  const { add } = queues.attachmentQueue('m');
  const names = Array.from({ length: 12 }, (_, nr) => `Memo ${nr}`);
  const uploads = names.map((name) => add(file, { name }));
  // Half of the uploads are awaited, so the message is posted without waiting for the other six.
  await Promise.all(uploads.slice(0, 6));
  daemon.on(SEND, storeMessage);
  await outbox.postMessage({ chatId: 'm' }, 'Alles aus Schacht 2');
  const sent = daemon.state.messages.m?.map(({ text, attachments }) => [text, attachments?.length]);
  // The 12 files are split into 10 and 2. The text goes with the last part, so whoever reads it
  // has received all the files by then.
  expect(sent).toEqual([
    ['', 10],
    ['Alles aus Schacht 2', 2],
  ]);
  expect(queued('m')).toEqual([]);
});

test('a file that the daemon has deleted meanwhile is marked, and the others stay', async () => {
  daemon.on(SEND, storeMessage);
  const { add } = queues.attachmentQueue('l');
  const old = await add(file, { name: 'vertrag.txt' });
  await add(file, { name: 'neu.txt' });
  // Answers by the daemon's present files, so the deletion below turns into a 404 for that one id
  // while the other attachment is still found.
  daemon.on('GET /api/attachments/:id', ({ params: { id = '' } }, { state }) => {
    if (!state.files[id]) throw new Refusal(404, 'Anhang nicht gefunden');
    return {};
  });
  // Deletes the file behind the page's back: the queue still lists it as uploaded until the
  // message is posted.
  delete daemon.state.files[old?.id ?? ''];
  expect(await outbox.postMessage({ chatId: 'l' }, 'Hier')).toBeUndefined();
  expect(outbox.sendingError({ chatId: 'l' })).toBe(
    'Häng „vertrag.txt“ noch einmal an. Der Upload ist abgelaufen.',
  );
  expect(queued('l')).toEqual([
    ['vertrag.txt', 'error'],
    ['neu.txt', 'done'],
  ]);
  expect(drafts.draftOf('l')).toBe('Hier');
});

describe('without an answer', () => {
  const ORDER = 'Bestell zehn Stühle';
  // One entry per request, so the length counts the attempts, while a set of the entries counts
  // the different messages.
  const sentIds = (chatId: string) =>
    daemon.requests
      .filter(({ method, path }) => method === 'POST' && path === `/api/chats/${chatId}/messages`)
      .map(({ body }) => (body as { messageId: string }).messageId);

  beforeEach(() => {
    // Just these two are faked, so a test can skip the pauses between attempts. `Date` and
    // `setInterval` stay real.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  });
  afterEach(() => {
    vi.useRealTimers();
    daemon.on(SEND, storeMessage);
  });

  test.each([ORDER, '/stopp'])('%s is repeated under one id for as long as it takes', async (text) => {
    store.setAppState({ messages: { e: [] } });
    // Both cases use chat "e", so the second has to leave out the requests of the first.
    const before = sentIds('e').length;
    // Stores the message and then fails, as when the answer is lost on the way back. This is the
    // case in which a repeat could store the message twice.
    daemon.on(SEND, (request, fake) => {
      storeMessage(request, fake);
      throw new Refusal(502, 'Bad Gateway');
    });
    const sent = outbox.postMessage({ chatId: 'e' }, text);
    // Each poll moves the fake clock on by a second, because without that no repeat would ever
    // become due.
    const attempts = async () => {
      await vi.advanceTimersByTimeAsync(1000);
      return sentIds('e').length - before;
    };
    await expect.poll(attempts).toBeGreaterThan(2);
    daemon.on(SEND, storeMessage);
    await expect.poll(attempts).toBeGreaterThan(3);
    expect((await sent)?.text).toBe(text);
    // At least four attempts carried the same id, and the daemon holds the text once.
    expect(new Set(sentIds('e').slice(before)).size).toBe(1);
    expect(texts('e')?.filter((one) => one === text)).toHaveLength(1);
    expect(drafts.draftOf('e')).toBe('');
  });

  test('a stop takes back the approval that waits in its chat', async () => {
    const attempts = () => daemon.requests.filter(({ path }) => path.endsWith('msg_order/approve')).length;
    daemon.on('POST /api/messages/:id/approve', () => {
      throw new Refusal(502, 'Bad Gateway');
    });
    // The handler is attached right away, so the later rejection does not count as unhandled, and
    // its name can be compared at the end.
    const approval = api.approve({ id: 'msg_order', chatId: 'f' }).catch((error: Error) => error.name);
    await expect.poll(attempts).toBe(1);
    await outbox.postMessage({ chatId: 'f' }, '/stopp');
    // Gives a repeat ten seconds in which it could happen. The count of 1 afterwards means that
    // the stop ended the approval.
    await vi.advanceTimersByTimeAsync(10_000);
    expect([await approval, attempts()]).toEqual(['WishError', 1]);
  });

  test('an approval that waits goes behind the later words whose file is still uploading', async () => {
    daemon.on('POST /api/messages/:id/approve', () => {
      throw new Refusal(502, 'Bad Gateway');
    });
    // The pattern leaves out the upload's own path, so the list has just the approvals and the
    // messages of chat "f", in the order in which they were made.
    const made = () =>
      daemon.requests.map(({ path }) => path).filter((path) => /approve|f\/messages/.test(path));
    const approval = api.approve({ id: 'msg_payment', chatId: 'f' });
    await expect.poll(made).toContain('/api/messages/msg_payment/approve');
    const upload = daemon.hold('POST /api/chats/:id/attachments');
    void queues.attachmentQueue('f').add(file, { name: '', voice: true });
    const halt = outbox.postMessage({ chatId: 'f' }, '');
    await upload.arrived;
    const before = made().length;
    // From here the approval would succeed, so if nothing is requested in the next 30 seconds, it
    // is being held back and not failing.
    daemon.on('POST /api/messages/:id/approve', () => ({ id: 'msg_payment' }));
    await vi.advanceTimersByTimeAsync(30_000);
    expect(made()).toHaveLength(before);
    upload.release();
    await Promise.all([halt, approval]);
    expect(made().slice(before)).toEqual(['/api/chats/f/messages', '/api/messages/msg_payment/approve']);
  });

  test('it has arrived when it turns up in the chat', async () => {
    daemon.on(SEND, () => {
      throw new Refusal(504, 'Gateway Timeout');
    });
    const sent = outbox.postMessage({ chatId: 'g' }, ORDER);
    await expect.poll(() => sentIds('g')).toHaveLength(1);
    const message = aMessage({ id: sentIds('g')[0] ?? '', chatId: 'g', author: 'human', text: ORDER });
    // Replacing the list is what `watchForMessage` notices: it looks for the id in the new list
    // and ends the delivery, although each request still fails with 504.
    store.setAppState({ messages: { g: [message] } });
    expect(await sent).toEqual(message);
    expect(outbox.isOutgoing(message)).toBe(false);
  });
});

test('the unsent text of a deleted chat moves to its replacement, also when it comes back later', async () => {
  let refuse = () => {};
  const decided = new Promise<void>((resolve) => {
    refuse = resolve;
  });
  daemon.on(SEND, async () => {
    await decided;
    throw new Refusal(404, 'Chat nicht gefunden');
  });
  const sent = outbox.postMessage({ chatId: 'j' }, 'Erstens');
  drafts.setDraft('j', 'Zweitens');
  dispatch.dispatchServerEvent({ type: 'chat.removed', chatId: 'j', replacement: 'k' });
  // The old id leads to the replacement's draft, so a composer that still uses "j" reads the same
  // text.
  expect([drafts.draftOf('j'), drafts.draftOf('k')]).toEqual(['Zweitens', 'Zweitens']);
  refuse();
  await sent;
  // The refused message was posted to "j", yet its text lands in "k", ahead of the text that had
  // moved there.
  expect(drafts.draftOf('k')).toBe('Erstens\nZweitens');
  daemon.on(SEND, storeMessage);
  await outbox.postMessage({ chatId: 'k' }, drafts.draftOf('k'));
  expect(texts('k')).toEqual(['Erstens\nZweitens']);
});

test('the text returns to the field when its memo is refused, and people elsewhere read it', async () => {
  const { add, retry, listRef } = queues.attachmentQueue('c');
  const upload = 'POST /api/chats/:id/attachments';
  daemon.on(upload, () => {
    throw new Refusal(507, 'Der Speicher ist voll.');
  });
  const { toast } = await import('../../ui/layers/toast.tsx');
  const told = vi.spyOn(toast, 'error');
  void add(file, { key: 'memo', name: '', voice: true });
  expect(await outbox.postMessage({ chatId: 'c' }, 'Dazu')).toBeUndefined();
  // No view shows the chat.
  await expect
    .poll(() => told.mock.calls.map(([text]) => text))
    .toEqual(['Eine Nachricht wurde nicht gesendet']);
  expect(drafts.draftOf('c')).toBe('Dazu');
  expect(texts('c')).toBeUndefined();
  // The memo stays in the queue with the daemon's reason, so `retry` can upload it by its key
  // without a new recording.
  expect(listRef.current[0]).toMatchObject({ status: 'error', error: 'Der Speicher ist voll.' });
  daemon.on(upload, receiveFile);
  retry('memo');
  await expect.poll(() => listRef.current[0]?.status).toBe('done');
});

test('a memo that is uploaded while its message waits behind another is kept with it', async () => {
  const stored = fakeStorage('localStorage');
  const answer = daemon.hold(SEND);
  const first = outbox.postMessage({ chatId: 'h' }, 'Erstens');
  await answer.arrived;
  const memo = queues.attachmentQueue('h').add(file, { key: 'behind', name: '', voice: true });
  const second = outbox.postMessage({ chatId: 'h' }, '');
  const id = (await memo)?.id;
  // A reloaded page has only what the browser has stored.
  const keptMessage = () => [...stored.values()].find((entry) => entry.includes('"uploads":["behind"]'));
  // The entry first names the memo by its key alone. It must gain the attachment's id once the
  // upload ends, or a reloaded page could not tell which stored file belongs to the message.
  await expect
    .poll(() => JSON.parse(keptMessage() ?? '{}').value?.files)
    .toMatchObject([{ attachment: { id } }]);
  answer.release();
  await first;
  expect((await second)?.attachments).toMatchObject([{ id }]);
});

test('a memo waits for the pictures that are still uploading, and goes with them', async () => {
  const stored = fakeStorage('sessionStorage');
  const { add } = queues.attachmentQueue('m');
  const upload = daemon.hold('POST /api/chats/:id/attachments');
  void add(file, { name: 'beleg.jpg' });
  await upload.arrived;
  const memo = add(file, { key: 'memo', name: 'memo', voice: true });
  expect(stored.size).toBe(1);
  const sent = outbox.postMessage({ chatId: 'm' }, 'Buch das');
  // Another window may send the message after a reload, so they must not come back to the field of this one.
  expect(stored.size).toBe(0);
  // The hold catches just the picture, so the memo finishes first. The attachments below still
  // stand in the order in which they were added.
  await memo;
  upload.release();
  expect((await sent)?.attachments?.map(({ name }) => name)).toEqual(['beleg.jpg', 'memo']);
  expect(queued('m')).toEqual([]);
});

test('the messages behind a removed memo still go out, and a reload does not look for it', async () => {
  const stored = fakeStorage('localStorage');
  const { add, remove } = queues.attachmentQueue('k');
  const upload = daemon.hold('POST /api/chats/:id/attachments');
  const memos = ['right', 'wrong'].map((key) => {
    void add(file, { key, name: key, voice: true });
    return outbox.postMessage({ chatId: 'k' }, '');
  });
  const text = outbox.postMessage({ chatId: 'k' }, 'Schreib den Bericht');
  await upload.arrived;
  remove('wrong');
  await expect.poll(() => [...stored.values()].join()).not.toContain('"name":"wrong"');
  upload.release();
  const sent = await Promise.all([...memos, text]);
  // Only the message of the removed memo ends with undefined. The one before it and the one after
  // it are delivered.
  expect(sent.map((message) => message?.text)).toEqual(['', undefined, 'Schreib den Bericht']);
});

test('a text returns to the field as soon as one of its pictures is removed', async () => {
  const { add, remove } = queues.attachmentQueue('c');
  const upload = daemon.hold('POST /api/chats/:id/attachments');
  for (const key of ['sharp', 'blurred']) void add(file, { key, name: key });
  const sent = outbox.postMessage({ chatId: 'c' }, 'Zwei Bilder');
  await upload.arrived;
  remove('blurred');
  // This resolves while the upload is still held, so the text does not wait for the remaining
  // picture.
  expect(await sent).toBeUndefined();
  // The draft of "c" may still hold "Dazu" from an earlier test, so the text need not stand alone.
  expect(drafts.draftOf('c')).toContain('Zwei Bilder');
  upload.release();
});

test('a message that comes back from another window returns to the field only once', async () => {
  // The methods sit on the prototype, so `Object.entries` lists just the stored entries, as with a
  // browser's storage.
  const storage: Record<string, string> = Object.create({
    getItem: (key: string) => storage[key] ?? null,
    setItem: (key: string, value: string) => Object.assign(storage, { [key]: value }),
    removeItem: (key: string) => delete storage[key],
  });
  vi.stubGlobal('localStorage', storage);
  onTestFinished(() => void vi.unstubAllGlobals());
  store.setAppState({ app: daemon.state.app });
  onTestFinished(() => store.setAppState({ app: null }));
  const upload = daemon.hold('POST /api/chats/:id/attachments');
  void queues.attachmentQueue('n').add(file, { name: 'liste.csv' });
  const sent = outbox.postMessage({ chatId: 'n' }, 'Bestell zwölf Hüte');
  await upload.arrived;

  const [key = '', entry = ''] = Object.entries(storage).find(([, value]) => value.includes('Hüte')) ?? [];
  // Makes the entry look as if it belonged to a window that no longer exists. The poll below waits
  // until another window's name stands in it.
  storage[key] = JSON.stringify({ ...JSON.parse(entry), window: 'gone' });
  window.dispatchEvent(new Event('focus'));
  await expect.poll(() => JSON.parse(storage[key] ?? '{}').window, { timeout: 20_000 }).not.toBe('gone');

  daemon.on(SEND, () => {
    throw new Refusal(410, 'Dieser Chat wurde gelöscht.');
  });
  onTestFinished(() => daemon.on(SEND, storeMessage));
  upload.release();
  expect(await sent).toBeUndefined();
  // An exact comparison, because a second return would put the text there twice, on two lines.
  expect(drafts.draftOf('n')).toBe('Bestell zwölf Hüte');
});

test('a stop that is typed behind an upload takes effect at once', async () => {
  const upload = daemon.hold('POST /api/chats/:id/attachments');
  daemon.on('POST /api/chats/:id/stop', () => ({ stopped: true }));
  void queues.attachmentQueue('m').add(file, { name: 'beleg.jpg' });
  const photo = outbox.postMessage({ chatId: 'm' }, 'Buch das');
  await upload.arrived;
  const stop = outbox.postMessage({ chatId: 'm' }, '/stopp');
  // The upload is still held here, so the stop request overtakes the photo's message. The command
  // is also stored as a message, in its place behind the photo.
  await expect.poll(() => daemon.requests.map(({ path }) => path)).toContain('/api/chats/m/stop');
  upload.release();
  await Promise.all([photo, stop]);
  expect(texts('m')?.slice(-2)).toEqual(['Buch das', '/stopp']);
});

test('a picture of an earlier page gets its thumbnail from the daemon', async () => {
  const { add, listRef, flush } = queues.attachmentQueue('i');
  await add(new Blob(['x'], { type: 'image/png' }), { key: 'photo', name: 'foto.png' });
  const [photo] = listRef.current;
  flush(['photo']);
  expect(photo?.preview).toMatch(/^blob:/);
  // A blob address is valid only in the page that made it, so a restored picture needs the
  // daemon's address, built from the attachment's id.
  if (photo) queues.restoreFiles('i', [photo]);
  expect(listRef.current[0]?.preview).toBe(api.attachmentUrl(photo?.attachment?.id ?? ''));
});

test('a removed upload ends without an error, and the others continue', async () => {
  const { add, remove, listRef } = queues.attachmentQueue('d');
  const upload = daemon.hold('POST /api/chats/:id/attachments');
  const first = add(file, { name: 'eins' });
  await upload.arrived;
  const second = add(file, { name: 'zwei' });
  // Removes "eins" while its request hangs. Its promise gives undefined instead of rejecting, and
  // "zwei" uploads without waiting for the release.
  remove(listRef.current[0]?.key ?? '');
  expect(await first).toBeUndefined();
  expect((await second)?.name).toBe('zwei');
  expect(queued('d')).toEqual([['zwei', 'done']]);
  upload.release();

  remove(listRef.current[0]?.key ?? '');
  // Removed files are deleted on the daemon. The first upload was aborted, so its deletion cannot be checked here.
  const left = () => Object.values(daemon.state.files).filter(({ attachment }) => attachment.chatId === 'd');
  // `remove` returns before the daemon has deleted the file, so the check has to poll.
  await expect.poll(() => left().map(({ attachment }) => attachment.name)).not.toContain('zwei');
});
