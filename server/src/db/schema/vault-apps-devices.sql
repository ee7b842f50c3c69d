-- Secrets of the whole workforce (scope `workspace`) or of one person (scope `user`). Their values are in
-- `secret_versions`.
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

-- The encrypted values of secrets.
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

-- Where a secret is used.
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

-- The log of accesses to secrets. It is append-only.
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

-- Connections to apps and tool servers.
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

-- The tools that a connection's server offered when it was last asked.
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
  destructive_lock  INTEGER NOT NULL DEFAULT 0,
  rule_account      TEXT,
  UNIQUE (connection_id, name)
);

CREATE TABLE agent_connections (
  agent_id      TEXT NOT NULL REFERENCES agents(id) ON DELETE CASCADE,
  connection_id TEXT NOT NULL REFERENCES connections(id) ON DELETE CASCADE,
  scope         TEXT NOT NULL DEFAULT 'all' CHECK (scope IN ('read', 'all')),
  created       TEXT NOT NULL,
  PRIMARY KEY (agent_id, connection_id)
);

-- OAuth clients that were registered at authorisation servers.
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

-- The OAuth sign-in of each connection.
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

-- Paired phones, browsers and desktops.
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

-- The latest requests that devices have sent over the relay, so that none is carried out twice.
CREATE TABLE relay_requests (
  nr         INTEGER PRIMARY KEY,
  device_id  TEXT NOT NULL,
  request_id TEXT NOT NULL,
  UNIQUE (device_id, request_id)
);

-- Logins to websites that agents may use; the password lies in the vault.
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
