/** Agents that build pages on the built daemon, which reviews them in a real browser with its sandbox. */

import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { describe, expect, test } from 'vitest';
import { findChromium } from '../../tools/chromium.mjs';
import { startDaemon, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { hasPrograms } from '../programs.ts';
import { scratchFolder } from '../scratch-folder.ts';

/** A user id without rights. Chromium can't use its sandbox as root. */
const UNPRIVILEGED = 65_534;
const IS_ROOT = process.getuid?.() === 0;

const page = (body: string) => `<!doctype html><title>Seite</title><h1>Größen</h1>${body}`;

/** Starts a daemon with an agent that saves pages, each in a turn of its own, and reads the answers. */
async function scene(env: Record<string, string>) {
  const scratch = scratchFolder('norv-pages-');
  const folder = (name: string) => join(scratch, name);
  execFileSync('mkdir', ['home', 'data', 'tmp'].map(folder));
  if (IS_ROOT) {
    execFileSync('chown', ['-R', `${UNPRIVILEGED}:${UNPRIVILEGED}`, scratch]);
    if (process.env.TEST_DAEMON) chmodSync(dirname(process.env.TEST_DAEMON), 0o755);
  }
  const daemon = await startDaemon({
    dataDir: folder('data'),
    env: {
      ...{ ...WITH_COMMAND_LINE, HOME: folder('home'), FAKE_HOME: folder('home'), TMPDIR: folder('tmp') },
      ...{ FAKE_TOOL_LOG: folder('tools'), FAKE_PICTURE_LOG: folder('pictures'), ...env },
    },
    through: IS_ROOT
      ? ['setpriv', `--reuid=${UNPRIVILEGED}`, `--regid=${UNPRIVILEGED}`, '--clear-groups']
      : [],
  });
  const values = { name: 'Ada', role: 'Baut Seiten', level: 'L1' };
  const { chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values)).body;
  /** The log's lines without one that is still being written. */
  const lines = (name: string) =>
    existsSync(folder(name)) ? readFileSync(folder(name), 'utf8').split('\n').slice(0, -1) : [];

  /** Saves these pages in one turn, and returns the answers that the agent gets. */
  const save = async (...pages: { title: string; content: string }[]) => {
    const before = lines('tools').length;
    const steps = pages.map((input) => ownToolStep('artifact', input));
    await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: steps.join('\n') });
    await expect.poll(() => lines('tools').length, { timeout: 60_000 }).toBe(before + pages.length);
    return lines('tools')
      .slice(before)
      .map((line): string => JSON.parse(line).output);
  };
  /**
   * Saves versions of one page in a turn. Returns the answers and the agent's pictures. On a busy machine a review can
   * exceed its time limit. Then the versions are saved once more in a new turn.
   */
  const review = async (title: string, ...versions: string[]) => {
    for (let attempt = 1; ; attempt++) {
      const before = lines('pictures').length;
      // Unchanged content would not be reviewed again.
      const contents = versions.map((content) => `${content}<!-- ${attempt} -->`);
      const answers = await save(...contents.map((content) => ({ title, content })));
      const isCutOff = answers.some((answer) => answer.includes('Zeitlimit'));
      if (attempt === 5 || !isCutOff) return { answers, pictures: lines('pictures').slice(before) };
    }
  };
  const cards = async () => {
    const { body } = await daemon.api<Message[]>('GET', `/api/chats/${chat.id}/messages`);
    return body.flatMap(({ card }) => card ?? []);
  };
  /** Finds the processes of the browser by its profile, which is in the daemon's temporary folder. */
  const browsers = () =>
    readdirSync('/proc').filter((pid) => {
      try {
        return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(folder('tmp'));
      } catch {
        return false;
      }
    });
  const leftovers = () => readdirSync(folder('tmp'));
  return { daemon, save, review, cards, browsers, leftovers, env };
}

describe.runIf(process.platform === 'linux' && hasPrograms('chromium', 'setpriv'))('with a browser', () => {
  const env = { NORV_CHROMIUM_PATH: findChromium() ?? '' };

  test('the agent gets one picture per turn, and a hostile page ends neither daemon nor review', async () => {
    const { daemon, save, review, cards, browsers, leftovers } = await scene(env);
    const { answers, pictures } = await review('Plan', page('<p>1</p>'), page('<p>2</p>'));
    const [first, second] = answers;
    expect(first).toContain(' Sehprüfung (1280 und 390 px, hell und dunkel): ohne Befund');
    expect(second).toMatch(/ Sehprüfung: v\d+ wurde in diesem Lauf schon gerendert/);
    const saved = await cards();
    expect(saved.length).toBeGreaterThan(1);
    expect(saved).toMatchObject(saved.map((_, index) => ({ title: 'Plan', version: index + 1 })));
    expect(pictures.map(jpegSize)).toEqual(['1568 × 820']);
    expect((await review('Plan', page('<p>3</p>'))).pictures).toHaveLength(1);

    // The page logs more text than a string in Node can hold.
    const flood = page(
      `<script>if (innerWidth > 400 && matchMedia('(prefers-color-scheme: dark)').matches) console.error('"'.repeat(4e8))</script>`,
    );
    expect(await save({ title: 'Flut', content: flood })).toEqual([
      expect.stringContaining('Sehprüfung nicht möglich ('),
    ]);
    const begun = performance.now();
    expect(await save({ title: 'Schleife', content: page('<script>while (true) {}</script>') })).toEqual([
      expect.stringContaining(
        ' Sehprüfung nicht möglich (Zeitlimit 15 s überschritten) — gespeichert ist die Seite trotzdem.',
      ),
    ]);
    expect(performance.now() - begun).toBeGreaterThan(14_000);
    const afterwards = await review('Danach', page(''));
    expect(afterwards.answers).toEqual([expect.stringContaining('ohne Befund')]);

    expect(browsers()).not.toEqual([]);
    await daemon.kill('SIGTERM');
    await expect.poll(browsers).toEqual([]);
    await expect.poll(leftovers).toEqual([]);
  });

  test('no browser outlives a killed daemon', async () => {
    const { daemon, save, browsers } = await scene(env);
    await save({ title: 'Plan', content: page('') });
    expect(browsers()).not.toEqual([]);
    await daemon.kill('SIGKILL');
    await expect.poll(browsers).toEqual([]);
  });
});

test('without a browser pages are saved with a note, and the log tells it once', async () => {
  const { daemon, save, cards, leftovers } = await scene({ NORV_CHROMIUM_PATH: '/nirgends/chromium' });
  for (const title of ['A', 'B', 'C']) {
    expect(await save({ title, content: page('') })).toEqual([
      expect.stringContaining(' Sehprüfung nicht möglich (Chromium unter /nirgends/chromium startet nicht ('),
    ]);
  }
  expect(await cards()).toHaveLength(3);
  expect(daemon.log().match(/Sehprüfung: Browser startet nicht/g)).toHaveLength(1);
  expect(daemon.complaints()).toBe('');
  await daemon.kill('SIGTERM');
  expect(leftovers()).toEqual([]);
});

/** Width and height from the frame header of a JPEG. */
function jpegSize(base64: string): string {
  const bytes = Buffer.from(base64, 'base64');
  let at = 2;
  while (at < bytes.length && (bytes[at + 1] ?? 0) >= 0xe0) at += 2 + bytes.readUInt16BE(at + 2);
  while (at < bytes.length && ![0xc0, 0xc2].includes(bytes[at + 1] ?? 0))
    at += 2 + bytes.readUInt16BE(at + 2);
  return `${bytes.readUInt16BE(at + 7)} × ${bytes.readUInt16BE(at + 5)}`;
}
