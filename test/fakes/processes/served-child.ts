/** A child that uses the real `serveChild`. Its input names what the handler does. */
import { setTimeout as sleep } from 'node:timers/promises';
import { serveChild } from '../../../server/src/base/child-run/serve.ts';

const HANDLERS = {
  // The timer is unreferenced, so only `serveChild` keeps the process alive meanwhile.
  large: () => sleep(100, { data: Buffer.alloc(25 * 1024 * 1024, 7) }, { ref: false }),
  deep: () => JSON.parse(`${'['.repeat(17)}${']'.repeat(17)}`),
  function: () => ({ call() {} }),
  throws: () => Promise.reject(new Error('kaputt')),
};

serveChild((name: keyof typeof HANDLERS) => HANDLERS[name]());
