/** Streams a text, a picture or a file from a person's device into the computer that they control. */

import { join } from 'node:path';
import { pipeline, type Readable, Transform } from 'node:stream';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { ComputerManager } from '../manager/index.ts';
import { DOWNLOADS_PATH } from '../manager/run-args.ts';
import { downloadsFolder } from '../visible-folders.ts';
import { streamCommand } from './commands.ts';
import { INCOMPLETE_STATUS, PASTE_SCRIPT } from './scripts.ts';
import { controlledState } from './takeover.ts';
import { PASTE_MAX, type Pasted, type PasteKind } from './types.ts';

/** The folder for pasted and dropped files, beside the downloads. */
const PASTE_FOLDER = 'Eingefügt';

const MIB = 1_048_576;
/** Pieces must be small, because a live view may share a node's connection with the paste and would stall. */
const PIECE_BYTES = 262_144;
const NAME_MAX_BYTES = 200;

export interface PasteRequest {
  kind: PasteKind;
  name: string;
  body: Readable;
  /** The announced size in bytes. A file of another size is refused, unless this is 0. */
  size: number;
}

export async function paste(
  manager: ComputerManager,
  key: string,
  { kind, name, body, size }: PasteRequest,
): Promise<Pasted> {
  const state = controlledState(manager, key);
  if (size > PASTE_MAX) throw tooLarge();
  const folder = join(downloadsFolder(manager, key) ?? DOWNLOADS_PATH, PASTE_FOLDER);
  const bytes = Math.max(0, Math.trunc(size) || 0);
  const { status, stdout, stderr } = await streamCommand(manager, key, {
    script: PASTE_SCRIPT,
    args: [kind, folder, safeFileName(name, kind === 'image' ? 'Bild.png' : 'Datei'), String(bytes)],
    // `pipeline` passes an error of the body on to the limiter, whose error ends the command.
    input: pipeline(body, limiter(), () => {}),
    timeoutMs: 10_000 + 2000 * Math.max(1, Math.ceil(bytes / MIB)),
    timeoutText: 'Einfügen: keine Antwort',
  });
  state.stamp = undefined;
  if (status === INCOMPLETE_STATUS) throw new Error('Die Datei kam nicht vollständig an — bitte noch einmal');
  if (status !== 0)
    throw new Error(`Einfügen im Computer gescheitert (${status}): ${cut(stderr.trim(), 160)}`);
  const [windowClass = '', path = ''] = stdout.split('\n').map((line) => line.trim());
  return { windowClass, path: path || null };
}

/** A device's file name as a name in the computer: one path segment that is neither hidden nor looks like an option. */
export function safeFileName(name: string | undefined, fallback = 'Datei'): string {
  const lastSegment = (name ?? '').normalize('NFC').split(/[/\\]/).at(-1) ?? '';
  const printable = [...lastSegment].filter((sign) => sign >= ' ' && sign !== '\x7f').join('');
  const clean = printable.trim().replace(/^[.\s-]+/, '');
  const dot = clean.includes('.') ? clean.lastIndexOf('.') : clean.length;
  // Keep the first character of the stem. Otherwise a long extension could leave only ".extension", which is a hidden
  // file.
  const [first = '', ...stem] = clean.slice(0, dot);
  const room = NAME_MAX_BYTES - Buffer.byteLength(first);
  const extension = headOf(clean.slice(dot), room);
  return (first + headOf(stem, room - Buffer.byteLength(extension)) + extension).trimEnd() || fallback;
}

/** The leading characters that fit into so many bytes of UTF-8. */
function headOf(signs: Iterable<string>, maxBytes: number): string {
  let head = '';
  for (const sign of signs) {
    if (Buffer.byteLength(head + sign) > maxBytes) break;
    head += sign;
  }
  return head;
}

/** Fails above `PASTE_MAX`, whatever was announced, and passes the data on in small pieces. */
function limiter(): Transform {
  let count = 0;
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      count += chunk.length;
      if (count > PASTE_MAX) return done(tooLarge());
      for (let at = 0; at < chunk.length; at += PIECE_BYTES) this.push(chunk.subarray(at, at + PIECE_BYTES));
      done();
    },
  });
}

function tooLarge(): HttpError {
  return new HttpError(413, 'Zu groß (höchstens 50 MB)');
}
