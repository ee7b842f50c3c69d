/**
 * The indexes, search tables and triggers. Run this after the new tables have got their final names. The rows kept
 * their row ids, so `rebuild` can fill the full-text search.
 */
export const INDEXES = `
CREATE INDEX messages_chat ON messages (chat_id, created);
CREATE INDEX messages_task ON messages (task_id);
CREATE INDEX costs_agent ON costs (agent_id, created);
CREATE INDEX costs_session ON costs (session_ref, created);
CREATE INDEX costs_run ON costs (run_id);
CREATE INDEX tasks_agent ON tasks (agent_id, updated);
CREATE INDEX tasks_project ON tasks (project_id, updated);
CREATE INDEX runs_task ON runs (task_id);
CREATE INDEX approvals_task ON approvals (task_id, status);
CREATE INDEX steps_task ON steps (task_id, created);
CREATE INDEX screens_task ON screens (task_id, time);
CREATE INDEX screens_agent ON screens (agent_id, time);
CREATE UNIQUE INDEX agents_slug ON agents (slug) WHERE slug IS NOT NULL;
CREATE INDEX artifacts_agent ON artifacts (agent_id, updated);
CREATE UNIQUE INDEX secrets_key ON secrets (workspace_id, key) WHERE scope = 'workspace' AND deleted IS NULL;
CREATE UNIQUE INDEX secrets_key_user ON secrets (workspace_id, owner_user_id, key)
  WHERE scope = 'user' AND deleted IS NULL;
CREATE INDEX secret_bindings_secret ON secret_bindings (secret_id);
CREATE INDEX secret_accesses_secret ON secret_accesses (secret_id, time);
CREATE UNIQUE INDEX skills_slug ON skills (workspace_id, slug) WHERE deleted IS NULL;
CREATE INDEX commitments_open ON commitments (status, trigger);
CREATE INDEX routines_status ON routines (status, agent_id);
CREATE INDEX routine_events_open ON routine_events (routine_id, status, received);
CREATE INDEX attachments_message ON attachments (message_id);
CREATE INDEX attachments_chat ON attachments (chat_id, message_id);
CREATE INDEX projects_parent ON projects (parent_id);
CREATE INDEX chats_project ON chats (project_id, agent_id);
CREATE INDEX memory_entries_valid ON memory_entries (workspace_id, valid_until, created);
CREATE INDEX chunks_source ON chunks (source_type, source_id);
CREATE INDEX embedding_jobs_due ON embedding_jobs (dead, priority, next_attempt);
CREATE UNIQUE INDEX devices_pubkey ON devices (pubkey) WHERE pubkey IS NOT NULL AND revoked IS NULL;
CREATE INDEX calls_agent ON calls (agent_id, start);

CREATE TRIGGER audit_no_update BEFORE UPDATE ON audit
  BEGIN SELECT RAISE(ABORT, 'audit ist append-only'); END;
CREATE TRIGGER audit_no_delete BEFORE DELETE ON audit
  BEGIN SELECT RAISE(ABORT, 'audit ist append-only'); END;
CREATE TRIGGER secret_accesses_no_update BEFORE UPDATE ON secret_accesses
  BEGIN SELECT RAISE(ABORT, 'secret_accesses ist append-only'); END;
CREATE TRIGGER secret_accesses_no_delete BEFORE DELETE ON secret_accesses
  BEGIN SELECT RAISE(ABORT, 'secret_accesses ist append-only'); END;

CREATE VIRTUAL TABLE chunks_fts USING fts5(
  heading, text, content = 'chunks', content_rowid = 'rowid', tokenize = 'unicode61 remove_diacritics 2'
);
CREATE VIRTUAL TABLE chunks_tri USING fts5(
  text, content = 'chunks', content_rowid = 'rowid', tokenize = 'trigram'
);
CREATE TRIGGER chunks_ai AFTER INSERT ON chunks BEGIN
  INSERT INTO chunks_fts (rowid, heading, text) VALUES (new.rowid, new.heading, new.text);
  INSERT INTO chunks_tri (rowid, text) VALUES (new.rowid, new.text);
END;
CREATE TRIGGER chunks_ad AFTER DELETE ON chunks BEGIN
  INSERT INTO chunks_fts (chunks_fts, rowid, heading, text) VALUES ('delete', old.rowid, old.heading, old.text);
  INSERT INTO chunks_tri (chunks_tri, rowid, text) VALUES ('delete', old.rowid, old.text);
END;
INSERT INTO chunks_fts (chunks_fts) VALUES ('rebuild');
INSERT INTO chunks_tri (chunks_tri) VALUES ('rebuild');
`;
