import type { DB } from '../../open.ts';
import { refuseUntranslated } from '../untranslated.ts';
import { INDEXES } from './indexes.ts';
import { TABLES } from './tables.ts';

/**
 * Gives a database with German names its English ones. Runs once, in a transaction, while references are
 * not enforced.
 */
export function migrateToEnglish(db: DB): void {
  renameStructure(db);
  refuseUntranslated(db, UNTRANSLATED);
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

/** What still has German words inside: the change journal, JSON, tool names, keys and paths. */
const UNTRANSLATED = {
  journal: "FROM sqlite_master WHERE type = 'table' AND name IN ('journal', 'journal_feld', 'journal_grab')",
  'messages.card': "FROM messages WHERE card <> ''",
  'messages.recalled': "FROM messages WHERE recalled <> ''",
  'tasks.plan': "FROM tasks WHERE plan NOT IN ('', '[]')",
  'devices.push_settings': "FROM devices WHERE push_settings <> ''",
  'skill_versions.files': "FROM skill_versions WHERE files <> ''",
  'connections.config': "FROM connections WHERE config NOT IN ('', '{}')",
  'connections.secret_refs': "FROM connections WHERE secret_refs NOT IN ('', '[]')",
  'approvals.tool': "FROM approvals WHERE tool LIKE 'mcp__norv__%' OR tool LIKE 'mcp__rechner__%'",
  'steps.tool': "FROM steps WHERE tool LIKE 'mcp__norv__%' OR tool LIKE 'mcp__rechner__%'",
  agent_grants: 'FROM agent_grants',
  heartbeat: 'FROM heartbeat',
  'secret_bindings.target_id': "FROM secret_bindings WHERE target_id LIKE 'stimme:%'",
  'attachments.path': "FROM attachments WHERE path LIKE '%/arbeit/%' OR path LIKE '%/anhaenge/%'",
  'artifact_versions.path': "FROM artifact_versions WHERE path LIKE '%/arbeit/%'",
};
