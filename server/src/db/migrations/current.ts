import { queueForgotten } from './forgotten.ts';
import type { Migration } from './index.ts';
import { repairVoicesCards } from './voices-cards.ts';
import { createWaitingTurns } from './waiting-turns.ts';
import { storeWaits } from './waits.ts';
import { queueWebhookCalls } from './webhook-calls.ts';

/**
 * Reads a field of a message's card. Cards of old releases may be invalid JSON, on which `json_extract` alone would
 * fail.
 */
const card = (field: string) => `CASE WHEN json_valid(card) THEN json_extract(card, '$.${field}') END`;

/** Schema versions 32 and later. */
export const CURRENT: readonly Migration[] = [
  // 32
  'ALTER TABLE projects ADD COLUMN device_id TEXT;',
  // 33
  `ALTER TABLE artifacts ADD COLUMN live INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE artifacts ADD COLUMN schema TEXT;
  ALTER TABLE artifacts ADD COLUMN maintainer_id TEXT;
  ALTER TABLE artifacts ADD COLUMN instructions TEXT NOT NULL DEFAULT '';
  CREATE TABLE artifact_data (
    artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    value TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    rev INTEGER NOT NULL DEFAULT 1,
    origin TEXT NOT NULL,
    actor TEXT,
    updated TEXT NOT NULL,
    PRIMARY KEY (artifact_id, name)
  );
  CREATE TABLE artifact_data_history (
    artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    value TEXT NOT NULL,
    origin TEXT NOT NULL,
    actor TEXT,
    updated TEXT NOT NULL
  );
  CREATE INDEX artifact_data_history_name ON artifact_data_history (artifact_id, name, updated);
  CREATE TABLE artifact_sources (
    id TEXT PRIMARY KEY,
    artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
    dataset TEXT NOT NULL,
    kind TEXT NOT NULL,
    config TEXT NOT NULL DEFAULT '{}',
    every_sec INTEGER,
    status TEXT NOT NULL DEFAULT 'ok',
    last_error TEXT,
    failures INTEGER NOT NULL DEFAULT 0,
    last_run TEXT,
    created TEXT NOT NULL,
    UNIQUE (artifact_id, dataset)
  );`,
  // 34
  'ALTER TABLE artifacts ADD COLUMN pinned INTEGER NOT NULL DEFAULT 0;',
  // 35
  'ALTER TABLE artifacts ADD COLUMN deleted TEXT;',
  // 36
  `ALTER TABLE artifact_versions ADD COLUMN agent_id TEXT;
  CREATE TABLE artifact_members (
    artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
    agent_id TEXT NOT NULL,
    added TEXT NOT NULL,
    added_by TEXT NOT NULL,
    PRIMARY KEY (artifact_id, agent_id)
  );
  UPDATE artifact_versions SET agent_id = (SELECT agent_id FROM artifacts WHERE id = artifact_id)
    WHERE agent_id IS NULL;`,
  // 37
  `CREATE TABLE artifact_triggers (
    artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    state INTEGER,
    last_fired TEXT,
    fired_count INTEGER NOT NULL DEFAULT 0,
    paused INTEGER NOT NULL DEFAULT 0,
    last_skipped TEXT,
    approved_rule TEXT,
    PRIMARY KEY (artifact_id, name)
  );`,
  // 38
  'ALTER TABLE artifact_triggers ADD COLUMN removed TEXT;',
  // 39
  `ALTER TABLE runs ADD COLUMN queued_ms INTEGER;
  ALTER TABLE runs ADD COLUMN spawned_ms INTEGER;
  ALTER TABLE runs ADD COLUMN first_event_ms INTEGER;
  ALTER TABLE runs ADD COLUMN first_text_ms INTEGER;
  ALTER TABLE runs ADD COLUMN warm INTEGER;`,
  // 40
  'ALTER TABLE runs ADD COLUMN ready_ms INTEGER;',
  // 41
  'ALTER TABLE runs ADD COLUMN prompt_ms INTEGER;',
  // 42
  `CREATE TABLE routine_runs (
    id TEXT PRIMARY KEY,
    routine_id TEXT NOT NULL REFERENCES routines(id) ON DELETE CASCADE,
    slot TEXT NOT NULL,
    planned TEXT NOT NULL,
    started TEXT,
    ended TEXT,
    status TEXT NOT NULL
      CHECK (status IN ('pending', 'running', 'ok', 'silent', 'error', 'skipped', 'missed')),
    reason TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    run_id TEXT,
    cost_eur REAL,
    incidental INTEGER NOT NULL DEFAULT 0,
    UNIQUE (routine_id, slot)
  );
  CREATE INDEX routine_runs_recent ON routine_runs (routine_id, planned);`,
  // 43
  "UPDATE skill_versions SET author = 'human' WHERE author = 'pelko';",
  // 44
  `ALTER TABLE chats ADD COLUMN lead_id TEXT REFERENCES agents(id);
  ALTER TABLE chats ADD COLUMN group_limits TEXT;
  ALTER TABLE messages ADD COLUMN mentions TEXT;
  ALTER TABLE messages ADD COLUMN cycle_id TEXT;
  CREATE TABLE group_members (
    chat_id TEXT NOT NULL REFERENCES chats(id),
    agent_id TEXT NOT NULL REFERENCES agents(id),
    role TEXT NOT NULL DEFAULT 'member' CHECK (role IN ('lead', 'member')),
    muted INTEGER NOT NULL DEFAULT 0,
    joined TEXT NOT NULL,
    removed TEXT,
    PRIMARY KEY (chat_id, agent_id)
  );
  CREATE INDEX group_members_agent ON group_members (agent_id);
  CREATE TABLE group_sessions (
    chat_id TEXT NOT NULL REFERENCES chats(id),
    agent_id TEXT NOT NULL REFERENCES agents(id),
    session_ref TEXT,
    system_hash TEXT,
    read_until TEXT,
    PRIMARY KEY (chat_id, agent_id)
  );
  CREATE TABLE group_cycles (
    id TEXT PRIMARY KEY,
    chat_id TEXT NOT NULL REFERENCES chats(id),
    start_message_id TEXT,
    posts INTEGER NOT NULL DEFAULT 0,
    cost_eur REAL NOT NULL DEFAULT 0,
    status TEXT NOT NULL DEFAULT 'running'
      CHECK (status IN ('running', 'idle', 'waiting', 'paused', 'stopped')),
    end_reason TEXT,
    task_ids TEXT,
    created TEXT NOT NULL,
    updated TEXT NOT NULL
  );
  CREATE INDEX group_cycles_chat ON group_cycles (chat_id, created);`,
  // 45
  `ALTER TABLE group_cycles ADD COLUMN post_base INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE group_cycles ADD COLUMN cost_base REAL NOT NULL DEFAULT 0;
  CREATE INDEX messages_cycle ON messages (cycle_id);`,
  // 46: cards that kept German fields when the names became English
  { run: repairVoicesCards },
  // 47
  `ALTER TABLE messages ADD COLUMN thread_id TEXT;
  CREATE INDEX messages_thread ON messages (thread_id);
  CREATE INDEX runs_chat ON runs (chat_id);`,
  // 48
  'ALTER TABLE tasks ADD COLUMN delegated_by TEXT;',
  // 49
  `ALTER TABLE chats ADD COLUMN pinned INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE chats ADD COLUMN archived TEXT;
  ALTER TABLE chats ADD COLUMN purpose TEXT;
  UPDATE chats SET topic = 'Bisheriges Gespräch', topic_ai = 1
    WHERE type = 'norv' AND coalesce(topic, '') = '' AND id IN (SELECT chat_id FROM messages);`,
  // 50
  `CREATE TABLE users (
    id TEXT PRIMARY KEY,
    name TEXT,
    role TEXT NOT NULL CHECK (role IN ('owner', 'member')),
    created TEXT NOT NULL,
    removed TEXT
  );
  ALTER TABLE chats ADD COLUMN user_id TEXT NOT NULL DEFAULT 'usr_owner';
  ALTER TABLE messages ADD COLUMN user_id TEXT;
  ALTER TABLE devices ADD COLUMN user_id TEXT NOT NULL DEFAULT 'usr_owner';
  INSERT INTO users (id, role, created) VALUES ('usr_owner', 'owner', strftime('%Y-%m-%dT%H:%M:%fZ', 'now'));
  UPDATE messages SET user_id = 'usr_owner' WHERE author = 'human';
  CREATE INDEX chats_user ON chats (user_id);`,
  // 51
  'ALTER TABLE skills ADD COLUMN user_id TEXT;',
  // 52
  `ALTER TABLE memory_entries ADD COLUMN user_id TEXT;
  ALTER TABLE memory_entries ADD COLUMN review INTEGER NOT NULL DEFAULT 0;
  UPDATE memory_entries SET user_id = 'usr_owner', review = 1 WHERE user_id IS NULL;`,
  // 53
  `ALTER TABLE tasks ADD COLUMN requested_by TEXT;
  CREATE TABLE group_people (
    chat_id TEXT NOT NULL REFERENCES chats(id),
    user_id TEXT NOT NULL REFERENCES users(id),
    joined TEXT NOT NULL,
    removed TEXT,
    PRIMARY KEY (chat_id, user_id)
  );
  CREATE INDEX group_people_user ON group_people (user_id);
  UPDATE tasks
    SET requested_by = coalesce((SELECT user_id FROM chats WHERE chats.id = tasks.chat_id), 'usr_owner');`,
  // 54
  'ALTER TABLE messages ADD COLUMN reactions TEXT;',
  // 55
  `CREATE TABLE agent_computer_use (
    agent_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    level TEXT NOT NULL DEFAULT 'off',
    apps TEXT NOT NULL DEFAULT '[]',
    dirs TEXT NOT NULL DEFAULT '[]',
    autonomy TEXT NOT NULL DEFAULT 'careful',
    updated TEXT NOT NULL,
    PRIMARY KEY (agent_id, user_id)
  );`,
  // 56: facts may be lessons and come from a review
  `CREATE TABLE memory_entries_new (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    scope TEXT NOT NULL CHECK (scope IN ('norv', 'agent', 'project')),
    agent_id TEXT,
    project_id TEXT,
    kind TEXT NOT NULL
      CHECK (kind IN ('fact', 'preference', 'decision', 'event', 'commitment', 'person', 'lesson')),
    text TEXT NOT NULL,
    importance INTEGER NOT NULL DEFAULT 3,
    source_type TEXT NOT NULL CHECK (source_type IN ('pelko', 'agent', 'harvest', 'remember', 'review')),
    source_ref TEXT,
    chat_id TEXT,
    valid_from TEXT NOT NULL,
    valid_until TEXT,
    replaced_by TEXT,
    retrievals INTEGER NOT NULL DEFAULT 0,
    last_retrieved TEXT,
    retrieval_log TEXT NOT NULL DEFAULT '[]',
    promoted TEXT,
    created TEXT NOT NULL,
    user_id TEXT,
    review INTEGER NOT NULL DEFAULT 0
  );
  INSERT INTO memory_entries_new (
    id, workspace_id, scope, agent_id, project_id, kind, text, importance, source_type, source_ref,
    chat_id, valid_from, valid_until, replaced_by, retrievals, last_retrieved, retrieval_log, promoted,
    created, user_id, review
  ) SELECT
    id, workspace_id, scope, agent_id, project_id, kind, text, importance, source_type, source_ref,
    chat_id, valid_from, valid_until, replaced_by, retrievals, last_retrieved, retrieval_log, promoted,
    created, user_id, review
  FROM memory_entries;
  DROP TABLE memory_entries;
  ALTER TABLE memory_entries_new RENAME TO memory_entries;
  CREATE INDEX memory_entries_valid ON memory_entries (workspace_id, valid_until, created);
  CREATE INDEX memory_entries_lessons ON memory_entries (agent_id, kind, user_id);
  ALTER TABLE tasks ADD COLUMN check_result TEXT;
  ALTER TABLE tasks ADD COLUMN check_note TEXT;
  ALTER TABLE tasks ADD COLUMN learned TEXT;
  ALTER TABLE tasks ADD COLUMN corrected INTEGER;`,
  // 57
  `CREATE TABLE missions (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    chat_id TEXT NOT NULL REFERENCES chats(id),
    message_id TEXT,
    requested_by TEXT NOT NULL,
    goal TEXT NOT NULL,
    criteria TEXT NOT NULL DEFAULT '[]',
    assumptions TEXT NOT NULL DEFAULT '[]',
    rationale TEXT,
    budget_eur REAL NOT NULL,
    deadline TEXT,
    deadline_noted INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL
      CHECK (status IN ('proposed', 'running', 'waiting', 'done', 'stopped', 'rejected', 'superseded')),
    failures INTEGER NOT NULL DEFAULT 0,
    extra_cost_eur REAL NOT NULL DEFAULT 0,
    hint TEXT,
    created TEXT NOT NULL,
    updated TEXT NOT NULL,
    finished TEXT
  );
  CREATE INDEX missions_chat ON missions (chat_id, created);
  CREATE TABLE mission_steps (
    id TEXT PRIMARY KEY,
    mission_id TEXT NOT NULL REFERENCES missions(id),
    position INTEGER NOT NULL,
    title TEXT NOT NULL,
    brief TEXT NOT NULL,
    agent_id TEXT,
    agent_name TEXT NOT NULL,
    depends_on TEXT NOT NULL DEFAULT '[]',
    checkpoint INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL
      CHECK (status IN ('pending', 'running', 'checking', 'checkpoint', 'done', 'failed', 'dropped')),
    task_id TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    reviews_failed INTEGER NOT NULL DEFAULT 0,
    held_prompts TEXT,
    summary TEXT,
    hint TEXT,
    created TEXT NOT NULL,
    updated TEXT NOT NULL
  );
  CREATE INDEX mission_steps_mission ON mission_steps (mission_id, position);
  CREATE INDEX mission_steps_task ON mission_steps (task_id);`,
  // 58
  'ALTER TABLE agents ADD COLUMN mascot TEXT;',
  // 59
  'ALTER TABLE agents ADD COLUMN artifact_review INTEGER NOT NULL DEFAULT 1;',
  // 60: a registration belongs to the owner (no person) or to one member. References are off, so that the
  // sessions keep theirs while the table is replaced
  {
    foreignKeysOff: true,
    run: (db) =>
      db.exec(`
      ALTER TABLE connections ADD COLUMN user_id TEXT;
      UPDATE connections SET user_id = 'usr_owner';
      CREATE TABLE oauth_clients_new (
        id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL REFERENCES workspaces(id),
        user_id TEXT,
        issuer TEXT NOT NULL,
        redirect_uri TEXT NOT NULL,
        client_id TEXT NOT NULL,
        client_secret TEXT,
        auth_method TEXT NOT NULL DEFAULT 'none',
        response TEXT NOT NULL DEFAULT '{}',
        created TEXT NOT NULL
      );
      INSERT INTO oauth_clients_new (
        id, workspace_id, issuer, redirect_uri, client_id, client_secret, auth_method, response, created
      ) SELECT
        id, workspace_id, issuer, redirect_uri, client_id, client_secret, auth_method, response, created
      FROM oauth_clients;
      DROP TABLE oauth_clients;
      ALTER TABLE oauth_clients_new RENAME TO oauth_clients;
      CREATE UNIQUE INDEX oauth_clients_key
        ON oauth_clients (workspace_id, coalesce(user_id, ''), issuer, redirect_uri);
    `),
  },
  // 61
  `ALTER TABLE artifact_data ADD COLUMN app_bound INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE artifact_data_history ADD COLUMN app_bound INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE artifact_sources ADD COLUMN approved_hash TEXT;
  ALTER TABLE artifact_sources ADD COLUMN approved_by TEXT;
  ALTER TABLE artifact_sources ADD COLUMN approved_at TEXT;
  ALTER TABLE artifact_sources ADD COLUMN approved_version INTEGER;
  ALTER TABLE artifact_sources ADD COLUMN last_ok TEXT;`,
  // 62
  `ALTER TABLE agents ADD COLUMN visibility TEXT NOT NULL DEFAULT 'norv';
  ALTER TABLE agents ADD COLUMN owner_user_id TEXT;
  ALTER TABLE agents ADD COLUMN incognito INTEGER NOT NULL DEFAULT 0;`,
  // 63
  `ALTER TABLE approvals ADD COLUMN decided_by TEXT;
  ALTER TABLE approvals ADD COLUMN scope TEXT;
  UPDATE approvals SET decided_by = 'agt_ceo' WHERE message_id IN (
    SELECT id FROM messages
    WHERE ${card('type')} = 'approval' AND ${card('decidedBy.kind')} = 'ceo'
  );`,
  // 64
  `ALTER TABLE approvals ADD COLUMN chat_id TEXT;
  CREATE TABLE approval_rules (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    agent_id TEXT,
    effect TEXT,
    target TEXT,
    action TEXT NOT NULL CHECK (action IN ('ask', 'trust')),
    note TEXT NOT NULL DEFAULT '',
    created TEXT NOT NULL
  );
  CREATE UNIQUE INDEX approval_rules_key
    ON approval_rules (user_id, coalesce(agent_id, ''), coalesce(effect, ''), coalesce(target, ''));`,
  // 65
  `ALTER TABLE secret_accesses ADD COLUMN user_id TEXT;
  CREATE TABLE web_logins (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces(id),
    owner_user_id TEXT NOT NULL,
    domain TEXT NOT NULL,
    extra_hosts TEXT NOT NULL DEFAULT '[]',
    login_url TEXT,
    username TEXT NOT NULL,
    level TEXT NOT NULL CHECK (level IN ('free', 'approval')),
    secret_id TEXT NOT NULL,
    last_used TEXT,
    created TEXT NOT NULL,
    updated TEXT NOT NULL
  );
  CREATE UNIQUE INDEX web_logins_owner_domain ON web_logins (owner_user_id, domain);
  CREATE TABLE web_login_agents (
    login_id TEXT NOT NULL REFERENCES web_logins(id) ON DELETE CASCADE,
    agent_id TEXT NOT NULL,
    created TEXT NOT NULL,
    PRIMARY KEY (login_id, agent_id)
  );
  CREATE INDEX web_login_agents_agent ON web_login_agents (agent_id);`,
  // 66: one index for each list that is read often
  `CREATE INDEX messages_open ON messages (created) WHERE ${card('status')} IN ('open', 'new');
  CREATE INDEX messages_card_task ON messages (${card('taskId')}) WHERE ${card('taskId')} IS NOT NULL;
  CREATE INDEX messages_card_artifact ON messages (${card('artifactId')}) WHERE ${card('artifactId')} IS NOT NULL;
  CREATE INDEX messages_summary ON messages (chat_id, created) WHERE ${card('type')} = 'group-summary';
  CREATE INDEX messages_streaming ON messages (chat_id) WHERE status = 'streaming';
  CREATE INDEX calls_message ON calls (message_id);
  CREATE INDEX costs_created ON costs (created, eur);
  CREATE INDEX runs_chat_kind ON runs (chat_id, kind, start);
  CREATE INDEX runs_running ON runs (chat_id) WHERE status = 'running';
  CREATE INDEX runs_queued ON runs (start) WHERE queued_ms IS NOT NULL;
  CREATE INDEX tasks_chat ON tasks (chat_id, updated);
  CREATE INDEX tasks_status ON tasks (status, updated);
  CREATE INDEX tasks_updated ON tasks (updated);
  CREATE INDEX approvals_chat ON approvals (chat_id, agent_id, tool) WHERE task_id IS NULL;
  CREATE INDEX approvals_decided ON approvals (decided_by, decided);`,
  // 67: approvals from before version 64 get the chat of their card, in which the gate looks for them
  `UPDATE approvals SET chat_id = (SELECT chat_id FROM messages WHERE id = approvals.message_id)
    WHERE chat_id IS NULL AND task_id IS NULL;`,
  // 68: the log of a web login is read without scanning all accesses
  `CREATE INDEX secret_accesses_web_login ON secret_accesses (user_id, path) WHERE consumer_id = 'web-login';`,
  // 69: the vectors of one embedding model, and the cached ones that were not used for longest
  `CREATE INDEX chunk_vectors_model ON chunk_vectors (model_id);
  CREATE INDEX embedding_cache_used ON embedding_cache (last_used);`,
  // 70: every chat turn looks for the agent's live artifacts
  `CREATE INDEX artifacts_live ON artifacts (updated) WHERE live = 1;`,
  // 71: the state of datasets is read without walking through their values
  `CREATE INDEX artifact_data_state ON artifact_data (artifact_id, name, rev, updated, bytes, app_bound);`,
  // 72: requests over the relay that were carried out
  `CREATE TABLE relay_requests (
    nr INTEGER PRIMARY KEY,
    device_id TEXT NOT NULL,
    request_id TEXT NOT NULL,
    UNIQUE (device_id, request_id)
  );`,
  // 73: the schedules that an observer saved, which a person has to approve
  'ALTER TABLE artifact_triggers ADD COLUMN observed_rule TEXT;',
  // 74: what tasks, routines and rounds wait for, which only their texts said before
  { run: storeWaits },
  // 75: what the texts about a locked tool and a project's error were searched for
  `ALTER TABLE tools ADD COLUMN destructive_lock INTEGER NOT NULL DEFAULT 0;
  UPDATE tools SET destructive_lock = 1 WHERE status = 'quarantined' AND quarantine_reason LIKE 'Destruktiv%';
  ALTER TABLE projects ADD COLUMN folder_missing INTEGER NOT NULL DEFAULT 0;
  UPDATE projects SET folder_missing = 1 WHERE config_error LIKE 'Ordner fehlt%';`,
  // 76: the messages that version 0.39 forgot when it was stopped
  { run: queueForgotten },
  // 77: everything that waits for an agent, in one table
  { run: createWaitingTurns },
  // 78: a remembered permission for an app is for the account that is signed in
  `UPDATE OR REPLACE agent_grants
    SET key = key || '|account:' || signed_in.account, label = substr(label || ' (' || signed_in.account || ')', 1, 200)
    FROM (SELECT 'mcp__apps__' || slug || '__' AS tools, account
      FROM connections JOIN oauth_sessions ON connection_id = connections.id WHERE account <> '') AS signed_in
    WHERE substr(key, 1, length(tools)) = tools OR (key LIKE '@%' AND instr(key, '|' || tools) > 0);`,
  // 79: the machines that may have run agents' computers, which nothing recorded
  `INSERT INTO heartbeat (key, value, time) SELECT 'machine:lent:' || id, 'unsure', created FROM devices
    WHERE revoked IS NULL AND platform IN ('mac', 'darwin', 'linux', 'windows', 'win32');`,
  // 80: system lines that people have to read, such as a reminder that can't come on time
  `ALTER TABLE messages ADD COLUMN notice INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX messages_notice ON messages (chat_id, created) WHERE notice > 0;`,
  // 81: whether people or a webhook have ever filled a dataset, since an agent may have written to it later
  `ALTER TABLE artifact_data ADD COLUMN entered_by TEXT;
  DROP INDEX artifact_data_state;
  CREATE INDEX artifact_data_state ON artifact_data (artifact_id, name, rev, updated, bytes, app_bound, entered_by);
  UPDATE artifact_data SET entered_by = CASE
      WHEN spec IS NULL OR spec ->> 'writable' = 'user' THEN 'people'
      WHEN spec ->> 'source' IS NOT NULL THEN NULL
      WHEN EXISTS (SELECT 1 FROM artifact_data_history AS old WHERE old.artifact_id = artifact_data.artifact_id
        AND old.name = artifact_data.name AND old.origin IN ('user', 'page')) THEN 'people'
      WHEN origin = 'webhook' OR hook ->> 'dataset' = name
        OR EXISTS (SELECT 1 FROM artifact_data_history AS old WHERE old.artifact_id = artifact_data.artifact_id
          AND old.name = artifact_data.name AND old.origin = 'webhook') THEN 'webhook'
    END
    FROM (
      SELECT artifact_id AS artifact, artifact_data.name AS dataset,
        CASE WHEN json_valid(schema) THEN schema -> ('$.datasets."' || artifact_data.name || '"') END AS spec,
        (SELECT value FROM heartbeat WHERE key = 'artifact-hook:' || artifact_id AND json_valid(value)) AS hook
      FROM artifact_data JOIN artifacts ON id = artifact_id
    )
    WHERE artifact = artifact_id AND dataset = name;`,
  // 82: the author of skill versions that came from a repository, but looked like a person's own
  `UPDATE skill_versions SET author = 'git' WHERE author = 'human'
    AND (note LIKE 'Importiert aus %' OR note LIKE 'Aktualisiert auf %' OR note = 'Neu importiert')
    AND skill_id IN (SELECT id FROM skills WHERE source_type = 'git');`,
  // 83: who has asked for a promise, which the order of messages told: in a round, the person who wrote last before the
  // answer with the promise. Nobody knew who had asked for a round's routine.
  `ALTER TABLE commitments ADD COLUMN requested_by TEXT;
  ALTER TABLE routines ADD COLUMN requested_by TEXT;
  UPDATE commitments SET requested_by = coalesce(
      (SELECT asked.user_id FROM messages AS card
        JOIN messages AS answer ON answer.id = coalesce((
          SELECT id FROM messages
          WHERE chat_id = card.chat_id AND agent_id = commitments.agent_id AND card IS NULL
            AND (created, rowid) < (card.created, card.rowid)
          ORDER BY created DESC, rowid DESC LIMIT 1
        ), card.id)
        JOIN messages AS asked ON asked.chat_id = commitments.chat_id
          AND (asked.created, asked.rowid) <= (answer.created, answer.rowid)
        WHERE card.id = message_id AND type = 'group' AND asked.author = 'human' AND asked.user_id <> ''
        ORDER BY asked.created DESC, asked.rowid DESC LIMIT 1),
      nullif(chats.user_id, ''),
      'usr_owner'
    )
    FROM chats WHERE chats.id = chat_id AND (type <> 'group' OR message_id IN (SELECT id FROM messages));
  UPDATE routines SET requested_by = coalesce(nullif(chats.user_id, ''), 'usr_owner')
    FROM chats WHERE chats.id = chat_id AND type <> 'group';`,
  // 84: webhook calls wait in the table of everything that waits for an agent
  { run: queueWebhookCalls },
  // 85: the value that triggers know of data that changed while a page did not show them. Before, the webhook's record
  // had the positions of the new entries.
  `ALTER TABLE artifact_data ADD COLUMN checked_value TEXT;
  UPDATE artifact_data SET checked_value = CASE WHEN json_type(artifact_data.value) = 'array'
      THEN (SELECT json_group_array(json(artifact_data.value -> fullkey)) FROM json_each(artifact_data.value) AS entry
        WHERE entry.key < first OR entry.key >= first + entries)
      ELSE 'null' END
    FROM (
      SELECT substr(key, 15) AS artifact, value -> '$.late' ->> 'dataset' AS dataset,
        value -> '$.late' ->> 'first' AS first, value -> '$.late' ->> 'entries' AS entries
      FROM heartbeat WHERE key LIKE 'artifact-hook:%' AND json_valid(value)
    )
    WHERE artifact = artifact_id AND artifact_data.name IN (dataset, '~held:' || dataset)
      AND json_valid(artifact_data.value);`,
  // 86: which wishes of people have arrived. Before, the daemon remembered only the last ones, until it was stopped.
  `CREATE TABLE wishes (
    about TEXT NOT NULL,
    id TEXT NOT NULL,
    wanted INTEGER NOT NULL,
    PRIMARY KEY (about, id)
  ) WITHOUT ROWID;`,
  // 87: what people have seen, which each browser kept for itself. All chats so far count as seen until a browser sends
  // its markers. People who had written in a chat had read its notices.
  `CREATE TABLE seen_markers (
    user_id TEXT NOT NULL,
    place TEXT NOT NULL,
    until TEXT NOT NULL,
    PRIMARY KEY (user_id, place)
  ) WITHOUT ROWID;
  INSERT INTO seen_markers SELECT id, '', newest FROM users, (SELECT max(created) AS newest FROM messages)
    WHERE newest IS NOT NULL AND (role = 'owner' OR id IN (SELECT user_id FROM devices));
  INSERT INTO seen_markers SELECT chats.user_id, 'notice:' || chat_id, max(messages.created)
    FROM messages JOIN chats ON chats.id = chat_id
    WHERE author = 'human' AND task_id IS NULL AND type <> 'group' GROUP BY chat_id;`,
  // 88: what private agents remember is only for their person. Facts from before an agent was made private stayed
  // shared. The facts file is then written anew.
  `UPDATE memory_entries SET user_id = coalesce(owner_user_id, 'usr_owner') FROM agents
    WHERE agents.id = agent_id AND visibility = 'private' AND scope = 'agent' AND user_id IS NULL AND kind <> 'lesson';
  INSERT OR IGNORE INTO heartbeat (key, value, time)
    SELECT 'memory:facts-file-outdated', '', '' WHERE changes() > 0;`,
  // 89: firings of live pages and people's changes there waited beside their triggers until their agent was free. Each
  // changed dataset can have another agent.
  `INSERT INTO waiting_turns (cause, ref, chat_id, text, created)
    SELECT 'trigger', artifact_id, chat_id,
      json_object('rule', name, 'reasons', pending -> '$.reasons', 'base', pending -> '$.base', 'extra', extra.value,
        'after', coalesce(last_fired, ''), 'until', now),
      now
    FROM artifact_triggers JOIN artifacts ON artifacts.id = artifact_id
      JOIN (SELECT strftime('%Y-%m-%dT%H:%M:%fZ', 'now') AS now)
      LEFT JOIN json_each(pending, '$.extras') AS extra
    WHERE json_valid(pending) AND name <> '~edits';
  INSERT INTO waiting_turns (cause, ref, chat_id, text, created)
    SELECT 'artifact', artifact_id, chat_id, json_object('edits', json_object(edit.key, edit.value), 'until', now), now
    FROM artifact_triggers JOIN artifacts ON artifacts.id = artifact_id
      JOIN (SELECT strftime('%Y-%m-%dT%H:%M:%fZ', 'now') AS now)
      JOIN json_each(pending) AS edit
    WHERE json_valid(pending) AND name = '~edits';
  DELETE FROM artifact_triggers WHERE name = '~edits';
  ALTER TABLE artifact_triggers DROP COLUMN pending;`,
  // 90: a fact in an agent's memory has no owner of its own, so it always has the agent's readers. A private agent's
  // person keeps what was taken from their conversations.
  `UPDATE memory_entries SET user_id = NULL FROM agents
    WHERE agents.id = agent_id AND visibility = 'private' AND owner_user_id = user_id
      AND scope = 'agent' AND source_type = 'remember';`,
  // 91: the oldest entries of full lists belong to their list. Before, they were a dataset of their own, which stayed
  // behind when the list was held (`~held:`) or deleted.
  `CREATE TABLE artifact_older_entries (
    nr INTEGER PRIMARY KEY,
    artifact_id TEXT NOT NULL REFERENCES artifacts(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    value TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    moved TEXT NOT NULL
  );
  CREATE INDEX artifact_older_entries_name ON artifact_older_entries (artifact_id, name, nr, bytes, moved);
  INSERT INTO artifact_data (artifact_id, name, value, bytes, rev, origin, actor, updated, app_bound, entered_by)
    SELECT artifact_id, substr(name, 8), '[]', 2, rev, origin, actor, updated, app_bound, entered_by
    FROM artifact_data AS older
    WHERE name LIKE '~older:%' AND NOT EXISTS (SELECT 1 FROM artifact_data AS list
      WHERE list.artifact_id = older.artifact_id AND list.name IN (substr(older.name, 8), '~held:' || substr(older.name, 8)));
  CREATE TEMP TABLE older_lists AS
    SELECT older.artifact_id, older.name, max(list.name) AS list, older.value, older.updated, older.app_bound
    FROM artifact_data AS older JOIN artifact_data AS list ON list.artifact_id = older.artifact_id
      AND list.name IN (substr(older.name, 8), '~held:' || substr(older.name, 8))
    WHERE older.name LIKE '~older:%' GROUP BY older.artifact_id, older.name;
  INSERT INTO artifact_older_entries (artifact_id, name, value, bytes, moved)
    SELECT artifact_id, list, text, octet_length(text), updated FROM (
      SELECT artifact_id, list, updated, CASE entry.type WHEN 'true' THEN 'true' WHEN 'false' THEN 'false'
          WHEN 'null' THEN 'null' WHEN 'text' THEN json_quote(entry.value) ELSE CAST(entry.value AS TEXT) END AS text
      FROM older_lists, json_each(iif(json_valid(older_lists.value), older_lists.value, '[]')) AS entry
      ORDER BY artifact_id, list, entry.key
    );
  UPDATE artifact_data SET app_bound = 1
    FROM older_lists WHERE older_lists.artifact_id = artifact_data.artifact_id AND list = artifact_data.name
      AND older_lists.app_bound = 1;
  DELETE FROM artifact_data WHERE name LIKE '~older:%';
  DROP TABLE older_lists;`,
  // 92: the lists show notices about tasks. Earlier ones were left out, and most say why a task was blocked then.
  'UPDATE messages SET notice = 3 WHERE notice = 1 AND task_id IS NOT NULL;',
  // 93: the account for which a tool may always run. Until now, this held for each account that signed in.
  `ALTER TABLE tools ADD COLUMN rule_account TEXT;
  UPDATE tools SET rule_account = coalesce(account, signed_in)
    FROM oauth_sessions WHERE oauth_sessions.connection_id = tools.connection_id AND rule = 'allow';`,
];
