/**
 * The German names in data folders of earlier releases, and their current names. These tables are frozen: a later
 * rename must not change them.
 */

/** Maps old names to new ones. */
export type Names = Readonly<Record<string, string>>;
/** Maps old values to new ones, for each field by its new name. */
export type Values = Readonly<Record<string, Names>>;

/**
 * Only fields whose name differs are listed. `computer`, for example, has a value to translate in
 * `AGENT_VALUES` but kept its name, so it has no entry here.
 */
export const AGENT_KEYS: Names = {
  rolle: 'role',
  farbe: 'color',
  abteilung: 'department',
  stufe: 'level',
  budget_eur_monat: 'monthly_budget_eur',
  modell: 'model',
  modell_chat: 'chat_model',
  aufwand: 'effort',
  connectoren: 'connectors',
  ort: 'location',
  befristet_bis: 'limited_until',
  herzschlag: 'heartbeat',
  herzschlag_budget_eur: 'heartbeat_budget_eur',
  auftragsbudget: 'task_budget',
  mein_rechner: 'computer_use',
  rechner_apps: 'computer_use_apps',
  rechner_ordner: 'computer_use_dirs',
  rechner_selbststaendig: 'computer_use_autonomy',
  stimme: 'voice',
};

/**
 * The outer keys are field names after the rename, so a lookup needs the result of `AGENT_KEYS`
 * first: `aufwand: hoch` is found under `effort`, then `hoch`, and gives `high`. Words that stayed
 * the same have no entry, such as `autopilot` for `computer_use_autonomy`.
 */
export const AGENT_VALUES: Values = {
  effort: { niedrig: 'low', mittel: 'medium', hoch: 'high' },
  computer: { keiner: 'none' },
  location: { automatisch: 'auto' },
  heartbeat: { aus: 'off' },
  computer_use: { aus: 'off', sehen: 'see', bedienen: 'operate', voll: 'full' },
  computer_use_autonomy: { vorsichtig: 'careful', selbststaendig: 'independent' },
};

/** Comments that the daemon wrote behind fields, without the `#`. */
export const AGENT_COMMENTS: Names = {
  ' id aus abteilungen.yaml': ' id aus departments.yaml',
  ' für den Chat (null = wie modell)': ' für den Chat (null = wie model)',
  ' niedrig · mittel · hoch': ' low · medium · high',
  ' linux (eigener Desktop mit Browser) · keiner': ' linux (eigener Desktop mit Browser) · none',
  ' server · mac (nur wenn dein Mac verbunden ist) · automatisch (Mac, wenn wach, sonst Server)':
    ' server · mac (nur wenn dein Mac verbunden ist) · auto (Mac, wenn wach, sonst Server)',
  ' aus · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00':
    ' off · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00',
  ' aus · sehen · bedienen · voll — was der Agent auf deinem Rechner darf':
    ' off · see · operate · full — was der Agent auf deinem Rechner darf',
  ' vorsichtig · selbststaendig · autopilot — wie oft der Agent auf deinem Rechner fragt':
    ' careful · independent · autopilot — wie oft der Agent auf deinem Rechner fragt',
};

/**
 * Repeats `stimme` and `modell` from `AGENT_KEYS`, so this table is complete without the other
 * one.
 */
export const VOICE_KEYS: Names = {
  wunsch: 'wish',
  anbieter: 'provider',
  stimme: 'voice',
  modell: 'model',
  ersatz: 'fallback',
};

export const WISH_KEYS: Names = {
  geschlecht: 'gender',
  alter: 'age',
  charakter: 'character',
  sprache: 'language',
};

/**
 * Each field has its own table because one word can have two translations: `mittel` is `middle`
 * for `age` here, but `medium` for `effort` in `AGENT_VALUES`.
 */
export const WISH_VALUES: Values = {
  gender: { weiblich: 'female', maennlich: 'male' },
  age: { jung: 'young', mittel: 'middle', reif: 'mature' },
  character: {
    ruhig: 'calm',
    klar: 'clear',
    energisch: 'energetic',
    sachlich: 'factual',
    freundlich: 'friendly',
    tief: 'deep',
    hell: 'bright',
  },
};

