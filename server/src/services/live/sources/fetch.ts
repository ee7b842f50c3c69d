/**
 * The queries of app sources. The daemon runs them without an agent, after the person has confirmed exactly this query
 * for exactly this version of the page.
 *
 * Each attempt is checked and counted before the tool is called. Its answer is used only if page, query and approval
 * are still the same when it arrives. A failing source is queried less and less often. If it stays without new data,
 * the people of the page read why, because triggers may depend on it and nobody may be looking at the page.
 */

import { errorText } from '@norv/shared/errors';
import { isRecord } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { appBound, expectedInterval } from '@norv/shared/live/rules';
import type { LiveDataset } from '@norv/shared/records/live';
import { isOwner } from '@norv/shared/team/people';
import { cut, singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { maskTexts } from '#base/masking.ts';
import { StorageError } from '#db/outage.ts';
import { statement } from '#db/statements.ts';
import type { SourceCall } from '#services/apps/gateway/sources.ts';
import { appValue, resultText } from '../app-value.ts';
import { announceState } from '../datasets/announce.ts';
import { storedValue } from '../datasets/stored.ts';
import { writeDataset } from '../datasets/write.ts';
import { checkLate } from '../held/late.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { tellPagePeople } from '../news.ts';
import { appHash, ownEntry } from '../schema.ts';
import { jsonText } from '../text.ts';
import {
  type AppDatasetSpec,
  appState,
  countQuery,
  isAppDataset,
  queriesToday,
  resolveTool,
  type SourceRow,
  sourceRows,
} from './state.ts';

const ERROR_MAX_CHARS = 300;
/** A text that reports an error, such as "No answer: request failed", but not "There are no failed orders". */
const ERROR_TEXT = /(?<!\b(?:no|keine?)\b[^.,:;]{0,80})\b(?:error|failed|fehler)\b/i;
const BACK_OFF_MAX = 16;
/** After how many failures in a row people are told, which is about two and a half hours after the first one. */
const TOLD_FAILURES = 5;

const UNCONFIRMED =
  'Seit deiner Bestätigung hat sich die Seite oder die Verbindung geändert — im Artefakt unter „Live“ ansehen und neu bestätigen.';

/** Why a query was not started. */
type Skipped = 'busy' | 'none' | 'pending' | 'paused' | 'cap';

export type FetchStart = { started: true; done: Promise<void> } | { started: false; why: Skipped };

/** The page, source and approval for which a query was started. Its answer must not be used for any others. */
interface Query {
  artifact: LiveArtifact;
  name: string;
  spec: AppDatasetSpec;
  row: SourceRow;
}

export class AppFetches {
  readonly #live: LiveArtifacts;
  /** The sources that are being queried, as keys of artifact and dataset. */
  readonly #running = new Set<string>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  /**
   * Starts a query, or returns the reason why not. `done` resolves when the answer is stored, and rejects if it cannot
   * be stored.
   */
  start(artifactId: string, name: string): FetchStart {
    const live = this.#live;
    const { store, now } = live.engine;
    const skipped = (why: Skipped): FetchStart => ({ started: false, why });
    const key = `${artifactId}:${name}`;
    if (this.#running.has(key)) return skipped('busy');

    const artifact = live.findLive(artifactId);
    const spec = ownEntry(artifact?.schema.datasets, name);
    const row = sourceRows(store, artifactId, name).get(name);
    if (!artifact || !isAppDataset(spec) || row?.kind !== 'app') return skipped('none');
    const { tool } = spec.source;
    const found = resolveTool(live, artifact, tool);
    const state = appState(artifact, spec, row, found);
    if (state === 'pending' || state === 'paused') return skipped(state);
    if (queriesToday(live, artifactId, tool, found) >= LIVE_LIMITS.appPerDay) return skipped('cap');

    store.transaction(() => {
      const sql = 'UPDATE artifact_sources SET last_run = ? WHERE artifact_id = ? AND dataset = ?';
      statement(store.db, sql).run(now().toISOString(), artifactId, name);
      // Count before the call, so that a restart during the call cannot bypass the limit.
      if (found.ok) countQuery(live, artifactId, tool, found);
    });
    this.#running.add(key);
    const query: Query = { artifact, name, spec, row };
    const answer = found.ok ? this.#run(query) : this.#refuse(query, found.reason);
    const done = answer.finally(() => this.#running.delete(key));
    // A caller may fail before it awaits `done`, which would leave an unhandled rejection.
    done.catch(() => {});
    return { started: true, done };
  }

  async #refuse(query: Query, reason: string): Promise<void> {
    this.#fail(query, reason || 'Das Werkzeug ist nicht verfügbar.');
  }

  async #run(query: Query): Promise<void> {
    const { artifact, spec } = query;
    const { engine } = this.#live;
    const call = await engine.apps
      .callSource({
        agentId: this.#live.maintainer(artifact),
        principal: engine.chatAppsPrincipal(artifact.chatId),
        tool: spec.source.tool,
        input: spec.source.input,
        timeoutMs: LIVE_LIMITS.appTimeoutMs,
        maxBytes: LIVE_LIMITS.appRawBytes,
      })
      .catch((error: unknown): SourceCall => ({ ok: false, reason: errorText(error) }));
    if (!engine.store.db.open || !this.#isCurrent(query, call)) return;
    const answer = readAnswer(call, spec.source.pick);
    if (answer.ok) this.#succeed(query, answer.value);
    else this.#fail(query, answer.error);
  }

  /** Whether page, query and approval are still those for which the tool was called. */
  #isCurrent({ artifact, name, spec, row }: Query, call: SourceCall): boolean {
    const current = this.#live.findLive(artifact.id);
    const currentRow = sourceRows(this.#live.engine.store, artifact.id, name).get(name);
    return (
      current?.version === artifact.version &&
      currentRow?.kind === 'app' &&
      currentRow.config === row.config &&
      currentRow.approved_hash === row.approved_hash &&
      currentRow.approved_at === row.approved_at &&
      (!call.ok || appHash(call.target, spec.source, spec.every, artifact.version) === row.approved_hash)
    );
  }

  #succeed(query: Query, value: unknown): void {
    const live = this.#live;
    const { artifact, name, row } = query;
    const stored = row.last_ok && storedValue(live.engine.store, artifact, name)?.value;
    // Some apps report an error like ordinary data, which must not replace the last ones.
    if (stored && typeof stored === 'object' && isErrorReport(value, stored)) {
      this.#fail(query, `Statt Daten kam: ${typeof value === 'string' ? value : jsonText(value)}`);
      return;
    }
    try {
      // A source's first value is no change and fires no triggers. Later ones do, also after a new confirmation.
      if (row.last_ok === null) live.quietly(artifact.id, () => this.#storeValue(query, value));
      else this.#storeValue(query, value);
    } catch (error) {
      if (error instanceof StorageError) throw error;
      this.#fail(query, errorText(error));
    }
  }

  #storeValue({ artifact, name, row }: Query, value: unknown): void {
    const live = this.#live;
    const { store, now } = live.engine;
    const { id } = artifact;
    const revBefore = live.dataset(id, name).rev;
    changeSource(live, artifact, name, () =>
      store.transaction(() => {
        // Update the source's state before writing the value, because the event of that write contains the state.
        const sql = `UPDATE artifact_sources SET status = 'ok', last_error = NULL, failures = 0, last_ok = ?
          WHERE artifact_id = ? AND dataset = ?`;
        statement(store.db, sql).run(now().toISOString(), id, name);
        if (row.status === 'error') store.audit('norv', 'artifact.source_ok', id, { dataset: name });
        return writeDataset(live, id, name, 'set', value, { origin: 'app', actor: null }).rev !== revBefore;
      }),
    );
  }

  #fail({ artifact, name }: Query, reason: string): void {
    const live = this.#live;
    const { store } = live.engine;
    const error = cut(singleLine(reason), ERROR_MAX_CHARS);
    const wasOk = sourceRows(store, artifact.id, name).get(name)?.status === 'ok';
    const news = `Norvd versucht es weiter. Grund: ${error}`;
    changeSource(live, artifact, name, () =>
      store.transaction(() => {
        const sql = `UPDATE artifact_sources SET status = 'error', last_error = ?
          WHERE artifact_id = ? AND dataset = ?`;
        statement(store.db, sql).run(error, artifact.id, name);
        this.#countFailure(artifact, name, news);
        if (wasOk) store.audit('norv', 'artifact.source_error', artifact.id, { dataset: name, error });
        return false;
      }),
    );
  }

  /** Tells people of a source that has been failing for long, once for all sources of the page. */
  #countFailure(artifact: LiveArtifact, name: string, news: string): void {
    const { engine } = this.#live;
    const { store } = engine;
    store.transaction(() => {
      const sql = 'UPDATE artifact_sources SET failures = failures + 1 WHERE artifact_id = ? AND dataset = ?';
      statement(store.db, sql).run(artifact.id, name);
      const rows = sourceRows(store, artifact.id);
      // People who ask for data with the button read the answer there.
      const [lasting, ...others] = [...rows.values()].filter(
        ({ every_sec, failures }) => every_sec !== null && failures >= TOLD_FAILURES,
      );
      if (lasting?.dataset !== name || lasting.failures !== TOLD_FAILURES || others.length > 0) return;
      const text = `„${artifact.title}“ bekommt keine neuen Daten für „${name}“. ${news}`;
      tellPagePeople(engine, artifact, text);
    });
  }

  /** Starts the queries that have been overdue for the longest time, without waiting for them. */
  tick(now: Date): void {
    const live = this.#live;
    const { store } = live.engine;
    const schemas = new Map(store.liveArtifacts().map(({ id, schema }) => [id, schema]));
    const due = statement<ScheduledRow>(
      store.db,
      `SELECT s.artifact_id, s.dataset, s.failures, coalesce(s.last_run, s.approved_at) AS since
       FROM artifact_sources s JOIN artifacts a ON a.id = s.artifact_id
       WHERE s.kind = 'app' AND s.every_sec IS NOT NULL AND s.approved_hash IS NOT NULL
         AND a.live = 1 AND a.deleted IS NULL`,
    )
      .all()
      .flatMap((row) => {
        const schema = schemas.get(row.artifact_id);
        const interval = schema && expectedInterval(schema, row.dataset);
        return interval ? { ...row, dueAt: dueAt(row, interval) } : [];
      })
      .filter((row) => row.dueAt <= now.getTime())
      .sort((a, b) => a.dueAt - b.dueAt);

    let started = 0;
    for (const { artifact_id, dataset, failures } of due) {
      if (started === LIVE_LIMITS.appPerTick) return;
      const start = this.start(artifact_id, dataset);
      if (!start.started) {
        const artifact =
          start.why === 'pending' || start.why === 'paused' ? live.findLive(artifact_id) : null;
        if (artifact && failures < TOLD_FAILURES) this.#countFailure(artifact, dataset, UNCONFIRMED);
        continue;
      }
      started++;
      start.done.catch((error: unknown) => {
        if (store.db.open) console.warn('[norvd] Live-Artefakte: App-Quelle nicht abgerufen', error);
      });
    }
  }

  /**
   * Queries the app because a person asked for new data. Returns the dataset afterwards, or null if it no longer
   * exists.
   */
  async refresh(artifactId: string, name: string, userId: string): Promise<LiveDataset | null> {
    const live = this.#live;
    const { schema } = live.artifact(artifactId);
    const none = `„${name}“ hat keine App-Quelle.`;
    if (!isAppDataset(ownEntry(schema.datasets, name))) throw new HttpError(400, none);
    const waitSec = secondsToWait(live, artifactId, name);
    if (waitSec > 0) {
      throw new HttpError(429, `„${name}“ wurde eben erst abgerufen — in ${waitSec} s wieder.`);
    }
    const start = this.start(artifactId, name);
    if (!start.started) {
      const [status, message] = refusals(name)[start.why];
      throw new HttpError(status, message);
    }
    const { store } = live.engine;
    const user = isOwner(userId) ? {} : { user: userId };
    store.audit('human', 'artifact.source_refreshed', artifactId, { dataset: name, ...user });
    await start.done;
    return currentDataset(live, artifactId, name);
  }
}

