import { closeSync, openSync } from 'node:fs';
import { basename, extname } from 'node:path';
import { hasAppSource } from '@norv/shared/live/rules';
import { ARTIFACT_CSP_HEADER, SEALED_CSP_HEADER } from '@norv/shared/sandbox';
import { HttpError } from '#base/http-error.ts';
import { readAll } from '#base/safe-fs/index.ts';
import { readBound } from '#services/approval/bound-files.ts';
import { mailFiles } from '#services/approval/policy/planned-files.ts';
import { KIT_MAX_SOURCE_BYTES, renderWithKit } from '#services/artifacts/kit/index.ts';
import { ATTACHMENT_MAX } from '#services/files/attachments/index.ts';
import { bridgeBoot } from '#services/live/bridge/boot.ts';
import { injectBridge } from '#services/live/bridge/inject.ts';
import { withOlder } from '#services/live/datasets/older.ts';
import { copiedDatasets } from '#services/live/share/page-datasets.ts';
import { openProjectFile } from '#services/projects/page.ts';
import { openTaskFile } from '#services/tasks/files.ts';
import { mustBePaired } from '../access/index.ts';
import { failureText, json } from '../answers.ts';
import { readRaw } from '../body.ts';
import type { Exchange, HttpContext, IsAnswered } from '../context.ts';
import { answerError, stackOf } from '../failures.ts';
import { foreignOrigin, header, queryOf } from '../request.ts';
import { MIME } from './mime.ts';
import { openedSize, openedTextType, streamFile, streamPart, textType } from './ranges.ts';

/** A request for a file, with its sender and its query. */
interface FileCall extends Exchange {
  http: HttpContext;
  user: string;
  id: string;
  query: URLSearchParams;
}

interface FileEndpoint {
  method: 'GET' | 'POST';
  /** Matches the path. The group is the id. */
  path: RegExp;
  answer(call: FileCall): Promise<void>;
}

const ENDPOINTS: FileEndpoint[] = [
  { method: 'GET', path: /^\/api\/tasks\/([^/]+)\/file$/, answer: taskFile },
  { method: 'GET', path: /^\/api\/messages\/([^/]+)\/file$/, answer: mailFile },
  { method: 'GET', path: /^\/api\/files\/file$/, answer: areaFile },
  { method: 'GET', path: /^\/api\/projects\/([^/]+)\/file$/, answer: projectFile },
  { method: 'POST', path: /^\/api\/chats\/([^/]+)\/attachments$/, answer: uploadAttachment },
  { method: 'GET', path: /^\/api\/attachments\/([^/]+)$/, answer: attachment },
  { method: 'GET', path: /^\/api\/artifacts\/([^/]+)\/raw$/, answer: artifactPage },
  { method: 'GET', path: /^\/api\/screens\/([^/]+)$/, answer: screenshot },
];

/** Answers the requests that send or receive files instead of JSON. */
export function rawFiles(exchange: Exchange, http: HttpContext): IsAnswered {
  const { request, path } = exchange;
  for (const endpoint of ENDPOINTS) {
    const match = endpoint.method === request.method && endpoint.path.exec(path);
    if (!match) continue;
    const id = decodeURIComponent(match[1] ?? '');
    return serve(endpoint, { ...exchange, http, id, user: http.viewerOf(request), query: queryOf(request) });
  }
  return false;
}

async function serve(endpoint: FileEndpoint, call: FileCall): Promise<true> {
  try {
    await endpoint.answer(call);
  } catch (error) {
    // If the headers have been sent, it is too late for an error message.
    if (call.response.headersSent) throw error;
    const isPage = ['document', 'iframe'].includes(String(call.request.headers['sec-fetch-dest']));
    if (isPage && error instanceof HttpError) sendSentence(call, error);
    else answerError(call, error);
  }
  return true;
}