/**
 * `abteilung` and `budget_eur_monat` are translated as for agents, but `stufe_max` becomes
 * `max_level`, while an agent's `stufe` becomes `level`.
 */
export const PROJECT_KEYS: Names = {
  ziel: 'goal',
  leitung: 'lead',
  abteilung: 'department',
  mitglieder: 'members',
  erbt: 'inherits',
  stufe_max: 'max_level',
  budget_eur_monat: 'monthly_budget_eur',
};

/**
 * `status` is not in `PROJECT_KEYS`, because only its values changed: `status: fertig` becomes
 * `status: done`.
 */
export const PROJECT_VALUES: Values = {
  status: { aktiv: 'active', pausiert: 'paused', fertig: 'done', archiviert: 'archived' },
};

/**
 * A key matches only the exact old text, including its leading space. Just the words for values
 * and file names change, and the explanation stays German, as in `AGENT_COMMENTS`.
 */
export const PROJECT_COMMENTS: Names = {
  ' aktiv · pausiert · fertig': ' active · paused · done',
  ' id aus abteilungen.yaml — leer = wie Eltern-Projekt bzw. Leitung':
    ' id aus departments.yaml — leer = wie Eltern-Projekt bzw. Leitung',
};

export const DEPARTMENT_KEYS: Names = { eltern: 'parent' };

/**
 * Unlike the keys of the comment tables, both texts contain the `#`. Two words differ between
 * them: the field `abteilung` and the file name `PROJEKT.md`.
 */
export const DEPARTMENTS_HINT = {
  old: '# Zuordnung: `abteilung: <id>` in AGENT.md bzw. PROJEKT.md.',
  now: '# Zuordnung: `department: <id>` in AGENT.md bzw. PROJECT.md.',
};

/**
 * These names are in camel case, unlike the snake case of agents and projects. `projektId` and
 * `projectId` differ in a single letter, which is easy to overlook.
 */
export const MEMORY_ENTRY_KEYS: Names = {
  ebene: 'scope',
  projektId: 'projectId',
  art: 'kind',
  wichtigkeit: 'importance',
  quelleTyp: 'sourceType',
  quelleRef: 'sourceRef',
  gueltigAb: 'validFrom',
  gueltigBis: 'validUntil',
  ersetztDurch: 'replacedBy',
  abrufe: 'retrievals',
  zuletztAbgerufen: 'lastRetrieved',
  aufgestiegen: 'promoted',
  erstellt: 'created',
};

/**
 * The outer keys are again the new names: `art: zusage` becomes `kind: commitment`.
 */
export const MEMORY_ENTRY_VALUES: Values = {
  scope: { projekt: 'project' },
  kind: {
    fakt: 'fact',
    praeferenz: 'preference',
    entscheidung: 'decision',
    ereignis: 'event',
    zusage: 'commitment',
  },
  sourceType: { nachlese: 'harvest', merken: 'remember' },
};

export const QUESTION_KEYS: Names = { frage: 'question', erwartet: 'expected', bereich: 'area' };

/**
 * `bereich: auftraege` becomes `area: tasks`. `auftraege` and `artefakte` get the same new words
 * as the folders in `WORK_FOLDERS`.
 */
export const QUESTION_VALUES: Values = {
  area: {
    alles: 'all',
    fakten: 'facts',
    auftraege: 'tasks',
    artefakte: 'artifacts',
    projekt: 'project',
  },
};

export const SETUP_CODE_KEYS: Names = { seit: 'since' };
export const UPDATE_KEYS: Names = { kanal: 'channel', geprueft: 'checked' };
/**
 * `aus` is a field here and becomes `output`, but as a value of `heartbeat` it becomes `off`. One
 * table for both fields and values could not hold the two.
 */
export const PRICE_KEYS: Names = { ein: 'input', aus: 'output' };

/** The folders inside each folder `work/<agent>`. */
export const WORK_FOLDERS: Names = {
  auftraege: 'tasks',
  anhaenge: 'attachments',
  artefakte: 'artifacts',
};

/** The folders of a project that lies in the data folder. */
export const PROJECT_FOLDERS: Names = { dateien: 'files', ergebnisse: 'results' };
