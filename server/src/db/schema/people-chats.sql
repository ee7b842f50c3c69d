-- The workspace: the daemon keeps exactly one.
CREATE TABLE workspaces (
  id   TEXT PRIMARY KEY,
  name TEXT NOT NULL
);

-- The owner and the members. Rows are never deleted.
CREATE TABLE users (
  id      TEXT PRIMARY KEY,
  name    TEXT,
  role    TEXT NOT NULL CHECK (role IN ('owner', 'member')),
  created TEXT NOT NULL,
  removed TEXT
);

-- An index of the agent files, with the state of each agent.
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

-- What an agent may do on a member's own computer. Without a row, it may do nothing.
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

-- Conversations. Deleting a chat sets `deleted`; its messages stay.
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

-- Messages of all chats. Their costs and tokens are summed from `costs` by `run_id`.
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
  reactions TEXT,
  notice    INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX messages_chat ON messages (chat_id, created);
CREATE INDEX messages_notice ON messages (chat_id, created) WHERE notice > 0;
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

-- Files and voice memos uploaded into a chat.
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

-- The audit log. It is append-only.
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

-- People's wishes about cards, tasks, rounds, chats and missions, stored with what they have changed.
CREATE TABLE wishes (
  -- The id of the record.
  about  TEXT NOT NULL,
  id     TEXT NOT NULL,
  -- When the person wanted this, in epoch milliseconds.
  wanted INTEGER NOT NULL,
  PRIMARY KEY (about, id)
) WITHOUT ROWID;

-- Markers of what people have seen up to a time: a chat, a thread by the id of its first message, or the notices of a
-- chat as `notice:<chat>`. The marker without a place is for chats that have none.
CREATE TABLE seen_markers (
  user_id TEXT NOT NULL,
  place   TEXT NOT NULL,
  until   TEXT NOT NULL,
  PRIMARY KEY (user_id, place)
) WITHOUT ROWID;

-- Settings and small records without a table of their own, under prefixed keys.
CREATE TABLE heartbeat (
  key   TEXT PRIMARY KEY,
  value TEXT,
  time  TEXT NOT NULL
);
