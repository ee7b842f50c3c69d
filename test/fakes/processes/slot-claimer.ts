/**
 * Claims the slots 1, 2, 3 … of a routine as fast as it can, starting at the schedule's present position, and reports
 * each. Arguments: the database, the routine, the key of its schedule.
 */
import { openDb } from '../../../server/src/db/open.ts';
import { Store } from '../../../server/src/db/store/index.ts';

const [, , path = '', routine = '', key = ''] = process.argv;
const store = new Store(openDb(path));

function claimNext(): void {
  const slot = Number(store.readSetting(key)?.value ?? 0) + 1;
  const plannedAt = new Date(slot * 60_000).toISOString();
  store.claimRoutineSlot(routine, key, { slot: String(slot), plannedAt, status: 'pending' });
  process.send?.(slot);
  setImmediate(claimNext);
}

claimNext();
