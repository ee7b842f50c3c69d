import { existsSync, realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import type { DB } from '../../open.ts';
import { applyShape, migrateCard, migrateRecalledLink, migrateSettingCardValues } from './cards.ts';
import { migrateHeartbeat } from './heartbeat.ts';
import { INDEXES } from './indexes.ts';
import { migrateJournal } from './journal.ts';
import { grantKey, migratePath, migrateVoiceProviderRef, toolName } from './names.ts';
import { changeJson, ifList, isRecord, rewriteColumn } from './rewrite.ts';
import { rebuilds } from './tables.ts';

/**
 * Renames the German tables and columns to English, and translates the names inside the stored values. Runs once, in a
 * transaction with foreign keys disabled.
 */
export function migrateToEnglish(db: DB): void {
  renameStructure(db);
  migrateJournal(db);
  migrateJsonContent(db);
}

function renameStructure(db: DB): void {
  db.exec('DROP TABLE IF EXISTS chunks_fts; DROP TABLE IF EXISTS chunks_tri;');

  // Create and fill all new tables before dropping the first old one, and never rename an old one. Then the references
  // in the new tables name the final tables from the start, and no rename rewrites them.
  const tables = rebuilds();
  for (const { from, to, columns, select } of tables) {
    db.exec(`CREATE TABLE __new_${to} (${columns.join(', ')})`);
    db.exec(`INSERT INTO __new_${to} (rowid, ${[...select.keys()].join(', ')})
      SELECT rowid, ${[...select.values()].join(', ')} FROM ${from}`);
  }
  for (const { from } of tables) db.exec(`DROP TABLE ${from}`);
  for (const { to } of tables) db.exec(`ALTER TABLE __new_${to} RENAME TO ${to}`);

  db.exec(INDEXES);
}

function migrateJsonContent(db: DB): void {
  rewriteJson(db, 'messages', 'card', migrateCard);
  rewriteJson(db, 'messages', 'recalled', (memories) =>
    ifList(migrateRecalledLink)(applyShape(memories, 'ErinnerungGenutzt[]')),
  );
  applyShapes(db, 'tasks', 'plan', 'PlanSchritt[]');
  applyShapes(db, 'devices', 'push_settings', 'PushEinstellungen');
  applyShapes(db, 'skill_versions', 'files', 'SkillDatei[]');
  applyShapes(db, 'connections', 'config', 'VerbindungKonfig');
  applyShapes(db, 'connections', 'secret_refs', 'SecretRef[]');
  for (const table of ['approvals', 'steps']) rewriteColumn(db, table, 'tool', toolName);
  // If an agent has a grant under both the old and the new name, the old grant wins.
  rewriteColumn(db, 'agent_grants', 'key', grantKey, { or: 'REPLACE' });
  migrateHeartbeat(db);
  rewriteColumn(
    db,
    'secret_bindings',
    'target_id',
    (target) => (target.startsWith('stimme:') ? `voice:${migrateVoiceProviderRef(target.slice(7))}` : target),
    { where: "target_type = 'system'", or: 'IGNORE' },
  );
  rewritePaths(db);
  expireStaleApprovals(db);
  rewriteJson(db, 'messages', 'card', migrateSettingCardValues);
}

/**
 * Renames folders in stored paths. The database lies in the data folder, but a stored path may reach that folder
 * through a symbolic link.
 */
function rewritePaths(db: DB): void {
  const dataDir = realpathSync(dirname(db.name));
  const isDataDir = (folder: string) => existsSync(folder) && realpathSync(folder) === dataDir;
  const migrate = (path: string) => {
    const candidates = Array.from(path.matchAll(/\/(?:arbeit|norv)(?=\/)/g), ({ index }) =>
      path.slice(0, index),
    );
    const folder = candidates.find(isDataDir);
    return folder === undefined ? path : migratePath(path, folder);
  };
  for (const table of ['attachments', 'artifact_versions']) rewriteColumn(db, table, 'path', migrate);
}

/**
 * Expires approvals that are open or not used yet. Their stored arguments have the old names, so the actions would fail
 * or do something wrong. The agent asks again if it still needs the approval.
 */
function expireStaleApprovals(db: DB): void {
  const stale = db
    .prepare(
      `SELECT id FROM approvals
       WHERE (tool GLOB 'mcp__norv__*' OR tool GLOB 'mcp__computer_use__*')
         AND (status = 'open' OR (status = 'approved' AND consumed = 0))`,
    )
    .pluck()
    .all() as string[];
  if (stale.length === 0) return;

  const ids = JSON.stringify(stale);
  db.prepare(
    `UPDATE approvals SET status = 'expired', decided = ? WHERE id IN (SELECT value FROM json_each(?))`,
  ).run(new Date().toISOString(), ids);

  const expired = new Set<unknown>(stale);
  rewriteJson(db, 'messages', 'card', (card) =>
    isRecord(card) && card.type === 'approval' && expired.has(card.approvalId)
      ? { ...card, status: 'expired' }
      : card,
  );

  // The task no longer has an open card, so no decision could resume it. Mark it as running, because the daemon resumes
  // running tasks at its start.
  db.prepare(
    `UPDATE tasks SET status = 'running', step = NULL
     WHERE status = 'waiting'
       AND id IN (SELECT task_id FROM approvals WHERE id IN (SELECT value FROM json_each(?)))
       AND NOT EXISTS (SELECT 1 FROM approvals WHERE task_id = tasks.id AND status = 'open')`,
  ).run(ids);
}

function rewriteJson(db: DB, table: string, column: string, change: (value: unknown) => unknown): void {
  rewriteColumn(db, table, column, (text) => changeJson(text, change));
}

function applyShapes(db: DB, table: string, column: string, shape: string): void {
  rewriteJson(db, table, column, (value) => applyShape(value, shape));
}
