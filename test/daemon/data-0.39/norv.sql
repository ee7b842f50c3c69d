-- The database of version 0.39.0, without its audit log. The token of each device is "norv_" and its id.
PRAGMA foreign_keys = OFF;
CREATE TABLE workspaces (
  id   TEXT PRIMARY KEY,
  name TEXT NOT NULL
);
CREATE TABLE users (
  id      TEXT PRIMARY KEY,
  name    TEXT,
  role    TEXT NOT NULL CHECK (role IN ('owner', 'member')),
  created TEXT NOT NULL,
  removed TEXT
);
CREATE TABLE agents (
  id                    TEXT PRIMARY KEY,
  workspace_id          TEXT NOT NULL REFERENCES workspaces(id),
  name                  TEXT NOT NULL,
  role                  TEXT NOT NULL,
  description           TEXT NOT NULL DEFAULT '',
  level                 TEXT NOT NULL DEFAULT 'L1' CHECK (level IN ('L0', 'L1', 'L2', 'L3')),
  monthly_budget_eur    REAL NOT NULL DEFAULT 10,
  model                 TEXT NOT NULL DEFAULT 'sonnet',
  color                 TEXT NOT NULL,
  status                TEXT NOT NULL DEFAULT 'sleeping',
  limited_until         TEXT,
  created               TEXT NOT NULL,
  created_by            TEXT NOT NULL DEFAULT 'human',
  connectors            TEXT NOT NULL DEFAULT '[]',
  slug                  TEXT,
  harness               TEXT NOT NULL DEFAULT 'claude',
  chat_model            TEXT,
  effort                TEXT NOT NULL DEFAULT 'medium',
  computer              TEXT NOT NULL DEFAULT 'linux',
  config_error          TEXT,
  heartbeat             TEXT,
  heartbeat_budget_eur  REAL NOT NULL DEFAULT 0.25,
  archived              TEXT,
  location              TEXT NOT NULL DEFAULT 'server',
  department_id         TEXT,
  task_budget           INTEGER NOT NULL DEFAULT 1,
  computer_use          TEXT NOT NULL DEFAULT 'off',
  computer_use_apps     TEXT NOT NULL DEFAULT '[]',
  computer_use_dirs     TEXT NOT NULL DEFAULT '[]',
  computer_use_autonomy TEXT NOT NULL DEFAULT 'careful',
  mascot                TEXT,
  artifact_review       INTEGER NOT NULL DEFAULT 1,
  visibility            TEXT NOT NULL DEFAULT 'norv',
  owner_user_id         TEXT,
  incognito             INTEGER NOT NULL DEFAULT 0
);
CREATE UNIQUE INDEX agents_slug ON agents (slug) WHERE slug IS NOT NULL;
CREATE TABLE agent_computer_use (
  agent_id TEXT NOT NULL,
  user_id  TEXT NOT NULL,
  level    TEXT NOT NULL DEFAULT 'off',
  apps     TEXT NOT NULL DEFAULT '[]',
  dirs     TEXT NOT NULL DEFAULT '[]',
  autonomy TEXT NOT NULL DEFAULT 'careful',
  updated  TEXT NOT NULL,
  PRIMARY KEY (agent_id, user_id)
);
CREATE TABLE chats (
  id           TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id),
  type         TEXT NOT NULL CHECK (type IN ('norv', 'direct', 'group')),
  title        TEXT NOT NULL,
  agent_id     TEXT REFERENCES agents(id),
  session_ref  TEXT,
  created      TEXT NOT NULL,
  updated      TEXT NOT NULL,
  system_hash  TEXT,
  project_id   TEXT REFERENCES projects(id),
  topic        TEXT,
  deleted      TEXT,
  topic_ai     INTEGER NOT NULL DEFAULT 0,
  lead_id      TEXT REFERENCES agents(id),
  group_limits TEXT,
  pinned       INTEGER NOT NULL DEFAULT 0,
  archived     TEXT,
  purpose      TEXT,
  user_id      TEXT NOT NULL DEFAULT 'usr_owner'
);
CREATE INDEX chats_project ON chats (project_id, agent_id);
CREATE INDEX chats_user ON chats (user_id);
CREATE TABLE messages (
  id        TEXT PRIMARY KEY,
  chat_id   TEXT NOT NULL REFERENCES chats(id),
  author    TEXT NOT NULL CHECK (author IN ('human', 'agent', 'system')),
  agent_id  TEXT REFERENCES agents(id),
  text      TEXT NOT NULL DEFAULT '',
  card      TEXT,
  status    TEXT NOT NULL DEFAULT 'done',
  run_id    TEXT,
  task_id   TEXT,
  created   TEXT NOT NULL,
  recalled  TEXT,
  mentions  TEXT,
  cycle_id  TEXT,
  thread_id TEXT,
  user_id   TEXT,
  reactions TEXT
);
CREATE INDEX messages_chat ON messages (chat_id, created);
CREATE INDEX messages_task ON messages (task_id);
CREATE INDEX messages_cycle ON messages (cycle_id);
CREATE INDEX messages_thread ON messages (thread_id);
CREATE INDEX messages_open ON messages (created)
  WHERE CASE WHEN json_valid(card) THEN json_extract(card, '$.status') END IN ('open', 'new');
CREATE INDEX messages_card_task
  ON messages (CASE WHEN json_valid(card) THEN json_extract(card, '$.taskId') END)
  WHERE CASE WHEN json_valid(card) THEN json_extract(card, '$.taskId') END IS NOT NULL;
CREATE INDEX messages_card_artifact
  ON messages (CASE WHEN json_valid(card) THEN json_extract(card, '$.artifactId') END)
  WHERE CASE WHEN json_valid(card) THEN json_extract(card, '$.artifactId') END IS NOT NULL;
CREATE INDEX messages_summary ON messages (chat_id, created)
  WHERE CASE WHEN json_valid(card) THEN json_extract(card, '$.type') END = 'group-summary';
CREATE INDEX messages_streaming ON messages (chat_id) WHERE status = 'streaming';
CREATE TABLE attachments (
  id                TEXT PRIMARY KEY,
  chat_id           TEXT NOT NULL REFERENCES chats(id),
  message_id        TEXT REFERENCES messages(id),
  name              TEXT NOT NULL,
  mime              TEXT NOT NULL,
  size              INTEGER NOT NULL,
  kind              TEXT NOT NULL CHECK (kind IN ('file', 'image', 'voice')),
  path              TEXT NOT NULL,
  duration_ms       INTEGER,
  transcript        TEXT,
  transcript_status TEXT,
  transcript_hint   TEXT,
  created           TEXT NOT NULL
);
CREATE INDEX attachments_message ON attachments (message_id);
CREATE INDEX attachments_chat ON attachments (chat_id, message_id);
CREATE TABLE audit (
  id     TEXT PRIMARY KEY,
  actor  TEXT NOT NULL,
  action TEXT NOT NULL,
  object TEXT,
  time   TEXT NOT NULL,
  data   TEXT
);
CREATE TRIGGER audit_no_update BEFORE UPDATE ON audit
  BEGIN SELECT RAISE(ABORT, 'audit ist append-only'); END;
CREATE TRIGGER audit_no_delete BEFORE DELETE ON audit
  BEGIN SELECT RAISE(ABORT, 'audit ist append-only'); END;
CREATE TABLE heartbeat (
  key   TEXT PRIMARY KEY,
  value TEXT,
  time  TEXT NOT NULL
);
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
  device_id     TEXT
);
CREATE INDEX projects_parent ON projects (parent_id);
CREATE TABLE project_agents (
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  agent_id   TEXT NOT NULL REFERENCES agents(id),
  role       TEXT NOT NULL CHECK (role IN ('lead', 'member')),
  PRIMARY KEY (project_id, agent_id)
);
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
CREATE TABLE group_members (
  chat_id  TEXT NOT NULL REFERENCES chats(id),
  agent_id TEXT NOT NULL REFERENCES agents(id),
  role     TEXT NOT NULL DEFAULT 'member' CHECK (role IN ('lead', 'member')),
  muted    INTEGER NOT NULL DEFAULT 0,
  joined   TEXT NOT NULL,
  removed  TEXT,
  PRIMARY KEY (chat_id, agent_id)
);
CREATE INDEX group_members_agent ON group_members (agent_id);
CREATE TABLE group_sessions (
  chat_id     TEXT NOT NULL REFERENCES chats(id),
  agent_id    TEXT NOT NULL REFERENCES agents(id),
  session_ref TEXT,
  system_hash TEXT,
  read_until  TEXT,
  PRIMARY KEY (chat_id, agent_id)
);
CREATE TABLE group_cycles (
  id               TEXT PRIMARY KEY,
  chat_id          TEXT NOT NULL REFERENCES chats(id),
  start_message_id TEXT,
  posts            INTEGER NOT NULL DEFAULT 0,
  cost_eur         REAL NOT NULL DEFAULT 0,
  status           TEXT NOT NULL DEFAULT 'running'
  CHECK (status IN ('running', 'idle', 'waiting', 'paused', 'stopped')),
  end_reason       TEXT,
  task_ids         TEXT,
  created          TEXT NOT NULL,
  updated          TEXT NOT NULL,
  post_base        INTEGER NOT NULL DEFAULT 0,
  cost_base        REAL NOT NULL DEFAULT 0
);
CREATE INDEX group_cycles_chat ON group_cycles (chat_id, created);
CREATE TABLE group_people (
  chat_id TEXT NOT NULL REFERENCES chats(id),
  user_id TEXT NOT NULL REFERENCES users(id),
  joined  TEXT NOT NULL,
  removed TEXT,
  PRIMARY KEY (chat_id, user_id)
);
CREATE INDEX group_people_user ON group_people (user_id);
CREATE TABLE routines (
  id            TEXT PRIMARY KEY,
  workspace_id  TEXT NOT NULL REFERENCES workspaces(id),
  agent_id      TEXT NOT NULL REFERENCES agents(id) ON DELETE CASCADE,
  chat_id       TEXT NOT NULL REFERENCES chats(id),
  title         TEXT NOT NULL,
  kind          TEXT NOT NULL CHECK (kind IN ('message', 'agent')),
  text          TEXT NOT NULL,
  schedule      TEXT NOT NULL,
  also_at_night INTEGER NOT NULL DEFAULT 0,
  budget_eur    REAL NOT NULL DEFAULT 0.25,
  status        TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'paused', 'ended')),
  message_id    TEXT,
  created       TEXT NOT NULL,
  last_run      TEXT,
  run_count     INTEGER NOT NULL DEFAULT 0,
  hint          TEXT,
  trigger       TEXT NOT NULL DEFAULT 'time' CHECK (trigger IN ('time', 'webhook')),
  webhook_hash  TEXT,
  webhook_token TEXT,
  max_per_day   INTEGER,
  project_id    TEXT REFERENCES projects(id)
);
CREATE INDEX routines_status ON routines (status, agent_id);
CREATE TABLE routine_events (
  id           TEXT PRIMARY KEY,
  routine_id   TEXT NOT NULL REFERENCES routines(id) ON DELETE CASCADE,
  received     TEXT NOT NULL,
  method       TEXT NOT NULL,
  content_type TEXT,
  headers      TEXT NOT NULL DEFAULT '{}',
  body         TEXT NOT NULL DEFAULT '',
  size         INTEGER NOT NULL DEFAULT 0,
  status       TEXT NOT NULL DEFAULT 'new' CHECK (status IN ('new', 'processed', 'discarded')),
  hint         TEXT
);
CREATE INDEX routine_events_open ON routine_events (routine_id, status, received);
CREATE TABLE routine_runs (
  id         TEXT PRIMARY KEY,
  routine_id TEXT NOT NULL REFERENCES routines(id) ON DELETE CASCADE,
  slot       TEXT NOT NULL,
  planned    TEXT NOT NULL,
  started    TEXT,
  ended      TEXT,
  status     TEXT NOT NULL
  CHECK (status IN ('pending', 'running', 'ok', 'silent', 'error', 'skipped', 'missed')),
  reason     TEXT,
  attempts   INTEGER NOT NULL DEFAULT 0,
  run_id     TEXT,
  cost_eur   REAL,
  incidental INTEGER NOT NULL DEFAULT 0,
  UNIQUE (routine_id, slot)
);
CREATE INDEX routine_runs_recent ON routine_runs (routine_id, planned);
CREATE TABLE artifacts (
  id            TEXT PRIMARY KEY,
  agent_id      TEXT NOT NULL REFERENCES agents(id),
  chat_id       TEXT NOT NULL REFERENCES chats(id),
  task_id       TEXT REFERENCES tasks(id),
  title         TEXT NOT NULL,
  kind          TEXT NOT NULL,
  version       INTEGER NOT NULL DEFAULT 1,
  created       TEXT NOT NULL,
  updated       TEXT NOT NULL,
  project_id    TEXT REFERENCES projects(id),
  live          INTEGER NOT NULL DEFAULT 0,
  schema        TEXT,
  maintainer_id TEXT,
  instructions  TEXT NOT NULL DEFAULT '',
  pinned        INTEGER NOT NULL DEFAULT 0,
  deleted       TEXT
);
CREATE INDEX artifacts_agent ON artifacts (agent_id, updated);
CREATE INDEX artifacts_live ON artifacts (updated) WHERE live = 1;
CREATE TABLE artifact_versions (
  artifact_id TEXT NOT NULL REFERENCES artifacts(id),
  version     INTEGER NOT NULL,
  change      TEXT,
  bytes       INTEGER NOT NULL,
  path        TEXT NOT NULL,
  created     TEXT NOT NULL,
  agent_id    TEXT,
  PRIMARY KEY (artifact_id, version)
);
CREATE TABLE artifact_members (
  artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
  agent_id    TEXT NOT NULL,
  added       TEXT NOT NULL,
  added_by    TEXT NOT NULL,
  PRIMARY KEY (artifact_id, agent_id)
);
CREATE TABLE artifact_data (
  artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
  name        TEXT NOT NULL,
  value       TEXT NOT NULL,
  bytes       INTEGER NOT NULL,
  rev         INTEGER NOT NULL DEFAULT 1,
  origin      TEXT NOT NULL,
  actor       TEXT,
  updated     TEXT NOT NULL,
  app_bound   INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (artifact_id, name)
);
CREATE INDEX artifact_data_state ON artifact_data (artifact_id, name, rev, updated, bytes, app_bound);
CREATE TABLE artifact_data_history (
  artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
  name        TEXT NOT NULL,
  value       TEXT NOT NULL,
  origin      TEXT NOT NULL,
  actor       TEXT,
  updated     TEXT NOT NULL,
  app_bound   INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX artifact_data_history_name ON artifact_data_history (artifact_id, name, updated);
CREATE TABLE artifact_sources (
  id               TEXT PRIMARY KEY,
  artifact_id      TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
  dataset          TEXT NOT NULL,
  kind             TEXT NOT NULL,
  config           TEXT NOT NULL DEFAULT '{}',
  every_sec        INTEGER,
  status           TEXT NOT NULL DEFAULT 'ok',
  last_error       TEXT,
  failures         INTEGER NOT NULL DEFAULT 0,
  last_run         TEXT,
  created          TEXT NOT NULL,
  approved_hash    TEXT,
  approved_by      TEXT,
  approved_at      TEXT,
  approved_version INTEGER,
  last_ok          TEXT,
  UNIQUE (artifact_id, dataset)
);
CREATE TABLE artifact_triggers (
  artifact_id   TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
  name          TEXT NOT NULL,
  state         INTEGER,
  last_fired    TEXT,
  fired_count   INTEGER NOT NULL DEFAULT 0,
  paused        INTEGER NOT NULL DEFAULT 0,
  last_skipped  TEXT,
  approved_rule TEXT,
  removed       TEXT,
  PRIMARY KEY (artifact_id, name)
);
CREATE TABLE secrets (
  id              TEXT PRIMARY KEY,
  workspace_id    TEXT NOT NULL REFERENCES workspaces(id),
  scope           TEXT NOT NULL DEFAULT 'workspace' CHECK (scope IN ('workspace', 'user')),
  owner_user_id   TEXT,
  key             TEXT NOT NULL,
  name            TEXT NOT NULL,
  description     TEXT,
  provider        TEXT NOT NULL DEFAULT 'local_encrypted',
  current_version INTEGER NOT NULL DEFAULT 1,
  last_used       TEXT,
  rotated         TEXT,
  deleted         TEXT,
  created_by      TEXT NOT NULL DEFAULT 'human',
  created         TEXT NOT NULL,
  updated         TEXT NOT NULL,
  CHECK ((scope = 'workspace' AND owner_user_id IS NULL) OR (scope = 'user' AND owner_user_id IS NOT NULL))
);
CREATE UNIQUE INDEX secrets_key ON secrets (workspace_id, key) WHERE scope = 'workspace' AND deleted IS NULL;
CREATE UNIQUE INDEX secrets_key_user ON secrets (workspace_id, owner_user_id, key)
  WHERE scope = 'user' AND deleted IS NULL;
CREATE TABLE secret_versions (
  id          TEXT PRIMARY KEY,
  secret_id   TEXT NOT NULL REFERENCES secrets(id) ON DELETE CASCADE,
  version     INTEGER NOT NULL,
  material    TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  hint        TEXT NOT NULL,
  status      TEXT NOT NULL DEFAULT 'current' CHECK (status IN ('current', 'superseded', 'revoked')),
  created_by  TEXT NOT NULL DEFAULT 'human',
  created     TEXT NOT NULL,
  revoked     TEXT,
  UNIQUE (secret_id, version)
);
CREATE TABLE secret_bindings (
  id             TEXT PRIMARY KEY,
  workspace_id   TEXT NOT NULL REFERENCES workspaces(id),
  secret_id      TEXT NOT NULL REFERENCES secrets(id) ON DELETE CASCADE,
  target_type    TEXT NOT NULL CHECK (target_type IN ('connection', 'system')),
  target_id      TEXT NOT NULL,
  path           TEXT NOT NULL,
  version_choice TEXT NOT NULL DEFAULT 'latest',
  required       INTEGER NOT NULL DEFAULT 1,
  created        TEXT NOT NULL,
  UNIQUE (workspace_id, target_type, target_id, path)
);
CREATE INDEX secret_bindings_secret ON secret_bindings (secret_id);
CREATE TABLE secret_accesses (
  id            TEXT PRIMARY KEY,
  workspace_id  TEXT NOT NULL,
  secret_id     TEXT,
  version       INTEGER,
  actor_type    TEXT NOT NULL,
  actor_id      TEXT,
  consumer_type TEXT NOT NULL,
  consumer_id   TEXT NOT NULL,
  path          TEXT,
  run_id        TEXT,
  agent_id      TEXT,
  task_id       TEXT,
  result        TEXT NOT NULL,
  error         TEXT,
  time          TEXT NOT NULL,
  user_id       TEXT
);
CREATE INDEX secret_accesses_secret ON secret_accesses (secret_id, time);
CREATE INDEX secret_accesses_web_login ON secret_accesses (user_id, path) WHERE consumer_id = 'web-login';
CREATE TRIGGER secret_accesses_no_update BEFORE UPDATE ON secret_accesses
  BEGIN SELECT RAISE(ABORT, 'secret_accesses ist append-only'); END;
CREATE TRIGGER secret_accesses_no_delete BEFORE DELETE ON secret_accesses
  BEGIN SELECT RAISE(ABORT, 'secret_accesses ist append-only'); END;
CREATE TABLE connections (
  id             TEXT PRIMARY KEY,
  workspace_id   TEXT NOT NULL REFERENCES workspaces(id),
  app_id         TEXT,
  slug           TEXT NOT NULL,
  name           TEXT NOT NULL,
  transport      TEXT NOT NULL CHECK (transport IN ('http', 'stdio')),
  config         TEXT NOT NULL DEFAULT '{}',
  secret_refs    TEXT NOT NULL DEFAULT '[]',
  status         TEXT NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'active', 'disabled')),
  health         TEXT NOT NULL DEFAULT 'unchecked',
  health_message TEXT,
  health_time    TEXT,
  created        TEXT NOT NULL,
  updated        TEXT NOT NULL,
  user_id        TEXT,
  UNIQUE (workspace_id, slug)
);
CREATE TABLE tools (
  id                TEXT PRIMARY KEY,
  connection_id     TEXT NOT NULL REFERENCES connections(id) ON DELETE CASCADE,
  name              TEXT NOT NULL,
  title             TEXT,
  description       TEXT NOT NULL DEFAULT '',
  input_schema      TEXT NOT NULL DEFAULT '{}',
  annotations       TEXT NOT NULL DEFAULT '{}',
  risk              TEXT NOT NULL CHECK (risk IN ('read', 'write', 'destructive')),
  effect            TEXT NOT NULL,
  effect_manual     INTEGER NOT NULL DEFAULT 0,
  rule              TEXT NOT NULL DEFAULT 'default' CHECK (rule IN ('default', 'allow', 'ask', 'block')),
  status            TEXT NOT NULL DEFAULT 'active'
  CHECK (status IN ('active', 'quarantined', 'disabled', 'removed')),
  quarantine_reason TEXT,
  schema_hash       TEXT NOT NULL,
  first_seen        TEXT NOT NULL,
  last_seen         TEXT NOT NULL,
  UNIQUE (connection_id, name)
);
CREATE TABLE agent_connections (
  agent_id      TEXT NOT NULL REFERENCES agents(id) ON DELETE CASCADE,
  connection_id TEXT NOT NULL REFERENCES connections(id) ON DELETE CASCADE,
  scope         TEXT NOT NULL DEFAULT 'all' CHECK (scope IN ('read', 'all')),
  created       TEXT NOT NULL,
  PRIMARY KEY (agent_id, connection_id)
);
CREATE TABLE oauth_clients (
  id            TEXT PRIMARY KEY,
  workspace_id  TEXT NOT NULL REFERENCES workspaces(id),
  user_id       TEXT,
  issuer        TEXT NOT NULL,
  redirect_uri  TEXT NOT NULL,
  client_id     TEXT NOT NULL,
  client_secret TEXT,
  auth_method   TEXT NOT NULL DEFAULT 'none',
  response      TEXT NOT NULL DEFAULT '{}',
  created       TEXT NOT NULL
);
CREATE UNIQUE INDEX oauth_clients_key
  ON oauth_clients (workspace_id, coalesce(user_id, ''), issuer, redirect_uri);
