/*
 * Checks the order in which keys, pastes and copies from a person's device reach the computer when
 * the answers take time. Each test opens a queue with a fake host whose effects all land in one
 * log, so the log shows the order across keys, notes and content for the device. Requests stay
 * open until the test answers them, in the order in which they were made. Time is faked, so a
 * delay passes only when a test advances it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ClipboardContent } from '#services/computers/control/types.ts';
import { type DeviceContent, inputQueue, type ViewHost } from './input-queue.ts';
import { type KeyPress, norvKeys } from './keys.ts';

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

const keys = norvKeys();

/** The key press for a text such as "Control+v". */
function press(text: string): KeyPress {
  // The last part is the key and all parts count as held, so "Shift+Shift" is the Shift key itself
  // with its flag set. The plus key cannot be written this way.
  const parts = text.split('+');
  const held = (name: string) => parts.includes(name);
  return {
    key: parts.at(-1) ?? '',
    shiftKey: held('Shift'),
    ctrlKey: held('Control'),
    altKey: held('Alt'),
    metaKey: held('Meta'),
  };
}

/** Creates a queue whose requests wait for the test's answer. Only the clipboard's checksum is answered at once. */
function openQueue({ mac = false, ...host }: Partial<ViewHost> = {}) {
  const log: string[] = [];
  const questions: { path: string; answer(value: unknown): void; fail(error: Error): void }[] = [];
  // The queue reads these through functions, so a test can change them in the middle of a run, for
  // example to imitate a hand-back.
  const view = { live: true, focused: true, stamp: '1' };
  const queue = inputQueue({
    keys,
    mac,
    live: () => view.live,
    focused: () => view.focused,
    // Keys are logged in hexadecimal, with "+" between the keys of one chord and a space between
    // the chords of one call. Enter appears as ff0d, and Control+c as ffe3+63.
    press: (steps) =>
      log.push(steps.map((chord) => chord.map((key) => key.toString(16)).join('+')).join(' ')),
    ask: <T>(path: string) =>
      new Promise<T>((answer, fail) => {
        // Answered at once and never put among the questions. Otherwise each test would have to
        // answer checksum requests between the ones it is about.
        if (path === 'clipboard-stamp') answer({ stamp: view.stamp } as T);
        else questions.push({ path, answer: (value) => answer(value as T), fail });
      }),
    readDevice: async () => ({}),
    toDevice: (content: ClipboardContent) =>
      log.push(`device: ${'text' in content ? content.text : content.kind}`),
    note: (text, error) => log.push(`${error ? 'error' : 'note'}: ${text}`),
    ...host,
  });
  /** Answers the next request, which must have this path. */
  async function answer(path: string, value: unknown): Promise<void> {
    // Takes the oldest open request, so a test also fails if the queue asks in another order.
    const question = questions.shift();
    expect(question?.path).toBe(path);
    if (value instanceof Error) question?.fail(value);
    else question?.answer(value);
    // Lets the queue react to the answer and run its short waits, but not the longer ones such as
    // the pause after pasting into a terminal.
    await vi.advanceTimersByTimeAsync(30);
  }
  return { queue, log, view, questions, answer };
}

/**
 * A Blob with a name is enough to stand for a file here.
 */
const file = (name: string, size = 1) => Object.assign(new Blob(['x'.repeat(size)]), { name });
const PASTE = 'ffe3+76';
const IN_EDITOR = { windowClass: 'Mousepad', path: null };

it('input after a paste waits for it and keeps its order', async () => {
  const { queue, log, answer } = openQueue();
  // The return value says who handles the key. "browser" lets the browser go on and fire its paste
  // event, "client" passes the key on directly, and "nobody" means that the queue keeps it for
  // later.
  expect(queue.keyDown(press('Control+v'))).toBe('browser');
  // The browser has not delivered the clipboard yet.
  expect(queue.keyDown(press('a'))).toBe('nobody');
  queue.pasted({ text: 'Text' });
  expect(queue.keyDown(press('Enter'))).toBe('nobody');
  // A modifier alone is passed on even while other input waits, and it leaves no entry in the log.
  expect(queue.keyDown(press('Shift+Shift'))).toBe('client');
  expect(log).toEqual([]);
  await answer('paste?kind=text', IN_EDITOR);
  expect(log).toEqual([PASTE, '61', 'ff0d']);
  // Once nothing waits any more, keys take the direct way again.
  expect(queue.keyDown(press('a'))).toBe('client');
});