/** Answers a link that a person has opened with the plain sentence instead of JSON. */
function sendSentence({ response }: FileCall, { status, message }: HttpError): void {
  response.writeHead(status, {
    'content-type': 'text/plain; charset=utf-8',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  });
  response.end(message);
}

// Files of work folders, projects and the files area.

/** Files that are sent as plain text if `MIME` does not list their extension. */
const TEXT_IN_TASKS = /\.(md|txt|csv)$/;
const TEXT_IN_PROJECTS = /\.(md|txt|csv|jsonl?)$/;
const TEXT_IN_FILES = /\.(md|txt|csv|jsonl?|log|ya?ml|tsx?|js|py|sh)$/;

async function taskFile(call: FileCall): Promise<void> {
  const { http, id, user, query } = call;
  const { store } = http.engine;
  mustSee(call, store.task(id)?.chatId, 'Datei nicht gefunden');
  await sendFile(call, openTaskFile(http.engine, id, query.get('name') ?? '', user), TEXT_IN_TASKS, {
    norvCss: true,
  });
}

/**
 * Sends an attachment of the mail on an approval card, by its number on the card, to the people who may decide it. These
 * are the bytes that the mail would send, so not even a page is changed.
 */
async function mailFile({ http, response, id, user, query }: FileCall): Promise<void> {
  const { store, tasks } = http.engine;
  const message = store.message(id);
  const card = message?.card;
  const file =
    message && card?.type === 'approval' && store.canSee(message.chatId, user)
      ? mailFiles(tasks.approvalFiles(card.approvalId) ?? [])[Number(query.get('n'))]
      : undefined;
  if (!message || !file) throw new HttpError(404, 'Datei nicht gefunden');
  if (!store.addressees(message).includes(user)) {
    throw new HttpError(403, 'Diese Datei öffnet nur, wer über die Mail entscheidet.');
  }
  const data = readBound(file);
  if (!data) {
    const isOpen = card?.type === 'approval' && card.status === 'open';
    throw new HttpError(
      409,
      isOpen
        ? 'Die Datei wurde inzwischen geändert. So geht sie nicht raus.'
        : 'Die Datei wurde seitdem geändert.',
    );
  }
  const isPage = /\.(html?|svg|xml)$/i.test(file.name);
  response.writeHead(200, {
    'content-type': MIME[extname(file.name)] ?? (TEXT_IN_FILES.test(file.name) ? textType(data) : file.mime),
    'content-length': data.length,
    'content-disposition': disposition(query.has('download'), file.name),
    'x-content-type-options': 'nosniff',
    'cross-origin-resource-policy': 'same-origin',
    'cache-control': 'no-store',
    ...(isPage && { 'content-security-policy': ARTIFACT_CSP_HEADER }),
  });
  response.end(data);
}

async function areaFile(call: FileCall): Promise<void> {
  const { http, user, query } = call;
  const file = http.engine.files.openFile(query.get('path') ?? '', user);
  await sendFile(call, file, TEXT_IN_FILES, { norvCss: !query.has('download') });
}

async function projectFile(call: FileCall): Promise<void> {
  const { http, id, user, query } = call;
  const file = openProjectFile(http.engine.projects, id, query.get('path') ?? '', user);
  await sendFile(call, file, TEXT_IN_PROJECTS, { norvCss: !query.has('download') });
}

/**
 * Sends an opened file. In HTML, markers of the artifact kit are replaced by the kit. With `norvCss`, so are links to a
 * stylesheet `norv.css`; leave it off for files in which people may use that name for their own stylesheet.
 */
