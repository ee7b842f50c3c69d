import { setFlagsFromString } from 'node:v8';

/**
 * Makes V8 collect garbage earlier. On a machine with much memory, V8 lets the heap grow to four times the live data,
 * and the daemon's size would vary by 60 MB with its load. The daemon often runs beside the programs with which its
 * person works.
 *
 * Call it at the end of start-up: after a change of its flags, V8 rejects all code that was compiled in advance.
 */
export function keepHeapSmall(): void {
  setFlagsFromString('--heap-growing-percent=30');
}
