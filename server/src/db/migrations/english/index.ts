import { existsSync, realpathSync } from 'node:fs';
import { dirname } from 'node:path';
import type { DB } from '../../open.ts';
import { applyShape, migrateCard, migrateRecalledLink, migrateSettingCardValues } from './cards.ts';
import { migrateHeartbeat } from './heartbeat.ts';
import { INDEXES } from './indexes.ts';
import { migrateJournal } from './journal.ts';
import { grantKey, migratePath, migrateVoiceProviderRef, toolName } from './names.ts';
import { changeJson, ifList, isRecord, rewriteColumn } from './rewrite.ts';
import { TABLES } from './tables.ts';

/**
 * Gives a database with German names its English ones, and what its rows hold too. Runs once, in a transaction,
 * while references are not enforced.
 */
export function migrateToEnglish(db: DB): void {
  renameStructure(db);
  migrateJournal(db);
  migrateJsonContent(db);
}

function renameStructure(db: DB): void {
  db.exec('DROP TABLE IF EXISTS chunks_fts; DROP TABLE IF EXISTS chunks_tri;');

  // Every copy is made before the first old table goes, and no old table gets a new name: the references
  // of the new tables are final from the start, and renaming rewrites none.
  for (const { from, to, columns, select } of TABLES) {
    db.exec(`CREATE TABLE __new_${to} (${columns.join(', ')})`);
    db.exec(`INSERT INTO __new_${to} (rowid, ${[...select.keys()].join(', ')})
      SELECT rowid, ${[...select.values()].join(', ')} FROM ${from}`);
  }
  for (const { from } of TABLES) db.exec(`DROP TABLE ${from}`);
  for (const { to } of TABLES) db.exec(`ALTER TABLE __new_${to} RENAME TO ${to}`);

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
  // Where an agent has a permission under both names, the old one takes the place of the new.
  rewriteColumn(db, 'agent_grants', 'key', grantKey, { or: 'REPLACE' });
  migrateHeartbeat(db);
  rewriteColumn(
    db,
    'secret_bindings',
    'target_id',
    (target) => (target.startsWith('stimme:') ? `voice:${migrateVoiceProviderRef(target.slice(7))}` : target),
    { where: "target_type = 'system'", or: 'IGNORE' },
  );
  migratePaths(db);
  expireStaleApprovals(db);
  rewriteJson(db, 'messages', 'card', migrateSettingCardValues);
}

/** The database lies in the data folder. A stored path may reach that folder through a symbolic link. */
function migratePaths(db: DB): void {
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
 * What asks for permission, or has it and hasn't run, holds arguments under their old names and would do
 * something wrong now. The agent asks again where it still needs to.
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

  // Without an open card nobody could wake the task. At its start the daemon resumes all running ones.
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