async function sendFile(
  { response, query }: FileCall,
  { path, fd }: { path: string; fd: number },
  text: RegExp,
  { norvCss }: { norvCss: boolean },
): Promise<void> {
  const fallback = text.test(path) ? openedTextType(fd) : 'application/octet-stream';
  const headers = {
    'content-type': MIME[extname(path)] ?? fallback,
    'content-disposition': disposition(query.has('download'), basename(path)),
    'x-content-type-options': 'nosniff',
    'cross-origin-resource-policy': 'same-origin',
    ...(/\.(html?|svg)$/i.test(path) && { 'content-security-policy': ARTIFACT_CSP_HEADER }),
  };
  const size = openedSize(fd);
  if (!/\.html?$/i.test(path) || size > KIT_MAX_SOURCE_BYTES) return streamFile(response, fd, headers);
  const bytes = readWhole(fd, size);
  const page = bytes.toString();
  const rendered = renderWithKit(page, { norvCss });
  // Send an unchanged page as the original bytes, because its encoding may not be UTF-8.
  response.writeHead(200, headers).end(rendered === page ? bytes : rendered);
}

function readWhole(fd: number, size: number): Buffer {
  try {
    return readAll(fd, size);
  } finally {
    closeSync(fd);
  }
}

function disposition(download: boolean, name: string): string {
  return `${download ? 'attachment' : 'inline'}; filename*=UTF-8''${encodeURIComponent(name.toWellFormed())}`;
}

// Attachments of chats.

async function uploadAttachment(call: FileCall): Promise<void> {
  const { http, request, response, id } = call;
  if (foreignOrigin(request)) throw new HttpError(403, 'Fremder Ursprung');
  mustSee(call, id, 'Chat nicht gefunden');
  const data = await readRaw(request, ATTACHMENT_MAX);
  mustBePaired(http, request);
  mustSee(call, id, 'Chat nicht gefunden');
  try {
    const stored = await http.engine.attachments.upload(id, {
      name: decoded(header(request, 'x-filename')),
      mime: header(request, 'content-type') || 'application/octet-stream',
      data,
      voice: header(request, 'x-voice-memo') === '1',
      durationMs: Number(header(request, 'x-duration-ms')) || null,
    });
    json(response, 200, stored);
  } catch (error) {
    if (error instanceof HttpError) throw error;
    console.error('[norvd] anhang', stackOf(error));
    json(response, 500, { error: failureText(error) });
  }
}

