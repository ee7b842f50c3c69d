/** Tries to take each lock whose path it is sent, keeps it, and answers whether it has it. */
import { acquireLock } from '../../../server/src/base/processes/lock.ts';

process.on('message', (file: string) => {
  try {
    acquireLock(file, { held: (pid) => `held by ${pid}`, contested: 'contested' });
    process.send?.('taken');
  } catch (error) {
    process.send?.(error instanceof Error ? error.message : error);
  }
});
process.send?.('ready');
