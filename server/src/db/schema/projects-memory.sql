-- An index of the project files. A folder on another device stands as `<device id>:<path>`.
CREATE TABLE projects (
  id            TEXT PRIMARY KEY,
  workspace_id  TEXT NOT NULL REFERENCES workspaces(id),
  parent_id     TEXT REFERENCES projects(id),
  slug          TEXT NOT NULL,
  name          TEXT NOT NULL,
  goal          TEXT NOT NULL DEFAULT '',
  path          TEXT NOT NULL UNIQUE,
  location      TEXT NOT NULL DEFAULT 'norv' CHECK (location IN ('norv', 'external')),
  status        TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'paused', 'done', 'archived')),
  symbol        TEXT,
  pinned        INTEGER NOT NULL DEFAULT 0,
  sort_order    REAL NOT NULL DEFAULT 0,
  inherits      INTEGER NOT NULL DEFAULT 1,
  config_error  TEXT,
  created       TEXT NOT NULL,
  updated       TEXT NOT NULL,
  last_used     TEXT,
  archived      TEXT,
  department_id TEXT,
  device_id     TEXT,
  folder_missing INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX projects_parent ON projects (parent_id);

CREATE TABLE project_agents (
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  agent_id   TEXT NOT NULL REFERENCES agents(id),
  role       TEXT NOT NULL CHECK (role IN ('lead', 'member')),
  PRIMARY KEY (project_id, agent_id)
);

-- Facts with dates. A new fact supersedes an old one and never overwrites it.
CREATE TABLE memory_entries (
  id             TEXT PRIMARY KEY,
  workspace_id   TEXT NOT NULL,
  scope          TEXT NOT NULL CHECK (scope IN ('norv', 'agent', 'project')),
  agent_id       TEXT,
  project_id     TEXT,
  kind           TEXT NOT NULL
                 CHECK (kind IN ('fact', 'preference', 'decision', 'event', 'commitment', 'person', 'lesson')),
  text           TEXT NOT NULL,
  importance     INTEGER NOT NULL DEFAULT 3,
  source_type    TEXT NOT NULL CHECK (source_type IN ('pelko', 'agent', 'harvest', 'remember', 'review')),
  source_ref     TEXT,
  chat_id        TEXT,
  valid_from     TEXT NOT NULL,
  valid_until    TEXT,
  replaced_by    TEXT,
  retrievals     INTEGER NOT NULL DEFAULT 0,
  last_retrieved TEXT,
  retrieval_log  TEXT NOT NULL DEFAULT '[]',
  promoted       TEXT,
  created        TEXT NOT NULL,
  user_id        TEXT,
  review         INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX memory_entries_valid ON memory_entries (workspace_id, valid_until, created);
CREATE INDEX memory_entries_lessons ON memory_entries (agent_id, kind, user_id);

-- Pieces of text for the memory search. They are never updated: a changed text becomes a new piece, so the search needs
-- no update trigger.
CREATE TABLE chunks (
  id           TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL,
  source_type  TEXT NOT NULL
               CHECK (source_type IN ('memory_entry', 'message', 'task', 'artifact', 'project_file', 'attachment')),
  source_id    TEXT NOT NULL,
  agent_id     TEXT,
  project_id   TEXT,
  chat_id      TEXT,
  heading      TEXT NOT NULL,
  text         TEXT NOT NULL,
  hash         TEXT NOT NULL UNIQUE,
  time         TEXT NOT NULL,
  embed        INTEGER NOT NULL DEFAULT 1,
  same_as      TEXT
);
CREATE INDEX chunks_source ON chunks (source_type, source_id);

-- Full-text search. The texts themselves are stored only in `chunks`.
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

CREATE TABLE embedding_models (
  id              TEXT PRIMARY KEY,
  provider        TEXT NOT NULL,
  name            TEXT NOT NULL,
  dim             INTEGER NOT NULL,
  query_prefix    TEXT,
  document_prefix TEXT,
  status          TEXT NOT NULL CHECK (status IN ('building', 'active', 'old')),
  created         TEXT NOT NULL,
  changed         TEXT
);

-- Embeddings in two compact forms: signed bytes with one scale, and one bit per dimension.
CREATE TABLE chunk_vectors (
  chunk_id TEXT NOT NULL REFERENCES chunks(id) ON DELETE CASCADE,
  model_id TEXT NOT NULL REFERENCES embedding_models(id) ON DELETE CASCADE,
  int8     BLOB NOT NULL,
  scale    REAL NOT NULL,
  bin      BLOB NOT NULL,
  PRIMARY KEY (chunk_id, model_id)
);
CREATE INDEX chunk_vectors_model ON chunk_vectors (model_id);

CREATE TABLE embedding_jobs (
  chunk_id     TEXT NOT NULL REFERENCES chunks(id) ON DELETE CASCADE,
  model_id     TEXT NOT NULL REFERENCES embedding_models(id) ON DELETE CASCADE,
  priority     INTEGER NOT NULL,
  attempts     INTEGER NOT NULL DEFAULT 0,
  next_attempt TEXT NOT NULL,
  error        TEXT,
  dead         INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (chunk_id, model_id)
);
CREATE INDEX embedding_jobs_due ON embedding_jobs (dead, priority, next_attempt);

CREATE TABLE embedding_cache (
  text_hash TEXT NOT NULL,
  model_id  TEXT NOT NULL,
  int8      BLOB NOT NULL,
  scale     REAL NOT NULL,
  bin       BLOB NOT NULL,
  last_used TEXT NOT NULL,
  PRIMARY KEY (text_hash, model_id)
);
CREATE INDEX embedding_cache_used ON embedding_cache (last_used);
