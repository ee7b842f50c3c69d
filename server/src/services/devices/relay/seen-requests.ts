import type { DB } from '#db/open.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { statement } from '#db/statements.ts';

/**
 * More requests than a person makes in the half hour in which the relay could repeat one. Counting them works also when
 * the clock is changed.
 */
const KEPT = 10_000;
const CLEAN_UP_EVERY = 500;

/**
 * The requests that have changed something, by device and id. A hostile relay can deliver them again after a restart,
 * when the connection has forgotten its events.
 */
export class SeenRequests {
  readonly #db: DB;

  constructor(db: DB) {
    this.#db = db;
  }

  /** Records a request before it is carried out. Returns whether it has arrived for the first time. */
  add(device: string, id: string): boolean {
    let isNew = true;
    // While the disk is full, people must still be able to delete something.
    skipDuringOutage(() => {
      const insert = 'INSERT OR IGNORE INTO relay_requests (device_id, request_id) VALUES (?, ?)';
      const { changes, lastInsertRowid } = statement(this.#db, insert).run(device, id);
      isNew = changes > 0;
      // The stored number goes on after a restart, so a daemon that often restarts cleans up as well.
      if (isNew && Number(lastInsertRowid) % CLEAN_UP_EVERY === 0) this.#cleanUp();
    });
    return isNew;
  }

  #cleanUp(): void {
    const last = '(SELECT max(nr) FROM relay_requests)';
    statement(this.#db, `DELETE FROM relay_requests WHERE nr <= ${last} - ?`).run(KEPT);
  }
}