it('a second paste waits for the first, and later input waits for both', async () => {
  const { queue, log, answer } = openQueue();
  queue.pasted({ text: '1' });
  queue.pasted({ text: '2' });
  queue.keyDown(press('Enter'));
  await answer('paste?kind=text', IN_EDITOR);
  // Enter was pressed after both pastes, so it must not slip in after the first one.
  expect(log).toEqual([PASTE]);
  await answer('paste?kind=text', IN_EDITOR);
  expect(log).toEqual([PASTE, PASTE, 'ff0d']);
});

it('a paste after a copy uses the copied content', async () => {
  const { queue, log, answer } = openQueue();
  expect(queue.keyDown(press('Control+c'))).toBe('nobody');
  // The device still holds its old text, because the copied one has not come back yet. The old
  // text is not uploaded: the log shows the copy, the delivery to the device and then a plain
  // paste of what the computer holds.
  queue.pasted({ text: 'alt' });
  await answer('window', { windowClass: 'Mousepad' });
  await vi.advanceTimersByTimeAsync(250);
  await answer('clipboard-content', { kind: 'text', text: 'neu' });
  expect(log).toEqual(['ffe3+63', 'device: neu', PASTE]);
});

it('no waiting input reaches the computer after a hand-back', async () => {
  const { queue, log, view, answer } = openQueue();
  queue.pasted({ text: 'geheim' });
  queue.keyDown(press('Enter'));
  // The view ends while the upload is running. The queue must drop what waits instead of only
  // pausing it, so nothing appears even after the view is live again.
  view.live = false;
  await answer('paste?kind=text', IN_EDITOR);
  view.live = true;
  await vi.runAllTimersAsync();
  expect(log).toEqual([]);
});

it('a paste without an answer is abandoned, and its late answer changes nothing', async () => {
  const { queue, log, answer } = openQueue();
  queue.pasted({ text: 'Text' });
  // Only 100 of these 101 keys come out below, which is the limit for waiting input. The last one
  // is lost.
  for (let i = 0; i < 101; i++) queue.keyDown(press('a'));
  await vi.advanceTimersByTimeAsync(8001);
  expect(log).toEqual(['error: Einfügen ging nicht: keine Antwort vom Computer', ...Array(100).fill('61')]);
  // The upload was given up after 8 seconds. Its answer must not trigger a paste now, since the
  // later keys have already been sent.
  await answer('paste?kind=text', IN_EDITOR);
  expect(log).toHaveLength(101);
});

it.each<[string, Error, string]>([
  ['too large', Object.assign(new Error('x'), { status: 413 }), 'zu groß (höchstens 50 MB)'],
  ['handed back', Object.assign(new Error('x'), { status: 423 }), 'der Computer wird gerade zurückgegeben'],
  ['an old page', Object.assign(new Error('x'), { status: 404 }), 'bitte die Ansicht neu laden'],
  ['another reason', Object.assign(new Error('xclip: Exit 1'), { status: 409 }), 'xclip: Exit 1'],
  ['no answer', new Error(''), 'der Computer ist nicht erreichbar'],
])('says why a paste failed: %s', async (_why, error, reason) => {
  const { queue, log, answer } = openQueue();
  queue.pasted({ text: 'Text' });
  queue.keyDown(press('Enter'));
  await answer('paste?kind=text', error);
  // A failed paste does not block the queue: the Enter that waited behind it is still sent.
  expect(log).toEqual([`error: Einfügen ging nicht: ${reason}`, 'ff0d']);
});

