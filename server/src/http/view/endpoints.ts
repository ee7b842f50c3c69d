import { openSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { createRequire } from 'node:module';
import { dirname, join, resolve, sep } from 'node:path';
import { PassThrough, type Readable } from 'node:stream';
import { lazily } from '@norv/shared/lazily';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { PASTE_MAX, type PasteKind } from '#services/computers/control/types.ts';
import type { Computers } from '#services/computers/index.ts';
import { computerKey } from '#services/computers/keys.ts';
import { cookie, DEVICE_COOKIE } from '../access/device-cookie.ts';
import { mustBePaired } from '../access/index.ts';
import { failureText, json } from '../answers.ts';
import { CHECKED_LATER, readJson, text } from '../body.ts';
import type { Exchange, HttpContext } from '../context.ts';
import { streamFile } from '../files/ranges.ts';
import { header, queryOf } from '../request.ts';
import type { HandBacks } from './hand-back.ts';
import { COMPUTER_KEYS_JS } from './keys.ts';
import { viewPage } from './page.ts';
import { VIEW_COOKIE, VIEW_SESSION_MS } from './sessions.ts';

/** The maximum length of a text for the clipboard, in UTF-16 code units. */
const CLIPBOARD_MAX = 1_000_000;

/**
 * Answers the requests of the live view, which shows a person their own computer of an agent: the page, what it loads,
 * and its clipboard. `agent` is still percent-encoded, and `rest` is the part of the path after it.
 */
export async function liveView(
  exchange: Exchange,
  http: HttpContext,
  agent: string,
  rest: string,
): Promise<true> {
  const { request, response } = exchange;
  const agentId = decodeURIComponent(agent);
  const user = http.viewerOf(request);
  if (!http.engine.store.seesAgent(agentId, user)) {
    json(response, 404, { error: 'Computer nicht gefunden' });
    return true;
  }
  const forClipboard = CLIPBOARD[`${request.method} ${rest}`];
  if (rest === 'view') sendPage(exchange, http, agent, agentId);
  else if (/^(core|vendor)\//.test(rest)) await serveVncClient(exchange, rest);
  else if (rest === 'keys.js') {
    response
      .writeHead(200, { 'content-type': JAVASCRIPT, 'cache-control': 'no-store' })
      .end(COMPUTER_KEYS_JS);
  } else if (forClipboard)
    await answerClipboard(exchange, http, computerKey(agentId, user), user, forClipboard);
  else json(response, 404, { error: 'Nicht gefunden' });
  return true;
}

// The page and its scripts. All scripts come from the daemon, because the page may call it with the person's rights.

const JAVASCRIPT = 'text/javascript; charset=utf-8';

const vncClientDir = lazily(findVncClientDir);

function findVncClientDir(): string {
  try {
    return dirname(dirname(createRequire(import.meta.url).resolve('@novnc/novnc')));
  } catch {
    return resolve('node_modules/@novnc/novnc');
  }
}

function sendPage({ request, response }: Exchange, http: HttpContext, agent: string, agentId: string): void {
  const signed = http.signed.fileRequests.has(request);
  const access = http.accessOf(request);
  // Set a cookie only if the agent's id can be used unchanged in the cookie's path.
  if (access?.kind === 'device' && /^[\w.%-]+$/.test(agent)) {
    const [, token] = /^Bearer (.*)$/.exec(header(request, 'authorization')) ?? [];
    if (signed) {
      const secret = http.views.newViewSession(access.device.id, agent);
      const scope = { path: `/file/computer/${agent}/`, maxAge: VIEW_SESSION_MS / 1000 };
      response.appendHeader('set-cookie', cookie(request, VIEW_COOKIE, secret, scope));
    } else if (token) {
      // The phone app sends its token only with the page, and not with the files that the page loads.
      const scope = { path: `/computer/${agent}/` };
      response.appendHeader('set-cookie', cookie(request, DEVICE_COOKIE, token.trim(), scope));
    }
  }
  response.writeHead(200, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    // On a page of another site, people could be made to click on the computer without knowing.
    'content-security-policy': "frame-ancestors 'self'",
    'x-frame-options': 'SAMEORIGIN',
  });
  response.end(viewPage(agentId, signed ? '/file' : ''));
}

async function serveVncClient({ response }: Exchange, path: string): Promise<void> {
  const folder = vncClientDir();
  const file = join(folder, path);
  const served = file.startsWith(folder + sep) && file.endsWith('.js');
  const found = served && (await stat(file).catch(() => null))?.isFile();
  if (!found) return json(response, 404, { error: 'Nicht gefunden' });
  await streamFile(response, openSync(file, 'r'), {
    'content-type': JAVASCRIPT,
    'cache-control': 'public, max-age=3600',
    'x-content-type-options': 'nosniff',
  });
}

// The clipboard, for the person who controls the computer.

interface ClipboardCall {
  request: IncomingMessage;
  key: string;
  computer: Computers;
  handBacks: HandBacks;
  /** Throws if the person does not control the computer now. */
  mustControl(): void;
}

const CLIPBOARD: Record<string, ((call: ClipboardCall) => Promise<object>) | undefined> = {
  'GET clipboard': async (call) => {
    mustNotHandBack(call);
    return { text: await call.computer.clipboard(call.key) };
  },
  'POST clipboard': writeClipboard,
  'POST paste': paste,
  'GET clipboard-content': ({ computer, key }) => computer.clipboardContent(key),
  'GET clipboard-stamp': async ({ computer, key }) => ({ stamp: await computer.clipboardStamp(key) }),
  'GET window': async ({ computer, key }) => ({ windowClass: await computer.windowClass(key) }),
};

async function answerClipboard(
  { request, response }: Exchange,
  http: HttpContext,
  key: string,
  user: string,
  answer: (call: ClipboardCall) => Promise<object>,
): Promise<void> {
  const { engine, handBacks } = http;
  const { computer } = engine;
  try {
    // Only the daemon's own pages can send this header, because it allows no cross-origin requests.
    if (header(request, 'x-norv-clipboard') !== '1' || !computer) throw new HttpError(403, 'Nicht erlaubt');
    const mustControl = () => {
      mustBePaired(http, request);
      const { control, controlledBy } = computer.info(key);
      if (control !== 'human') throw new HttpError(403, 'Du steuerst den Computer gerade nicht.');
      if ((controlledBy || OWNER_ID) !== user) {
        throw new HttpError(403, 'Den Computer steuert gerade jemand anders.');
      }
    };
    mustControl();
    json(response, 200, await answer({ request, key, computer, handBacks, mustControl }));
  } catch (error) {
    json(response, statusOf(error), { error: failureText(error).slice(0, 200) });
  }
}

async function writeClipboard(call: ClipboardCall): Promise<object> {
  const { request, key, computer, handBacks } = call;
  mustNotHandBack(call);
  const content = text(await readJson(request), 'text', CHECKED_LATER);
  if (content.length > CLIPBOARD_MAX) throw new HttpError(413, 'Zu viel Text für die Zwischenablage');
  // Check again, because the person may have handed the computer back while the text was arriving.
  mustNotHandBack(call);
  call.mustControl();
  await handBacks.clipboardWrite(key, computer.clipboard(key, content));
  return { ok: true };
}

async function paste(call: ClipboardCall): Promise<object> {
  const { request, key, computer, handBacks } = call;
  mustNotHandBack(call);
  const query = queryOf(request);
  const kind = query.get('kind');
  if (!isPasteKind(kind)) throw new HttpError(400, 'Unbekannte Art');
  const announced = header(request, 'content-length');
  const size = Number(announced) || 0;
  if (size > PASTE_MAX) throw new HttpError(413, 'Zu groß (höchstens 50 MB)');
  // The computer needs the size to detect an incomplete file.
  if (kind !== 'text' && size <= 0 && announced !== '0') throw new HttpError(411, 'Größe fehlt');
  const content = contentOf(request);
  try {
    const pasting = computer.paste(key, kind, query.get('name') ?? '', content, size);
    const pasted = await handBacks.clipboardWrite(key, pasting);
    mustNotHandBack(call);
    return pasted;
  } finally {
    content.destroy();
  }
}

function isPasteKind(kind: string | null): kind is PasteKind {
  return kind === 'text' || kind === 'image' || kind === 'file';
}

function mustNotHandBack({ handBacks, key }: ClipboardCall): void {
  if (handBacks.handingBack.has(key)) throw new HttpError(423, 'Wird gerade zurückgegeben');
}

/**
 * The body as a separate stream that can be abandoned. The rest of the body is then read and discarded, because
 * browsers read the answer only after sending the whole body.
 */
function contentOf(request: IncomingMessage): Readable {
  const content = new PassThrough();
  content.on('error', () => {});
  request.on('error', (error) => content.destroy(error));
  request.pipe(content);
  content.once('close', () => request.resume());
  return content;
}

/** The HTTP status for an error. Some errors of a computer have their own. */
function statusOf(error: unknown): number {
  const status = error instanceof Error && 'status' in error ? error.status : null;
  return typeof status === 'number' && status >= 400 && status < 600 ? status : 409;
}