function refusals(name: string): Record<Skipped, [status: number, message: string]> {
  return {
    busy: [409, `„${name}“ wird gerade abgerufen.`],
    none: [409, `„${name}“ hat keine App-Quelle.`],
    pending: [409, `Die Quelle von „${name}“ wartet auf deine Bestätigung.`],
    paused: [409, `Die Quelle von „${name}“ ist pausiert — die Seite wurde geändert, bestätige sie neu.`],
    cap: [429, `Für „${name}“ sind heute schon ${LIVE_LIMITS.appPerDay} Abrufe gelaufen — morgen wieder.`],
  };
}

interface ScheduledRow {
  artifact_id: string;
  dataset: string;
  failures: number;
  since: string | null;
}

/** A failed query is repeated soon, also if it runs only once a day. */
function dueAt({ failures, since }: ScheduledRow, interval: number): number {
  const seconds =
    failures === 0 ? interval : LIVE_LIMITS.appMinEverySec * Math.min(2 ** failures, BACK_OFF_MAX);
  return (Date.parse(since ?? '') || 0) + seconds * 1000;
}

/** Returns after how many seconds a person may request another query of the source. */
export function secondsToWait({ engine: { store, now } }: LiveArtifacts, id: string, name: string): number {
  const lastRun = sourceRows(store, id, name).get(name)?.last_run;
  const elapsed = lastRun ? now().getTime() - Date.parse(lastRun) : Number.POSITIVE_INFINITY;
  // A last query in the future means that the clock was set back, so do not wait for it.
  return elapsed >= 0 && elapsed < LIVE_LIMITS.appButtonMs
    ? Math.ceil((LIVE_LIMITS.appButtonMs - elapsed) / 1000)
    : 0;
}