// What happens after the upload depends on the window. An editor only gets the files stored, a
// terminal also gets a paste chord for each path with a space (20) between two of them, and a
// dropped file is stored without any key.
it.each<[what: string, content: DeviceContent, windowClass: string, log: string[]]>([
  [
    'files before an editor',
    { files: [file('a.txt'), file('b.txt'), file('c.txt')] },
    'Mousepad',
    ['note: 3 Dateien liegen in Downloads › Eingefügt'],
  ],
  [
    'files before a terminal',
    { files: [file('a.txt'), file('b.txt')] },
    'Xfce4-terminal',
    ['ffe3+ffe1+56', '20', 'ffe3+ffe1+56', 'note: 2 Dateien liegen in Downloads › Eingefügt'],
  ],
  [
    'a file before a terminal',
    { files: [file('Ü 1.txt')] },
    'XTerm',
    ['ffe3+ffe1+56', 'note: „Ü 1.txt“ liegt in Downloads › Eingefügt — Pfad eingefügt'],
  ],
  [
    'a dropped file',
    { files: [file('a.txt')], dropped: true },
    'XTerm',
    ['note: „a.txt“ liegt in Downloads › Eingefügt'],
  ],
])('stores %s', async (_what, content, windowClass, expected) => {
  const { queue, log, answer } = openQueue();
  const { files = [] } = content;
  if (content.dropped) queue.dropped(files);
  else queue.pasted(content);
  // The files are uploaded one after the other, and the next request comes only after the answer
  // to the one before.
  for (const { name = '' } of files) {
    const path = `/home/norv/Downloads/Eingefügt/${name}`;
    await answer(`paste?kind=file&name=${encodeURIComponent(name)}`, { windowClass, path });
  }
  expect(log).toEqual(expected);
});

it('pastes pictures, but refuses content that is too large', async () => {
  const { queue, log, questions, answer } = openQueue();
  queue.pasted({ image: new Blob(['PNG']) });
  await answer('paste?kind=image&name=Bild.png', { windowClass: 'Gimp', path: null });
  // A plain object with a size spares the test 60 MB of memory. The content is refused by its size
  // alone, before any request is made.
  queue.pasted({ files: [{ name: 'film.mp4', size: 60_000_000 } as File] });
  expect(questions).toEqual([]);
  expect(log).toEqual([
    PASTE,
    'note: Bild eingefügt',
    'error: Einfügen ging nicht: zu groß (höchstens 50 MB)',
  ]);
  // A large text is announced as soon as its upload begins, while the request is still unanswered.
  queue.pasted({ text: 'x'.repeat(2_000_000) });
  expect(log.at(-1)).toBe('note: Lädt Inhalt hoch …');
});

it('reads the clipboard itself if the browser sends no paste event', async () => {
  const reads = openQueue({ readDevice: async () => ({ text: 'Text' }) });
  reads.queue.keyDown(press('Control+v'));
  reads.queue.keyDown(press('Enter'));
  // No paste event follows the shortcut, so after a short wait the queue reads the device's
  // clipboard itself.
  await vi.advanceTimersByTimeAsync(200);
  await reads.answer('paste?kind=text', IN_EDITOR);
  expect(reads.log).toEqual([PASTE, 'ff0d']);

  const refuses = openQueue({ readDevice: () => Promise.reject(new Error('Not allowed')) });
  refuses.queue.keyDown(press('Control+v'));
  refuses.queue.keyDown(press('Enter'));
  await vi.advanceTimersByTimeAsync(200);
  // The device's clipboard cannot be read, so nothing is uploaded. The queue asks for the window
  // instead, to choose the right paste chord, and explains the problem to the person.
  await refuses.answer('window', { windowClass: 'XTerm' });
  expect(refuses.log).toEqual([
    'ffe3+ffe1+56',
    expect.stringMatching(/^error: Dein Browser gibt die Zwischenablage hier nicht frei/),
    'ff0d',
  ]);
});

it('requests no second checksum while the first request is running', () => {
  // A request that never ends keeps the first check running, so the second call has to return
  // without asking.
  const ask = vi.fn(() => new Promise<never>(() => {}));
  const { queue } = openQueue({ ask });
  void queue.watch();
  void queue.watch();
  expect(ask).toHaveBeenCalledOnce();
});

it('gives a terminal time to fetch pasted content before the next key', async () => {
  const { queue, log, answer } = openQueue();
  queue.pasted({ text: 'ls' });
  queue.keyDown(press('Enter'));
  await answer('paste?kind=text', { windowClass: 'Lxterminal', path: null });
  // The 30 ms that have passed are not enough for a terminal. Sent too early, Enter could run the
  // line before the text is in it.
  expect(log).toEqual(['ffe3+ffe1+56']);
  await vi.advanceTimersByTimeAsync(300);
  expect(log.at(-1)).toBe('ff0d');
});

