/*
 * Builds one SQL script for each of the first thirty schema versions and runs the one that is
 * asked for. The position in the list is the version, so a script must not be inserted, removed or
 * moved. Most scripts begin with the tables and columns from `legacyTables`, since the indexes,
 * triggers and updates after them may use these. `index.ts` wraps each version as a migration of
 * its own and puts the translation to English after them, so the SQL here must keep the old names.
 * Some scripts also rewrite rows: version 19 turns the reported session totals 2, 5 and 4 into
 * costs of 2, 3 and 4.
 */
import type { DB } from '../open.ts';
import { lazily } from './english/lazily.ts';
import { legacyTables } from './english/tables.ts';

/**
 * Schema versions 1 to 30, with the German names of that time. `columns.ts` defines the tables and columns; indexes,
 * triggers and changes of stored rows are written here. The texts are computed only when a database needs them.
 */
const legacyMigrations = lazily((): readonly string[] => [
  // 1
  `${legacyTables(1)}
  CREATE INDEX messages_chat ON messages (chat_id, erstellt);
  CREATE INDEX kosten_agent ON kosten (agent_id, erstellt);
  CREATE TRIGGER audit_kein_update BEFORE UPDATE ON audit
    BEGIN SELECT RAISE(ABORT, 'audit ist append-only'); END;
  CREATE TRIGGER audit_kein_delete BEFORE DELETE ON audit
    BEGIN SELECT RAISE(ABORT, 'audit ist append-only'); END;`,
  // 2
  `${legacyTables(2)}
  CREATE INDEX auftraege_agent ON auftraege (agent_id, aktualisiert);
  CREATE INDEX messages_auftrag ON messages (auftrag_id);
  CREATE INDEX runs_auftrag ON runs (auftrag_id);
  CREATE INDEX freigaben_auftrag ON freigaben (auftrag_id, status);
  CREATE INDEX steps_auftrag ON steps (auftrag_id, erstellt);`,
  // 3
  `${legacyTables(3)}
  CREATE INDEX screens_auftrag ON screens (auftrag_id, zeit);
  CREATE INDEX screens_agent ON screens (agent_id, zeit);`,
  // 4
  `${legacyTables(4)}
  CREATE UNIQUE INDEX agents_slug ON agents (slug) WHERE slug IS NOT NULL;`,
  // 5
  `${legacyTables(5)}
  CREATE INDEX artefakte_agent ON artefakte (agent_id, aktualisiert);`,
  // 6
  `${legacyTables(6)}
  CREATE UNIQUE INDEX secrets_schluessel ON secrets (workspace_id, schluessel)
    WHERE scope = 'workspace' AND geloescht IS NULL;
  CREATE UNIQUE INDEX secrets_schluessel_user ON secrets (workspace_id, owner_user_id, schluessel)
    WHERE scope = 'user' AND geloescht IS NULL;
  CREATE INDEX secret_bindungen_secret ON secret_bindungen (secret_id);
  CREATE INDEX secret_zugriffe_secret ON secret_zugriffe (secret_id, zeit);
  CREATE TRIGGER secret_zugriffe_kein_update BEFORE UPDATE ON secret_zugriffe
    BEGIN SELECT RAISE(ABORT, 'secret_zugriffe ist append-only'); END;
  CREATE TRIGGER secret_zugriffe_kein_delete BEFORE DELETE ON secret_zugriffe
    BEGIN SELECT RAISE(ABORT, 'secret_zugriffe ist append-only'); END;
  CREATE UNIQUE INDEX skills_slug ON skills (workspace_id, slug) WHERE geloescht IS NULL;`,
  // 7
  `${legacyTables(7)}
  CREATE INDEX zusagen_offen ON zusagen (status, ausloeser);`,
  // 8
  legacyTables(8),
  // 9
  legacyTables(9),
  // 10
  `${legacyTables(10)}
  CREATE INDEX routinen_status ON routinen (status, agent_id);`,
  // 11
  `${legacyTables(11)}
  CREATE INDEX routine_ereignisse_offen ON routine_ereignisse (routine_id, status, eingang);`,
  // 12
  `${legacyTables(12)}
  CREATE INDEX anhaenge_message ON anhaenge (message_id);
  CREATE INDEX anhaenge_chat ON anhaenge (chat_id, message_id);`,
  // 13
  `${legacyTables(13)}
  CREATE INDEX projekte_eltern ON projekte (eltern_id);
  CREATE INDEX chats_projekt ON chats (projekt_id, agent_id);
  CREATE INDEX auftraege_projekt ON auftraege (projekt_id, aktualisiert);`,
  // 14
  legacyTables(14),
  // 15: the beginning of the first message becomes the topic of a chat without one
  `UPDATE chats SET thema = (
    SELECT substr(trim(replace(replace(text, char(10), ' '), char(13), ' ')), 1, 60) FROM messages
    WHERE chat_id = chats.id AND autor = 'mensch' AND trim(text, char(9, 10, 13, 32)) <> ''
    ORDER BY erstellt, rowid LIMIT 1
  ) WHERE typ <> 'norv' AND coalesce(thema, '') = '';`,
  // 16
  legacyTables(16),
  // 17
  `${legacyTables(17)}
  CREATE INDEX erinnerungen_gueltig ON erinnerungen (workspace_id, gueltig_bis, erstellt);
  CREATE INDEX chunks_quelle ON chunks (quelle_typ, quelle_id);
  CREATE VIRTUAL TABLE chunks_fts USING fts5(
    kopf, text, content = 'chunks', content_rowid = 'rowid', tokenize = 'unicode61 remove_diacritics 2'
  );
  CREATE VIRTUAL TABLE chunks_tri USING fts5(
    text, content = 'chunks', content_rowid = 'rowid', tokenize = 'trigram'
  );
  CREATE TRIGGER chunks_ai AFTER INSERT ON chunks BEGIN
    INSERT INTO chunks_fts (rowid, kopf, text) VALUES (new.rowid, new.kopf, new.text);
    INSERT INTO chunks_tri (rowid, text) VALUES (new.rowid, new.text);
  END;
  CREATE TRIGGER chunks_ad AFTER DELETE ON chunks BEGIN
    INSERT INTO chunks_fts (chunks_fts, rowid, kopf, text) VALUES ('delete', old.rowid, old.kopf, old.text);
    INSERT INTO chunks_tri (chunks_tri, rowid, text) VALUES ('delete', old.rowid, old.text);
  END;
  CREATE INDEX einbettung_jobs_faellig ON einbettung_jobs (tot, prioritaet, naechster_versuch);`,
  // 18
  legacyTables(18),
  // A resumed session of the Claude CLI reports its total cost so far. Only the difference from the previous report
  // counts, so old rows are recomputed. A total that is lower than the previous one stays unchanged.
  `${legacyTables(19)}
  UPDATE kosten SET usd_roh = usd, session_ref = (SELECT session_ref FROM runs WHERE id = kosten.run_id)
    WHERE run_id IN (SELECT id FROM runs WHERE runtime = 'claude-cli' AND session_ref IS NOT NULL);
  CREATE INDEX kosten_session ON kosten (session_ref, erstellt);
  CREATE TEMP TABLE _korrektur AS
    SELECT id, usd_roh - (
      SELECT usd_roh FROM kosten AS frueher
      WHERE frueher.session_ref = kosten.session_ref
        AND (frueher.erstellt, frueher.rowid) < (kosten.erstellt, kosten.rowid)
      ORDER BY frueher.erstellt DESC, frueher.rowid DESC LIMIT 1
    ) AS neu FROM kosten WHERE session_ref IS NOT NULL;
  UPDATE kosten SET eur = CASE WHEN usd > 0 THEN eur * neu / usd ELSE eur END, usd = neu
    FROM _korrektur WHERE _korrektur.id = kosten.id AND neu >= 0;
  DROP TABLE _korrektur;`,
  // 20
  `${legacyTables(20)}
  CREATE UNIQUE INDEX geraete_pubkey ON geraete (pubkey) WHERE pubkey IS NOT NULL AND widerrufen IS NULL;`,
  // 21
  legacyTables(21),
  // 22
  `${legacyTables(22)}
  CREATE INDEX anrufe_agent ON anrufe (agent_id, start);`,
  // 23
  legacyTables(23),
  // 24
  'CREATE INDEX IF NOT EXISTS kosten_run ON kosten (run_id);',
  // 25
  legacyTables(25),
  // 26
  legacyTables(26),
  // 27
  legacyTables(27),
  // 28
  legacyTables(28),
  // 29: some databases have the table already
  legacyTables(29).replace('CREATE TABLE', 'CREATE TABLE IF NOT EXISTS'),
  // 30
  legacyTables(30),
]);

/** Brings a database from schema version `version - 1` to `version`. */
export function migrateLegacy(db: DB, version: number): void {
  // Versions count from 1 and the list from 0, so version 1 runs the text at index 0 and version
  // 30 the one at index 29. A number outside this range finds no text and runs an empty script,
  // which changes nothing and raises no error. `exec` is needed because a script holds several
  // statements, while a prepared statement takes only one. It stops at the first statement that
  // fails, and those before it are undone only if the caller has opened a transaction, as none is
  // opened here. The new version number is not recorded here either. Each script builds on the
  // tables of the earlier ones, so the versions have to run in ascending order without gaps.
  db.exec(legacyMigrations()[version - 1] ?? '');
}
