import { readStorage, writeStorage } from '../../client/storage.ts';

const COMPOSER_OPEN_KEY = 'norv.live.composer';

/** Whether the instruction line starts open: one setting for all live pages in this browser. */
export function readComposerOpen(): boolean {
  return readStorage(COMPOSER_OPEN_KEY) !== 'closed';
}

export function writeComposerOpen(open: boolean): void {
  writeStorage(COMPOSER_OPEN_KEY, open ? 'open' : 'closed');
}
