import { setFlagsFromString } from 'node:v8';

/**
 * On a machine with much memory V8 lets garbage pile up to four times what is alive, and the daemon's size would swing
 * by 60 MB with its load. It lives beside the programs that its person works with, and collects earlier.
 *
 * Belongs at the end of the start: after a change of its flags V8 refuses all code that was compiled ahead.
 */
export function keepHeapSmall(): void {
  setFlagsFromString('--heap-growing-percent=30');
}