it("copies in a terminal with the shortcut of the person's device", async () => {
  const other = openQueue();
  other.queue.keyDown(press('Control+c'));
  await other.answer('window', { windowClass: 'XTerm' });
  await vi.runAllTimersAsync();
  // Outside a Mac, Control+c in a terminal is passed on unchanged, and the clipboard is not
  // fetched afterwards. On a Mac, Meta+x becomes the terminal's own copy chord, and the content is
  // fetched.
  expect([other.log, other.questions]).toEqual([['ffe3+63'], []]);

  const mac = openQueue({ mac: true });
  mac.queue.keyDown(press('Meta+x'));
  await mac.answer('window', { windowClass: 'XTerm' });
  await vi.advanceTimersByTimeAsync(250);
  await mac.answer('clipboard-content', { kind: 'empty' });
  expect(mac.log).toEqual(['ffe3+ffe1+43', 'device: empty']);
});

it('finds content that was copied with a menu, but not content from the device itself', async () => {
  const { queue, log, view, questions, answer } = openQueue();
  const look = async (stamp: string) => {
    view.stamp = stamp;
    await queue.watch();
  };
  // The first checksum only serves as the starting point, and an unchanged one asks for nothing.
  await look('1');
  await look('1');
  expect(questions).toEqual([]);
  // Not awaited, because the check ends only after its request has been answered, which happens
  // two lines below.
  void look('2');
  await vi.advanceTimersByTimeAsync(0);
  await answer('clipboard-content', { kind: 'text', text: 'Menü' });

  queue.pasted({ text: 'eigen' });
  // The paste itself changes the checksum. That change must not bring the person's own text back
  // to their device.
  view.stamp = '3';
  await answer('paste?kind=text', IN_EDITOR);
  // The content was copied right after the paste, before the next check.
  await look('4');
  expect(questions).toEqual([]);
  // Once the time after the paste is over, the new checksum counts, but only while the view has
  // the focus. The check without focus must not mark "4" as seen, or the content would never be
  // fetched.
  await vi.advanceTimersByTimeAsync(1500);
  view.focused = false;
  await look('4');
  expect(questions).toEqual([]);
  view.focused = true;
  void look('4');
  await vi.advanceTimersByTimeAsync(0);
  await answer('clipboard-content', { kind: 'text', text: 'danach' });
  expect(log).toEqual(['device: Menü', PASTE, 'device: danach']);
});

it.each([
  ['alt', ['device: alt', 'device: neu']],
  ['neu', ['device: neu']],
])(
  'a copy whose first fetch finds "%s" reaches the device once, also after a failed fetch',
  async (first, sent) => {
    const { queue, log, view, answer } = openQueue();
    queue.keyDown(press('Control+c'));
    await answer('window', { windowClass: 'Mousepad' });
    await vi.advanceTimersByTimeAsync(250);
    // The clipboard changes while the first fetch is still open, so the next check has a reason to
    // look again.
    view.stamp = '2';
    await answer('clipboard-content', { kind: 'text', text: first });
    // The first check fails and must not count as done, so the second one asks again. If it finds
    // "neu" once more, the device does not get it twice.
    for (const result of [new Error('keine Antwort'), { kind: 'text', text: 'neu' }]) {
      void queue.watch();
      await vi.advanceTimersByTimeAsync(0);
      await answer('clipboard-content', result);
    }
    expect(log).toEqual(['ffe3+63', ...sent]);
  },
);

it('handles shortcuts that the desktop app has caught, with the clipboard that it has read', async () => {
  // The app delivers the clipboard's text together with the shortcut, so no wait for a paste event
  // is needed.
  const { queue, log, answer } = openQueue({ mac: true });
  queue.keyMessage(press('Meta+q'));
  queue.keyMessage(press('Meta+w'));
  queue.keyMessage(press('Meta+v'), 'Text');
  queue.keyMessage(press('Alt+@'));
  await answer('paste?kind=text', IN_EDITOR);
  // Meta+q leaves no trace in the log. Meta+w arrives with the computer's own modifier, and Alt+@
  // arrives as the bare character without Alt.
  expect(log).toEqual(['ffe3+77', PASTE, '40']);
});

it("handles input from the phone's keyboard", async () => {
  const { queue, log, answer } = openQueue();
  // Typed text travels as a paste, so the key and the copy after it have to wait for the upload.
  queue.phoneText('Hallo');
  queue.phoneKey('c', true);
  queue.phoneCopy();
  await answer('paste?kind=text', IN_EDITOR);
  // The key chord is sent without a question, while the copy first asks for the window. That is
  // why the second chord appears only after the next answer.
  expect(log).toEqual([PASTE, 'ffe3+63']);
  await answer('window', { windowClass: 'Mousepad' });
  expect(log).toEqual([PASTE, 'ffe3+63', 'ffe3+63']);
});