/** Decodes a file name. Keeps it as it is if it is not percent-encoded. */
function decoded(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

/** The types that may be shown in the app's own origin, because they can't run scripts. */
const INLINE_SAFE_MIME: ReadonlySet<string> = new Set([
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
  'image/avif',
  'image/heic',
  'image/heif',
  'audio/mpeg',
  'audio/ogg',
  'audio/wav',
  'audio/webm',
  'audio/mp4',
  'audio/aac',
  'audio/flac',
  'audio/m4a',
  'audio/x-m4a',
  'video/mp4',
  'video/webm',
  'video/ogg',
  'video/quicktime',
  'application/pdf',
  'text/plain',
]);

async function attachment(call: FileCall): Promise<void> {
  const { http, request, response, id, query } = call;
  const { store, attachments } = http.engine;
  mustSee(call, store.attachment(id)?.chatId, 'Anhang nicht gefunden');
  const { path, attachment: stored, fd } = attachments.openFile(id);
  const type = (stored.mime === 'application/octet-stream' && MIME[extname(path)]) || stored.mime;
  const essence = type.replace(/;.*/s, '').trim().toLowerCase();
  const safe = INLINE_SAFE_MIME.has(essence) && !/\.(html?|svg|xml)$/i.test(path);
  // The app shows HTML in a sandboxed frame. A tab would show a stranger's page at the daemon's own address.
  const framed = essence === 'text/html' && request.headers['sec-fetch-dest'] !== 'document';
  await streamPart(response, fd, {
    'content-type': essence === 'text/plain' ? openedTextType(fd) : type,
    'content-disposition': disposition(query.has('download') || !(safe || framed), stored.name),
    'x-content-type-options': 'nosniff',
    'cross-origin-resource-policy': 'same-origin',
    'cache-control': 'private, max-age=86400',
    // Without this header, a tab would reuse the answer that was cached for a frame.
    vary: 'sec-fetch-dest',
    ...(!safe && { 'content-security-policy': ARTIFACT_CSP_HEADER }),
  });
}

// Artifacts and pictures of tasks.

const GONE_PAGE = `<!doctype html>
<html lang="de">
<head>
<meta charset="utf-8">
<title>Gelöscht</title>
<style>
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #fff; color: #777;
  font: 15px/1.5 system-ui, sans-serif; text-align: center; }
</style>
</head>
<body>Dieses Artefakt wurde gelöscht.</body>
</html>
`;

async function artifactPage({ http, response, id, user, query }: FileCall): Promise<void> {
  const { store, artifacts, live } = http.engine;
  if (!store.seesArtifact(id, user)) throw new HttpError(404, 'Artefakt nicht gefunden');
  if (store.artifactDeleted(id)) {
    // Cards in old chats still load a deleted artifact as their preview.
    response.writeHead(410, {
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-store',
      'content-security-policy': ARTIFACT_CSP_HEADER,
    });
    response.end(GONE_PAGE);
    return;
  }

  const { artifact, version, content } = artifacts.read(id, Number(query.get('v')) || undefined);
  const isPage = artifact.kind === 'html';
  const asWritten = query.has('source');
  const download = query.has('download');
  const nonce = query.get('bridge') || null;
  // Seal the page even if it is no longer live, because it may still contain data from that time.
  const sealed = isPage && hasAppSource(store.artifactStoredSchema(id));

  let body = isPage && !asWritten ? renderWithKit(content) : content;
  if (isPage && !asWritten && artifact.live && artifact.schema) {
    const datasets = nonce ? live.datasets(id) : withOlder(store, id, live.datasets(id));
    const embedded = download ? copiedDatasets(content, datasets) : datasets;
    const boot = bridgeBoot(id, artifact.schema, embedded, nonce, http.engine.now());
    body = injectBridge(body, boot, { sealed });
  }
  if (nonce) live.noteDelivery(nonce, id, sealed && artifact.live === true && !asWritten);

  const title = artifact.title.replace(/[\\/:*?"<>|]+/g, '-');
  const name = `${title}${version > 1 ? `-v${version}` : ''}${isPage ? '.html' : '.md'}`;
  response.writeHead(200, {
    'content-type': `text/${isPage ? 'html' : download ? 'markdown' : 'plain'}; charset=utf-8`,
    'content-disposition': disposition(download, name),
    'x-content-type-options': 'nosniff',
    'cache-control': 'no-store',
    ...(isPage && { 'content-security-policy': sealed ? SEALED_CSP_HEADER : ARTIFACT_CSP_HEADER }),
    ...(sealed && { 'x-dns-prefetch-control': 'off' }),
  });
  response.end(body);
}

async function screenshot(call: FileCall): Promise<void> {
  const { http, response, id } = call;
  const { store } = http.engine;
  const task = store.screenTask(id);
  mustSee(call, task && store.task(task)?.chatId, NO_PICTURE);
  const path = store.screenPath(id);
  const fd = path && openPicture(path);
  if (!fd) throw new HttpError(404, NO_PICTURE);
  await streamFile(response, fd, {
    'content-type': 'image/jpeg',
    // `private` keeps proxies from storing the picture for other people.
    'cache-control': 'private, max-age=86400, immutable',
  });
}

const NO_PICTURE = 'Bild nicht gefunden';

function openPicture(path: string): number | null {
  try {
    return openSync(path, 'r');
  } catch {
    return null;
  }
}

/** Throws if the person can't see the chat. Objects without a chat belong to the owner. */
function mustSee({ http, user }: FileCall, chatId: string | null | undefined, refusal: string): void {
  if (!http.engine.store.canSee(chatId ?? null, user)) throw new HttpError(404, refusal);
}
