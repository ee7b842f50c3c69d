-- The agents of a round (a chat of type `group`).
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

-- Each agent's own session in a round.
CREATE TABLE group_sessions (
  chat_id     TEXT NOT NULL REFERENCES chats(id),
  agent_id    TEXT NOT NULL REFERENCES agents(id),
  session_ref TEXT,
  system_hash TEXT,
  read_until  TEXT,
  PRIMARY KEY (chat_id, agent_id)
);

-- The passes of rounds. A pass is everything that follows one message of a person until the round rests.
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
  cost_base        REAL NOT NULL DEFAULT 0,
  waits_for_tasks  INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX group_cycles_chat ON group_cycles (chat_id, created);

-- The people of a round besides its owner, who is `chats.user_id`.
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
  project_id    TEXT REFERENCES projects(id),
  waits_for     TEXT,
  requested_by  TEXT
);
CREATE INDEX routines_status ON routines (status, agent_id);

-- Incoming calls of routines' webhooks.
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

-- One row for each time at which a time routine was due.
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

-- Artifacts. Deleting one sets `deleted`; its versions stay.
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

-- Agents that were invited to change an artifact.
CREATE TABLE artifact_members (
  artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
  agent_id    TEXT NOT NULL,
  added       TEXT NOT NULL,
  added_by    TEXT NOT NULL,
  PRIMARY KEY (artifact_id, agent_id)
);

-- The current value of each dataset of a live artifact.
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
  -- Who has filled the dataset: 'people' or a 'webhook'. NULL if agents can produce its value again.
  entered_by  TEXT,
  -- The value for which the triggers were last checked. NULL if that is the current one.
  checked_value TEXT,
  PRIMARY KEY (artifact_id, name)
);
-- Covers all columns that are read without the value, which may be large.
CREATE INDEX artifact_data_state ON artifact_data (artifact_id, name, rev, updated, bytes, app_bound, entered_by);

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

-- The oldest entries of lists whose value in artifact_data has no more room, in the order of `nr`.
CREATE TABLE artifact_older_entries (
  nr          INTEGER PRIMARY KEY,
  artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
  name        TEXT NOT NULL,
  value       TEXT NOT NULL,
  bytes       INTEGER NOT NULL,
  moved       TEXT NOT NULL
);
CREATE INDEX artifact_older_entries_name ON artifact_older_entries (artifact_id, name, nr, bytes, moved);

-- Sources that update a dataset without an agent.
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

-- The state of an artifact's triggers. Their rules are in the artifact's schema.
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
  observed_rule TEXT,
  PRIMARY KEY (artifact_id, name)
);
