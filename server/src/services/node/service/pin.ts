import { readFileSync } from 'node:fs';
import { errorCode } from '@norv/shared/errors';
import { fields, parseJson } from '@norv/shared/json';
import { replaceFile } from '#base/files/durable-file.ts';

/** The file that stores the path of the hub's data folder, and the pairing to which it belongs. */
export interface PinFile {
  file: string;
  /** Identifies the pairing. A path that was stored for another pairing is ignored. */
  pairing: string;
}

interface Pin {
  /** The hub's data folder from the first connection of this pairing. */
  dataDir: string;
  /** The hub has named another data folder since. The node stays locked until it is paired again. */
  locked: boolean;
}

/** `broken` means that the file is unreadable. */
type PinState = Pin | 'none' | 'broken';

export interface PinStore {
  read(): PinState;
  /** Stores the pin. Throws if that fails. */
  write(pin: Pin): void;
}

/** Creates the store. Without a file, the pin is kept in memory. */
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
  replaceFile(file, `${file}.${process.pid}.tmp`, JSON.stringify({ pairing, dataDir, locked }));
}
