/** The live view in Chromium against the real desktop: keys, clipboard and files. */

import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { request } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import type { Agent } from '@norv/shared/records/agent';
import { describe, expect, onTestFinished, test } from 'vitest';
import { blankPage } from '../browser/support/page.ts';
import { hasContainers, startWithComputers } from './containers.ts';
import { startSite } from './site.ts';

const PATIENCE = { timeout: 180_000 };
/**
 * Characters of different width in UTF-8, with an emoji that takes two UTF-16 units, so that a
 * step with a wrong encoding changes the text.
 */
const TEXT = '€ „Ä“ 😀';

/** Starts a daemon with one running computer, and takes that over as the owner. */
async function takenOver() {
  const daemon = await startWithComputers();
  const values = { name: 'Ada', role: 'Arbeitet' };
  const { id } = (await daemon.api<{ agent: Agent }>('POST', '/api/agents', values)).body.agent;
  const act = (what: string) => daemon.api('POST', `/api/computer/${id}/${what}`, {});
  // On a busy machine the first start can run into its time limit.
  await expect.poll(async () => (await act('start')).body, PATIENCE).toMatchObject({ status: 'running' });
  expect((await act('takeover')).body).toMatchObject({ control: 'human' });
  const base = `${daemon.url}/computer/${id}`;
  const headers = { 'x-norv-clipboard': '1' };
  // The scripts run outside the desktop session, so the display is set for programs such as
  // `xclip` and `xdotool`.
  const sh = (script: string, ...args: string[]) =>
    daemon.instance.sh(id, `export DISPLAY=:1; ${script}`, ...args);
  const get = async (path: string) => (await fetch(`${base}/${path}`, { headers })).json();

  /** Begins a paste of `size` bytes. The test writes the body to `call`. */
  function upload(kind: string, name: string, size: number) {
    const address = `${base}/paste?${new URLSearchParams({ kind, name })}`;
    // The length is announced in advance, so a test can send the body in parts or break off before
    // the end.
    const call = request(address, { method: 'POST', headers: { ...headers, 'content-length': size } });
    // A destroyed call makes `once` reject. `String` turns that into a plain value, so an answer
    // that nobody awaits does not become an unhandled rejection.
    const answer = once(call, 'response').then(([response]) => json(response), String);
    return { call, answer };
  }
  function paste(kind: string, name: string, content: string) {
    // Bytes, not characters: `ß` counts as 2 here, and a length that is too small would not fit
    // the body.
    const { call, answer } = upload(kind, name, Buffer.byteLength(content));
    call.end(content);
    return answer;
  }
  async function openTerminal() {
    // Closes the terminal even when the test fails. The tests share the desktop, and the paste
    // answers depend on which window is in front.
    onTestFinished(async () => void (await sh('kill $(pgrep -x lxterminal)')));
    // `-icanon` hands typed characters to `cat` at once instead of after Enter, so the pasted text
    // can be checked before a line ends. `setsid` and the redirections let the terminal outlive
    // this shell call.
    await sh('setsid lxterminal -e "sh -c \'stty -icanon; cat > /tmp/typed\'" >/dev/null 2>&1 &');
    await expect.poll(() => get('window')).toEqual({ windowClass: 'Lxterminal' });
    // The window can be there before its shell has started `cat`, and keys sent too early would
    // not reach the file.
    await expect.poll(() => sh('pgrep -cx cat; true')).not.toBe('0');
  }
  const pasteFolder = join(daemon.dataDir, 'work', id, 'Downloads/Eingefügt');
  return { daemon, base, act, sh, get, upload, paste, pasteFolder, openTerminal };
}

