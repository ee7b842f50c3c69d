import type { CostOverview } from '@norv/shared/records/state';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isUserId, OWNER_ID, type Principal } from '@norv/shared/team/people';
import type { RunUsage } from '#runtime/adapter.ts';
import type { Lookup } from '../lookup-cache.ts';
import { statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { id, monthOf, now } from './core.ts';
import type { Store } from './index.ts';
import { changeRow } from './rows.ts';

export interface Booking extends RunUsage {
  runId: string;
  agentId: string | null;
  /** The amount of `usd`, converted to euros. */
  eur: number;
  sessionRef?: string | null;
  /** When the costs arose. Defaults to now. */
  time?: Timestamp;
}

/** The costs of runs. Months are those in Berlin. */
export const costs = {
  /**
   * Books the costs that a run reported.
   *
   * Some harnesses report the running total of a resumed session. Then only the difference to the session's last report
   * is booked, but at least the run's own part. If the harness doesn't report that part, a total that is smaller than
   * the last one counts as a new total. An estimate is stored with its session, because the next total may include it.
   */
  bookCosts(this: Store, booking: Booking): void {
    const { runId, firstCall, usdCumulative = false } = booking;
    const session = usdCumulative || booking.estimated ? (booking.sessionRef ?? null) : null;
    const { usd, eur } =
      usdCumulative && session !== null ? sinceLastReport(this, session, booking) : booking;
    tx(this.db, () => {
      statement(
        this.db,
        `INSERT INTO costs (id, run_id, agent_id, model, tokens_in, tokens_out, usd, eur, project_id, created,
           cache_read, cache_write, session_ref, usd_raw)
         VALUES (@costId, @runId, @agentId, @model, @tokensIn, @tokensOut, @usd, @eur,
           (SELECT coalesce(t.project_id, c.project_id) FROM runs r
            LEFT JOIN tasks t ON t.id = r.task_id LEFT JOIN chats c ON c.id = r.chat_id WHERE r.id = @runId),
           @time, @cacheRead, @cacheWrite, @session, @raw)`,
      ).run({
        costId: id('cst'),
        runId,
        agentId: booking.agentId,
        model: booking.model,
        tokensIn: booking.tokensIn,
        tokensOut: booking.tokensOut,
        usd,
        eur,
        time: booking.time ?? now(),
        cacheRead: booking.cacheRead ?? null,
        cacheWrite: booking.cacheWrite ?? null,
        session,
        raw: usdCumulative ? booking.usd : null,
      });
      if (firstCall) {
        changeRow(this.db, 'runs', runId, {
          first_input: firstCall.input,
          first_cache_read: firstCall.cacheRead,
          first_cache_write: firstCall.cacheWrite,
        });
      }
    });
  },

  costsForRuns(this: Store, runs: readonly string[]): number {
    if (runs.length === 0) return 0;
    return (
      valueStatement<number | null>(
        this.db,
        'SELECT sum(eur) FROM costs WHERE run_id IN (SELECT value FROM json_each(?))',
      ).get(JSON.stringify(runs)) ?? 0
    );
  },

  /**
   * This month's costs by agent: of everybody, of one person's chats, or of one round. Runs without a chat count for
   * the owner, and a round's runs for the person who created it.
   */
  costs(this: Store, principal: Principal | null): CostOverview {
    if (principal !== null && !isUserId(principal)) return costsOfRound(this, principal);
    const perUser = monthCosts(this);
    if (principal !== null) {
      const own = perUser.get(principal);
      return { monthEur: own?.monthEur ?? 0, perAgent: { ...own?.perAgent } };
    }
    const all: CostOverview = { monthEur: 0, perAgent: {} };
    for (const { perAgent } of perUser.values()) {
      for (const [agent, eur] of Object.entries(perAgent)) addTo(all, agent, eur);
    }
    return all;
  },

  /**
   * This month's costs of everybody, which the cost limit is compared with. The sum is cached and only new bookings are
   * read, because each turn asks for it several times.
   */
  monthSpentEur(this: Store): number {
    const { since, until } = monthOf();
    const known = this.monthSpent?.since === since ? this.monthSpent : null;
    const last = lastBooking(this);
    if (known?.last === last) return known.eur;
    const more = valueStatement<number | null>(
      this.db,
      `SELECT sum(eur) FROM costs
       WHERE ${known ? '+created >= ? AND +created < ? AND rowid > ?' : 'created >= ? AND created < ?'}`,
    ).get(since, until, ...(known ? [known.last] : []));
    const eur = (known?.eur ?? 0) + (more ?? 0);
    // Don't cache inside a transaction: its bookings may be rolled back.
    if (!this.db.inTransaction) this.monthSpent = { since, last, eur };
    return eur;
  },

  /** This month's costs by person. People without costs are not in the map. */
  costsPerUser(this: Store): Map<string, number> {
    return new Map([...monthCosts(this)].map(([person, { monthEur }]) => [person, monthEur]));
  },
};

/** The row id of the newest booking. Later bookings have higher ids, and bookings are never changed or deleted. */
export function lastBooking(store: Store): number {
  return store.newestBooking.get('');
}

/** The row id of the newest booking. This lookup has a single entry, with the key ''. */
export const NEWEST_BOOKING: Lookup<number> = {
  name: 'booking',
  table: 'costs',
  keyOf: () => "''",
  read: (db) => valueStatement<number | null>(db, 'SELECT max(rowid) FROM costs').get() ?? 0,
};

/**
 * This month's costs of each person. The sums are cached and only new bookings are read, because every booking is sent
 * to all people and every page asks for the costs.
 */
function monthCosts(store: Store): ReadonlyMap<string, CostOverview> {
  const { since, until } = monthOf();
  // Don't use the cache inside a transaction: its bookings may be rolled back.
  const forgetful = store.db.inTransaction;
  const known = !forgetful && store.monthCosts?.since === since ? store.monthCosts : null;
  const perUser = known?.perUser ?? new Map<string, CostOverview>();
  const last = lastBooking(store);
  if (known?.last === last) return perUser;

  // The unary pluses keep SQLite from using an index that would read all bookings of the month, or of all years.
  const rows = statement<{ person: string; agent: string; eur: number }>(
    store.db,
    `SELECT coalesce(c.user_id, '${OWNER_ID}') AS person, coalesce(k.agent_id, 'norv') AS agent, sum(k.eur) AS eur
     FROM costs k JOIN runs r ON r.id = k.run_id LEFT JOIN chats c ON c.id = r.chat_id
     WHERE ${known ? '+k.created >= ? AND +k.created < ? AND k.rowid > ?' : 'k.created >= ? AND k.created < ?'}
     GROUP BY person, +k.agent_id`,
  ).all(since, until, ...(known ? [known.last] : []));
  for (const { person, agent, eur } of rows) {
    const costs = perUser.get(person) ?? { monthEur: 0, perAgent: {} };
    addTo(costs, agent, eur);
    perUser.set(person, costs);
  }
  if (!forgetful) store.monthCosts = { since, last, perUser };
  return perUser;
}

function addTo(costs: CostOverview, agent: string, eur: number): void {
  costs.monthEur += eur;
  costs.perAgent[agent] = (costs.perAgent[agent] ?? 0) + eur;
}

function costsOfRound(store: Store, round: string): CostOverview {
  const costs: CostOverview = { monthEur: 0, perAgent: {} };
  const { since, until } = monthOf();
  const rows = statement<{ agent: string; eur: number }>(
    store.db,
    `SELECT coalesce(k.agent_id, 'norv') AS agent, sum(k.eur) AS eur
     FROM costs k JOIN runs r ON r.id = k.run_id
     WHERE k.created >= ? AND k.created < ? AND r.chat_id = ? GROUP BY +k.agent_id`,
  ).all(since, until, round);
  for (const { agent, eur } of rows) addTo(costs, agent, eur);
  return costs;
}

/**
 * The part of a session's total that is not booked yet: the run's own costs, plus what earlier runs spent without
 * reporting it, minus their booked estimates. The difference of two totals alone would be wrong after a harness was
 * killed, because it resumes with an older total than it last reported.
 */
function sinceLastReport(
  store: Store,
  session: string,
  { usd, eur, usdOfRun }: Pick<Booking, 'usd' | 'eur' | 'usdOfRun'>,
): { usd: number; eur: number } {
  const last = statement<{ total: number; rowid: number }>(
    store.db,
    `SELECT usd_raw AS total, rowid FROM costs WHERE session_ref = ? AND usd_raw IS NOT NULL
     ORDER BY +rowid DESC LIMIT 1`,
  ).get(session) ?? { total: 0, rowid: 0 };
  if (usdOfRun === undefined && usd < last.total) return { usd, eur };
  const estimated = valueStatement<number | null>(
    store.db,
    'SELECT sum(usd) FROM costs WHERE session_ref = ? AND usd_raw IS NULL AND +rowid > ?',
  ).get(session, last.rowid);
  const difference = Math.max(usdOfRun ?? 0, usd - last.total - (estimated ?? 0));
  return { usd: difference, eur: usd > 0 ? eur * (difference / usd) : eur };
}
