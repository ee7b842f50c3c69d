/** Reads and writes a computer's clipboard for the person who controls it. Everything rejects while nobody does. */

import { Readable } from 'node:stream';
import type { ComputerManager } from '../manager/index.ts';
import { shortCommand, streamCommand } from './commands.ts';
import {
  COUNT_PNG,
  IMAGE_BACK_MAX,
  READ_PNG,
  READ_TARGETS,
  READ_TEXT,
  STAMP_SCRIPT,
  WINDOW_CLASS,
  WRITE_TEXT,
} from './scripts.ts';
import { controlledState } from './takeover.ts';
import type { ClipboardContent } from './types.ts';

const COMMAND_MS = 5000;
const COUNT_PNG_MS = 10_000;
const READ_PNG_MS = 20_000;

/** Reads the clipboard's text, or sets it to `text`. */
export async function clipboardText(manager: ComputerManager, key: string, text?: string): Promise<string> {
  const state = controlledState(manager, key);
  if (text === undefined) return shortCommand(manager, key, READ_TEXT, COMMAND_MS);
  const { status } = await streamCommand(manager, key, {
    script: WRITE_TEXT,
    input: Readable.from([Buffer.from(text)]),
    timeoutMs: COMMAND_MS,
    timeoutText: 'Zwischenablage: keine Antwort',
  });
  state.stamp = undefined;
  if (status !== 0) throw new Error(`xclip: Exit ${status}`);
  return text;
}

/** A clipboard that offers both text and a picture counts as text. */
export async function clipboardContent(manager: ComputerManager, key: string): Promise<ClipboardContent> {
  controlledState(manager, key);
  const targets = (await shortCommand(manager, key, READ_TARGETS, COMMAND_MS)).split('\n');
  const hasText = targets.some((line) => line.startsWith('UTF8_STRING') || line.startsWith('text/plain'));
  if (hasText || !targets.includes('image/png')) {
    const text = await shortCommand(manager, key, READ_TEXT, COMMAND_MS);
    return text ? { kind: 'text', text } : { kind: 'empty' };
  }
  const bytes = Number(await shortCommand(manager, key, COUNT_PNG, COUNT_PNG_MS));
  if (bytes > IMAGE_BACK_MAX) return { kind: 'too-big' };
  const b64 = (await shortCommand(manager, key, READ_PNG, READ_PNG_MS)).trim();
  return b64 ? { kind: 'image', type: 'image/png', b64 } : { kind: 'empty' };
}

/**
 * A checksum that changes whenever the clipboard does. Each open view polls this and each call costs a docker process,
 * so overlapping requests share one call.
 */
export async function clipboardStamp(manager: ComputerManager, key: string): Promise<string> {
  const state = controlledState(manager, key);
  state.stamp ??= shortCommand(manager, key, STAMP_SCRIPT, COMMAND_MS);
  const { stamp } = state;
  try {
    return (await stamp).trim();
  } finally {
    if (state.stamp === stamp) state.stamp = undefined;
  }
}

/** The class of the active window; empty without one. */
export async function windowClass(manager: ComputerManager, key: string): Promise<string> {
  controlledState(manager, key);
  return (await shortCommand(manager, key, WINDOW_CLASS, COMMAND_MS)).trim();
}