describe.runIf(hasContainers())('a computer that a person has taken over', () => {
  // The tests share one computer, which the last of them hands back.
  let started: ReturnType<typeof takenOver> | undefined;
  function computer() {
    // Stores the promise rather than its result, so the start happens once, and a failed start
    // fails the later tests as well.
    started ??= takenOver();
    return started;
  }

  // In a terminal Control+C interrupts the program, so copying there needs Shift on Windows.
  // Meta+C has no such conflict.
  test.each([
    { platform: 'MacIntel', command: 'Meta', terminalCopy: 'Meta+c' },
    { platform: 'Win32', command: 'Control', terminalCopy: 'Control+Shift+C' },
  ])('takes text and a picture with the keys of $platform, and gives them back', async (keys) => {
    const { daemon, base, sh, openTerminal } = await computer();
    const site = await startSite();
    await sh('norv-chrome "$1" >/dev/null 2>&1', site.url);
    await expect.poll(() => site.state.loaded).toBe('yes');

    const page = await blankPage({ permissions: ['clipboard-read', 'clipboard-write'] });
    // Must be in place before the page's own scripts run, so it is added ahead of `goto`.
    await page.addInitScript(`Object.defineProperty(navigator, 'platform', { value: '${keys.platform}' })`);
    await page.goto(`${base}/view?view_only=0`);
    await site.clickField(page);
    const press = (key: string) => page.keyboard.press(`${keys.command}+${key}`);
    const setDevice = (text: string) => page.evaluate((value) => navigator.clipboard.writeText(value), text);
    const onDevice = () => page.evaluate(() => navigator.clipboard.readText());

    /**
     * Presses the copy key again after a while, as a person would: the view gives up when the computer takes too
     * long.
     */
    const copying = (key: string, read: () => Promise<unknown>) => {
      // Zero makes the first poll press the key at once. After that more than 15 seconds must pass
      // between presses, which gives about twelve within the 180 seconds of `PATIENCE`.
      let pressedAt = 0;
      return expect.poll(async () => {
        if (Date.now() - pressedAt > 15_000) {
          pressedAt = Date.now();
          await page.keyboard.press(key);
        }
        return read();
      }, PATIENCE);
    };

    await page.keyboard.type('Hallo, ');
    await setDevice(TEXT);
    await press('v');
    // Typed without waiting for the paste, so the `!` at the end also shows that later keys do not
    // overtake the pasted text.
    await page.keyboard.type('!');
    await expect.poll(() => site.state.text).toBe(`Hallo, ${TEXT}!`);
    await press('a');
    await copying(`${keys.command}+c`, onDevice).toBe(`Hallo, ${TEXT}!`);
    await page.keyboard.press('Delete');
    await expect.poll(() => site.state.text).toBe('');

    await page.evaluate(async () => {
      // The width of 31 serves as the mark by which the picture is recognised on its way back.
      const canvas = new OffscreenCanvas(31, 17);
      canvas.getContext('2d')?.fillRect(0, 0, 9, 9);
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
    });
    await press('v');
    await expect.poll(() => site.state.pastedType).toBe('image/png');
    // Replaces the picture on the device, so the width read below can come only from the computer.
    await setDevice('anderes');
    const pictureWidth = () =>
      page.evaluate(async () => {
        const [item] = await navigator.clipboard.read();
        // Gives a value other than 31 as long as the clipboard holds no PNG, which keeps the poll
        // going.
        return (
          item?.types.includes('image/png') &&
          (await createImageBitmap(await item.getType('image/png'))).width
        );
      });
    await copying(`${keys.command}+c`, pictureWidth).toBe(31);

    await openTerminal();
    await setDevice(TEXT);
    await press('v');
    await expect.poll(() => sh('cat /tmp/typed')).toBe(TEXT);
    await page.keyboard.type(' ok\n');
    await expect.poll(() => sh('cat /tmp/typed')).toBe(`${TEXT} ok`);
    // A triple click selects the whole line with its end, which is why the copied text has a final
    // `\n`.
    await sh('xdotool mousemove --window "$(xdotool getactivewindow)" 20 10 click --repeat 3 --delay 20 1');
    await copying(keys.terminalCopy, onDevice).toBe(`${TEXT} ok\n`);

    // Copy as a menu does, without a key that the view could notice.
    const copyByMenu = async () => {
      // `$$` is the process id of the shell, so the text differs from one poll to the next and
      // each poll is a fresh change of the clipboard.
      await sh('echo "Menü $$" | xclip -selection clipboard -i >/dev/null 2>&1');
      return onDevice();
    };
    await expect.poll(copyByMenu, { interval: 2000 }).toMatch(/^Menü/);
    expect(daemon.complaints()).toBe('');
  });

  test('stores files whole and under free names, and its hand-back waits for an upload', async () => {
    const { daemon, act, sh, get, upload, paste, pasteFolder, openTerminal } = await computer();
    const stored = async () =>
      (await sh('ls -A "$1" 2>/dev/null; true', pasteFolder)).split('\n').filter(Boolean);
    // A file still being received has a name with this prefix, so the count tells how many uploads
    // are open.
    const uploads = async () => (await stored()).filter((name) => name.startsWith('.norv-upload-')).length;

    // Half of the announced bytes arrive before the connection breaks. Neither the partial file
    // nor a finished one may remain.
    const cut = upload('file', 'halb.bin', 2_000_000);
    cut.call.write(Buffer.alloc(1_000_000));
    await expect.poll(uploads).toBe(1);
    cut.call.destroy();
    await expect.poll(stored).toEqual([]);

    // Two uploads with the same name are open together. Each announces 5 bytes, 4 for the word and
    // 1 for the line break sent later. The `../` must not lead out of the folder.
    const twins = ['eins', 'zwei'].map((content) => ({ content, ...upload('file', '../archiv.tar.gz', 5) }));
    for (const { call, content } of twins) call.write(content);
    await expect.poll(uploads).toBe(2);
    for (const { call } of twins) call.end('\n');
    await Promise.all(twins.map(({ answer }) => answer));
    // The number goes before the last extension. Which upload gets which name is left open, so the
    // contents are sorted before the comparison.
    expect(await sh('cd "$1"; sort archiv.tar.gz "archiv.tar (2).gz"', pasteFolder)).toBe('eins\nzwei');

    // A folder takes the first name and a symbolic link the second, so the next free one is
    // `Ordner (3)`. The link counts as taken although the test creates no target for it.
    await sh('mkdir "$1/Ordner"; ln -s /tmp/fort "$1/Ordner (2)"', pasteFolder);
    expect(await paste('file', 'Ordner', '')).toEqual({
      windowClass: 'Chromium',
      path: `${pasteFolder}/Ordner (3)`,
    });
    expect(await get('clipboard')).toEqual({ text: `${pasteFolder}/Ordner (3)` });

    await openTerminal();
    expect(await paste('image', "O'Neil $(id).png", 'png')).toMatchObject({ windowClass: 'Lxterminal' });
    // For a terminal the path is quoted for the shell: the apostrophe becomes `'\''`, and `$(id)`
    // stays plain text. For Chromium above, the path came without quotes.
    expect(await get('clipboard')).toEqual({ text: `'${pasteFolder}/O'\\''Neil $(id).png'` });

    // 13 MiB, which is 13 × 1,048,576 bytes, lies above what the view hands over as content.
    await sh('head -c 13631488 /dev/zero | xclip -selection clipboard -t image/png -i >/dev/null 2>&1');
    expect(await get('clipboard-content')).toEqual({ kind: 'too-big' });

    const data = randomBytes(40_000_000);
    const large = upload('file', 'groß.bin', data.length);
    large.call.write(data.subarray(0, 1_000_000));
    await expect.poll(uploads).toBe(1);
    // Not awaited, because it can finish only after the upload. Until then other requests are
    // refused, as the next check shows.
    const handedBack = act('hand-back');
    await expect.poll(() => get('clipboard')).toEqual({ error: 'Wird gerade zurückgegeben' });
    large.call.end(data.subarray(1_000_000));
    expect((await handedBack).body).toMatchObject({ control: 'agent' });
    expect(await sh('sha256sum < "$1/groß.bin"', pasteFolder)).toContain(
      createHash('sha256').update(data).digest('hex'),
    );
    // The hand-back empties the clipboard, so the agent does not find what the person last copied.
    expect(await sh('xclip -selection clipboard -o 2>/dev/null; true')).toBe('');
    expect(await uploads()).toBe(0);
    expect(daemon.complaints()).toBe('');
  });
});
