import type { CallMode } from '@norv/shared/call/protocol';
import { readStorage, writeStorage } from '../../client/storage.ts';

const CALL_MODE_KEY = 'norv.call.mode';

/** The way of speaking that the person last chose. */
export function readCallMode(): CallMode {
  return readStorage(CALL_MODE_KEY) === 'hold' ? 'hold' : 'hands-free';
}

export function writeCallMode(mode: CallMode): void {
  writeStorage(CALL_MODE_KEY, mode);
}
