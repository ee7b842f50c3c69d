import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { errorCode } from '@norv/shared/errors';
import { fields, parseJson } from '@norv/shared/json';

/** Where the hub's data folder is remembered, and for which pairing. */
export interface PinFile {
  file: string;
  /** Differs for each pairing. The pin of another one does not count. */
  pairing: string;
}

export interface Pin {
  /** The hub's data folder at the first connection of this pairing. */
  dataDir: string;
  /** The hub has come with another data folder since. Only a new pairing unlocks the node. */
  locked: boolean;
}

/** "broken": the file cannot be read. */
export type PinState = Pin | 'none' | 'broken';

export interface PinStore {
  read(): PinState;
  /** Throws if the pin could not be stored. */
  write(pin: Pin): void;
}

/** Without a file, the pin lasts as long as the process. */
export function pinStore(at?: PinFile): PinStore {
  if (at) return { read: () => readPin(at), write: (pin) => writePin(at, pin) };
  let kept: PinState = 'none';
  return {
    read: () => kept,
    write(pin) {
      kept = pin;
    },
  };
}

function readPin({ file, pairing }: PinFile): PinState {
  let content: string;
  try {
    content = readFileSync(file, 'utf8');
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'none' : 'broken';
  }
  const stored = parseJson(content);
  if (stored === undefined) return 'broken';
  const { pairing: owner, dataDir, locked } = fields(stored);
  if (owner !== pairing) return 'none';
  return typeof dataDir === 'string' ? { dataDir, locked: locked === true } : 'broken';
}

function writePin({ file, pairing }: PinFile, { dataDir, locked }: Pin): void {
  const part = `${file}.${process.pid}.tmp`;
  writeFileSync(part, JSON.stringify({ pairing, dataDir, locked }), { mode: 0o600 });
  renameSync(part, file);
}
