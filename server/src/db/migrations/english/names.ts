/** Old to new names of the daemon's own tools, which belong to the MCP server `norv`. */
const NORV_TOOLS: ReadonlyMap<string, string> = new Map([
  ['plan_setzen', 'set_plan'],
  ['schritt', 'report_step'],
  ['ergebnis', 'report_result'],
  ['rueckfrage', 'ask_question'],
  ['freigabe', 'request_approval'],
  ['ankuendigen', 'announce'],
  ['uebernahme_anfordern', 'request_takeover'],
  ['artefakt', 'artifact'],
  ['routine_vorschlagen', 'propose_routine'],
  ['routine_beenden', 'end_routine'],
  ['zeigen', 'show'],
  ['merken', 'remember'],
  ['vergessen', 'forget'],
  ['einstellung_vorschlagen', 'propose_setting'],
  ['uebergeben', 'hand_off'],
  ['auftrag_anlegen', 'create_task'],
  ['zusage', 'commit'],
  ['app_anfragen', 'request_app'],
  ['projekt_vorschlagen', 'propose_project'],
  ['projekt_notiz', 'project_note'],
  ['erinnern', 'recall'],
]);

/** The new name of a tool. Tools of connected apps keep their names. */
export function toolName(name: string): string {
  const [, server, tool = ''] = /^mcp__(rechner|norv)__(.*)$/s.exec(name) ?? [];
  if (server === 'rechner') return `mcp__computer_use__${tool}`;
  const renamed = NORV_TOOLS.get(tool);
  return renamed ? `mcp__norv__${renamed}` : name;
}

/** The new key of a stored grant, which is a tool or `tool|binding`. */
export function grantKey(key: string): string {
  return key.replace(/^[^|]*/, toolName).replace(/^([^|]*\|)ziel:/, '$1target:');
}

/** The new id of a voice provider, or of a voice in the form `provider/voice`. */
export function migrateVoiceProviderRef(reference: string): string {
  return reference.replace(/^openai-kompatibel:/, 'openai-compatible:').replace(/^vorlage:/, 'template:');
}

/** Renames the placeholders in the address, a header or the body of a voice template. */
export function migrateTemplatePlaceholders(text: string): string {
  return text
    .replace(/\{\{\s*stimme\s*\}\}/g, '{{voice}}')
    .replace(/\{\{\s*sprache\s*\}\}/g, '{{language}}')
    .replace(/\{\{\s*modell\s*\}\}/g, '{{model}}');
}

/**
 * The path of a file after the folders inside the data folder were renamed. Paths outside `dataDir` stay unchanged. So
 * do the folders above `dataDir`, and a person's own folders inside it.
 */
export function migratePath(path: string, dataDir: string): string {
  if (!path.startsWith(`${dataDir}/`)) return path;
  const inside = path
    .slice(dataDir.length)
    .replace(/^\/norv\/anhaenge\//, '/norv/attachments/')
    .replace(OLD_WORK_FOLDER, (_, agent: string, folder?: string) =>
      folder ? `/work/${agent}/${WORK_FOLDERS.get(folder)}/` : `/work/${agent}/`,
    );
  return dataDir + inside;
}

const WORK_FOLDERS: ReadonlyMap<string, string> = new Map([
  ['anhaenge', 'attachments'],
  ['artefakte', 'artifacts'],
  ['auftraege', 'tasks'],
]);

const OLD_WORK_FOLDER = /^\/arbeit\/([^/]+)\/(?:(anhaenge|artefakte|auftraege)\/)?/;
