/** Describes a tool call as a short German phrase that is shown after the agent's name. */
export function toolLabel(name: string, input?: unknown): string {
  // Strips the prefix only if the server's name has no underscore. `mcp__norv__commit` becomes
  // `commit`, `mcp__apps__linear__show` becomes `linear__show`, and `mcp__my_server__show` stays
  // whole, so neither of the last two gets the label of `show`.
  const tool = name.replace(/^mcp__[^_]+__/, '');
  const fields: Record<string, unknown> = typeof input === 'object' && input !== null ? { ...input } : {};
  if (tool === 'artifact_data') {
    // The phrase quotes the input as it came, so callers have to mask it before they show it.
    return `aktualisiert ${typeof fields.name === 'string' && fields.name ? fields.name : 'Daten'}`;
  }
  if (tool === 'artifact') {
    // Comes before the check of `id`, because a reading call can carry an `id` too and would
    // otherwise be shown as a revision.
    if (fields.read) return 'liest das Artefakt';
    return fields.id ? 'überarbeitet die Seite' : 'arbeitet an einer Seite';
  }
  return LABELS.get(tool) ?? 'arbeitet';
}

const LABELS: ReadonlyMap<string, string> = new Map([
  ['artifact_kit', 'arbeitet an einer Seite'],
  ['artifact_team', 'holt Mitwirkende dazu'],
  ['artifact_ask', 'bittet ein anderes Mitglied'],
  ['create_task', 'legt einen Auftrag an'],
  ['recall', 'sucht im Gedächtnis'],
  ['hand_off', 'gibt an einen Kollegen weiter'],
  ['commit', 'merkt sich eine Zusage'],
  ['remember', 'merkt sich etwas'],
  ['forget', 'vergisst etwas'],
  ['propose_setting', 'schlägt eine Einstellung vor'],
  ['propose_rule', 'schlägt eine Regel vor'],
  ['propose_routine', 'schlägt eine Routine vor'],
  ['end_routine', 'beendet eine Routine'],
  ['propose_project', 'schlägt ein Projekt vor'],
  ['request_app', 'fragt eine App an'],
  ['show', 'holt eine Datei'],
  ['Bash', 'führt einen Befehl aus'],
  ['WebSearch', 'sucht im Web'],
  ['WebFetch', 'liest eine Webseite'],
  ['Read', 'liest Dateien'],
  ['read_document', 'liest Dateien'],
  ['Glob', 'liest Dateien'],
  ['Grep', 'liest Dateien'],
  ['Edit', 'schreibt eine Datei'],
  ['Write', 'schreibt eine Datei'],
]);