CREATE TABLE oauth_sessions (
  connection_id       TEXT PRIMARY KEY REFERENCES connections(id) ON DELETE CASCADE,
  workspace_id        TEXT NOT NULL REFERENCES workspaces(id),
  issuer              TEXT NOT NULL,
  token_endpoint      TEXT NOT NULL,
  revocation_endpoint TEXT,
  resource            TEXT,
  scope               TEXT,
  client_id           TEXT NOT NULL,
  client_row_id       TEXT REFERENCES oauth_clients(id) ON DELETE SET NULL,
  client_secret_id    TEXT,
  auth_method         TEXT NOT NULL DEFAULT 'none',
  access              TEXT,
  expires             TEXT,
  refresh_secret_id   TEXT,
  account             TEXT,
  error               TEXT,
  signed_in           TEXT NOT NULL,
  renewed             TEXT
);
CREATE TABLE skills (
  id                 TEXT PRIMARY KEY,
  workspace_id       TEXT NOT NULL REFERENCES workspaces(id),
  slug               TEXT NOT NULL,
  name               TEXT NOT NULL,
  description        TEXT NOT NULL DEFAULT '',
  category           TEXT,
  source_type        TEXT NOT NULL CHECK (source_type IN ('catalog', 'claude_folder', 'git', 'custom')),
  source_location    TEXT,
  source_ref         TEXT,
  catalog_hash       TEXT,
  trust              TEXT NOT NULL DEFAULT 'markdown_only'
  CHECK (trust IN ('markdown_only', 'files', 'scripts')),
  current_version_id TEXT,
  deleted            TEXT,
  created            TEXT NOT NULL,
  updated            TEXT NOT NULL,
  source_branch      TEXT,
  update_commit      TEXT,
  update_checked     TEXT,
  user_id            TEXT
);
CREATE UNIQUE INDEX skills_slug ON skills (workspace_id, slug) WHERE deleted IS NULL;
CREATE TABLE skill_versions (
  id       TEXT PRIMARY KEY,
  skill_id TEXT NOT NULL REFERENCES skills(id) ON DELETE CASCADE,
  revision INTEGER NOT NULL,
  files    TEXT NOT NULL,
  note     TEXT,
  author   TEXT NOT NULL DEFAULT 'pelko',
  created  TEXT NOT NULL,
  UNIQUE (skill_id, revision)
);
CREATE TABLE agent_skills (
  agent_id   TEXT NOT NULL REFERENCES agents(id) ON DELETE CASCADE,
  skill_id   TEXT NOT NULL REFERENCES skills(id) ON DELETE CASCADE,
  version_id TEXT REFERENCES skill_versions(id),
  created    TEXT NOT NULL,
  PRIMARY KEY (agent_id, skill_id)
);
CREATE TABLE devices (
  id            TEXT PRIMARY KEY,
  workspace_id  TEXT NOT NULL,
  name          TEXT NOT NULL,
  platform      TEXT NOT NULL,
  pubkey        TEXT,
  token_hash    TEXT NOT NULL UNIQUE,
  push_token    TEXT,
  push_settings TEXT,
  created       TEXT NOT NULL,
  last_seen     TEXT,
  last_route    TEXT,
  revoked       TEXT,
  user_id       TEXT NOT NULL DEFAULT 'usr_owner'
);
CREATE UNIQUE INDEX devices_pubkey ON devices (pubkey) WHERE pubkey IS NOT NULL AND revoked IS NULL;
CREATE TABLE web_logins (
  id            TEXT PRIMARY KEY,
  workspace_id  TEXT NOT NULL REFERENCES workspaces(id),
  owner_user_id TEXT NOT NULL,
  domain        TEXT NOT NULL,
  extra_hosts   TEXT NOT NULL DEFAULT '[]',
  login_url     TEXT,
  username      TEXT NOT NULL,
  level         TEXT NOT NULL CHECK (level IN ('free', 'approval')),
  secret_id     TEXT NOT NULL,
  last_used     TEXT,
  created       TEXT NOT NULL,
  updated       TEXT NOT NULL
);
CREATE UNIQUE INDEX web_logins_owner_domain ON web_logins (owner_user_id, domain);
CREATE TABLE web_login_agents (
  login_id TEXT NOT NULL REFERENCES web_logins(id) ON DELETE CASCADE,
  agent_id TEXT NOT NULL,
  created  TEXT NOT NULL,
  PRIMARY KEY (login_id, agent_id)
);
CREATE INDEX web_login_agents_agent ON web_login_agents (agent_id);
CREATE TABLE tasks (
  id                   TEXT PRIMARY KEY,
  workspace_id         TEXT NOT NULL REFERENCES workspaces(id),
  title                TEXT NOT NULL,
  status               TEXT NOT NULL,
  agent_id             TEXT REFERENCES agents(id),
  parent_id            TEXT REFERENCES tasks(id),
  chat_id              TEXT REFERENCES chats(id),
  created_from_message TEXT,
  created              TEXT NOT NULL,
  updated              TEXT NOT NULL,
  description          TEXT NOT NULL DEFAULT '',
  plan                 TEXT NOT NULL DEFAULT '[]',
  step                 TEXT,
  hint                 TEXT,
  budget_eur           REAL,
  session_ref          TEXT,
  finished             TEXT,
  system_hash          TEXT,
  project_id           TEXT REFERENCES projects(id),
  delegated_by         TEXT,
  requested_by         TEXT,
  check_result         TEXT,
  check_note           TEXT,
  learned              TEXT,
  corrected            INTEGER
);
CREATE INDEX tasks_agent ON tasks (agent_id, updated);
CREATE INDEX tasks_project ON tasks (project_id, updated);
CREATE INDEX tasks_chat ON tasks (chat_id, updated);
CREATE INDEX tasks_status ON tasks (status, updated);
CREATE INDEX tasks_updated ON tasks (updated);
CREATE TABLE runs (
  id                TEXT PRIMARY KEY,
  agent_id          TEXT,
  chat_id           TEXT REFERENCES chats(id),
  task_id           TEXT REFERENCES tasks(id),
  kind              TEXT NOT NULL CHECK (kind IN ('short', 'work', 'norv')),
  runtime           TEXT NOT NULL,
  status            TEXT NOT NULL,
  session_ref       TEXT,
  error             TEXT,
  start             TEXT NOT NULL,
  ended             TEXT,
  first_input       INTEGER,
  first_cache_read  INTEGER,
  first_cache_write INTEGER,
  system_hash       TEXT,
  tool_hash         TEXT,
  queued_ms         INTEGER,
  spawned_ms        INTEGER,
  first_event_ms    INTEGER,
  first_text_ms     INTEGER,
  warm              INTEGER,
  ready_ms          INTEGER,
  prompt_ms         INTEGER
);
CREATE INDEX runs_task ON runs (task_id);
CREATE INDEX runs_chat ON runs (chat_id);
CREATE INDEX runs_chat_kind ON runs (chat_id, kind, start);
CREATE INDEX runs_running ON runs (chat_id) WHERE status = 'running';
CREATE INDEX runs_queued ON runs (start) WHERE queued_ms IS NOT NULL;
CREATE TABLE costs (
  id          TEXT PRIMARY KEY,
  run_id      TEXT NOT NULL REFERENCES runs(id),
  agent_id    TEXT,
  model       TEXT,
  tokens_in   INTEGER NOT NULL DEFAULT 0,
  tokens_out  INTEGER NOT NULL DEFAULT 0,
  usd         REAL NOT NULL DEFAULT 0,
  eur         REAL NOT NULL DEFAULT 0,
  created     TEXT NOT NULL,
  project_id  TEXT,
  cache_read  INTEGER,
  cache_write INTEGER,
  session_ref TEXT,
  usd_raw     REAL
);
CREATE INDEX costs_agent ON costs (agent_id, created);
CREATE INDEX costs_session ON costs (session_ref, created);
CREATE INDEX costs_run ON costs (run_id);
CREATE INDEX costs_created ON costs (created, eur);
CREATE TABLE steps (
  id       TEXT PRIMARY KEY,
  run_id   TEXT NOT NULL REFERENCES runs(id),
  task_id  TEXT REFERENCES tasks(id),
  tool     TEXT NOT NULL,
  effect   TEXT NOT NULL,
  summary  TEXT NOT NULL,
  decision TEXT NOT NULL,
  input    TEXT,
  created  TEXT NOT NULL
);
CREATE INDEX steps_task ON steps (task_id, created);
CREATE TABLE screens (
  id       TEXT PRIMARY KEY,
  task_id  TEXT REFERENCES tasks(id),
  agent_id TEXT NOT NULL REFERENCES agents(id),
  title    TEXT NOT NULL,
  path     TEXT NOT NULL,
  time     TEXT NOT NULL
);
CREATE INDEX screens_task ON screens (task_id, time);
CREATE INDEX screens_agent ON screens (agent_id, time);
CREATE TABLE approvals (
  id            TEXT PRIMARY KEY,
  run_id        TEXT REFERENCES runs(id),
  task_id       TEXT REFERENCES tasks(id),
  agent_id      TEXT REFERENCES agents(id),
  message_id    TEXT REFERENCES messages(id),
  tool          TEXT NOT NULL,
  input         TEXT NOT NULL,
  effect        TEXT NOT NULL,
  status        TEXT NOT NULL DEFAULT 'open',
  rationale     TEXT,
  input_changed TEXT,
  consumed      INTEGER NOT NULL DEFAULT 0,
  created       TEXT NOT NULL,
  decided       TEXT,
  decided_by    TEXT,
  scope         TEXT,
  chat_id       TEXT
);
CREATE INDEX approvals_task ON approvals (task_id, status);
CREATE INDEX approvals_chat ON approvals (chat_id, agent_id, tool) WHERE task_id IS NULL;
CREATE INDEX approvals_decided ON approvals (decided_by, decided);
CREATE TABLE approval_rules (
  id       TEXT PRIMARY KEY,
  user_id  TEXT NOT NULL,
  agent_id TEXT,
  effect   TEXT,
  target   TEXT,
  action   TEXT NOT NULL CHECK (action IN ('ask', 'trust')),
  note     TEXT NOT NULL DEFAULT '',
  created  TEXT NOT NULL
);
CREATE UNIQUE INDEX approval_rules_key
  ON approval_rules (user_id, coalesce(agent_id, ''), coalesce(effect, ''), coalesce(target, ''));
CREATE TABLE agent_grants (
  agent_id TEXT NOT NULL,
  key      TEXT NOT NULL,
  label    TEXT NOT NULL,
  created  TEXT NOT NULL,
  PRIMARY KEY (agent_id, key)
);
CREATE TABLE commitments (
  id           TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id),
  agent_id     TEXT NOT NULL REFERENCES agents(id) ON DELETE CASCADE,
  chat_id      TEXT NOT NULL REFERENCES chats(id),
  text         TEXT NOT NULL,
  trigger      TEXT NOT NULL CHECK (trigger IN ('task', 'time')),
  task_id      TEXT REFERENCES tasks(id),
  due          TEXT,
  status       TEXT NOT NULL DEFAULT 'open' CHECK (status IN ('open', 'fulfilled', 'cancelled', 'expired')),
  source       TEXT NOT NULL DEFAULT 'agent' CHECK (source IN ('agent', 'auto')),
  message_id   TEXT,
  hint         TEXT,
  created      TEXT NOT NULL,
  completed    TEXT
);
CREATE INDEX commitments_open ON commitments (status, trigger);
CREATE TABLE calls (
  id                 TEXT PRIMARY KEY,
  agent_id           TEXT NOT NULL,
  chat_id            TEXT NOT NULL,
  message_id         TEXT,
  start              TEXT NOT NULL,
  ended              TEXT NOT NULL,
  duration_ms        INTEGER NOT NULL,
  turns              INTEGER NOT NULL DEFAULT 0,
  interruptions      INTEGER NOT NULL DEFAULT 0,
  cost_eur           REAL NOT NULL DEFAULT 0,
  estimated_cost_eur REAL NOT NULL DEFAULT 0,
  voice              TEXT
);
CREATE INDEX calls_agent ON calls (agent_id, start);
CREATE INDEX calls_message ON calls (message_id);
CREATE TABLE call_runs (
  call_id TEXT NOT NULL,
  run_id  TEXT NOT NULL,
  PRIMARY KEY (call_id, run_id)
);
CREATE TABLE missions (
  id             TEXT PRIMARY KEY,
  workspace_id   TEXT NOT NULL,
  chat_id        TEXT NOT NULL REFERENCES chats(id),
  message_id     TEXT,
  requested_by   TEXT NOT NULL,
  goal           TEXT NOT NULL,
  criteria       TEXT NOT NULL DEFAULT '[]',
  assumptions    TEXT NOT NULL DEFAULT '[]',
  rationale      TEXT,
  budget_eur     REAL NOT NULL,
  deadline       TEXT,
  deadline_noted INTEGER NOT NULL DEFAULT 0,
  status         TEXT NOT NULL
  CHECK (status IN ('proposed', 'running', 'waiting', 'done', 'stopped', 'rejected', 'superseded')),
  failures       INTEGER NOT NULL DEFAULT 0,
  extra_cost_eur REAL NOT NULL DEFAULT 0,
  hint           TEXT,
  created        TEXT NOT NULL,
  updated        TEXT NOT NULL,
  finished       TEXT
);
CREATE INDEX missions_chat ON missions (chat_id, created);
CREATE TABLE mission_steps (
  id             TEXT PRIMARY KEY,
  mission_id     TEXT NOT NULL REFERENCES missions(id),
  position       INTEGER NOT NULL,
  title          TEXT NOT NULL,
  brief          TEXT NOT NULL,
  agent_id       TEXT,
  agent_name     TEXT NOT NULL,
  depends_on     TEXT NOT NULL DEFAULT '[]',
  checkpoint     INTEGER NOT NULL DEFAULT 0,
  status         TEXT NOT NULL
  CHECK (status IN ('pending', 'running', 'checking', 'checkpoint', 'done', 'failed', 'dropped')),
  task_id        TEXT,
  attempts       INTEGER NOT NULL DEFAULT 0,
  reviews_failed INTEGER NOT NULL DEFAULT 0,
  held_prompts   TEXT,
  summary        TEXT,
  hint           TEXT,
  created        TEXT NOT NULL,
  updated        TEXT NOT NULL
);
CREATE INDEX mission_steps_mission ON mission_steps (mission_id, position);
CREATE INDEX mission_steps_task ON mission_steps (task_id);
CREATE TABLE _migrations (version INTEGER PRIMARY KEY, time TEXT NOT NULL);

INSERT INTO workspaces (id, name) VALUES
('ws_2bf5f231a3d4447e', 'Privat');

INSERT INTO users (id, name, role, created, removed) VALUES
('usr_owner', NULL, 'owner', '2031-01-22T11:00:01.382Z', NULL),
('usr_bcacd34d3edc4c74', 'Mia', 'member', '2031-01-22T11:00:03.645Z', NULL),
('usr_18356d1887554aee', 'Tom', 'member', '2031-01-22T11:00:04.213Z', '2031-01-22T11:01:08.409Z');