export function currentDataset(live: LiveArtifacts, artifactId: string, name: string): LiveDataset | null {
  const artifact = live.findLive(artifactId);
  return artifact && ownEntry(artifact.schema.datasets, name) ? live.dataset(artifactId, name) : null;
}

/**
 * Changes the state of a source and informs the viewers. `change` returns whether it has already emitted the dataset
 * itself. Data that the page writes beside app sources are visible only while all sources are confirmed. When that
 * changes, all app data of the page are emitted again.
 */
export function changeSource(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  change: () => boolean,
): void {
  const wasConfirmed = live.appAllConfirmed(artifact);
  const isAnnounced = change();
  const hasFlipped = live.appAllConfirmed(artifact) !== wasConfirmed;
  for (const other of Object.keys(artifact.schema.datasets)) {
    const isAffected = other === name ? !isAnnounced : hasFlipped && appBound(artifact.schema, other);
    if (isAffected) announceState(live, artifact, other);
  }
}

/** Sends the app data of all pages to their viewers again, after a connection was shared or has become private. */
export function announceAppData(live: LiveArtifacts): void {
  for (const { schema, ...page } of live.engine.store.liveArtifacts()) {
    if (!schema) continue;
    for (const name of Object.keys(schema.datasets)) {
      if (appBound(schema, name)) announceState(live, { ...page, schema }, name);
    }
    checkLate(live, page.id);
  }
}

