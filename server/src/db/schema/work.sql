-- Background tasks. Their costs are summed over their runs.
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
  corrected            INTEGER,
  waits_for            TEXT,
  obstacle             TEXT
);
CREATE INDEX tasks_agent ON tasks (agent_id, updated);
CREATE INDEX tasks_project ON tasks (project_id, updated);
CREATE INDEX tasks_chat ON tasks (chat_id, updated);
CREATE INDEX tasks_status ON tasks (status, updated);
CREATE INDEX tasks_updated ON tasks (updated);

-- One row per run of a harness. Columns ending in _ms hold milliseconds since the epoch.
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

-- Booked costs, with one or more rows per run.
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

-- Tool calls, which are shown in a task's timeline.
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

-- Screenshots of an agent's computer.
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

-- Requested approvals, and actions that a trust rule allowed. Together they are the approval log.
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

-- The approval rules of people, which they manage as sentences.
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

-- Approvals that an agent may use again without asking.
CREATE TABLE agent_grants (
  agent_id TEXT NOT NULL,
  key      TEXT NOT NULL,
  label    TEXT NOT NULL,
  created  TEXT NOT NULL,
  PRIMARY KEY (agent_id, key)
);

-- Promises of agents to report back.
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
  completed    TEXT,
  requested_by TEXT
);
CREATE INDEX commitments_open ON commitments (status, trigger);

-- Finished voice calls.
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

-- The runs of a call's turns.
CREATE TABLE call_runs (
  call_id TEXT NOT NULL,
  run_id  TEXT NOT NULL,
  PRIMARY KEY (call_id, run_id)
);

-- Missions of several steps.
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

-- Everything that waits until its agent can begin. Numbers are never used again.
CREATE TABLE waiting_turns (
  nr        INTEGER PRIMARY KEY AUTOINCREMENT,
  cause     TEXT NOT NULL,
  ref       TEXT NOT NULL,
  agent_id  TEXT,
  chat_id   TEXT NOT NULL,
  text      TEXT,
  chain     TEXT,
  created   TEXT NOT NULL,
  answer_id TEXT,
  starts    INTEGER NOT NULL DEFAULT 0,
  begun     TEXT,
  told      TEXT,
  reason    TEXT
);
CREATE INDEX waiting_turns_chat ON waiting_turns (chat_id);
