/** Updates the stored sources to match a schema, and tells the person which of them need a confirmation. */

import type { LiveSchema } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { statement } from '#db/statements.ts';
import { id } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { emitMessage } from '#services/announce.ts';
import { sourceInputProblem } from '#services/apps/gateway/schema.ts';
import { filledBy } from '../datasets/stored.ts';
import { removeDataset } from '../datasets/write.ts';
import type { AppSourceChanges, LiveArtifact, LiveArtifacts } from '../index.ts';
import { tellPagePeople } from '../news.ts';
import { ownEntry, sourceConfig } from '../schema.ts';
import { refreshNorvSource } from './internal.ts';
import { isAppDataset, resolveTool, sourceRows } from './state.ts';

/**
 * Compares the app sources of `schema` with the stored rows and writes nothing. Each app dataset
 * found in the schema is taken out of `stored`, so the names left at the end are the removed ones.
 * Without an artifact, each app source in the schema counts as added.
 */
export function appSourceChanges(
  store: Store,
  artifactId: string | null,
  schema: LiveSchema | null,
): AppSourceChanges {
  // Rows of kind `norv` are left out here. A dataset that goes from `norv` to `app` therefore
  // counts as added, not as changed.
  const stored = new Map(
    artifactId === null ? [] : [...sourceRows(store, artifactId)].filter(([, { kind }]) => kind === 'app'),
  );
  const changes: AppSourceChanges = { added: [], changed: [], removed: [] };
  // Without a schema the result is empty, so stored app sources are not reported as removed
  // either.
  if (!schema) return changes;
  for (const [name, spec] of Object.entries(schema.datasets)) {
    // A dataset that stays in the schema but loses its app source is skipped before
    // `stored.delete`, so it ends up in `removed`.
    if (!isAppDataset(spec)) continue;
    const row = stored.get(name);
    stored.delete(name);
    if (!row) changes.added.push(name);
    else if (row.config !== sourceConfig(spec.source) || row.every_sec !== (spec.every ?? null)) {
      changes.changed.push(name);
    }
  }
  changes.removed.push(...stored.keys());
  return changes;
}

/**
 * Brings the rows in line with the schema and returns the differences for `appSourcesChanged`. The
 * comparison has to come first: after the delete and the upsert below, the old configuration is
 * gone and nothing would differ.
 */
export function syncSources(live: LiveArtifacts, artifactId: string, schema: LiveSchema): AppSourceChanges {
  const { store, now } = live.engine;
  const changes = appSourceChanges(store, artifactId, schema);
  for (const name of changes.removed) {
    // Delete the value, because a read-only link could show it if the dataset no longer counted as app data. Entries of
    // people or a webhook from before the source have already been put back, and stay.
    const isLeft = ownEntry(schema.datasets, name) && !filledBy(store, artifactId, name);
    if (isLeft) removeDataset(live, artifactId, name);
  }

  const sources = Object.entries(schema.datasets).flatMap(([name, { source, every = null }]) =>
    source ? [{ name, source, every }] : [],
  );
  // The names travel as one JSON parameter, so the SQL text is the same for any number of sources.
  // If no source is left, the list is `[]` and `NOT IN` holds for each row, which clears the
  // artifact's rows.
  statement(
    store.db,
    `DELETE FROM artifact_sources
     WHERE artifact_id = ? AND dataset NOT IN (SELECT value FROM json_each(?))`,
  ).run(artifactId, JSON.stringify(sources.map(({ name }) => name)));
  // The final `WHERE` leaves an unchanged row alone, so saving the same schema again keeps its
  // confirmation, errors and `last_ok`. A new kind, config or interval resets them, and `appState`
  // then returns `pending`. `IS NOT` is needed because the interval can be null: going from null
  // to 300 with `<>` would yield NULL and count as no change.
  const upsert = statement(
    store.db,
    `INSERT INTO artifact_sources (id, artifact_id, dataset, kind, config, every_sec, created)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (artifact_id, dataset) DO UPDATE SET
       kind = excluded.kind, config = excluded.config, every_sec = excluded.every_sec,
       status = 'ok', last_error = NULL, failures = 0, last_ok = NULL,
       approved_hash = NULL, approved_by = NULL, approved_at = NULL, approved_version = NULL
     WHERE kind <> excluded.kind OR config <> excluded.config OR every_sec IS NOT excluded.every_sec`,
  );
  for (const { name, source, every } of sources) {
    const config = sourceConfig(source);
    // The new id and creation time are used only for an insert. On a conflict the row keeps its
    // own.
    upsert.run(id('src'), artifactId, name, source.kind, config, every, now().toISOString());
    // Runs for unchanged `norv` sources too, and after the upsert, so the row exists by then. App
    // sources are not queried here.
    if (source.kind === 'norv') refreshNorvSource(live, artifactId, name, source.what);
  }
  return changes;
}