/**
 * Whether an answer reports an error in place of data like the last ones. A text can also say that a list is empty, and
 * an object can have an error beside its data.
 */
function isErrorReport(value: unknown, last: object): boolean {
  if (typeof value === 'string') return ERROR_TEXT.test(value);
  return (
    isRecord(value) && Boolean(value.error) && !Object.keys(value).some((key) => Object.hasOwn(last, key))
  );
}

type Answer = { ok: true; value: unknown } | { ok: false; error: string };

/** Extracts the value from a tool's answer, or the error to store. Neither may contain a secret of the connection. */
function readAnswer(call: SourceCall, pick: string | undefined): Answer {
  if (!call.ok) return { ok: false, error: call.reason };
  const { result, target, clean } = call;
  if (result.isError) {
    return {
      ok: false,
      error: `Fehler bei ${target.connection}: ${clean(resultText(result), ERROR_MAX_CHARS)}`,
    };
  }
  try {
    const value = appValue(result, pick);
    if (!value.ok || !leaksSecret(call, value.value)) return value;
    const error = `Die Antwort von ${target.connection} enthält einen Zugangswert der Verbindung — nicht gespeichert.`;
    return { ok: false, error };
  } catch {
    // The answer is nested too deeply to be converted to JSON again.
    return { ok: false, error: `Die Antwort von ${target.connection} ist nicht lesbar.` };
  }
}

/**
 * Whether a value contains a secret of the connection. Checks each text separately as well, because JSON escapes
 * quotation marks in a secret.
 */
export function leaksSecret({ leaks }: Extract<SourceCall, { ok: true }>, value: unknown): boolean {
  let hasSecret = leaks(jsonText(value));
  maskTexts(value, (text) => {
    hasSecret ||= leaks(text);
    return text;
  });
  return hasSecret;
}
