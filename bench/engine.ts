import { join } from 'node:path';
import { openDb } from '../server/src/db/open.ts';
import { Store } from '../server/src/db/store/index.ts';
import { Engine } from '../server/src/engine/index.ts';
import { MockAdapter } from '../server/src/runtime/mock/index.ts';

/** An engine on this data folder in the benchmark's own process, for work that can't be measured from outside. */
export function openEngine(dataDir: string): Engine {
  const store = new Store(openDb(join(dataDir, 'norv.db')));
  const config = { dataDir, usdEur: 1, conciergeModel: '', defaultModel: 'sonnet', selfUrl: '', waitMs: 0 };
  return new Engine(store, new MockAdapter(0), config, store.bootstrap().workspace.id);
}

/** Stops the engine's timers before it closes the database. They would otherwise run on beside later measurements. */
export function closeEngine({ apps, learning, memory, store }: Engine): void {
  memory.stop();
  learning.stop();
  void apps.close();
  store.db.close();
}