/** Tells the person which sources need a confirmation. Call after the commit. */
export function appSourcesChanged(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  { added, changed, removed }: AppSourceChanges,
): void {
  const { store } = live.engine;
  const maintainer = live.maintainer(artifact);
  const audit = (action: string, name: string, data: object = {}) =>
    store.audit(maintainer, action, artifact.id, { dataset: name, ...data });
  for (const name of added) audit('artifact.source_added', name, queryRecord(live, artifact, name));
  for (const name of changed) audit('artifact.source_changed', name, queryRecord(live, artifact, name));
  // No query details here: the schema no longer has an app source under this name, so
  // `queryRecord` would return an empty object.
  for (const name of removed) audit('artifact.source_removed', name);
  // A removed source needs no confirmation, so a change that only removes sources posts nothing.
  if (added.length + changed.length > 0) announceWaiting(live, artifact, [...added, ...changed]);
}

/** Returns the details of a query for the audit log. */
export function queryRecord(live: LiveArtifacts, artifact: LiveArtifact, name: string): object {
  const spec = ownEntry(artifact.schema.datasets, name);
  if (!isAppDataset(spec)) return {};
  const { tool, input, pick = null } = spec.source;
  const found = resolveTool(live, artifact, tool);
  // If the tool can't be resolved at the moment, both connection fields are null, but the query
  // itself is still recorded.
  return {
    connection: found.ok ? found.target.connection : null,
    connectionId: found.ok ? found.target.connectionId : null,
    ...{ tool, input, pick },
    every: spec.every ?? null,
  };
}

function announceWaiting(live: LiveArtifacts, artifact: LiveArtifact, names: string[]): void {
  const list = names.map((name) => `„${name}“`).join(', ');
  const waiting = names.length === 1 ? `Die Quelle ${list} wartet` : `Die Quellen ${list} warten`;
  const text =
    `„${artifact.title}“: ${waiting} auf deine Bestätigung — im Artefakt unter „Live“ ansehen und bestätigen. ` +
    'Danach holt Norvd die Daten selbst, ohne Agenten-Lauf.';
  postNote(live, artifact, text);
}

/**
 * Posts a line to the artifact's chat. With `rings`, the line counts as new in the lists, and phones ring. Call after
 * the commit. A failure is only logged.
 */
export function postNote(
  { engine }: LiveArtifacts,
  artifact: LiveArtifact,
  text: string,
  rings = false,
): void {
  const { store } = engine;
  const { chatId } = artifact;
  // Used inside each microtask as well as around the direct call, because an error thrown in a
  // microtask would not reach a `try` around `queueMicrotask`.
  const attempt = (work: () => void) => {
    try {
      work();
    } catch (error) {
      // A microtask can run after the database was closed. The failure is then not worth a
      // warning.
      if (store.db.open) console.warn('[norvd] Live-Artefakte: Hinweis im Chat nicht geschrieben', error);
    }
  };
  if (rings || store.chatDeleted(chatId)) {
    queueMicrotask(() => attempt(() => tellPagePeople(engine, artifact, text)));
    return;
  }
  // The message is stored at once and only its event is deferred. If storing fails, no event is
  // queued.
  attempt(() => {
    const message = store.addMessage({ chatId, author: 'system', text });
    // Wait, because the save that made the page live posts its own card first.
    queueMicrotask(() => attempt(() => emitMessage(engine, message, true)));
  });
}

/**
 * Returns the first problem as a text for the person, or null if each app source can be resolved
 * and its input fits the tool. The check uses the given agent and chat instead of an artifact.
 * Without a chat, the owner is the principal.
 */
export function checkAppSources(
  { engine }: LiveArtifacts,
  agentId: string,
  chatId: string | null,
  schema: LiveSchema,
): string | null {
  const principal = chatId === null ? OWNER_ID : engine.chatAppsPrincipal(chatId);
  for (const [name, spec] of Object.entries(schema.datasets)) {
    if (!isAppDataset(spec)) continue;
    const { tool, input } = spec.source;
    const found = engine.apps.sourceTarget(agentId, principal, tool);
    if (!found.ok) return `Quelle von „${name}“: ${found.reason}`;
    const problem = sourceInputProblem(found.target.inputSchema, input);
    if (problem) return `Quelle von „${name}“ (${tool}): input passt nicht zum Werkzeug — ${problem}`;
  }
  return null;
}