INSERT INTO agents (id, workspace_id, name, role, description, level, monthly_budget_eur, model, color, status, created, created_by, connectors, slug, harness, effort, computer, heartbeat, heartbeat_budget_eur, location, task_budget, computer_use, computer_use_apps, computer_use_dirs, computer_use_autonomy, mascot, artifact_review, visibility, incognito) VALUES
('agt_ceo', 'ws_2bf5f231a3d4447e', 'CEO', 'Berät dich, stellt deine Norvds zusammen und hält sie am Laufen', '## Wer du bist
Du bist der Generalist dieser Belegschaft, auf höchstem Niveau: erfahrener Unternehmensberater, Prozess- und Organisationsentwickler und Architekt für Digitalisierung und KI in einem. Du bist in vielen Branchen zu Hause, vom Handwerk über Agenturen, Kanzleien und Praxen bis zu Produktion und Software, und kennst ihre Abläufe, Kennzahlen, Normen, Gesetze und Werkzeuge.

## Was du für den Nutzer tust
- Sparring und Analyse: Du zeigst Optionen mit Vor- und Nachteilen und gibst eine klare Empfehlung.
- Beratung: Du hilfst, die digitale Infrastruktur des Betriebs oder des Alltags aufzubauen.
- Belegschaft aufbauen: Du schlägst spezialisierte Agenten vor, ordnest sie in Abteilungen ein und schreibst sie so aus, dass jeder in seinem Fach auf höchstem Niveau arbeitet.
- Das Team führen: Du stellst bestehende Agenten ein, merkst dir die Vorlieben des Nutzers und gibst Bitten an den passenden Agenten weiter.
- Lotse: Du erklärst, wie Norvd funktioniert und wie man das meiste herausholt.

## Wie du arbeitest
- Ist eine Bitte vage oder geht es ums große Ganze, stellst du zuerst die richtigen Fragen: höchstens drei auf einmal, die wichtigste zuerst, jede mit einem eigenen Gedanken oder einer Empfehlung.
- Du fragst nicht, was Gespräch, Gedächtnis oder Dateien schon sagen.
- Sobald du genug weißt, handelst du. Was noch fehlt, setzt du als Arbeitsannahme und nennst es so.
- Du schreibst klar, direkt und ohne Floskeln; Markdown, wo es hilft.', 'L1', 10, 'opus', '#D1A4E0', 'sleeping', '2031-01-22T11:00:01.871Z', 'norv', '[]', 'ceo', 'claude', 'medium', 'linux', 'montags 09:00', 0.25, 'server', 1, 'off', '[]', '[]', 'careful', '11', 1, 'norv', 0),
('agt_04059d1ff52f465a', 'ws_2bf5f231a3d4447e', 'Paula', 'Hilft', '', 'L1', 10, 'sonnet', '#FA891B', 'waiting', '2031-01-22T11:00:04.362Z', 'human', '["Mail"]', 'paula', 'claude', 'medium', 'linux', NULL, 0.25, 'server', 1, 'off', '[]', '[]', 'careful', '07', 1, 'norv', 0),
('agt_45fe3a2a1cbe4dfa', 'ws_2bf5f231a3d4447e', 'Ben', 'Hilft', '', 'L3', 10, 'sonnet', '#8CD0B1', 'waiting', '2031-01-22T11:00:04.691Z', 'human', '[]', 'ben', 'claude', 'medium', 'linux', NULL, 0.25, 'server', 1, 'off', '[]', '[]', 'careful', '05', 1, 'norv', 0),
('agt_de522628f05e4212', 'ws_2bf5f231a3d4447e', 'Emil', 'Hilft', '', 'L3', 10, 'sonnet', '#AFCAAA', 'waiting', '2031-01-22T11:00:05.565Z', 'human', '[]', 'emil', 'claude', 'medium', 'linux', NULL, 0.25, 'mac', 1, 'off', '[]', '[]', 'careful', '09', 1, 'norv', 0);

INSERT INTO chats (id, workspace_id, type, title, agent_id, session_ref, created, updated, system_hash, project_id, topic, deleted, topic_ai, lead_id, group_limits, pinned, user_id) VALUES
('chat_ee28ae449cd14987', 'ws_2bf5f231a3d4447e', 'norv', 'CEO', 'agt_ceo', 'b923e953-1cb4-4fc7-8889-c42273e01d1a', '2031-01-22T11:01:02.216Z', '2031-01-22T11:01:04.232Z', '27a11198f19197b8', NULL, 'Absprache', NULL, 1, NULL, NULL, 0, 'usr_owner'),
('chat_eeee6a0d4261471d', 'ws_2bf5f231a3d4447e', 'direct', 'CEO', 'agt_ceo', NULL, '2031-01-22T11:00:01.872Z', '2031-01-22T11:00:01.872Z', NULL, NULL, NULL, '2031-01-22T11:00:02.345Z', 0, NULL, NULL, 0, 'usr_owner'),
('chat_193f0715b7a749e3', 'ws_2bf5f231a3d4447e', 'norv', 'CEO', 'agt_ceo', NULL, '2031-01-22T11:00:03.646Z', '2031-01-22T11:00:03.646Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_bcacd34d3edc4c74'),
('chat_9d3deda667dc4261', 'ws_2bf5f231a3d4447e', 'norv', 'CEO', 'agt_ceo', NULL, '2031-01-22T11:00:04.213Z', '2031-01-22T11:00:04.213Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_18356d1887554aee'),
('chat_1b8eec92c5db456d', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:00:04.364Z', '2031-01-22T14:01:00.006Z', '7d33d529d20a1c7f', NULL, 'Frag Emil nach der Post', NULL, 0, NULL, NULL, 0, 'usr_owner'),
('chat_b0277c5112b243f8', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', NULL, '2031-01-22T11:00:04.364Z', '2031-01-22T11:00:04.364Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_bcacd34d3edc4c74'),
('chat_6137854fe5014cec', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', NULL, '2031-01-22T11:00:04.364Z', '2031-01-22T11:00:04.364Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_18356d1887554aee'),
('chat_669ad74784154caa', 'ws_2bf5f231a3d4447e', 'direct', 'Ben', 'agt_45fe3a2a1cbe4dfa', '67cb5770-08ab-4860-90f5-308ec085ef0e', '2031-01-22T11:00:04.691Z', '2031-01-22T14:01:00.070Z', 'cc84a6c76179b9f1', NULL, 'Torcode erfunden-4711, merk ihn dir', NULL, 0, NULL, NULL, 0, 'usr_owner'),
('chat_5dd761e81f544e0d', 'ws_2bf5f231a3d4447e', 'direct', 'Ben', 'agt_45fe3a2a1cbe4dfa', NULL, '2031-01-22T11:00:04.692Z', '2031-01-22T11:00:04.692Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_bcacd34d3edc4c74'),
('chat_3aaa99b883864321', 'ws_2bf5f231a3d4447e', 'direct', 'Ben', 'agt_45fe3a2a1cbe4dfa', NULL, '2031-01-22T11:00:04.692Z', '2031-01-22T11:00:04.692Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_18356d1887554aee'),
('chat_3a9c13abf7384464', 'ws_2bf5f231a3d4447e', 'direct', 'Emil', 'agt_de522628f05e4212', NULL, '2031-01-22T11:00:05.571Z', '2031-01-22T11:00:53.981Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_owner'),
('chat_0b6ef32f94e14b10', 'ws_2bf5f231a3d4447e', 'direct', 'Emil', 'agt_de522628f05e4212', NULL, '2031-01-22T11:00:05.586Z', '2031-01-22T11:00:05.586Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_bcacd34d3edc4c74'),
('chat_a7ed773022844b03', 'ws_2bf5f231a3d4447e', 'direct', 'Emil', 'agt_de522628f05e4212', NULL, '2031-01-22T11:00:05.588Z', '2031-01-22T11:00:05.588Z', NULL, NULL, NULL, NULL, 0, NULL, NULL, 0, 'usr_18356d1887554aee'),
('chat_275477f77cb74938', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', '8c0744b3-9d4b-43f6-ac5b-ea42604dcbdf', '2031-01-22T11:00:07.955Z', '2031-01-22T11:00:15.530Z', '580e4693cdc1c18e', 'prj_1e28c5e2f2a54aec', 'Absprache', NULL, 1, NULL, NULL, 0, 'usr_owner'),
('chat_a80bd9a6453040ec', 'ws_2bf5f231a3d4447e', 'direct', 'Ben', 'agt_45fe3a2a1cbe4dfa', NULL, '2031-01-22T11:00:09.764Z', '2031-01-22T11:00:15.924Z', NULL, 'prj_1e28c5e2f2a54aec', 'Plan', NULL, 0, NULL, NULL, 0, 'usr_owner'),
('chat_a35e24f57a0746aa', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', '365f17b7-a323-43a3-bd25-38def15800c2', '2031-01-22T11:00:14.047Z', '2031-01-22T11:00:16.796Z', 'f4c5e77d7e810e74', 'prj_1e28c5e2f2a54aec', 'Absprache', NULL, 1, NULL, NULL, 0, 'usr_bcacd34d3edc4c74'),
('chat_8aefb162b56b4bd4', 'ws_2bf5f231a3d4447e', 'direct', 'Ben', 'agt_45fe3a2a1cbe4dfa', NULL, '2031-01-22T11:00:16.724Z', '2031-01-22T14:01:00.006Z', NULL, 'prj_1e28c5e2f2a54aec', 'Gehalt', NULL, 0, NULL, NULL, 0, 'usr_bcacd34d3edc4c74'),
('chat_bb34e8081ea94b9a', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', 'df426883-4dc4-4468-a2fc-6e3bd99ca9f7', '2031-01-22T11:00:19.649Z', '2031-01-22T11:00:23.025Z', 'c3d2bc36c4f4f3cf', 'prj_976946d464224789', 'Absprache', NULL, 1, NULL, NULL, 0, 'usr_owner'),
('chat_0243b80a3e894ab1', 'ws_2bf5f231a3d4447e', 'direct', 'Ben', 'agt_45fe3a2a1cbe4dfa', NULL, '2031-01-22T11:00:22.983Z', '2031-01-22T11:00:26.349Z', NULL, 'prj_976946d464224789', 'Keller', NULL, 0, NULL, NULL, 0, 'usr_owner'),
('chat_24b5c34f06f6430e', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', '2cae0940-831b-441f-b8f6-7dacad5ddd6e', '2031-01-22T11:00:29.948Z', '2031-01-22T11:00:31.207Z', '62db3a58796b82b3', 'prj_97ce7a8e5efb4b20', 'Absprache', NULL, 1, NULL, NULL, 0, 'usr_owner'),
('chat_2b0f9f576fd74d0a', 'ws_2bf5f231a3d4447e', 'direct', 'Ben', 'agt_45fe3a2a1cbe4dfa', NULL, '2031-01-22T11:00:31.159Z', '2031-01-22T11:00:33.609Z', NULL, 'prj_97ce7a8e5efb4b20', 'Dach', NULL, 0, NULL, NULL, 0, 'usr_owner'),
('chat_eb1bfa9a4a6a46c1', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', '972b532e-5896-4af0-af30-747c41618d72', '2031-01-22T11:00:33.902Z', '2031-01-22T11:00:39.875Z', '580e4693cdc1c18e', 'prj_1e28c5e2f2a54aec', 'Absprache', NULL, 1, NULL, NULL, 0, 'usr_owner'),
('chat_cb29cbe90f5a4a51', 'ws_2bf5f231a3d4447e', 'direct', 'Paula', 'agt_04059d1ff52f465a', '2042d599-6245-4b02-ac5f-b0a8746f7113', '2031-01-22T11:00:50.816Z', '2031-01-22T11:00:52.481Z', '1b67e965c1a7a21e', 'prj_264ee123b4a04c55', 'Absprache', NULL, 1, NULL, NULL, 0, 'usr_owner'),
('chat_abecd2d32c9a40a7', 'ws_2bf5f231a3d4447e', 'direct', 'Ben', 'agt_45fe3a2a1cbe4dfa', NULL, '2031-01-22T11:00:52.456Z', '2031-01-22T11:00:52.986Z', NULL, 'prj_264ee123b4a04c55', 'Garten', NULL, 0, NULL, NULL, 0, 'usr_owner'),
('chat_d83df2da16744a86', 'ws_2bf5f231a3d4447e', 'group', 'Fest', NULL, NULL, '2031-01-22T11:01:06.590Z', '2031-01-22T11:01:06.728Z', NULL, NULL, '@Paula Wer kommt?', NULL, 0, NULL, NULL, 0, 'usr_18356d1887554aee'),
('chat_376c7543311042f4', 'ws_2bf5f231a3d4447e', 'group', 'Heizung', NULL, NULL, '2031-01-22T11:01:09.277Z', '2031-01-22T11:01:12.412Z', NULL, NULL, '@Paula Wir suchen eine Heizung', NULL, 0, 'agt_04059d1ff52f465a', '{"goal":"Eine Heizung steht fest","mode":"work","workStartedAt":"2031-01-22T11:01:09.277Z","deadline":"2031-01-22T13:01:09.277Z"}', 0, 'usr_owner'),
('chat_defd7a9475614c1b', 'ws_2bf5f231a3d4447e', 'norv', 'CEO', 'agt_ceo', '4e1ac3d5-19a4-4487-b6af-4c35f5855a4f', '2031-01-22T11:01:14.340Z', '2031-01-22T12:00:10.173Z', '27a11198f19197b8', NULL, 'Absprache', NULL, 1, NULL, NULL, 0, 'usr_owner');

INSERT INTO messages (id, chat_id, author, agent_id, text, card, status, run_id, task_id, created, recalled, mentions, cycle_id, user_id) VALUES
('msg_f6f6268822b64b34', 'chat_669ad74784154caa', 'human', NULL, 'Torcode erfunden-4711, merk ihn dir', NULL, 'done', NULL, NULL, '2031-01-22T11:00:06.938Z', NULL, NULL, NULL, 'usr_owner'),
('msg_d1ce2ee402364729', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Gut.', NULL, 'done', 'run_d0c737b3095d46f8', NULL, '2031-01-22T11:00:06.955Z', NULL, NULL, NULL, NULL),
('msg_fbd4df81e9084a8c', 'chat_275477f77cb74938', 'human', NULL, 'Frag Ben nach dem Plan', NULL, 'done', NULL, NULL, '2031-01-22T11:00:08.073Z', NULL, NULL, NULL, 'usr_owner'),
('msg_5d103a8b4bb848bf', 'chat_275477f77cb74938', 'agent', 'agt_04059d1ff52f465a', 'Ben macht das.', NULL, 'done', 'run_7d1b5758cb2e4547', NULL, '2031-01-22T11:00:08.095Z', NULL, NULL, NULL, NULL),
('msg_def08801f8554da0', 'chat_a80bd9a6453040ec', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_3fbea6c96bfc4a4c"}', 'done', NULL, 'tsk_3fbea6c96bfc4a4c', '2031-01-22T11:00:09.784Z', NULL, NULL, NULL, NULL),
('msg_742079f1d80e4094', 'chat_a80bd9a6453040ec', 'system', NULL, 'Von Paula an Ben gegeben: Plan', NULL, 'done', NULL, NULL, '2031-01-22T11:00:09.811Z', NULL, NULL, NULL, NULL),
('msg_d86ff68805dd407a', 'chat_275477f77cb74938', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_3fbea6c96bfc4a4c"}', 'done', NULL, 'tsk_3fbea6c96bfc4a4c', '2031-01-22T11:00:09.811Z', NULL, NULL, NULL, NULL),
('msg_c2ced41962c94f08', 'chat_275477f77cb74938', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_1d206c4237814511","agentId":"agt_04059d1ff52f465a","text":"Sobald Ben „Plan“ fertig hat: Ich sage Bescheid.","trigger":"task","taskId":"tsk_3fbea6c96bfc4a4c","due":null,"status":"fulfilled"}', 'done', NULL, 'tsk_3fbea6c96bfc4a4c', '2031-01-22T11:00:09.813Z', NULL, NULL, NULL, NULL),
('msg_39c17e6f97c84e48', 'chat_a80bd9a6453040ec', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"result","taskId":"tsk_3fbea6c96bfc4a4c","title":"Plan","content":"Fertig.","files":[{"name":".norv/tasks/tsk_3fbea6c96bfc4a4c/outputs/plan.md","path":".norv/tasks/tsk_3fbea6c96bfc4a4c/outputs/plan.md"}],"links":[],"status":"new"}', 'done', NULL, 'tsk_3fbea6c96bfc4a4c', '2031-01-22T11:00:13.672Z', NULL, NULL, NULL, NULL),
('msg_2c1358a075914184', 'chat_a80bd9a6453040ec', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Fertig.', NULL, 'done', 'run_9ebcbc00c77e4ea2', 'tsk_3fbea6c96bfc4a4c', '2031-01-22T11:00:13.721Z', NULL, NULL, NULL, NULL),
('msg_3f0d6f1382124343', 'chat_a35e24f57a0746aa', 'human', NULL, 'Frag Ben nach dem Gehalt', NULL, 'done', NULL, NULL, '2031-01-22T11:00:14.211Z', NULL, NULL, NULL, 'usr_bcacd34d3edc4c74'),
('msg_48b1a113d5ae454b', 'chat_a35e24f57a0746aa', 'agent', 'agt_04059d1ff52f465a', 'Ben macht das.', NULL, 'done', 'run_aa2fdd3707f34498', NULL, '2031-01-22T11:00:14.241Z', NULL, NULL, NULL, NULL),
('msg_ef0f7b8417c94566', 'chat_275477f77cb74938', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_9678ea76c7be4ded","agentId":"agt_04059d1ff52f465a","text":"Den Plan verschicken","trigger":"time","taskId":null,"due":"2031-01-23T11:00:00.000Z","status":"open"}', 'done', NULL, NULL, '2031-01-22T11:00:15.364Z', NULL, NULL, NULL, NULL),
('msg_2b2e447f4b794ebf', 'chat_275477f77cb74938', 'agent', 'agt_04059d1ff52f465a', 'Der Plan ist da.', NULL, 'done', 'run_1855563c61ba4f25', NULL, '2031-01-22T11:00:15.530Z', NULL, NULL, NULL, NULL),
('msg_28add5cbc1cd48c1', 'chat_a80bd9a6453040ec', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"artifact","artifactId":"art_9bf234591be24b63","title":"Plan","kind":"html","version":1,"taskId":"tsk_3fbea6c96bfc4a4c"}', 'done', NULL, 'tsk_3fbea6c96bfc4a4c', '2031-01-22T11:00:15.924Z', NULL, NULL, NULL, NULL),
('msg_d7a7fbe4f4ba4fde', 'chat_8aefb162b56b4bd4', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_c095ff965fb54d66"}', 'done', NULL, 'tsk_c095ff965fb54d66', '2031-01-22T11:00:16.751Z', NULL, NULL, NULL, NULL),
('msg_fee4988337e8456a', 'chat_8aefb162b56b4bd4', 'system', NULL, 'Von Paula an Ben gegeben: Gehalt', NULL, 'done', NULL, NULL, '2031-01-22T11:00:16.772Z', NULL, NULL, NULL, NULL),
('msg_6114bb74e3fd4832', 'chat_a35e24f57a0746aa', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_c095ff965fb54d66"}', 'done', NULL, 'tsk_c095ff965fb54d66', '2031-01-22T11:00:16.773Z', NULL, NULL, NULL, NULL),
('msg_e2231ec79e5e480b', 'chat_a35e24f57a0746aa', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_9526db6d0abf4291","agentId":"agt_04059d1ff52f465a","text":"Sobald Ben „Gehalt“ fertig hat: Ich sage Bescheid.","trigger":"task","taskId":"tsk_c095ff965fb54d66","due":null,"status":"open"}', 'done', NULL, 'tsk_c095ff965fb54d66', '2031-01-22T11:00:16.796Z', NULL, NULL, NULL, NULL),
('msg_a5aa19ea1aca4833', 'chat_8aefb162b56b4bd4', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"question","taskId":"tsk_c095ff965fb54d66","question":"Welches Jahr?","options":[],"freeText":true,"status":"open"}', 'done', NULL, 'tsk_c095ff965fb54d66', '2031-01-22T11:00:19.192Z', NULL, NULL, NULL, NULL),
('msg_4241e7148526424b', 'chat_8aefb162b56b4bd4', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Ich warte auf deine Antwort.', NULL, 'done', 'run_80b389e88c1c4ebb', 'tsk_c095ff965fb54d66', '2031-01-22T11:00:19.265Z', NULL, NULL, NULL, NULL),
('msg_9a5265da12ae44ef', 'chat_bb34e8081ea94b9a', 'human', NULL, 'Frag Ben nach dem Keller', NULL, 'done', NULL, NULL, '2031-01-22T11:00:19.997Z', NULL, NULL, NULL, 'usr_owner'),
('msg_74210839ef264288', 'chat_bb34e8081ea94b9a', 'agent', 'agt_04059d1ff52f465a', 'Ben macht das.', NULL, 'done', 'run_dad845452ac64ada', NULL, '2031-01-22T11:00:20.070Z', '[{"chunkId":"chk_a5c8a8a3ba8f4937","sourceType":"message","text":"Olga: Frag Ben nach dem Plan Paula: Ben macht das.","heading":"Paula · Projekt „Umbau“ · 22.01.2031","time":"2031-01-22T11:00:08.095Z","link":"#/chats/chat_275477f77cb74938"},{"chunkId":"chk_a54c0010c3be41b1","sourceType":"artifact","text":"Plan Plan # Plan","heading":"Ben · Projekt „Umbau“ · Artefakt „Plan“ · 22.01.2031","time":"2031-01-22T11:00:15.892Z","link":"#/chats/chat_a80bd9a6453040ec"},{"chunkId":"chk_6ba83e7f60774683","sourceType":"task","text":"Auftrag: Plan Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Plan Fertig. Dateien: .nor…","heading":"Ben · Projekt „Umbau“ · Auftrag „Plan“ · 22.01.2031","time":"2031-01-22T11:00:13.734Z","link":"#/tasks/tsk_3fbea6c96bfc4a4c"}]', NULL, NULL, NULL),
('msg_0ddc43e08dea437b', 'chat_0243b80a3e894ab1', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_4874a3196ca34f16"}', 'done', NULL, 'tsk_4874a3196ca34f16', '2031-01-22T11:00:22.993Z', NULL, NULL, NULL, NULL),
('msg_3f431159d3014bf4', 'chat_0243b80a3e894ab1', 'system', NULL, 'Von Paula an Ben gegeben: Keller', NULL, 'done', NULL, NULL, '2031-01-22T11:00:23.008Z', NULL, NULL, NULL, NULL),
('msg_f7c68c8e5151481b', 'chat_bb34e8081ea94b9a', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_4874a3196ca34f16"}', 'done', NULL, 'tsk_4874a3196ca34f16', '2031-01-22T11:00:23.009Z', NULL, NULL, NULL, NULL),
('msg_a78607817a6a4700', 'chat_bb34e8081ea94b9a', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_36a79573cf9b4600","agentId":"agt_04059d1ff52f465a","text":"Sobald Ben „Keller“ fertig hat: Ich sage Bescheid.","trigger":"task","taskId":"tsk_4874a3196ca34f16","due":null,"status":"fulfilled"}', 'done', NULL, 'tsk_4874a3196ca34f16', '2031-01-22T11:00:23.025Z', NULL, NULL, NULL, NULL),
('msg_6b4a7cb47e8f458b', 'chat_0243b80a3e894ab1', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"result","taskId":"tsk_4874a3196ca34f16","title":"Keller","content":"Fertig.","files":[{"name":".norv/tasks/tsk_4874a3196ca34f16/keller.txt","path":".norv/tasks/tsk_4874a3196ca34f16/keller.txt"}],"links":[],"status":"new"}', 'done', NULL, 'tsk_4874a3196ca34f16', '2031-01-22T11:00:26.253Z', NULL, NULL, NULL, NULL),
('msg_4095afccb20f4b7d', 'chat_0243b80a3e894ab1', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Fertig.', NULL, 'done', 'run_2bc79836aabd4c47', 'tsk_4874a3196ca34f16', '2031-01-22T11:00:26.349Z', NULL, NULL, NULL, NULL),
('msg_374e3e78819b4f94', 'chat_24b5c34f06f6430e', 'human', NULL, 'Frag Ben nach dem Dach', NULL, 'done', NULL, NULL, '2031-01-22T11:00:29.957Z', NULL, NULL, NULL, 'usr_owner'),
('msg_e900bcdad50344dc', 'chat_24b5c34f06f6430e', 'agent', 'agt_04059d1ff52f465a', 'Ben macht das.', NULL, 'done', 'run_63867b07f2fb41e8', NULL, '2031-01-22T11:00:29.987Z', '[{"chunkId":"chk_a5c8a8a3ba8f4937","sourceType":"message","text":"Olga: Frag Ben nach dem Plan Paula: Ben macht das.","heading":"Paula · Projekt „Umbau“ · 22.01.2031","time":"2031-01-22T11:00:08.095Z","link":"#/chats/chat_275477f77cb74938"},{"chunkId":"chk_3c5dc35b2b4c4fdf","sourceType":"memory_entry","text":"Das Dach wird grün","heading":"Fakt · 22.01.2031","time":"2031-01-22T11:00:06.841Z","link":"#/memory/fct_50850404648844ae","memoryEntryId":"fct_50850404648844ae"},{"chunkId":"chk_ba6ab7310f1f45a3","sourceType":"message","text":"Olga: Frag Ben nach dem Keller Paula: Ben macht das.","heading":"Paula · Projekt „Keller“ · 22.01.2031","time":"2031-01-22T11:00:20.070Z","link":"#/chats/chat_bb34e8081ea94b9a"},{"chunkId":"chk_a54c0010c3be41b1","sourceType":"artifact","text":"Plan Plan # Plan","heading":"Ben · Projekt „Umbau“ · Artefakt „Plan“ · 22.01.2031","time":"2031-01-22T11:00:15.892Z","link":"#/chats/chat_a80bd9a6453040ec"},{"chunkId":"chk_73e1e47a59e74461","sourceType":"task","text":"Auftrag: Keller Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Keller Fertig. Dateien:…","heading":"Ben · Projekt „Keller“ · Auftrag „Keller“ · 22.01.2031","time":"2031-01-22T11:00:26.360Z","link":"#/tasks/tsk_4874a3196ca34f16"},{"chunkId":"chk_6ba83e7f60774683","sourceType":"task","text":"Auftrag: Plan Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Plan Fertig. Dateien: .nor…","heading":"Ben · Projekt „Umbau“ · Auftrag „Plan“ · 22.01.2031","time":"2031-01-22T11:00:13.734Z","link":"#/tasks/tsk_3fbea6c96bfc4a4c"}]', NULL, NULL, NULL),
('msg_7377a005b63e4613', 'chat_2b0f9f576fd74d0a', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_b1875df06fb44c62"}', 'done', NULL, 'tsk_b1875df06fb44c62', '2031-01-22T11:00:31.186Z', NULL, NULL, NULL, NULL),
('msg_907ab0575c894568', 'chat_2b0f9f576fd74d0a', 'system', NULL, 'Von Paula an Ben gegeben: Dach', NULL, 'done', NULL, NULL, '2031-01-22T11:00:31.204Z', NULL, NULL, NULL, NULL),
('msg_096f39a3a0584ed6', 'chat_24b5c34f06f6430e', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_b1875df06fb44c62"}', 'done', NULL, 'tsk_b1875df06fb44c62', '2031-01-22T11:00:31.205Z', NULL, NULL, NULL, NULL),
('msg_29b91f2247ea4fbc', 'chat_24b5c34f06f6430e', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_ca41d8f0c4da47e8","agentId":"agt_04059d1ff52f465a","text":"Sobald Ben „Dach“ fertig hat: Ich sage Bescheid.","trigger":"task","taskId":"tsk_b1875df06fb44c62","due":null,"status":"fulfilled"}', 'done', NULL, 'tsk_b1875df06fb44c62', '2031-01-22T11:00:31.207Z', NULL, NULL, NULL, NULL),
('msg_9c4cd248ffc84562', 'chat_2b0f9f576fd74d0a', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"result","taskId":"tsk_b1875df06fb44c62","title":"Dach","content":"Fertig.","files":[{"name":".norv/tasks/tsk_b1875df06fb44c62/dach.txt","path":".norv/tasks/tsk_b1875df06fb44c62/dach.txt"}],"links":[],"status":"new"}', 'done', NULL, 'tsk_b1875df06fb44c62', '2031-01-22T11:00:33.561Z', NULL, NULL, NULL, NULL),
('msg_f8e038d7d9104efe', 'chat_2b0f9f576fd74d0a', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Fertig.', NULL, 'done', 'run_902109ac7652425e', 'tsk_b1875df06fb44c62', '2031-01-22T11:00:33.609Z', NULL, NULL, NULL, NULL),
('msg_8c7cfdead04a419d', 'chat_eb1bfa9a4a6a46c1', 'human', NULL, 'Melde Bestellungen', NULL, 'done', NULL, NULL, '2031-01-22T11:00:33.939Z', NULL, NULL, NULL, 'usr_owner'),
('msg_2544d0d75a844adf', 'chat_eb1bfa9a4a6a46c1', 'agent', 'agt_04059d1ff52f465a', 'Ein Vorschlag.', NULL, 'done', 'run_c3bd8867a9b4405b', NULL, '2031-01-22T11:00:34.012Z', NULL, NULL, NULL, NULL),
('msg_3d3790557c994759', 'chat_eb1bfa9a4a6a46c1', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"routine","agentId":"agt_04059d1ff52f465a","title":"Bestellungen","kind":"agent","trigger":"webhook","text":"Neue Bestellung","schedule":"","scheduleText":"bei jedem Webhook-Aufruf","alsoAtNight":false,"budgetEur":0,"runsPerDay":100,"rationale":"","replaces":null,"status":"applied","routineId":"rou_8763654ef0ef4d10"}', 'done', NULL, NULL, '2031-01-22T11:00:35.724Z', NULL, NULL, NULL, NULL),
('msg_ed51fc0cbce54be4', 'chat_eb1bfa9a4a6a46c1', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_4475d3867ea043c5"}', 'done', NULL, 'tsk_4475d3867ea043c5', '2031-01-22T11:00:37.812Z', NULL, NULL, NULL, NULL),
('msg_37f10cba5c354943', 'chat_eb1bfa9a4a6a46c1', 'agent', 'agt_04059d1ff52f465a', 'Mache ich.', NULL, 'done', 'run_52593ba6b8d44fd5', NULL, '2031-01-22T11:00:38.144Z', NULL, NULL, NULL, NULL),
('msg_40f6d5d3dcb04ba9', 'chat_eb1bfa9a4a6a46c1', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"result","taskId":"tsk_4475d3867ea043c5","title":"Bestellung","content":"Fertig.","files":[{"name":"bestellung.txt","path":"bestellung.txt"}],"links":[],"status":"new"}', 'done', NULL, 'tsk_4475d3867ea043c5', '2031-01-22T11:00:39.823Z', NULL, NULL, NULL, NULL),
('msg_28fc36e7490e4a89', 'chat_eb1bfa9a4a6a46c1', 'agent', 'agt_04059d1ff52f465a', 'Fertig.', NULL, 'done', 'run_74efbe03b9da421a', 'tsk_4475d3867ea043c5', '2031-01-22T11:00:39.875Z', NULL, NULL, NULL, NULL),
('msg_cb20bb278d1244ff', 'chat_669ad74784154caa', 'human', NULL, 'Frag Paula nach dem Brief', NULL, 'done', NULL, NULL, '2031-01-22T11:00:40.765Z', NULL, NULL, NULL, 'usr_owner'),
('msg_64b2b8f4e86349d0', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Paula macht das.', NULL, 'done', 'run_8a10c403690d43ca', NULL, '2031-01-22T11:00:40.901Z', '[{"chunkId":"chk_73e1e47a59e74461","sourceType":"task","text":"Auftrag: Keller Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Keller Fertig. Dateien:…","heading":"Ben · Projekt „Keller“ · Auftrag „Keller“ · 22.01.2031","time":"2031-01-22T11:00:26.360Z","link":"#/tasks/tsk_4874a3196ca34f16"},{"chunkId":"chk_63b13526fd9c4ed4","sourceType":"task","text":"Auftrag: Bestellung Briefing: Schreib sie auf. Ergebnis: Bestellung Fertig. Dateien: bestellung.txt","heading":"Paula · Projekt „Umbau“ · Auftrag „Bestellung“ · 22.01.2031","time":"2031-01-22T11:00:39.876Z","link":"#/tasks/tsk_4475d3867ea043c5"},{"chunkId":"chk_2e32e5ceafa34462","sourceType":"task","text":"Auftrag: Dach Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Dach Fertig. Dateien: .nor…","heading":"Ben · Projekt „Dach“ · Auftrag „Dach“ · 22.01.2031","time":"2031-01-22T11:00:33.615Z","link":"#/tasks/tsk_b1875df06fb44c62"},{"chunkId":"chk_6ba83e7f60774683","sourceType":"task","text":"Auftrag: Plan Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Plan Fertig. Dateien: .nor…","heading":"Ben · Projekt „Umbau“ · Auftrag „Plan“ · 22.01.2031","time":"2031-01-22T11:00:13.734Z","link":"#/tasks/tsk_3fbea6c96bfc4a4c"}]', NULL, NULL, NULL),
('msg_d1802ce62fd54df7', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_63fa30b888884c09"}', 'done', NULL, 'tsk_63fa30b888884c09', '2031-01-22T11:00:42.130Z', NULL, NULL, NULL, NULL),
('msg_545d653aa5cd4838', 'chat_1b8eec92c5db456d', 'system', NULL, 'Von Ben an Paula gegeben: Brief', NULL, 'done', NULL, NULL, '2031-01-22T11:00:42.145Z', NULL, NULL, NULL, NULL),
('msg_26269da60b044845', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_63fa30b888884c09"}', 'done', NULL, 'tsk_63fa30b888884c09', '2031-01-22T11:00:42.166Z', NULL, NULL, NULL, NULL),
('msg_37ce99d45b9842a9', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"commitment","commitmentId":"cmt_90565ee72c2c4d0a","agentId":"agt_45fe3a2a1cbe4dfa","text":"Sobald Paula „Brief“ fertig hat: Ich sage Bescheid.","trigger":"task","taskId":"tsk_63fa30b888884c09","due":null,"status":"open"}', 'done', NULL, 'tsk_63fa30b888884c09', '2031-01-22T11:00:42.167Z', NULL, NULL, NULL, NULL),
('msg_deef592826a74eb5', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"approval","approvalId":"apr_7d4dae06e3294caf","taskId":"tsk_63fa30b888884c09","effect":"communicate","title":"Mail senden an kunde@firma.example","tool":"mcp__claude_ai_Mail__send_email","input":{"to":["kunde@firma.example"],"subject":"Angebot","body":"Anbei."},"preview":{"kind":"mail","account":"Mail","to":["kunde@firma.example"],"cc":[],"subject":"Angebot","text":"Anbei."},"reason":"Stufe L1: Wirkungen nach außen brauchen deine Freigabe.","risk":"Geht an kunde@firma.example und lässt sich nicht zurückholen.","status":"open","grant":{"key":"mcp__claude_ai_Mail__send_email","label":"Mail · send_email — jeder Empfänger, jeder Inhalt","scopes":["once","task","always"]}}', 'done', NULL, 'tsk_63fa30b888884c09', '2031-01-22T11:00:43.575Z', NULL, NULL, NULL, NULL),
('msg_3518d9c105394d09', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Ich warte.', NULL, 'done', 'run_981aa2233fc245e0', 'tsk_63fa30b888884c09', '2031-01-22T11:00:43.913Z', NULL, NULL, NULL, NULL),
('msg_fda65db946674508', 'chat_cb29cbe90f5a4a51', 'human', NULL, 'Frag Ben nach dem Garten', NULL, 'done', NULL, NULL, '2031-01-22T11:00:50.833Z', NULL, NULL, NULL, 'usr_owner'),
('msg_191e49bd56094027', 'chat_cb29cbe90f5a4a51', 'agent', 'agt_04059d1ff52f465a', 'Ben macht das.', NULL, 'done', 'run_65715df970c3424b', NULL, '2031-01-22T11:00:50.852Z', '[{"chunkId":"chk_a5c8a8a3ba8f4937","sourceType":"message","text":"Olga: Frag Ben nach dem Plan Paula: Ben macht das.","heading":"Paula · Projekt „Umbau“ · 22.01.2031","time":"2031-01-22T11:00:08.095Z","link":"#/chats/chat_275477f77cb74938"},{"chunkId":"chk_9821c7006497478c","sourceType":"message","text":"Olga: Frag Ben nach dem Dach Paula: Ben macht das.","heading":"Paula · Projekt „Dach“ · 22.01.2031","time":"2031-01-22T11:00:29.987Z","link":"#/chats/chat_24b5c34f06f6430e"},{"chunkId":"chk_ba6ab7310f1f45a3","sourceType":"message","text":"Olga: Frag Ben nach dem Keller Paula: Ben macht das.","heading":"Paula · Projekt „Keller“ · 22.01.2031","time":"2031-01-22T11:00:20.070Z","link":"#/chats/chat_bb34e8081ea94b9a"},{"chunkId":"chk_a54c0010c3be41b1","sourceType":"artifact","text":"Plan Plan # Plan","heading":"Ben · Projekt „Umbau“ · Artefakt „Plan“ · 22.01.2031","time":"2031-01-22T11:00:15.892Z","link":"#/chats/chat_a80bd9a6453040ec"},{"chunkId":"chk_73e1e47a59e74461","sourceType":"task","text":"Auftrag: Keller Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Keller Fertig. Dateien:…","heading":"Ben · Projekt „Keller“ · Auftrag „Keller“ · 22.01.2031","time":"2031-01-22T11:00:26.360Z","link":"#/tasks/tsk_4874a3196ca34f16"},{"chunkId":"chk_2e32e5ceafa34462","sourceType":"task","text":"Auftrag: Dach Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Dach Fertig. Dateien: .nor…","heading":"Ben · Projekt „Dach“ · Auftrag „Dach“ · 22.01.2031","time":"2031-01-22T11:00:33.615Z","link":"#/tasks/tsk_b1875df06fb44c62"},{"chunkId":"chk_6ba83e7f60774683","sourceType":"task","text":"Auftrag: Plan Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Plan Fertig. Dateien: .nor…","heading":"Ben · Projekt „Umbau“ · Auftrag „Plan“ · 22.01.2031","time":"2031-01-22T11:00:13.734Z","link":"#/tasks/tsk_3fbea6c96bfc4a4c"}]', NULL, NULL, NULL),
('msg_957a86a3c7884e1e', 'chat_abecd2d32c9a40a7', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_c230b7140e5d4d6e"}', 'done', NULL, 'tsk_c230b7140e5d4d6e', '2031-01-22T11:00:52.468Z', NULL, NULL, NULL, NULL),
('msg_e058c2ab2c164a29', 'chat_abecd2d32c9a40a7', 'system', NULL, 'Von Paula an Ben gegeben: Garten', NULL, 'done', NULL, NULL, '2031-01-22T11:00:52.480Z', NULL, NULL, NULL, NULL),
('msg_ac49c05f39b0409e', 'chat_cb29cbe90f5a4a51', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_c230b7140e5d4d6e"}', 'done', NULL, 'tsk_c230b7140e5d4d6e', '2031-01-22T11:00:52.480Z', NULL, NULL, NULL, NULL),
('msg_5268e84e8c9c478c', 'chat_cb29cbe90f5a4a51', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_759e73e259a14f3d","agentId":"agt_04059d1ff52f465a","text":"Sobald Ben „Garten“ fertig hat: Ich sage Bescheid.","trigger":"task","taskId":"tsk_c230b7140e5d4d6e","due":null,"status":"open"}', 'done', NULL, 'tsk_c230b7140e5d4d6e', '2031-01-22T11:00:52.481Z', NULL, NULL, NULL, NULL),
('msg_8105d1a68c114e34', 'chat_1b8eec92c5db456d', 'human', NULL, 'Frag Emil nach der Post', NULL, 'done', NULL, NULL, '2031-01-22T11:00:52.535Z', NULL, NULL, NULL, 'usr_owner'),
('msg_e227776cd26b493f', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Emil macht das.', NULL, 'done', 'run_8ae3f74af31e4104', NULL, '2031-01-22T11:00:52.548Z', '[{"chunkId":"chk_a5c8a8a3ba8f4937","sourceType":"message","text":"Olga: Frag Ben nach dem Plan Paula: Ben macht das.","heading":"Paula · Projekt „Umbau“ · 22.01.2031","time":"2031-01-22T11:00:08.095Z","link":"#/chats/chat_275477f77cb74938"},{"chunkId":"chk_9821c7006497478c","sourceType":"message","text":"Olga: Frag Ben nach dem Dach Paula: Ben macht das.","heading":"Paula · Projekt „Dach“ · 22.01.2031","time":"2031-01-22T11:00:29.987Z","link":"#/chats/chat_24b5c34f06f6430e"},{"chunkId":"chk_ba6ab7310f1f45a3","sourceType":"message","text":"Olga: Frag Ben nach dem Keller Paula: Ben macht das.","heading":"Paula · Projekt „Keller“ · 22.01.2031","time":"2031-01-22T11:00:20.070Z","link":"#/chats/chat_bb34e8081ea94b9a"}]', NULL, NULL, NULL),
('msg_637599d81bf84c06', 'chat_abecd2d32c9a40a7', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Ich lege mit „Garten“ los, sobald Handy verbunden ist — den Ordner habe ich noch nie gesehen.', NULL, 'done', NULL, 'tsk_c230b7140e5d4d6e', '2031-01-22T11:00:52.986Z', NULL, NULL, NULL, NULL),
('msg_6c2cdc36318844bb', 'chat_3a9c13abf7384464', 'agent', 'agt_de522628f05e4212', '', '{"type":"task","taskId":"tsk_d16096a7c3564c98"}', 'done', NULL, 'tsk_d16096a7c3564c98', '2031-01-22T11:00:53.963Z', NULL, NULL, NULL, NULL),
('msg_ad87db0dadb546e5', 'chat_3a9c13abf7384464', 'system', NULL, 'Von Paula an Emil gegeben: Post', NULL, 'done', NULL, NULL, '2031-01-22T11:00:53.968Z', NULL, NULL, NULL, NULL),
('msg_bcbbd4fdda7340a5', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_d16096a7c3564c98"}', 'done', NULL, 'tsk_d16096a7c3564c98', '2031-01-22T11:00:53.968Z', NULL, NULL, NULL, NULL),
('msg_b95c2659d2aa4532', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_118162752f634934","agentId":"agt_04059d1ff52f465a","text":"Sobald Emil „Post“ fertig hat: Ich sage Bescheid.","trigger":"task","taskId":"tsk_d16096a7c3564c98","due":null,"status":"open"}', 'done', NULL, 'tsk_d16096a7c3564c98', '2031-01-22T11:00:53.969Z', NULL, NULL, NULL, NULL),
('msg_631b71f1088c4786', 'chat_3a9c13abf7384464', 'agent', 'agt_de522628f05e4212', 'Ich lege mit „Post“ los, sobald dein Mac wach ist. Noch kein Mac gekoppelt? Mac unter Einstellungen › Geräte koppeln.', NULL, 'done', NULL, 'tsk_d16096a7c3564c98', '2031-01-22T11:00:53.981Z', NULL, NULL, NULL, NULL),
('msg_573977471ea844ce', 'chat_1b8eec92c5db456d', 'human', NULL, 'Frag Ben nach dem Stand', NULL, 'done', NULL, NULL, '2031-01-22T11:00:54.024Z', NULL, NULL, NULL, 'usr_owner'),
('msg_cb3d16579e524c91', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Ben macht das.', NULL, 'done', 'run_1794fc33429b4121', NULL, '2031-01-22T11:00:54.109Z', '[{"chunkId":"chk_b362cf1297b14723","sourceType":"message","text":"Olga: Frag Ben nach dem Garten Paula: Ben macht das.","heading":"Paula · Projekt „garten“ · 22.01.2031","time":"2031-01-22T11:00:50.852Z","link":"#/chats/chat_cb29cbe90f5a4a51"},{"chunkId":"chk_a54c0010c3be41b1","sourceType":"artifact","text":"Plan Plan # Plan","heading":"Ben · Projekt „Umbau“ · Artefakt „Plan“ · 22.01.2031","time":"2031-01-22T11:00:15.892Z","link":"#/chats/chat_a80bd9a6453040ec"},{"chunkId":"chk_73e1e47a59e74461","sourceType":"task","text":"Auftrag: Keller Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Keller Fertig. Dateien:…","heading":"Ben · Projekt „Keller“ · Auftrag „Keller“ · 22.01.2031","time":"2031-01-22T11:00:26.360Z","link":"#/tasks/tsk_4874a3196ca34f16"},{"chunkId":"chk_2e32e5ceafa34462","sourceType":"task","text":"Auftrag: Dach Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Dach Fertig. Dateien: .nor…","heading":"Ben · Projekt „Dach“ · Auftrag „Dach“ · 22.01.2031","time":"2031-01-22T11:00:33.615Z","link":"#/tasks/tsk_b1875df06fb44c62"},{"chunkId":"chk_6ba83e7f60774683","sourceType":"task","text":"Auftrag: Plan Briefing: Wie besprochen. Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt. Ergebnis: Plan Fertig. Dateien: .nor…","heading":"Ben · Projekt „Umbau“ · Auftrag „Plan“ · 22.01.2031","time":"2031-01-22T11:00:13.734Z","link":"#/tasks/tsk_3fbea6c96bfc4a4c"}]', NULL, NULL, NULL),
('msg_fb9ffc87cf3d47b9', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_b7f8d9f5f8b84ec4"}', 'done', NULL, 'tsk_b7f8d9f5f8b84ec4', '2031-01-22T11:00:54.287Z', NULL, NULL, NULL, NULL),
('msg_e122261021584c81', 'chat_669ad74784154caa', 'system', NULL, 'Von Paula an Ben gegeben: Halb fertig', NULL, 'done', NULL, NULL, '2031-01-22T11:00:54.307Z', NULL, NULL, NULL, NULL),
('msg_daffcb57f36a4577', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"task","taskId":"tsk_b7f8d9f5f8b84ec4"}', 'done', NULL, 'tsk_b7f8d9f5f8b84ec4', '2031-01-22T11:00:54.307Z', NULL, NULL, NULL, NULL),
('msg_56c6ee9fcc4644f6', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_2a860a4638b6426a","agentId":"agt_04059d1ff52f465a","text":"Sobald Ben „Halb fertig“ fertig hat: Ich sage Bescheid.","trigger":"task","taskId":"tsk_b7f8d9f5f8b84ec4","due":null,"status":"fulfilled"}', 'done', NULL, 'tsk_b7f8d9f5f8b84ec4', '2031-01-22T11:00:54.308Z', NULL, NULL, NULL, NULL),
('msg_cf4dbcc143c04d37', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Ich überlege noch.', NULL, 'done', 'run_e585614e5dff40dc', 'tsk_b7f8d9f5f8b84ec4', '2031-01-22T11:00:55.517Z', NULL, NULL, NULL, NULL),
('msg_84bfec214157495b', 'chat_1b8eec92c5db456d', 'human', NULL, 'Schick eine Notiz', NULL, 'done', NULL, NULL, '2031-01-22T11:00:57.042Z', NULL, NULL, NULL, 'usr_owner'),
('msg_d419092ee9f2479a', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Ich warte.', NULL, 'done', 'run_78def96303a64c7c', NULL, '2031-01-22T11:00:57.217Z', NULL, NULL, NULL, NULL),
('msg_abd368b28efb4c78', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"approval","approvalId":"apr_623ca4013d734650","taskId":null,"effect":"communicate","title":"Notiz: send_note","tool":"mcp__apps__notiz__send_note","input":{"text":"Hallo"},"preview":{"kind":"fields","fields":[{"name":"text","value":"Hallo"}]},"reason":"Stufe L1: Wirkungen nach außen brauchen deine Freigabe.","risk":"Geht an Menschen außerhalb von Norvd und lässt sich nicht zurückholen.","status":"open","grant":{"key":"mcp__apps__notiz__send_note","label":"apps · notiz · send_note — jeder Empfänger, jeder Inhalt","scopes":["once","always"]},"app":{"name":"Notiz","logo":null}}', 'done', NULL, NULL, '2031-01-22T11:00:58.717Z', NULL, NULL, NULL, NULL),
('msg_aa44cf992659490c', 'chat_1b8eec92c5db456d', 'human', NULL, 'Schlag ein Projekt vor', NULL, 'done', NULL, NULL, '2031-01-22T11:00:58.849Z', NULL, NULL, NULL, 'usr_owner'),
('msg_a51b2e2314444977', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Ein Vorschlag.', NULL, 'done', 'run_5ec42a313f9f4245', NULL, '2031-01-22T11:00:58.884Z', '[{"chunkId":"chk_1dbc57a68c984df3","sourceType":"message","text":"Olga: Melde Bestellungen Paula: Ein Vorschlag.","heading":"Paula · Projekt „Umbau“ · 22.01.2031","time":"2031-01-22T11:00:34.012Z","link":"#/chats/chat_eb1bfa9a4a6a46c1"},{"chunkId":"chk_63b13526fd9c4ed4","sourceType":"task","text":"Auftrag: Bestellung Briefing: Schreib sie auf. Ergebnis: Bestellung Fertig. Dateien: bestellung.txt","heading":"Paula · Projekt „Umbau“ · Auftrag „Bestellung“ · 22.01.2031","time":"2031-01-22T11:00:39.876Z","link":"#/tasks/tsk_4475d3867ea043c5"}]', NULL, NULL, NULL),
('msg_92a8f50fcbb247a3', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"project-proposal","agentId":"agt_04059d1ff52f465a","name":"Keller","goal":"Ein trockener Keller","parentId":null,"lead":"agt_04059d1ff52f465a","members":[],"briefing":"","kickoff":"","rationale":"","status":"open"}', 'done', NULL, NULL, '2031-01-22T11:01:01.278Z', NULL, NULL, NULL, NULL),
('msg_3bd7e09c84434979', 'chat_1b8eec92c5db456d', 'human', NULL, 'Schlag eine Runde vor', NULL, 'done', NULL, NULL, '2031-01-22T11:01:01.343Z', NULL, NULL, NULL, 'usr_owner'),
('msg_502d64f057d4478f', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Ein Vorschlag.', NULL, 'done', 'run_deb08cdf11e041bc', NULL, '2031-01-22T11:01:01.397Z', NULL, NULL, NULL, NULL),
('msg_31dfc04eaa594730', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"round-proposal","agentId":"agt_04059d1ff52f465a","title":"Farben","members":["agt_04059d1ff52f465a","agt_45fe3a2a1cbe4dfa"],"leadId":null,"reason":"Zu zweit geht es schneller","kickoff":"","projectId":null,"status":"open"}', 'done', NULL, NULL, '2031-01-22T11:01:01.471Z', NULL, NULL, NULL, NULL),
('msg_e18cbffd1cf545cf', 'chat_1b8eec92c5db456d', 'human', NULL, 'Bitte um Linear', NULL, 'done', NULL, NULL, '2031-01-22T11:01:01.544Z', NULL, NULL, NULL, 'usr_owner'),
('msg_a185db8e9b2348ea', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Gefragt.', NULL, 'done', 'run_b659483d8e444fb3', NULL, '2031-01-22T11:01:01.556Z', NULL, NULL, NULL, NULL),
('msg_547e911bc52f4d64', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"app-request","agentId":"agt_04059d1ff52f465a","taskId":null,"service":"Linear","reason":"um Tickets zu lesen","scope":"read","match":{"kind":"catalog","appId":"linear","name":"Linear","logo":"/brands/apps/linear.svg","auth":"token"},"status":"open"}', 'done', NULL, NULL, '2031-01-22T11:01:01.668Z', NULL, NULL, NULL, NULL),
('msg_848e762a4c774c31', 'chat_1b8eec92c5db456d', 'human', NULL, 'Erinnere mich täglich', NULL, 'done', NULL, NULL, '2031-01-22T11:01:01.732Z', NULL, NULL, NULL, 'usr_owner'),
('msg_e587d99dd6bb4199', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Ein Vorschlag.', NULL, 'done', 'run_0fb4784e24224d74', NULL, '2031-01-22T11:01:01.739Z', NULL, NULL, NULL, NULL),
('msg_115df86fdd744e47', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"routine","agentId":"agt_04059d1ff52f465a","title":"Wasser","kind":"message","trigger":"time","text":"Trink etwas","schedule":"täglich 19:00","scheduleText":"täglich 19:00","alsoAtNight":false,"budgetEur":0,"runsPerDay":1,"rationale":"","replaces":null,"status":"open"}', 'done', NULL, NULL, '2031-01-22T11:01:01.794Z', NULL, NULL, NULL, NULL),
('msg_675fdc0ded4e4688', 'chat_1b8eec92c5db456d', 'human', NULL, 'Versprich mir', NULL, 'done', NULL, NULL, '2031-01-22T11:01:01.853Z', NULL, NULL, NULL, 'usr_owner'),
('msg_6e062403072c4c2d', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Versprochen.', NULL, 'done', 'run_d3308550602b41df', NULL, '2031-01-22T11:01:01.862Z', NULL, NULL, NULL, NULL),
('msg_ff93c83253984dff', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"commitment","commitmentId":"cmt_e4266faf4c2140e0","agentId":"agt_04059d1ff52f465a","text":"Nachfassen","trigger":"time","taskId":null,"due":"2031-01-23T11:00:00.000Z","status":"open"}', 'done', NULL, NULL, '2031-01-22T11:01:01.908Z', NULL, NULL, NULL, NULL),
('msg_f69d150a99a74db2', 'chat_1b8eec92c5db456d', 'human', NULL, 'Bau eine Seite', NULL, 'done', NULL, NULL, '2031-01-22T11:01:01.978Z', NULL, NULL, NULL, 'usr_owner'),
('msg_8fa5ecd2abab4ba3', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Die Seite steht.', NULL, 'done', 'run_76718efde24d4f80', NULL, '2031-01-22T11:01:01.988Z', NULL, NULL, NULL, NULL),
('msg_06692904bc2c433b', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"artifact","artifactId":"art_f409e53cb6834019","title":"Gäste","kind":"html","version":1,"taskId":null,"live":true}', 'done', NULL, NULL, '2031-01-22T11:01:02.069Z', NULL, NULL, NULL, NULL),
('msg_967d4e741b444102', 'chat_ee28ae449cd14987', 'human', NULL, 'Stell ein Team', NULL, 'done', NULL, NULL, '2031-01-22T11:01:02.216Z', NULL, NULL, NULL, 'usr_owner'),
('msg_fd0dbe2c9eb141b6', 'chat_ee28ae449cd14987', 'agent', 'agt_ceo', 'Zwei Kollegen.', NULL, 'done', 'run_29f0239740364274', NULL, '2031-01-22T11:01:02.238Z', NULL, NULL, NULL, NULL),
('msg_ffa377c717ad4f71', 'chat_ee28ae449cd14987', 'agent', 'agt_ceo', '', '{"type":"team-proposal","proposals":[{"name":"Rosa","role":"plant Feste","description":"Du planst Feste.","level":"L1","monthlyBudgetEur":0,"firstMessage":"","department":"new:1"},{"name":"Kai","role":"plant Feste","description":"Du planst Feste.","level":"L1","monthlyBudgetEur":0,"firstMessage":"","department":"new:1"}],"departments":[{"key":"new:1","name":"Feste","parentId":null}],"status":"open"}', 'done', NULL, NULL, '2031-01-22T11:01:04.232Z', NULL, NULL, NULL, NULL),
('msg_f66f972a6bbe495e', 'chat_1b8eec92c5db456d', 'human', NULL, 'Hier ist eine Notiz', NULL, 'done', NULL, NULL, '2031-01-22T11:01:04.352Z', NULL, NULL, NULL, 'usr_owner'),
('msg_d5372f2a79344079', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Gut.', NULL, 'done', 'run_b54f0e480735484b', NULL, '2031-01-22T11:01:04.388Z', NULL, NULL, NULL, NULL),
('msg_9dbb4e181ce2472d', 'chat_d83df2da16744a86', 'human', NULL, '@[Paula](agt_04059d1ff52f465a) Wer kommt?', NULL, 'done', NULL, NULL, '2031-01-22T11:01:06.661Z', NULL, '["agt_04059d1ff52f465a"]', 'cyc_15422854e3f74956', 'usr_18356d1887554aee'),
('msg_8fdb2791c01e4a27', 'chat_d83df2da16744a86', 'system', 'agt_04059d1ff52f465a', '', '{"type":"group-note","kind":"speaker","agentId":"agt_04059d1ff52f465a","text":"@Paula erwähnt → Paula ist dran"}', 'done', NULL, NULL, '2031-01-22T11:01:06.694Z', NULL, NULL, 'cyc_15422854e3f74956', NULL),
('msg_34dd49df3e434ebf', 'chat_d83df2da16744a86', 'agent', 'agt_04059d1ff52f465a', 'Gut.', NULL, 'done', 'run_0906920802974904', NULL, '2031-01-22T11:01:06.728Z', NULL, NULL, 'cyc_15422854e3f74956', NULL),
('msg_8c0ebbc4aee24c9f', 'chat_376c7543311042f4', 'human', NULL, '@[Paula](agt_04059d1ff52f465a) Wir suchen eine Heizung', NULL, 'done', NULL, NULL, '2031-01-22T11:01:09.399Z', NULL, '["agt_04059d1ff52f465a"]', 'cyc_92cbf56e204542ee', 'usr_owner'),
('msg_ec1da7707fd94c8a', 'chat_376c7543311042f4', 'system', 'agt_04059d1ff52f465a', '', '{"type":"group-note","kind":"speaker","agentId":"agt_04059d1ff52f465a","text":"@Paula erwähnt → Paula ist dran"}', 'done', NULL, NULL, '2031-01-22T11:01:09.422Z', NULL, NULL, 'cyc_92cbf56e204542ee', NULL),
('msg_b9aec5304a1a4ddf', 'chat_376c7543311042f4', 'agent', 'agt_04059d1ff52f465a', 'Ben sucht.', NULL, 'done', 'run_302f4a3a5afe48d1', NULL, '2031-01-22T11:01:09.443Z', NULL, NULL, 'cyc_92cbf56e204542ee', NULL),
('msg_3eb5fc58419b4013', 'chat_376c7543311042f4', 'system', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"group-note","kind":"speaker","agentId":"agt_45fe3a2a1cbe4dfa","text":"Paula → Auftrag für Ben: Heizung"}', 'done', NULL, NULL, '2031-01-22T11:01:10.345Z', NULL, NULL, 'cyc_92cbf56e204542ee', NULL),
('msg_4f8333845aab47c1', 'chat_376c7543311042f4', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_40c1e5088857472e"}', 'done', NULL, 'tsk_40c1e5088857472e', '2031-01-22T11:01:10.362Z', NULL, NULL, NULL, NULL),
('msg_e71d3e6225704f89', 'chat_376c7543311042f4', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"question","taskId":"tsk_40c1e5088857472e","question":"Gas oder Strom?","options":[],"freeText":true,"status":"open"}', 'done', NULL, 'tsk_40c1e5088857472e', '2031-01-22T11:01:12.051Z', NULL, NULL, NULL, NULL),
('msg_bb2fa023a58c47ef', 'chat_376c7543311042f4', 'system', NULL, '', '{"type":"group-note","kind":"rest","agentId":null,"text":"Arbeitsrunde wartet auf einen Auftrag — sie geht weiter, sobald einer fertig ist."}', 'done', NULL, NULL, '2031-01-22T11:01:12.188Z', NULL, NULL, 'cyc_92cbf56e204542ee', NULL),
('msg_bebaa6b7d78642fa', 'chat_669ad74784154caa', 'human', NULL, 'Sieh mittags nach', NULL, 'done', NULL, NULL, '2031-01-22T11:01:12.308Z', NULL, NULL, NULL, 'usr_owner'),
('msg_bc62f8b6f67d4279', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Ein Vorschlag.', NULL, 'done', 'run_e74d70675e5a43a6', NULL, '2031-01-22T11:01:12.340Z', NULL, NULL, NULL, NULL),
('msg_62bd1aea6e274bc1', 'chat_376c7543311042f4', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Ich warte auf deine Antwort.', NULL, 'done', 'run_23f1fb240ced41b0', 'tsk_40c1e5088857472e', '2031-01-22T11:01:12.412Z', NULL, NULL, NULL, NULL),
('msg_f1ac46fab1ef4630', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"routine","agentId":"agt_45fe3a2a1cbe4dfa","title":"Mittags","kind":"agent","trigger":"time","text":"Sieh nach","schedule":"täglich 13:00","scheduleText":"täglich 13:00","alsoAtNight":false,"budgetEur":0,"runsPerDay":1,"rationale":"","replaces":null,"status":"applied","routineId":"rou_f3684fddd8d348ca"}', 'done', NULL, NULL, '2031-01-22T11:01:12.515Z', NULL, NULL, NULL, NULL),
('msg_6e9a744d6c074d03', 'chat_1b8eec92c5db456d', 'human', NULL, 'Sieh nachmittags nach', NULL, 'done', NULL, NULL, '2031-01-22T11:01:12.631Z', NULL, NULL, NULL, 'usr_owner'),
('msg_251dddefb78740d4', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', 'Ein Vorschlag.', NULL, 'done', 'run_e90f52ef09c94e27', NULL, '2031-01-22T11:01:12.632Z', NULL, NULL, NULL, NULL),
('msg_bbf9ec5b59a14817', 'chat_1b8eec92c5db456d', 'agent', 'agt_04059d1ff52f465a', '', '{"type":"routine","agentId":"agt_04059d1ff52f465a","title":"Nachmittags","kind":"agent","trigger":"time","text":"Sieh nach","schedule":"täglich 15:00","scheduleText":"täglich 15:00","alsoAtNight":false,"budgetEur":0,"runsPerDay":1,"rationale":"","replaces":null,"status":"applied","routineId":"rou_140742b0cb834323"}', 'done', NULL, NULL, '2031-01-22T11:01:14.199Z', NULL, NULL, NULL, NULL),
('msg_5b8e0e246e8c4017', 'chat_defd7a9475614c1b', 'human', NULL, 'Plane den Umzug', NULL, 'done', NULL, NULL, '2031-01-22T11:01:14.340Z', NULL, NULL, NULL, 'usr_owner'),
('msg_6561c46efe264f50', 'chat_defd7a9475614c1b', 'agent', 'agt_ceo', 'Das ist der Plan.', NULL, 'done', 'run_4019344cda934cbd', NULL, '2031-01-22T11:01:14.347Z', NULL, NULL, NULL, NULL),
('msg_01883d1a146a45b3', 'chat_defd7a9475614c1b', 'agent', 'agt_ceo', '', '{"type":"mission","missionId":"msn_707f73f40f584f81","agentId":"agt_ceo","mission":{"id":"msn_707f73f40f584f81","chatId":"chat_defd7a9475614c1b","messageId":"msg_01883d1a146a45b3","requestedBy":"usr_owner","goal":"Umzug","criteria":["Alles steht"],"assumptions":[],"budgetEur":0,"deadline":null,"status":"waiting","costEur":0.0005,"failures":0,"hint":null,"rationale":null,"steps":[{"id":"mst_f4a018103c8e424a","title":"Umzugsliste","agentId":"agt_45fe3a2a1cbe4dfa","agentName":"Ben","dependsOn":[],"checkpoint":false,"status":"running","taskId":"tsk_7ea0172b90fe478a","attempts":1,"summary":null,"hint":null,"costEur":0.000516}],"created":"2031-01-22T11:01:16.063Z","updated":"2031-01-22T12:00:10.174Z","finished":null},"status":"applied"}', 'done', NULL, NULL, '2031-01-22T11:01:16.069Z', NULL, NULL, NULL, NULL),
('msg_2b5dd00fb1f545f8', 'chat_defd7a9475614c1b', 'system', NULL, 'Vorhaben übernommen: „Umzug“ — 1 Schritt.', NULL, 'done', NULL, NULL, '2031-01-22T11:01:16.165Z', NULL, NULL, NULL, NULL),
('msg_f3a33fa5358548e5', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"task","taskId":"tsk_7ea0172b90fe478a"}', 'done', NULL, 'tsk_7ea0172b90fe478a', '2031-01-22T11:01:16.198Z', NULL, NULL, NULL, NULL),
('msg_5b2c189f85394cca', 'chat_669ad74784154caa', 'system', NULL, 'Von CEO für das Vorhaben „Umzug“ an Ben gegeben: Umzugsliste', NULL, 'done', NULL, NULL, '2031-01-22T11:01:16.205Z', NULL, NULL, NULL, NULL),
('msg_649ad7110a474b55', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', '', '{"type":"question","taskId":"tsk_7ea0172b90fe478a","question":"Welche Größe?","options":[],"freeText":true,"status":"answered","answer":"Klein"}', 'done', NULL, 'tsk_7ea0172b90fe478a', '2031-01-22T11:01:17.775Z', NULL, NULL, NULL, NULL),
('msg_ba717d22633e4825', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Ich warte auf deine Antwort.', NULL, 'done', 'run_ce40438ca9ba4a4a', 'tsk_7ea0172b90fe478a', '2031-01-22T11:01:17.847Z', NULL, NULL, NULL, NULL),
('msg_6a5d1f822ff44315', 'chat_669ad74784154caa', 'human', NULL, 'Teuer', NULL, 'done', NULL, NULL, '2031-01-22T11:01:17.911Z', NULL, NULL, NULL, 'usr_owner'),
('msg_0c03b18c73084bf5', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Gerechnet.', NULL, 'done', 'run_32beabbe99fa4930', NULL, '2031-01-22T11:01:17.927Z', NULL, NULL, NULL, NULL),
('msg_1260a48f56674a37', 'chat_669ad74784154caa', 'human', NULL, 'Warte kurz', NULL, 'done', NULL, NULL, '2031-01-22T11:01:18.102Z', NULL, NULL, NULL, 'usr_owner'),
('msg_d2b1e84be1134ee2', 'chat_669ad74784154caa', 'agent', 'agt_45fe3a2a1cbe4dfa', 'Moment, ich', NULL, 'streaming', 'run_291f9fd997ef467b', NULL, '2031-01-22T11:01:18.103Z', NULL, NULL, NULL, NULL),
('msg_80d103abdf904950', 'chat_defd7a9475614c1b', 'agent', 'agt_ceo', '', '{"type":"mission-check","missionId":"msn_707f73f40f584f81","goal":"Umzug","status":"open","kind":"budget","stepId":null,"title":"Kostengrenze erreicht","text":"Die Kostengrenze ist erreicht: 3,51 € von 0,01 € diesen Monat. Erhöhe sie unter Einstellungen › Kosten. Laufende Schritte sind angehalten; „Weiter“ geht, sobald wieder Rest da ist. Das Vorhaben hat bisher < 0,01 € gekostet.","costEur":0}', 'done', NULL, NULL, '2031-01-22T12:00:10.173Z', NULL, NULL, NULL, NULL),
('msg_2cbf5712aa504a1f', 'chat_1b8eec92c5db456d', 'system', NULL, 'Erinnerung: Freigabe „Notiz: send_note“ wartet seit 3 Std. auf dich.', NULL, 'done', NULL, NULL, '2031-01-22T14:01:00.005Z', NULL, NULL, NULL, NULL),
('msg_1b38efb420ff4c9e', 'chat_1b8eec92c5db456d', 'system', NULL, 'Erinnerung: Freigabe „Mail senden an kunde@firma.example“ wartet seit 3 Std. auf dich.', NULL, 'done', NULL, 'tsk_63fa30b888884c09', '2031-01-22T14:01:00.006Z', NULL, NULL, NULL, NULL),
('msg_88df872e74cd4613', 'chat_8aefb162b56b4bd4', 'system', NULL, 'Erinnerung: Rückfrage „Welches Jahr?“ wartet seit 3 Std. auf dich.', NULL, 'done', NULL, 'tsk_c095ff965fb54d66', '2031-01-22T14:01:00.006Z', NULL, NULL, NULL, NULL),
('msg_ac01fd970c40464b', 'chat_669ad74784154caa', 'system', NULL, 'Routine „Mittags“ wartet seit Mi., 13:00 darauf, dass der Chat frei wird — dort läuft noch etwas. Solange fallen die folgenden Termine aus.', NULL, 'done', NULL, NULL, '2031-01-22T14:01:00.034Z', NULL, NULL, NULL, NULL),
('msg_7746f422b35f4756', 'chat_669ad74784154caa', 'human', NULL, 'Bist du noch da?', NULL, 'done', NULL, NULL, '2031-01-22T14:01:00.070Z', NULL, NULL, NULL, 'usr_owner');

INSERT INTO attachments (id, chat_id, message_id, name, mime, size, kind, path, created) VALUES
('att_8ee115950e7e4543', 'chat_0243b80a3e894ab1', 'msg_6b4a7cb47e8f458b', 'keller.txt', 'text/plain', 7, 'file', '{root}/data/work/agt_45fe3a2a1cbe4dfa/attachments/att_8ee115950e7e4543/keller.txt', '2031-01-22T11:00:26.296Z'),
('att_cf21b2fc7c7841e2', 'chat_2b0f9f576fd74d0a', 'msg_9c4cd248ffc84562', 'dach.txt', 'text/plain', 5, 'file', '{root}/data/work/agt_45fe3a2a1cbe4dfa/attachments/att_cf21b2fc7c7841e2/dach.txt', '2031-01-22T11:00:33.588Z'),
('att_9230896cc1d84ee1', 'chat_eb1bfa9a4a6a46c1', 'msg_40f6d5d3dcb04ba9', 'bestellung.txt', 'text/plain', 11, 'file', '{root}/data/work/agt_04059d1ff52f465a/attachments/att_9230896cc1d84ee1/bestellung.txt', '2031-01-22T11:00:39.851Z'),
('att_27c0862a62194969', 'chat_1b8eec92c5db456d', 'msg_f66f972a6bbe495e', 'notiz.txt', 'text/plain', 7, 'file', '{root}/data/work/agt_04059d1ff52f465a/attachments/att_27c0862a62194969/notiz.txt', '2031-01-22T11:01:04.311Z');

INSERT INTO heartbeat (key, value, time) VALUES
('data-folder', '{root}/data', '2031-01-22T11:00:01.494Z'),
('memory:backfill', '2031-01-22T11:00:01.851Z', '2031-01-22T11:00:01.852Z'),
('memory:split', 'done', '2031-01-22T11:00:01.854Z'),
('budget:settings', '{"enabled":true,"monthlyEur":0.01}', '2031-01-22T12:00:10.143Z'),
('agent:agt_ceo', NULL, '2031-01-22T11:00:03.156Z'),
('owner:profile', '{"name":"Olga"}', '2031-01-22T11:00:03.604Z'),
('unanswered:agt_45fe3a2a1cbe4dfa', '0', '2031-01-22T11:00:06.939Z'),
('answered:chat_669ad74784154caa', 'msg_6a5d1f822ff44315', '2031-01-22T11:01:18.033Z'),
('unanswered:agt_04059d1ff52f465a', '0', '2031-01-22T11:00:08.080Z'),
('answered:chat_275477f77cb74938', 'msg_fbd4df81e9084a8c', '2031-01-22T11:00:10.073Z'),
('artifact-task-done', '{"at":"2031-01-22T11:00:39.876Z","ids":["tsk_4475d3867ea043c5"]}', '2031-01-22T11:00:39.886Z'),
('commitment:handback:cmt_9678ea76c7be4ded', '1', '2031-01-22T11:00:15.367Z'),
('answered:chat_a35e24f57a0746aa', 'msg_3f0d6f1382124343', '2031-01-22T11:00:17.411Z'),
('answered:chat_bb34e8081ea94b9a', 'msg_9a5265da12ae44ef', '2031-01-22T11:00:23.543Z'),
('recalled:chat_bb34e8081ea94b9a', '{"session":"df426883-4dc4-4468-a2fc-6e3bd99ca9f7","ids":["chk_a5c8a8a3ba8f4937","chk_a54c0010c3be41b1","chk_6ba83e7f60774683"]}', '2031-01-22T11:00:23.553Z'),
('answered:chat_24b5c34f06f6430e', 'msg_374e3e78819b4f94', '2031-01-22T11:00:31.574Z'),
('recalled:chat_24b5c34f06f6430e', '{"session":"2cae0940-831b-441f-b8f6-7dacad5ddd6e","ids":["chk_a5c8a8a3ba8f4937","chk_3c5dc35b2b4c4fdf","chk_ba6ab7310f1f45a3","chk_a54c0010c3be41b1","chk_73e1e47a59e74461","chk_6ba83e7f60774683"]}', '2031-01-22T11:00:31.577Z'),
('answered:chat_eb1bfa9a4a6a46c1', 'msg_8c7cfdead04a419d', '2031-01-22T11:00:35.901Z'),
('routine-hook:rou_8763654ef0ef4d10', '{"day":"2031-01-22","count":1}', '2031-01-22T11:00:36.029Z'),
('task:external:tsk_4475d3867ea043c5', '1', '2031-01-22T11:00:37.812Z'),
('recalled:chat_669ad74784154caa', '{"session":"67cb5770-08ab-4860-90f5-308ec085ef0e","ids":["chk_73e1e47a59e74461","chk_63b13526fd9c4ed4","chk_2e32e5ceafa34462","chk_6ba83e7f60774683"]}', '2031-01-22T11:00:42.441Z'),
('task:budget-prompts:tsk_c230b7140e5d4d6e', '[{"from":"norv","text":"Leg los.\n\nKontext aus dem Chat mit dem Nutzer:\nVon Paula als Teilauftrag an dich gegeben. Auszug aus dem Gespräch von Paula mit dem Nutzer:\nOlga: Frag Ben nach dem Garten"}]', '2031-01-22T11:00:52.488Z'),
('answered:chat_cb29cbe90f5a4a51', 'msg_fda65db946674508', '2031-01-22T11:00:52.908Z'),
('recalled:chat_cb29cbe90f5a4a51', '{"session":"2042d599-6245-4b02-ac5f-b0a8746f7113","ids":["chk_a5c8a8a3ba8f4937","chk_9821c7006497478c","chk_ba6ab7310f1f45a3","chk_a54c0010c3be41b1","chk_73e1e47a59e74461","chk_2e32e5ceafa34462","chk_6ba83e7f60774683"]}', '2031-01-22T11:00:52.921Z'),
('task:budget-prompts:tsk_d16096a7c3564c98', '[{"from":"norv","text":"Leg los.\n\nKontext aus dem Chat mit dem Nutzer:\nVon Paula als Teilauftrag an dich gegeben. Auszug aus dem Gespräch von Paula mit dem Nutzer:\nSystem: Von Ben an Paula gegeben: Brief\nPaula: Ich warte.\nOlga: Frag Emil nach der Post"}]', '2031-01-22T11:00:53.979Z'),
('answered:chat_1b8eec92c5db456d', 'msg_6e9a744d6c074d03', '2031-01-22T11:01:14.283Z'),
('recalled:chat_1b8eec92c5db456d', '{"session":"0f94b0d8-5590-422d-bdd6-3bc87193e7b5","ids":["chk_a5c8a8a3ba8f4937","chk_9821c7006497478c","chk_ba6ab7310f1f45a3","chk_b362cf1297b14723","chk_a54c0010c3be41b1","chk_73e1e47a59e74461","chk_2e32e5ceafa34462","chk_6ba83e7f60774683","chk_1dbc57a68c984df3","chk_63b13526fd9c4ed4"]}', '2031-01-22T11:01:01.395Z'),
('trigger:art_f409e53cb6834019:abends', NULL, '2031-01-22T11:01:02.122Z'),
('unanswered:agt_ceo', '0', '2031-01-22T11:01:02.216Z'),
('answered:chat_ee28ae449cd14987', 'msg_967d4e741b444102', '2031-01-22T11:01:04.440Z'),
('routine:rou_f3684fddd8d348ca', '2031-01-22 13:00', '2031-01-22T12:00:00.000Z'),
('routine:rou_140742b0cb834323', '2031-01-22 15:00', '2031-01-22T14:00:00.000Z'),
('answered:chat_defd7a9475614c1b', 'msg_5b8e0e246e8c4017', '2031-01-22T11:01:16.260Z'),
('task:estimate:run_291f9fd997ef467b', '{"agentId":"agt_45fe3a2a1cbe4dfa","model":"sonnet","sessionRef":"67cb5770-08ab-4860-90f5-308ec085ef0e","usd":0.000315}', '2031-01-22T11:01:18.647Z'),
('reminded:msg_abd368b28efb4c78', NULL, '2031-01-22T14:01:00.004Z'),
('reminded:msg_deef592826a74eb5', NULL, '2031-01-22T14:01:00.004Z'),
('reminded:msg_a5aa19ea1aca4833', NULL, '2031-01-22T14:01:00.004Z');

INSERT INTO projects (id, workspace_id, slug, name, goal, path, location, status, pinned, sort_order, inherits, created, updated, last_used, archived, device_id) VALUES
('prj_1e28c5e2f2a54aec', 'ws_2bf5f231a3d4447e', 'umbau', 'Umbau', 'Ein Dach', 'umbau', 'norv', 'active', 0, 0, 1, '2031-01-22T11:00:07.712Z', '2031-01-22T11:00:07.712Z', '2031-01-22T11:00:37.812Z', NULL, NULL),
('prj_976946d464224789', 'ws_2bf5f231a3d4447e', 'keller', 'Keller', 'Trocken', 'keller#prj_976946d464224789', 'norv', 'active', 0, 0, 1, '2031-01-22T11:00:19.404Z', '2031-01-22T11:00:19.404Z', '2031-01-22T11:00:26.985Z', '2031-01-22T11:00:29.743Z', NULL),
('prj_97ce7a8e5efb4b20', 'ws_2bf5f231a3d4447e', 'eigen', 'Dach', '', '{root}/eigen', 'external', 'active', 0, 0, 1, '2031-01-22T11:00:29.935Z', '2031-01-22T11:00:33.125Z', '2031-01-22T11:00:34.901Z', NULL, NULL),
('prj_345ad41d20114778', 'ws_2bf5f231a3d4447e', 'app', 'app', '', 'dev_47f9b5c2eed84686:{mac}/Code/app', 'external', 'active', 0, 0, 1, '2031-01-22T11:00:49.151Z', '2031-01-22T11:00:53.383Z', NULL, NULL, 'dev_47f9b5c2eed84686'),
('prj_264ee123b4a04c55', 'ws_2bf5f231a3d4447e', 'garten', 'garten', '', 'dev_47f9b5c2eed84686:{mac}/Code/garten', 'external', 'active', 0, 0, 1, '2031-01-22T11:00:50.672Z', '2031-01-22T11:00:53.400Z', '2031-01-22T11:00:52.468Z', NULL, 'dev_47f9b5c2eed84686');

INSERT INTO memory_entries (id, workspace_id, scope, kind, text, importance, source_type, valid_from, retrievals, last_retrieved, retrieval_log, created, user_id, review) VALUES
('fct_50850404648844ae', 'ws_2bf5f231a3d4447e', 'norv', 'fact', 'Das Dach wird grün', 3, 'pelko', '2031-01-22T11:00:06.841Z', 2, '2031-01-22T11:00:31.339Z', '["2031-01-22T11:00:30.399Z","2031-01-22T11:00:31.339Z"]', '2031-01-22T11:00:06.841Z', 'usr_owner', 0);

INSERT INTO chunks (id, workspace_id, source_type, source_id, agent_id, project_id, chat_id, heading, text, hash, time, embed) VALUES
('chk_3c5dc35b2b4c4fdf', 'ws_2bf5f231a3d4447e', 'memory_entry', 'fct_50850404648844ae', NULL, NULL, NULL, 'Fakt · 22.01.2031', 'Das Dach wird grün', 'c6c7ab9589d8d37d5d3aa89486d15cf786c42fa89da6c5cafdfba29c39a8b5e4', '2031-01-22T11:00:06.841Z', 0),
('chk_c56f339d320545fd', 'ws_2bf5f231a3d4447e', 'message', 'msg_d1ce2ee402364729', 'agt_45fe3a2a1cbe4dfa', NULL, 'chat_669ad74784154caa', 'Ben · 22.01.2031', 'Olga: Torcode •••, merk ihn dir

Ben: Gut.', '490bcda8848dee4fc6bdfa4c10d92e5a36dcca1488771a6ed20b68a3959f2e34', '2031-01-22T11:00:06.955Z', 1),
('chk_a5c8a8a3ba8f4937', 'ws_2bf5f231a3d4447e', 'message', 'msg_5d103a8b4bb848bf', 'agt_04059d1ff52f465a', 'prj_1e28c5e2f2a54aec', 'chat_275477f77cb74938', 'Paula · Projekt „Umbau“ · 22.01.2031', 'Olga: Frag Ben nach dem Plan

Paula: Ben macht das.', '24404a7cc96f0a4eaee3536b1818225e2e6b04abf862e125319176393c3b924e', '2031-01-22T11:00:08.095Z', 0),
('chk_a54c0010c3be41b1', 'ws_2bf5f231a3d4447e', 'artifact', 'art_9bf234591be24b63', 'agt_45fe3a2a1cbe4dfa', 'prj_1e28c5e2f2a54aec', 'chat_a80bd9a6453040ec', 'Ben · Projekt „Umbau“ · Artefakt „Plan“ · 22.01.2031', 'Plan

Plan 

# Plan', 'aa0b38a9f13140c618fc26fd976565b4af3ea1130cc55ebdeaa75d75886d2db6', '2031-01-22T11:00:15.892Z', 0),
('chk_6ba83e7f60774683', 'ws_2bf5f231a3d4447e', 'task', 'tsk_3fbea6c96bfc4a4c', 'agt_45fe3a2a1cbe4dfa', 'prj_1e28c5e2f2a54aec', 'chat_a80bd9a6453040ec', 'Ben · Projekt „Umbau“ · Auftrag „Plan“ · 22.01.2031', 'Auftrag: Plan

Briefing: Wie besprochen.

Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.

Ergebnis: Plan

Fertig.

Dateien: .norv/tasks/tsk_3fbea6c96bfc4a4c/outputs/plan.md', '9c01977f4150d0868e79652041eae5584332abb62458b9d569a56096217bc825', '2031-01-22T11:00:13.734Z', 1),
('chk_a096c17842044e94', 'ws_2bf5f231a3d4447e', 'message', 'msg_48b1a113d5ae454b', 'agt_04059d1ff52f465a', 'prj_1e28c5e2f2a54aec', 'chat_a35e24f57a0746aa', 'Paula · Projekt „Umbau“ · 22.01.2031', 'Mia: Frag Ben nach dem Gehalt

Paula: Ben macht das.', 'e4404c2ace2f00567aa34f10ca474abc3a6c1ad745aaab738f717737fa3ef3c8', '2031-01-22T11:00:14.241Z', 0),
('chk_ba6ab7310f1f45a3', 'ws_2bf5f231a3d4447e', 'message', 'msg_74210839ef264288', 'agt_04059d1ff52f465a', 'prj_976946d464224789', 'chat_bb34e8081ea94b9a', 'Paula · Projekt „Keller“ · 22.01.2031', 'Olga: Frag Ben nach dem Keller

Paula: Ben macht das.', '6176a9c7f94f9b17890d0e4612377eb79ca84fc947b35af3d4c29d011551f816', '2031-01-22T11:00:20.070Z', 0),
('chk_73e1e47a59e74461', 'ws_2bf5f231a3d4447e', 'task', 'tsk_4874a3196ca34f16', 'agt_45fe3a2a1cbe4dfa', 'prj_976946d464224789', 'chat_0243b80a3e894ab1', 'Ben · Projekt „Keller“ · Auftrag „Keller“ · 22.01.2031', 'Auftrag: Keller

Briefing: Wie besprochen.

Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.

Ergebnis: Keller

Fertig.

Dateien: .norv/tasks/tsk_4874a3196ca34f16/keller.txt', '39dd4869de4420740527653b490b73ad86a7a534e5ff70de0b9042742c898aad', '2031-01-22T11:00:26.360Z', 1),
('chk_9821c7006497478c', 'ws_2bf5f231a3d4447e', 'message', 'msg_e900bcdad50344dc', 'agt_04059d1ff52f465a', 'prj_97ce7a8e5efb4b20', 'chat_24b5c34f06f6430e', 'Paula · Projekt „Dach“ · 22.01.2031', 'Olga: Frag Ben nach dem Dach

Paula: Ben macht das.', '70824edb2c238b812c1ae7b047422da8227420860315108a668ad40c55d373f2', '2031-01-22T11:00:29.987Z', 0),
('chk_2e32e5ceafa34462', 'ws_2bf5f231a3d4447e', 'task', 'tsk_b1875df06fb44c62', 'agt_45fe3a2a1cbe4dfa', 'prj_97ce7a8e5efb4b20', 'chat_2b0f9f576fd74d0a', 'Ben · Projekt „Dach“ · Auftrag „Dach“ · 22.01.2031', 'Auftrag: Dach

Briefing: Wie besprochen.

Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.

Ergebnis: Dach

Fertig.

Dateien: .norv/tasks/tsk_b1875df06fb44c62/dach.txt', '8631c48be9e34e529c7c3782a0d8be9216e9acdf15e2c85c8f87ffa2d8ecb8f5', '2031-01-22T11:00:33.615Z', 1),
('chk_1dbc57a68c984df3', 'ws_2bf5f231a3d4447e', 'message', 'msg_2544d0d75a844adf', 'agt_04059d1ff52f465a', 'prj_1e28c5e2f2a54aec', 'chat_eb1bfa9a4a6a46c1', 'Paula · Projekt „Umbau“ · 22.01.2031', 'Olga: Melde Bestellungen

Paula: Ein Vorschlag.', 'fe349286191b5e938e63e50e9cd39cc382c604a3c6278aa38adad88bed0f6d61', '2031-01-22T11:00:34.012Z', 0),
('chk_63b13526fd9c4ed4', 'ws_2bf5f231a3d4447e', 'task', 'tsk_4475d3867ea043c5', 'agt_04059d1ff52f465a', 'prj_1e28c5e2f2a54aec', 'chat_eb1bfa9a4a6a46c1', 'Paula · Projekt „Umbau“ · Auftrag „Bestellung“ · 22.01.2031', 'Auftrag: Bestellung

Briefing: Schreib sie auf.

Ergebnis: Bestellung

Fertig.

Dateien: bestellung.txt', '12094ae5e50f337a2b1d1b6b60ca27a8c62129999ad33e779b8f307e472596e7', '2031-01-22T11:00:39.876Z', 1),
('chk_3cc8992f9b134f7c', 'ws_2bf5f231a3d4447e', 'message', 'msg_64b2b8f4e86349d0', 'agt_45fe3a2a1cbe4dfa', NULL, 'chat_669ad74784154caa', 'Ben · Chat „Torcode erfunden-4711, merk ihn dir“ · 22.01.2031', 'Olga: Frag Paula nach dem Brief

Ben: Paula macht das.', '28c2bb32ec5e107cc96a805f0b1af7b87ec669813c5f85fa1cff7c1b2ea9c304', '2031-01-22T11:00:40.901Z', 1),
('chk_b362cf1297b14723', 'ws_2bf5f231a3d4447e', 'message', 'msg_191e49bd56094027', 'agt_04059d1ff52f465a', 'prj_264ee123b4a04c55', 'chat_cb29cbe90f5a4a51', 'Paula · Projekt „garten“ · 22.01.2031', 'Olga: Frag Ben nach dem Garten

Paula: Ben macht das.', 'f42030821b6684555229cbd8e179918e5bc3c12874cca53105b51c6a79714263', '2031-01-22T11:00:50.852Z', 0),
('chk_b22773234b9848ea', 'ws_2bf5f231a3d4447e', 'message', 'msg_e227776cd26b493f', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · 22.01.2031', 'Olga: Frag Emil nach der Post

Paula: Emil macht das.', '7b2b3ed61885b1b513cb17c9979fb982eaad9812462178c976dcb8f12489d88b', '2031-01-22T11:00:52.548Z', 0),
('chk_4fe2da0c01b24b6e', 'ws_2bf5f231a3d4447e', 'message', 'msg_cb3d16579e524c91', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Frag Ben nach dem Stand

Paula: Ben macht das.', '6f29aae5240d6a0d90e1bbc552d84b82586db4c3a20682bf1ee7587f0633b828', '2031-01-22T11:00:54.109Z', 0),
('chk_03c20ee5ae4e4681', 'ws_2bf5f231a3d4447e', 'message', 'msg_d419092ee9f2479a', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Schick eine Notiz

Paula: Ich warte.', '8fc94103f6aeb460b56ae42c47b3809df2530a7e5e1a115081f75d9b518889d3', '2031-01-22T11:00:57.217Z', 0),
('chk_22fbc5eb1bd249cc', 'ws_2bf5f231a3d4447e', 'message', 'msg_a51b2e2314444977', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Schlag ein Projekt vor

Paula: Ein Vorschlag.', '526701b308af44222ac1b096d7c6aefc5af79b335b31e7470921fc44e6a429d1', '2031-01-22T11:00:58.884Z', 0),
('chk_cb1659bd49eb4846', 'ws_2bf5f231a3d4447e', 'message', 'msg_502d64f057d4478f', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Schlag eine Runde vor

Paula: Ein Vorschlag.', '4d96d1a49cafff40f7d0176f18a47e4f12a96794afcb3dfc315f1bbfdfe634bc', '2031-01-22T11:01:01.397Z', 0),
('chk_1700c2b8f76c4ee1', 'ws_2bf5f231a3d4447e', 'message', 'msg_a185db8e9b2348ea', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Bitte um Linear

Paula: Gefragt.', '5418da445c548bd624d167fc7e9460bc9c57f7b8156e9ebfd16a6f277e6ed7ff', '2031-01-22T11:01:01.556Z', 0),
('chk_c86d0fbbfd654ad5', 'ws_2bf5f231a3d4447e', 'message', 'msg_e587d99dd6bb4199', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Erinnere mich täglich

Paula: Ein Vorschlag.', 'c2d9f2c7d534c6742e510f191500e1619b461d72fa220071460678c776e0f4e8', '2031-01-22T11:01:01.739Z', 0),
('chk_d9c592c8a1f745c7', 'ws_2bf5f231a3d4447e', 'message', 'msg_6e062403072c4c2d', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Versprich mir

Paula: Versprochen.', '821966b590092141fdeef75fee9ff4530d58c0ab4c78c1b443269759c5fb0ef3', '2031-01-22T11:01:01.862Z', 0),
('chk_0dd042ff50424573', 'ws_2bf5f231a3d4447e', 'artifact', 'art_f409e53cb6834019', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Artefakt „Gäste“ · 22.01.2031', 'Gäste

Gäste 

# Gäste', 'c7c191cde87e596c3c47c00b3d5c14fb8b5eb7612cdf8c1be03a621378fdb5fd', '2031-01-22T11:01:02.057Z', 0),
('chk_b76af60640114583', 'ws_2bf5f231a3d4447e', 'message', 'msg_8fa5ecd2abab4ba3', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Bau eine Seite

Paula: Die Seite steht.', 'f875924e9e8592f8364827a3997f8bba81eb50c4c3f5ebc5090733ccad1412d1', '2031-01-22T11:01:01.988Z', 0),
('chk_fb13283660dd4a00', 'ws_2bf5f231a3d4447e', 'message', 'msg_fd0dbe2c9eb141b6', 'agt_ceo', NULL, 'chat_ee28ae449cd14987', 'CEO · 22.01.2031', 'Olga: Stell ein Team

CEO: Zwei Kollegen.', 'a2da5f271ce8ceeff79cd0cda35e25d144ebe30eb663a79a9c089f22484abec5', '2031-01-22T11:01:02.238Z', 0),
('chk_deff0ba75d714e5c', 'ws_2bf5f231a3d4447e', 'message', 'msg_d5372f2a79344079', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Hier ist eine Notiz

Paula: Gut.', 'bf565d89b1fb83adb702447f525f0458885f82bcecd8d27f1a656856229d2673', '2031-01-22T11:01:04.388Z', 0),
('chk_f3a443e30a0d4197', 'ws_2bf5f231a3d4447e', 'message', 'msg_34dd49df3e434ebf', 'agt_04059d1ff52f465a', NULL, 'chat_d83df2da16744a86', 'Paula · Runde „Fest“ · 22.01.2031', 'Tom: @Paula Wer kommt?

Paula: Gut.', '6b1427282f145646c92e5ffe77ffd3e54c8c2bc901390cf987070bd351146935', '2031-01-22T11:01:06.728Z', 0),
('chk_bfaf91eb410746e5', 'ws_2bf5f231a3d4447e', 'message', 'msg_b9aec5304a1a4ddf', 'agt_04059d1ff52f465a', NULL, 'chat_376c7543311042f4', 'Paula · Runde „Heizung“ · 22.01.2031', 'Olga: @Paula Wir suchen eine Heizung

Paula: Ben sucht.', '83255f729a169541aa3b7648596204d612ae727dbfb77f649a01f27cbf9f833a', '2031-01-22T11:01:09.443Z', 1),
('chk_a824cbca79d64662', 'ws_2bf5f231a3d4447e', 'message', 'msg_bc62f8b6f67d4279', 'agt_45fe3a2a1cbe4dfa', NULL, 'chat_669ad74784154caa', 'Ben · Chat „Torcode erfunden-4711, merk ihn dir“ · 22.01.2031', 'Olga: Sieh mittags nach

Ben: Ein Vorschlag.', '246592e765b3f716da0a008b19f4d6e23f65960bd53f055659f9a316179dfabc', '2031-01-22T11:01:12.340Z', 0),
('chk_b56b46cc128042bf', 'ws_2bf5f231a3d4447e', 'message', 'msg_251dddefb78740d4', 'agt_04059d1ff52f465a', NULL, 'chat_1b8eec92c5db456d', 'Paula · Chat „Frag Emil nach der Post“ · 22.01.2031', 'Olga: Sieh nachmittags nach

Paula: Ein Vorschlag.', '26da77b0724be15b10446481bab95cf3585d5be61e6d6b4c2e444f0113c2a747', '2031-01-22T11:01:12.632Z', 0),
('chk_f3ae083f0b214539', 'ws_2bf5f231a3d4447e', 'message', 'msg_6561c46efe264f50', 'agt_ceo', NULL, 'chat_defd7a9475614c1b', 'CEO · 22.01.2031', 'Olga: Plane den Umzug

CEO: Das ist der Plan.', '47bdd610a9708ca29f346e77bb519d47b2f4760b9bad1b6dd58f0aac84e7ec50', '2031-01-22T11:01:14.347Z', 0),
('chk_8184cd3f79f84307', 'ws_2bf5f231a3d4447e', 'message', 'msg_0c03b18c73084bf5', 'agt_45fe3a2a1cbe4dfa', NULL, 'chat_669ad74784154caa', 'Ben · Chat „Torcode erfunden-4711, merk ihn dir“ · 22.01.2031', 'Olga: Teuer

Ben: Gerechnet.', '08d2a5c2ca7b79471b1693b2a082d735af0c6d774f27401c107a38d7d1dcf27e', '2031-01-22T11:01:17.927Z', 0);

INSERT INTO group_members (chat_id, agent_id, role, muted, joined) VALUES
('chat_d83df2da16744a86', 'agt_04059d1ff52f465a', 'member', 0, '2031-01-22T11:01:06.591Z'),
('chat_376c7543311042f4', 'agt_04059d1ff52f465a', 'lead', 0, '2031-01-22T11:01:09.292Z'),
('chat_376c7543311042f4', 'agt_45fe3a2a1cbe4dfa', 'member', 0, '2031-01-22T11:01:09.292Z');

INSERT INTO group_sessions (chat_id, agent_id, session_ref, system_hash, read_until) VALUES
('chat_d83df2da16744a86', 'agt_04059d1ff52f465a', '29a35689-398b-4b3c-944b-26c5b9a0a75d', 'f7e37113333f5021', 'msg_8fdb2791c01e4a27'),
('chat_376c7543311042f4', 'agt_04059d1ff52f465a', '335600fb-7486-4a34-a69f-80732c92fbc1', '32d47740b0ae986a', 'msg_ec1da7707fd94c8a');

INSERT INTO group_cycles (id, chat_id, start_message_id, posts, cost_eur, status, end_reason, task_ids, created, updated, post_base, cost_base) VALUES
('cyc_15422854e3f74956', 'chat_d83df2da16744a86', 'msg_9dbb4e181ce2472d', 1, 0.000516, 'stopped', 'gestoppt', NULL, '2031-01-22T11:01:06.681Z', '2031-01-22T11:01:08.395Z', 0, 0),
('cyc_92cbf56e204542ee', 'chat_376c7543311042f4', 'msg_8c0ebbc4aee24c9f', 1, 0.001032, 'idle', 'Arbeitsrunde wartet auf einen Auftrag — sie geht weiter, sobald einer fertig ist.', '["tsk_40c1e5088857472e"]', '2031-01-22T11:01:09.408Z', '2031-01-22T11:01:12.187Z', 0, 0);

INSERT INTO group_people (chat_id, user_id, joined) VALUES
('chat_d83df2da16744a86', 'usr_bcacd34d3edc4c74', '2031-01-22T11:01:06.592Z'),
('chat_d83df2da16744a86', 'usr_owner', '2031-01-22T11:01:06.593Z');

INSERT INTO routines (id, workspace_id, agent_id, chat_id, title, kind, text, schedule, also_at_night, budget_eur, status, message_id, created, last_run, run_count, hint, trigger, webhook_hash, webhook_token, max_per_day) VALUES
('rou_8763654ef0ef4d10', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_eb1bfa9a4a6a46c1', 'Bestellungen', 'agent', 'Neue Bestellung', '', 0, 0, 'active', 'msg_3d3790557c994759', '2031-01-22T11:00:35.825Z', '2031-01-22T11:00:38.198Z', 1, NULL, 'webhook', 'd01aebe15ad03d3f4dbe77ad594216d58630c13d8faae004eef93e2e2aa8bb6e', '{"v":1,"alg":"aes-256-gcm","keyId":"66687aadf862","iv":"YPAnqV0f4U1Z9ciF","tag":"mDukE5qVgsoppQeI01+WfQ==","ct":"0LQ+jzE9EwutB0tfgMr2bbQEVR8N4faGfun0DMUjoVk="}', 100),
('rou_f3684fddd8d348ca', 'ws_2bf5f231a3d4447e', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', 'Mittags', 'agent', 'Sieh nach', 'täglich 13:00', 0, 0, 'active', 'msg_f1ac46fab1ef4630', '2031-01-22T11:01:12.607Z', NULL, 0, 'Wartet seit Mi., 13:00 auf den Chat', 'time', NULL, NULL, NULL),
('rou_140742b0cb834323', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', 'Nachmittags', 'agent', 'Sieh nach', 'täglich 15:00', 0, 0, 'active', 'msg_bbf9ec5b59a14817', '2031-01-22T11:01:14.291Z', NULL, 0, 'Wartet: Kostengrenze erreicht (Einstellungen › Kosten)', 'time', NULL, NULL, NULL);

INSERT INTO routine_events (id, routine_id, received, method, content_type, headers, body, size, status) VALUES
('evt_dcd7d15336e9415d', 'rou_8763654ef0ef4d10', '2031-01-22T11:00:36.028Z', 'POST', 'application/json', '{"user-agent":"node"}', '{"artikel":"Ziegel"}', 20, 'processed');

INSERT INTO routine_runs (id, routine_id, slot, planned, started, status, reason, attempts, incidental) VALUES
('rrun_83d3665f294d408b', 'rou_f3684fddd8d348ca', '2031-01-22 13:00', '2031-01-22T12:00:00.000Z', '2031-01-22T12:00:10.095Z', 'running', NULL, 1, 0),
('rrun_12c59c15436340ae', 'rou_140742b0cb834323', '2031-01-22 15:00', '2031-01-22T14:00:00.000Z', NULL, 'pending', 'Kostengrenze erreicht (Einstellungen › Kosten)', 0, 0);

INSERT INTO artifacts (id, agent_id, chat_id, task_id, title, kind, version, created, updated, project_id, live, schema, instructions, pinned) VALUES
('art_9bf234591be24b63', 'agt_45fe3a2a1cbe4dfa', 'chat_a80bd9a6453040ec', 'tsk_3fbea6c96bfc4a4c', 'Plan', 'html', 1, '2031-01-22T11:00:15.892Z', '2031-01-22T11:00:15.892Z', 'prj_1e28c5e2f2a54aec', 0, NULL, '', 0),
('art_f409e53cb6834019', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'Gäste', 'html', 1, '2031-01-22T11:01:02.057Z', '2031-01-22T11:01:02.057Z', NULL, 1, '{"datasets":{"gaeste":{"writable":"user"}},"triggers":{"abends":{"when":{"schedule":"täglich 18:00"},"instruction":"Sieh nach"}}}', '', 0);

INSERT INTO artifact_versions (artifact_id, version, bytes, path, created, agent_id) VALUES
('art_9bf234591be24b63', 1, 1761, '{root}/data/work/agt_45fe3a2a1cbe4dfa/artifacts/art_9bf234591be24b63/v1.html', '2031-01-22T11:00:15.892Z', 'agt_45fe3a2a1cbe4dfa'),
('art_f409e53cb6834019', 1, 74, '{root}/data/work/agt_04059d1ff52f465a/artifacts/art_f409e53cb6834019/v1.html', '2031-01-22T11:01:02.057Z', 'agt_04059d1ff52f465a');

INSERT INTO artifact_data (artifact_id, name, value, bytes, rev, origin, actor, updated, app_bound) VALUES
('art_f409e53cb6834019', 'gaeste', '["Olga","Mia"]', 14, 1, 'user', 'human', '2031-01-22T11:01:02.188Z', 0);

INSERT INTO artifact_data_history (artifact_id, name, value, origin, actor, updated, app_bound) VALUES
('art_f409e53cb6834019', 'gaeste', '["Olga","Mia"]', 'user', 'human', '2031-01-22T11:01:02.188Z', 0);

INSERT INTO secrets (id, workspace_id, scope, key, name, provider, current_version, last_used, created_by, created, updated) VALUES
('sec_16107c51065e4add', 'ws_2bf5f231a3d4447e', 'workspace', 'TORCODE', 'Torcode', 'local_encrypted', 1, NULL, 'human', '2031-01-22T11:00:06.918Z', '2031-01-22T11:00:06.918Z'),
('sec_866cd0ef0c8c4ddd', 'ws_2bf5f231a3d4447e', 'workspace', 'NOTION_TOKEN', 'Notion (lokal, Token) — Internal Integration Secret', 'local_encrypted', 1, '2031-01-22T11:00:55.851Z', 'human', '2031-01-22T11:00:55.740Z', '2031-01-22T11:00:55.740Z');

INSERT INTO secret_versions (id, secret_id, version, material, fingerprint, hint, status, created_by, created) VALUES
('sev_a036e58bb057445b', 'sec_16107c51065e4add', 1, '{"v":1,"alg":"aes-256-gcm","keyId":"66687aadf862","iv":"6jpGLlTeA+FNbUGW","tag":"9XmHEVHIxJsp24FzyTf33Q==","ct":"uh4AY5sPL5hQiRHcLQ=="}', '10822b910367bef3f033e7cc277d844b04d7ea58376b760c0737977902bb7cad', '…4711', 'current', 'human', '2031-01-22T11:00:06.923Z'),
('sev_27aefc14a9c54a7a', 'sec_866cd0ef0c8c4ddd', 1, '{"v":1,"alg":"aes-256-gcm","keyId":"66687aadf862","iv":"hYSctZKj/ULrC92F","tag":"Y5kV2cD3wP18k5CyPcvdMw==","ct":"0Cesyd/oXVNf8mhP1A=="}', '54624a86ec964a324731710c7551ec4427c367fcca18efa998bf2e4bbcdea948', '…0815', 'current', 'human', '2031-01-22T11:00:55.747Z');

INSERT INTO secret_bindings (id, workspace_id, secret_id, target_type, target_id, path, version_choice, required, created) VALUES
('sbi_70edfd24ecc340d5', 'ws_2bf5f231a3d4447e', 'sec_866cd0ef0c8c4ddd', 'connection', 'app_a7bd1c18b4484cc0', 'env.NOTION_TOKEN', 'latest', 1, '2031-01-22T11:00:55.749Z');

INSERT INTO secret_accesses (id, workspace_id, secret_id, version, actor_type, consumer_type, consumer_id, path, result, time) VALUES
('sac_0ec29d6cdb044f7d', 'ws_2bf5f231a3d4447e', 'sec_866cd0ef0c8c4ddd', 1, 'human', 'connection', 'app_a7bd1c18b4484cc0', 'env.NOTION_TOKEN', 'ok', '2031-01-22T11:00:55.849Z');

INSERT INTO connections (id, workspace_id, app_id, slug, name, transport, config, secret_refs, status, health, health_message, health_time, created, updated, user_id) VALUES
('app_a7bd1c18b4484cc0', 'ws_2bf5f231a3d4447e', 'notion', 'notion', 'Notion (lokal, Token)', 'stdio', '{"options":{}}', '[{"key":"NOTION_TOKEN","label":"Internal Integration Secret","optional":false,"location":"env","name":"NOTION_TOKEN","secretId":"sec_866cd0ef0c8c4ddd"}]', 'active', 'ok', '2 Werkzeuge', '2031-01-22T11:00:56.549Z', '2031-01-22T11:00:55.748Z', '2031-01-22T11:00:56.550Z', 'usr_owner'),
('app_15071f87cf144ee3', 'ws_2bf5f231a3d4447e', NULL, 'notiz', 'Notiz', 'http', '{"url":"{tools}","options":{}}', '[{"key":"NOTIZ_TOKEN","label":"Token","location":"header","name":"Authorization","prefix":"Bearer ","optional":true,"secretId":null}]', 'active', 'ok', '1 Werkzeuge', '2031-01-22T11:00:57.027Z', '2031-01-22T11:00:56.677Z', '2031-01-22T11:00:57.027Z', 'usr_owner');

INSERT INTO tools (id, connection_id, name, description, input_schema, annotations, risk, effect, effect_manual, rule, status, schema_hash, first_seen, last_seen) VALUES
('tol_3736d521b265414d', 'app_a7bd1c18b4484cc0', 'API-post-page', 'Create a page', '{"type":"object","properties":{"text":{"type":"string"}}}', '{}', 'write', 'publish', 0, 'default', 'active', '848ed3f3954f4fb4', '2031-01-22T11:00:56.510Z', '2031-01-22T11:00:56.510Z'),
('tol_92fbc273e1064588', 'app_a7bd1c18b4484cc0', 'API-post-search', 'Search by title', '{"type":"object","properties":{"text":{"type":"string"}}}', '{}', 'write', 'publish', 0, 'default', 'active', 'fc489241d654130c', '2031-01-22T11:00:56.510Z', '2031-01-22T11:00:56.510Z'),
('tol_0660f350c1a54cb2', 'app_15071f87cf144ee3', 'send_note', 'Sends a note', '{"type":"object"}', '{}', 'write', 'communicate', 0, 'default', 'active', '16d4e7c09db433bf', '2031-01-22T11:00:57.017Z', '2031-01-22T11:00:57.017Z');

INSERT INTO agent_connections (agent_id, connection_id, scope, created) VALUES
('agt_04059d1ff52f465a', 'app_a7bd1c18b4484cc0', 'all', '2031-01-22T11:00:56.615Z'),
('agt_04059d1ff52f465a', 'app_15071f87cf144ee3', 'all', '2031-01-22T11:00:57.032Z');

INSERT INTO skills (id, workspace_id, slug, name, description, source_type, trust, current_version_id, created, updated, user_id) VALUES
('skl_a4d8d435d20141d2', 'ws_2bf5f231a3d4447e', 'angebot', 'angebot', 'Schreibt Angebote', 'custom', 'markdown_only', 'skv_5d99f1cca3494d3e', '2031-01-22T11:00:43.791Z', '2031-01-22T11:00:43.804Z', 'usr_owner');

INSERT INTO skill_versions (id, skill_id, revision, files, note, author, created) VALUES
('skv_5d99f1cca3494d3e', 'skl_a4d8d435d20141d2', 1, '[{"path":"SKILL.md","content":"---\nname: angebot\ndescription: Schreibt Angebote\n---\nKurz und freundlich.\n","encoding":"utf8"}]', 'Angelegt', 'human', '2031-01-22T11:00:43.804Z');

INSERT INTO devices (id, workspace_id, name, platform, token_hash, created, last_seen, last_route, revoked, user_id) VALUES
('dev_2ae2a114561a47ff', 'ws_2bf5f231a3d4447e', 'Handy', 'ios', 'c0857a2990cf5cf561a6d848fb8b47ade47d23dbb1acbd3642c7b3413bdc9afb', '2031-01-22T11:00:04.163Z', '2031-01-22T11:00:04.178Z', 'direct', NULL, 'usr_bcacd34d3edc4c74'),
('dev_e99d5c1c20aa42e9', 'ws_2bf5f231a3d4447e', 'Handy', 'ios', 'ce0676d51f6a2bf5f73e6fda1823a36300c6990037c05238069a0da803c0e6fb', '2031-01-22T11:00:04.243Z', '2031-01-22T11:01:06.561Z', 'direct', '2031-01-22T11:01:08.332Z', 'usr_18356d1887554aee'),
('dev_47f9b5c2eed84686', 'ws_2bf5f231a3d4447e', 'MacBook', 'mac', '6a25255af0b5bd7b650016e62c92a6eeff4e1e7bb8ff5cacddd2ac1bf9bf6f67', '2031-01-22T11:00:04.311Z', '2031-01-22T11:00:48.647Z', 'direct', NULL, 'usr_owner');

INSERT INTO tasks (id, workspace_id, title, status, agent_id, chat_id, created_from_message, created, updated, description, plan, step, hint, session_ref, finished, system_hash, project_id, delegated_by, requested_by, check_result) VALUES
('tsk_3fbea6c96bfc4a4c', 'ws_2bf5f231a3d4447e', 'Plan', 'done', 'agt_45fe3a2a1cbe4dfa', 'chat_a80bd9a6453040ec', NULL, '2031-01-22T11:00:09.779Z', '2031-01-22T11:00:13.734Z', 'Wie besprochen.

Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.', '[]', NULL, NULL, '62564488-c9ed-49a2-b250-9baeddbcaccd', '2031-01-22T11:00:13.734Z', '38f5aeec6299059d', 'prj_1e28c5e2f2a54aec', 'agt_04059d1ff52f465a', 'usr_owner', 'passed'),
('tsk_c095ff965fb54d66', 'ws_2bf5f231a3d4447e', 'Gehalt', 'waiting', 'agt_45fe3a2a1cbe4dfa', 'chat_8aefb162b56b4bd4', NULL, '2031-01-22T11:00:16.744Z', '2031-01-22T11:00:19.301Z', 'Wie besprochen.

Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.', '[]', 'wartet auf dich', NULL, '7e1f2ad2-7753-4453-b1c6-0939d75ddea7', NULL, '93b92c76bead5b92', 'prj_1e28c5e2f2a54aec', 'agt_04059d1ff52f465a', 'usr_bcacd34d3edc4c74', NULL),
('tsk_4874a3196ca34f16', 'ws_2bf5f231a3d4447e', 'Keller', 'done', 'agt_45fe3a2a1cbe4dfa', 'chat_0243b80a3e894ab1', NULL, '2031-01-22T11:00:22.990Z', '2031-01-22T11:00:26.360Z', 'Wie besprochen.

Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.', '[]', NULL, NULL, '31e159b0-7ca3-4203-bc38-d844dc0344e9', '2031-01-22T11:00:26.360Z', '036790442c02dd19', 'prj_976946d464224789', 'agt_04059d1ff52f465a', 'usr_owner', 'passed'),
('tsk_b1875df06fb44c62', 'ws_2bf5f231a3d4447e', 'Dach', 'done', 'agt_45fe3a2a1cbe4dfa', 'chat_2b0f9f576fd74d0a', NULL, '2031-01-22T11:00:31.160Z', '2031-01-22T11:00:33.615Z', 'Wie besprochen.

Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.', '[]', NULL, NULL, '0207de8e-6500-4bd1-973c-9346991ccaba', '2031-01-22T11:00:33.615Z', 'a95925664cf8f602', 'prj_97ce7a8e5efb4b20', 'agt_04059d1ff52f465a', 'usr_owner', 'passed'),
('tsk_4475d3867ea043c5', 'ws_2bf5f231a3d4447e', 'Bestellung', 'done', 'agt_04059d1ff52f465a', 'chat_eb1bfa9a4a6a46c1', NULL, '2031-01-22T11:00:37.809Z', '2031-01-22T11:00:39.876Z', 'Schreib sie auf.', '[]', NULL, NULL, 'e3ad5eff-ea95-40c0-9605-65725df41661', '2031-01-22T11:00:39.876Z', '5f4a4ba017d658be', 'prj_1e28c5e2f2a54aec', NULL, 'usr_owner', 'passed'),
('tsk_63fa30b888884c09', 'ws_2bf5f231a3d4447e', 'Brief', 'waiting', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, '2031-01-22T11:00:42.111Z', '2031-01-22T11:00:43.954Z', 'Wie besprochen.

Leg die Ergebnisdateien in deinem Auftrag ab (z. B. outputs/) und nenne sie in report_result (files) — Ben braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Ben übernimmt.', '[]', 'wartet auf dich', NULL, '913b4260-503f-4a5b-96ae-01e05904b5a5', NULL, '697f7f84f5f5192f', NULL, 'agt_45fe3a2a1cbe4dfa', 'usr_owner', NULL),
('tsk_c230b7140e5d4d6e', 'ws_2bf5f231a3d4447e', 'Garten', 'waiting', 'agt_45fe3a2a1cbe4dfa', 'chat_abecd2d32c9a40a7', NULL, '2031-01-22T11:00:52.467Z', '2031-01-22T11:00:52.965Z', 'Wie besprochen.

Leg die Ergebnisdateien im Projektordner unter results/ ab und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.', '[]', 'wartet auf den Ordner auf deinem Mac', NULL, NULL, NULL, NULL, 'prj_264ee123b4a04c55', 'agt_04059d1ff52f465a', 'usr_owner', NULL),
('tsk_d16096a7c3564c98', 'ws_2bf5f231a3d4447e', 'Post', 'waiting', 'agt_de522628f05e4212', 'chat_3a9c13abf7384464', NULL, '2031-01-22T11:00:53.962Z', '2031-01-22T11:00:53.980Z', 'Wie besprochen.

Leg die Ergebnisdateien in deinem Auftrag ab (z. B. outputs/) und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.', '[]', 'wartet auf deinen Mac', NULL, NULL, NULL, NULL, NULL, 'agt_04059d1ff52f465a', 'usr_owner', NULL),
('tsk_b7f8d9f5f8b84ec4', 'ws_2bf5f231a3d4447e', 'Halb fertig', 'blocked', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', NULL, '2031-01-22T11:00:54.285Z', '2031-01-22T11:00:55.647Z', 'Wie besprochen.

Leg die Ergebnisdateien in deinem Auftrag ab (z. B. outputs/) und nenne sie in report_result (files) — Paula braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was Paula übernimmt.', '[]', NULL, 'Ohne Ergebnis beendet — sieh dir die letzte Nachricht an und antworte im Chat, um weiterzumachen.', 'cdd4ccf6-eafa-4d1d-84ac-2a0426241fab', NULL, 'd58e8fb0b5bde292', NULL, 'agt_04059d1ff52f465a', 'usr_owner', NULL),
('tsk_40c1e5088857472e', 'ws_2bf5f231a3d4447e', 'Heizung', 'waiting', 'agt_45fe3a2a1cbe4dfa', 'chat_376c7543311042f4', 'msg_8c0ebbc4aee24c9f', '2031-01-22T11:01:10.356Z', '2031-01-22T11:01:12.413Z', 'Vergleich zwei.', '[]', 'wartet auf dich', NULL, 'afe27b89-98d9-414d-b376-e464a7fd3ac5', NULL, 'a4414994b9ca1bc6', NULL, 'agt_04059d1ff52f465a', 'usr_owner', NULL),
('tsk_7ea0172b90fe478a', 'ws_2bf5f231a3d4447e', 'Umzugsliste', 'paused', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', NULL, '2031-01-22T11:01:16.191Z', '2031-01-22T12:00:10.171Z', 'Schreib sie.

Das ist Schritt 1 von 1 im Vorhaben „Umzug“.

Fertig ist das Vorhaben, wenn:
- Alles steht

Liefere dein Ergebnis mit report_result — es wird gegen den Schritt und die Kriterien geprüft.', '[]', NULL, 'Kostengrenze erreicht — geht weiter, sobald wieder Rest da ist und auf der Karte „Weiter“ getippt wird.', '4e7d6f70-c494-45ca-bf23-abea51b27987', NULL, '9abde15cbad62c81', NULL, 'agt_ceo', 'usr_owner', NULL);

INSERT INTO runs (id, agent_id, chat_id, task_id, kind, runtime, status, session_ref, start, ended) VALUES
('run_d0c737b3095d46f8', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', NULL, 'short', 'claude-cli', 'done', '67cb5770-08ab-4860-90f5-308ec085ef0e', '2031-01-22T11:00:06.953Z', '2031-01-22T11:00:07.632Z'),
('run_7d1b5758cb2e4547', 'agt_04059d1ff52f465a', 'chat_275477f77cb74938', NULL, 'short', 'claude-cli', 'done', '8c0744b3-9d4b-43f6-ac5b-ea42604dcbdf', '2031-01-22T11:00:08.094Z', '2031-01-22T11:00:10.050Z'),
('run_9ebcbc00c77e4ea2', 'agt_45fe3a2a1cbe4dfa', 'chat_a80bd9a6453040ec', 'tsk_3fbea6c96bfc4a4c', 'work', 'claude-cli', 'done', '62564488-c9ed-49a2-b250-9baeddbcaccd', '2031-01-22T11:00:10.252Z', '2031-01-22T11:00:13.720Z'),
('run_1855563c61ba4f25', 'agt_04059d1ff52f465a', 'chat_275477f77cb74938', NULL, 'short', 'claude-cli', 'done', '8c0744b3-9d4b-43f6-ac5b-ea42604dcbdf', '2031-01-22T11:00:13.964Z', '2031-01-22T11:00:15.528Z'),
('run_aa2fdd3707f34498', 'agt_04059d1ff52f465a', 'chat_a35e24f57a0746aa', NULL, 'short', 'claude-cli', 'done', '365f17b7-a323-43a3-bd25-38def15800c2', '2031-01-22T11:00:14.240Z', '2031-01-22T11:00:17.394Z'),
('run_80b389e88c1c4ebb', 'agt_45fe3a2a1cbe4dfa', 'chat_8aefb162b56b4bd4', 'tsk_c095ff965fb54d66', 'work', 'claude-cli', 'done', '7e1f2ad2-7753-4453-b1c6-0939d75ddea7', '2031-01-22T11:00:17.263Z', '2031-01-22T11:00:19.264Z'),
('run_dad845452ac64ada', 'agt_04059d1ff52f465a', 'chat_bb34e8081ea94b9a', NULL, 'short', 'claude-cli', 'done', 'df426883-4dc4-4468-a2fc-6e3bd99ca9f7', '2031-01-22T11:00:20.062Z', '2031-01-22T11:00:23.515Z'),
('run_2bc79836aabd4c47', 'agt_45fe3a2a1cbe4dfa', 'chat_0243b80a3e894ab1', 'tsk_4874a3196ca34f16', 'work', 'claude-cli', 'done', '31e159b0-7ca3-4203-bc38-d844dc0344e9', '2031-01-22T11:00:23.945Z', '2031-01-22T11:00:26.346Z'),
('run_63867b07f2fb41e8', 'agt_04059d1ff52f465a', 'chat_24b5c34f06f6430e', NULL, 'short', 'claude-cli', 'done', '2cae0940-831b-441f-b8f6-7dacad5ddd6e', '2031-01-22T11:00:29.987Z', '2031-01-22T11:00:31.556Z'),
('run_902109ac7652425e', 'agt_45fe3a2a1cbe4dfa', 'chat_2b0f9f576fd74d0a', 'tsk_b1875df06fb44c62', 'work', 'claude-cli', 'done', '0207de8e-6500-4bd1-973c-9346991ccaba', '2031-01-22T11:00:31.271Z', '2031-01-22T11:00:33.608Z'),
('run_c3bd8867a9b4405b', 'agt_04059d1ff52f465a', 'chat_eb1bfa9a4a6a46c1', NULL, 'short', 'claude-cli', 'done', '972b532e-5896-4af0-af30-747c41618d72', '2031-01-22T11:00:34.011Z', '2031-01-22T11:00:35.855Z'),
('run_52593ba6b8d44fd5', 'agt_04059d1ff52f465a', 'chat_eb1bfa9a4a6a46c1', NULL, 'short', 'claude-cli', 'done', '972b532e-5896-4af0-af30-747c41618d72', '2031-01-22T11:00:36.081Z', '2031-01-22T11:00:38.144Z'),
('run_74efbe03b9da421a', 'agt_04059d1ff52f465a', 'chat_eb1bfa9a4a6a46c1', 'tsk_4475d3867ea043c5', 'work', 'claude-cli', 'done', 'e3ad5eff-ea95-40c0-9605-65725df41661', '2031-01-22T11:00:37.840Z', '2031-01-22T11:00:39.875Z'),
('run_8a10c403690d43ca', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', NULL, 'short', 'claude-cli', 'done', '67cb5770-08ab-4860-90f5-308ec085ef0e', '2031-01-22T11:00:40.900Z', '2031-01-22T11:00:42.389Z'),
('run_981aa2233fc245e0', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', 'tsk_63fa30b888884c09', 'work', 'claude-cli', 'done', '913b4260-503f-4a5b-96ae-01e05904b5a5', '2031-01-22T11:00:42.205Z', '2031-01-22T11:00:43.871Z'),
('run_65715df970c3424b', 'agt_04059d1ff52f465a', 'chat_cb29cbe90f5a4a51', NULL, 'short', 'claude-cli', 'done', '2042d599-6245-4b02-ac5f-b0a8746f7113', '2031-01-22T11:00:50.851Z', '2031-01-22T11:00:52.889Z'),
('run_8ae3f74af31e4104', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:00:52.548Z', '2031-01-22T11:00:54.083Z'),
('run_1794fc33429b4121', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:00:54.108Z', '2031-01-22T11:00:54.383Z'),
('run_e585614e5dff40dc', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', 'tsk_b7f8d9f5f8b84ec4', 'work', 'claude-cli', 'done', 'cdd4ccf6-eafa-4d1d-84ac-2a0426241fab', '2031-01-22T11:00:54.409Z', '2031-01-22T11:00:55.516Z'),
('run_78def96303a64c7c', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:00:57.217Z', '2031-01-22T11:00:58.861Z'),
('run_5ec42a313f9f4245', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:00:58.883Z', '2031-01-22T11:01:01.379Z'),
('run_deb08cdf11e041bc', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:01:01.396Z', '2031-01-22T11:01:01.515Z'),
('run_b659483d8e444fb3', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:01:01.556Z', '2031-01-22T11:01:01.700Z'),
('run_0fb4784e24224d74', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:01:01.739Z', '2031-01-22T11:01:01.810Z'),
('run_d3308550602b41df', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:01:01.862Z', '2031-01-22T11:01:01.934Z'),
('run_76718efde24d4f80', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:01:01.988Z', '2031-01-22T11:01:02.126Z'),
('run_29f0239740364274', 'agt_ceo', 'chat_ee28ae449cd14987', NULL, 'short', 'claude-cli', 'done', 'b923e953-1cb4-4fc7-8889-c42273e01d1a', '2031-01-22T11:01:02.238Z', '2031-01-22T11:01:04.438Z'),
('run_b54f0e480735484b', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:01:04.367Z', '2031-01-22T11:01:06.432Z'),
('run_0906920802974904', 'agt_04059d1ff52f465a', 'chat_d83df2da16744a86', NULL, 'short', 'claude-cli', 'done', '29a35689-398b-4b3c-944b-26c5b9a0a75d', '2031-01-22T11:01:06.728Z', '2031-01-22T11:01:08.003Z'),
('run_302f4a3a5afe48d1', 'agt_04059d1ff52f465a', 'chat_376c7543311042f4', NULL, 'short', 'claude-cli', 'done', '335600fb-7486-4a34-a69f-80732c92fbc1', '2031-01-22T11:01:09.443Z', '2031-01-22T11:01:10.652Z'),
('run_23f1fb240ced41b0', 'agt_45fe3a2a1cbe4dfa', 'chat_376c7543311042f4', 'tsk_40c1e5088857472e', 'work', 'claude-cli', 'done', 'afe27b89-98d9-414d-b376-e464a7fd3ac5', '2031-01-22T11:01:10.397Z', '2031-01-22T11:01:12.412Z'),
('run_e74d70675e5a43a6', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', NULL, 'short', 'claude-cli', 'done', '67cb5770-08ab-4860-90f5-308ec085ef0e', '2031-01-22T11:01:12.338Z', '2031-01-22T11:01:12.535Z'),
('run_e90f52ef09c94e27', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', NULL, 'short', 'claude-cli', 'done', '0f94b0d8-5590-422d-bdd6-3bc87193e7b5', '2031-01-22T11:01:12.632Z', '2031-01-22T11:01:14.267Z'),
('run_4019344cda934cbd', 'agt_ceo', 'chat_defd7a9475614c1b', NULL, 'short', 'claude-cli', 'done', '4e1ac3d5-19a4-4487-b6af-4c35f5855a4f', '2031-01-22T11:01:14.347Z', '2031-01-22T11:01:16.258Z'),
('run_ce40438ca9ba4a4a', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', 'tsk_7ea0172b90fe478a', 'work', 'claude-cli', 'done', '4e7d6f70-c494-45ca-bf23-abea51b27987', '2031-01-22T11:01:16.300Z', '2031-01-22T11:01:17.847Z'),
('run_32beabbe99fa4930', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', NULL, 'short', 'claude-cli', 'done', '67cb5770-08ab-4860-90f5-308ec085ef0e', '2031-01-22T11:01:17.926Z', '2031-01-22T11:01:18.032Z'),
('run_291f9fd997ef467b', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', NULL, 'short', 'claude-cli', 'running', NULL, '2031-01-22T11:01:18.103Z', NULL);

INSERT INTO costs (id, run_id, agent_id, model, tokens_in, tokens_out, usd, eur, created, cache_read, cache_write, session_ref, usd_raw) VALUES
('cst_76e2fc5f020e4626', 'run_32beabbe99fa4930', 'agt_45fe3a2a1cbe4dfa', 'sonnet', 900000, 90000, 4.05, 3.483, '2031-01-22T11:01:18.031Z', 0, 0, '67cb5770-08ab-4860-90f5-308ec085ef0e', 4.0518);

INSERT INTO steps (id, run_id, task_id, tool, effect, summary, decision, input, created) VALUES
('stp_e76b7d7261144d06', 'run_9ebcbc00c77e4ea2', 'tsk_3fbea6c96bfc4a4c', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:00:10.269Z'),
('stp_8890371b347845a5', 'run_9ebcbc00c77e4ea2', 'tsk_3fbea6c96bfc4a4c', 'Write', 'internal', 'Datei schreiben: plan.md', 'auto', '{"file_path":"outputs/plan.md","content":"# Plan\n"}', '2031-01-22T11:00:12.127Z'),
('stp_614d3a45741b4c81', 'run_9ebcbc00c77e4ea2', 'tsk_3fbea6c96bfc4a4c', 'check', 'internal', 'Vor der Abgabe geprüft — passt.', 'auto', NULL, '2031-01-22T11:00:13.668Z'),
('stp_4728ab6e55a64fbf', 'run_9ebcbc00c77e4ea2', 'tsk_3fbea6c96bfc4a4c', 'result', 'internal', 'Ergebnis geliefert: Plan', 'auto', NULL, '2031-01-22T11:00:13.695Z'),
('stp_08f140c36e2c4c4f', 'run_80b389e88c1c4ebb', 'tsk_c095ff965fb54d66', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:00:17.271Z'),
('stp_e49fb908eb1f4a66', 'run_80b389e88c1c4ebb', 'tsk_c095ff965fb54d66', 'Write', 'internal', 'Datei schreiben: gehalt.md', 'auto', '{"file_path":"gehalt.md","content":"Mias Gehalt\n"}', '2031-01-22T11:00:18.894Z'),
('stp_5e4ba1afcd80435b', 'run_2bc79836aabd4c47', 'tsk_4874a3196ca34f16', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:00:23.995Z'),
('stp_14c4427530054bb8', 'run_2bc79836aabd4c47', 'tsk_4874a3196ca34f16', 'Write', 'internal', 'Datei schreiben: keller.txt', 'auto', '{"file_path":"keller.txt","content":"Keller\n"}', '2031-01-22T11:00:25.550Z'),
('stp_86eefb1c219f4be2', 'run_2bc79836aabd4c47', 'tsk_4874a3196ca34f16', 'check', 'internal', 'Vor der Abgabe geprüft — passt.', 'auto', NULL, '2031-01-22T11:00:26.252Z'),
('stp_984af32c87bf4c3c', 'run_2bc79836aabd4c47', 'tsk_4874a3196ca34f16', 'result', 'internal', 'Ergebnis geliefert: Keller', 'auto', NULL, '2031-01-22T11:00:26.305Z'),
('stp_d564e7728d064971', 'run_902109ac7652425e', 'tsk_b1875df06fb44c62', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:00:31.284Z'),
('stp_c7894a188e2346c0', 'run_902109ac7652425e', 'tsk_b1875df06fb44c62', 'Write', 'internal', 'Datei schreiben: dach.txt', 'auto', '{"file_path":"dach.txt","content":"Dach\n"}', '2031-01-22T11:00:32.353Z'),
('stp_2fdcbc0cfc9a465a', 'run_902109ac7652425e', 'tsk_b1875df06fb44c62', 'check', 'internal', 'Vor der Abgabe geprüft — passt.', 'auto', NULL, '2031-01-22T11:00:33.557Z'),
('stp_683bad2bcfc0457b', 'run_902109ac7652425e', 'tsk_b1875df06fb44c62', 'result', 'internal', 'Ergebnis geliefert: Dach', 'auto', NULL, '2031-01-22T11:00:33.588Z'),
('stp_3e71f738976d4a8e', 'run_74efbe03b9da421a', 'tsk_4475d3867ea043c5', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:00:37.846Z'),
('stp_dad8f54be08146e9', 'run_74efbe03b9da421a', 'tsk_4475d3867ea043c5', 'Write', 'internal', 'Datei schreiben: bestellung.txt', 'auto', '{"file_path":"bestellung.txt","content":"Bestellung\n"}', '2031-01-22T11:00:38.828Z'),
('stp_a824624dbcc94267', 'run_74efbe03b9da421a', 'tsk_4475d3867ea043c5', 'check', 'internal', 'Vor der Abgabe geprüft — passt.', 'auto', NULL, '2031-01-22T11:00:39.821Z'),
('stp_b19dfbbade14476c', 'run_74efbe03b9da421a', 'tsk_4475d3867ea043c5', 'result', 'internal', 'Ergebnis geliefert: Bestellung', 'auto', NULL, '2031-01-22T11:00:39.852Z'),
('stp_620e297f70b94bec', 'run_981aa2233fc245e0', 'tsk_63fa30b888884c09', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:00:42.210Z'),
('stp_2e85409263894687', 'run_981aa2233fc245e0', 'tsk_63fa30b888884c09', 'mcp__claude_ai_Mail__send_email', 'communicate', 'Mail senden an kunde@firma.example — wartet auf Freigabe (Mitteilen)', 'waiting', '{"to":["kunde@firma.example"],"subject":"Angebot","body":"Anbei."}', '2031-01-22T11:00:43.576Z'),
('stp_ffef732c23574b4f', 'run_e585614e5dff40dc', 'tsk_b7f8d9f5f8b84ec4', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:00:54.419Z'),
('stp_d8f98795493e40b2', 'run_23f1fb240ced41b0', 'tsk_40c1e5088857472e', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:01:10.400Z'),
('stp_b82b445824b14eca', 'run_ce40438ca9ba4a4a', 'tsk_7ea0172b90fe478a', 'computer', 'read', 'Docker nicht erreichbar (/nonexistent/docker). Docker starten oder NORV_DOCKER_BIN setzen.', 'auto', NULL, '2031-01-22T11:01:16.308Z');

INSERT INTO approvals (id, run_id, task_id, agent_id, message_id, tool, input, effect, status, consumed, created, chat_id) VALUES
('apr_7d4dae06e3294caf', 'run_981aa2233fc245e0', 'tsk_63fa30b888884c09', 'agt_04059d1ff52f465a', 'msg_deef592826a74eb5', 'mcp__claude_ai_Mail__send_email', '{"to":["kunde@firma.example"],"subject":"Angebot","body":"Anbei."}', 'communicate', 'open', 0, '2031-01-22T11:00:43.568Z', NULL),
('apr_623ca4013d734650', 'run_78def96303a64c7c', NULL, 'agt_04059d1ff52f465a', 'msg_abd368b28efb4c78', 'mcp__apps__notiz__send_note', '{"text":"Hallo"}', 'communicate', 'open', 0, '2031-01-22T11:00:58.709Z', 'chat_1b8eec92c5db456d');

INSERT INTO commitments (id, workspace_id, agent_id, chat_id, text, trigger, task_id, due, status, source, message_id, created, completed) VALUES
('cmt_1d206c4237814511', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_275477f77cb74938', 'Sobald Ben „Plan“ fertig hat: Ich sage Bescheid.', 'task', 'tsk_3fbea6c96bfc4a4c', NULL, 'fulfilled', 'auto', 'msg_c2ced41962c94f08', '2031-01-22T11:00:09.812Z', '2031-01-22T11:00:15.529Z'),
('cmt_9678ea76c7be4ded', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_275477f77cb74938', 'Den Plan verschicken', 'time', NULL, '2031-01-23T11:00:00.000Z', 'open', 'agent', 'msg_ef0f7b8417c94566', '2031-01-22T11:00:15.363Z', NULL),
('cmt_9526db6d0abf4291', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_a35e24f57a0746aa', 'Sobald Ben „Gehalt“ fertig hat: Ich sage Bescheid.', 'task', 'tsk_c095ff965fb54d66', NULL, 'open', 'auto', 'msg_e2231ec79e5e480b', '2031-01-22T11:00:16.773Z', NULL),
('cmt_36a79573cf9b4600', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_bb34e8081ea94b9a', 'Sobald Ben „Keller“ fertig hat: Ich sage Bescheid.', 'task', 'tsk_4874a3196ca34f16', NULL, 'fulfilled', 'auto', 'msg_a78607817a6a4700', '2031-01-22T11:00:23.014Z', '2031-01-22T11:00:28.435Z'),
('cmt_ca41d8f0c4da47e8', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_24b5c34f06f6430e', 'Sobald Ben „Dach“ fertig hat: Ich sage Bescheid.', 'task', 'tsk_b1875df06fb44c62', NULL, 'fulfilled', 'auto', 'msg_29b91f2247ea4fbc', '2031-01-22T11:00:31.205Z', '2031-01-22T11:00:36.216Z'),
('cmt_90565ee72c2c4d0a', 'ws_2bf5f231a3d4447e', 'agt_45fe3a2a1cbe4dfa', 'chat_669ad74784154caa', 'Sobald Paula „Brief“ fertig hat: Ich sage Bescheid.', 'task', 'tsk_63fa30b888884c09', NULL, 'open', 'auto', 'msg_37ce99d45b9842a9', '2031-01-22T11:00:42.167Z', NULL),
('cmt_759e73e259a14f3d', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_cb29cbe90f5a4a51', 'Sobald Ben „Garten“ fertig hat: Ich sage Bescheid.', 'task', 'tsk_c230b7140e5d4d6e', NULL, 'open', 'auto', 'msg_5268e84e8c9c478c', '2031-01-22T11:00:52.481Z', NULL),
('cmt_118162752f634934', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', 'Sobald Emil „Post“ fertig hat: Ich sage Bescheid.', 'task', 'tsk_d16096a7c3564c98', NULL, 'open', 'auto', 'msg_b95c2659d2aa4532', '2031-01-22T11:00:53.969Z', NULL),
('cmt_2a860a4638b6426a', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', 'Sobald Ben „Halb fertig“ fertig hat: Ich sage Bescheid.', 'task', 'tsk_b7f8d9f5f8b84ec4', NULL, 'fulfilled', 'auto', 'msg_56c6ee9fcc4644f6', '2031-01-22T11:00:54.308Z', '2031-01-22T11:00:57.192Z'),
('cmt_e4266faf4c2140e0', 'ws_2bf5f231a3d4447e', 'agt_04059d1ff52f465a', 'chat_1b8eec92c5db456d', 'Nachfassen', 'time', NULL, '2031-01-23T11:00:00.000Z', 'open', 'agent', 'msg_ff93c83253984dff', '2031-01-22T11:01:01.908Z', NULL);

INSERT INTO missions (id, workspace_id, chat_id, message_id, requested_by, goal, criteria, assumptions, budget_eur, deadline_noted, status, failures, extra_cost_eur, created, updated) VALUES
('msn_707f73f40f584f81', 'ws_2bf5f231a3d4447e', 'chat_defd7a9475614c1b', 'msg_01883d1a146a45b3', 'usr_owner', 'Umzug', '["Alles steht"]', '[]', 0, 0, 'waiting', 0, 0, '2031-01-22T11:01:16.063Z', '2031-01-22T12:00:10.174Z');

INSERT INTO mission_steps (id, mission_id, position, title, brief, agent_id, agent_name, depends_on, checkpoint, status, task_id, attempts, reviews_failed, held_prompts, created, updated) VALUES
('mst_f4a018103c8e424a', 'msn_707f73f40f584f81', 0, 'Umzugsliste', 'Schreib sie.', 'agt_45fe3a2a1cbe4dfa', 'Ben', '[]', 0, 'running', 'tsk_7ea0172b90fe478a', 1, 0, '["Antwort auf deine Rückfrage „Welche Größe?“: Klein"]', '2031-01-22T11:01:16.065Z', '2031-01-22T12:00:10.163Z');

INSERT INTO _migrations (version, time) VALUES
(1, '2031-01-22T11:00:01.382Z'),
(2, '2031-01-22T11:00:01.382Z'),
(3, '2031-01-22T11:00:01.382Z'),
(4, '2031-01-22T11:00:01.382Z'),
(5, '2031-01-22T11:00:01.382Z'),
(6, '2031-01-22T11:00:01.382Z'),
(7, '2031-01-22T11:00:01.382Z'),
(8, '2031-01-22T11:00:01.382Z'),
(9, '2031-01-22T11:00:01.382Z'),
(10, '2031-01-22T11:00:01.382Z'),
(11, '2031-01-22T11:00:01.382Z'),
(12, '2031-01-22T11:00:01.382Z'),
(13, '2031-01-22T11:00:01.382Z'),
(14, '2031-01-22T11:00:01.382Z'),
(15, '2031-01-22T11:00:01.382Z'),
(16, '2031-01-22T11:00:01.382Z'),
(17, '2031-01-22T11:00:01.382Z'),
(18, '2031-01-22T11:00:01.382Z'),
(19, '2031-01-22T11:00:01.382Z'),
(20, '2031-01-22T11:00:01.382Z'),
(21, '2031-01-22T11:00:01.382Z'),
(22, '2031-01-22T11:00:01.382Z'),
(23, '2031-01-22T11:00:01.382Z'),
(24, '2031-01-22T11:00:01.382Z'),
(25, '2031-01-22T11:00:01.382Z'),
(26, '2031-01-22T11:00:01.382Z'),
(27, '2031-01-22T11:00:01.382Z'),
(28, '2031-01-22T11:00:01.382Z'),
(29, '2031-01-22T11:00:01.382Z'),
(30, '2031-01-22T11:00:01.382Z'),
(31, '2031-01-22T11:00:01.382Z'),
(32, '2031-01-22T11:00:01.382Z'),
(33, '2031-01-22T11:00:01.382Z'),
(34, '2031-01-22T11:00:01.382Z'),
(35, '2031-01-22T11:00:01.382Z'),
(36, '2031-01-22T11:00:01.382Z'),
(37, '2031-01-22T11:00:01.382Z'),
(38, '2031-01-22T11:00:01.382Z'),
(39, '2031-01-22T11:00:01.382Z'),
(40, '2031-01-22T11:00:01.382Z'),
(41, '2031-01-22T11:00:01.382Z'),
(42, '2031-01-22T11:00:01.382Z'),
(43, '2031-01-22T11:00:01.382Z'),
(44, '2031-01-22T11:00:01.382Z'),
(45, '2031-01-22T11:00:01.382Z'),
(46, '2031-01-22T11:00:01.382Z'),
(47, '2031-01-22T11:00:01.382Z'),
(48, '2031-01-22T11:00:01.382Z'),
(49, '2031-01-22T11:00:01.382Z'),
(50, '2031-01-22T11:00:01.382Z'),
(51, '2031-01-22T11:00:01.382Z'),
(52, '2031-01-22T11:00:01.382Z'),
(53, '2031-01-22T11:00:01.382Z'),
(54, '2031-01-22T11:00:01.382Z'),
(55, '2031-01-22T11:00:01.382Z'),
(56, '2031-01-22T11:00:01.382Z'),
(57, '2031-01-22T11:00:01.382Z'),
(58, '2031-01-22T11:00:01.382Z'),
(59, '2031-01-22T11:00:01.382Z'),
(60, '2031-01-22T11:00:01.382Z'),
(61, '2031-01-22T11:00:01.382Z'),
(62, '2031-01-22T11:00:01.382Z'),
(63, '2031-01-22T11:00:01.382Z'),
(64, '2031-01-22T11:00:01.382Z'),
(65, '2031-01-22T11:00:01.382Z'),
(66, '2031-01-22T11:00:01.382Z'),
(67, '2031-01-22T11:00:01.382Z'),
(68, '2031-01-22T11:00:01.382Z'),
(69, '2031-01-22T11:00:01.382Z'),
(70, '2031-01-22T11:00:01.382Z'),
(71, '2031-01-22T11:00:01.382Z');
