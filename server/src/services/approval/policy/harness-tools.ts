import type { Fields } from '@norv/shared/json';
import { foreignTask, readable, readBlocked, writeBlocked } from './paths.ts';
import type { Classification, ClassificationContext } from './record.ts';
import { baseName, displayText, firstText, shorten, textPreview } from './text.ts';

/** Classifies a call of one of the harness's built-in tools. */
export type Judge = (tool: string, input: Fields, ctx: ClassificationContext) => Classification;

export const HARNESS_TOOLS: ReadonlyMap<string, Judge> = new Map<string, Judge>([
  ['Read', reads],
  ['Glob', reads],
  ['Grep', reads],
  ['LS', reads],
  ['NotebookRead', reads],
  ['Write', writes],
  ['Edit', writes],
  ['MultiEdit', writes],
  ['NotebookEdit', writes],
  [
    'Skill',
    (_tool, input) => ({
      effect: 'read',
      title: `Nutzt Skill: ${shorten(firstText(input, 'skill', 'command', 'name'), 60) || 'unbekannt'}`,
      preview: textPreview(displayText(input.args)),
    }),
  ],
  ['WebSearch', (_tool, { query }) => webLookup('Websuche', query)],
  ['WebFetch', (_tool, { url }) => webLookup('Seite lesen', url)],
  ['TodoWrite', () => ({ effect: 'internal', title: 'Notizen aktualisieren', preview: textPreview('') })],
  ['Bash', shell],
  ['BashOutput', shell],
  ['KillShell', shell],
]);

/** Whether a call of this tool can change files in the place where the harness runs. */
export function mayChangeFiles(tool: string): boolean {
  const judge = HARNESS_TOOLS.get(tool);
  return judge === writes || judge === shell;
}

/** The arguments that contain a path. If several are given, all are checked. */
const PATH_FIELDS = ['file_path', 'notebook_path', 'path'];

function reads(tool: string, input: Fields, ctx: ClassificationContext): Classification {
  const path = firstText(input, ...PATH_FIELDS, 'pattern');
  const reason = readReason(tool, input, ctx);
  return {
    effect: 'read',
    title: `${tool}: ${shorten(path) || 'Arbeitsordner'}`,
    preview: textPreview(path),
    ...(reason === null ? {} : { blocked: reason }),
  };
}

function readReason(tool: string, input: Fields, ctx: ClassificationContext): string | null {
  const pattern = tool === 'Glob' ? displayText(input.pattern) : '';
  const places = [...givenPaths(input), ...globPlaces(pattern, displayText(input.path), ctx)];
  for (const place of places) {
    const foreign = foreignTask(ctx, place);
    if (foreign !== null) return foreign;
  }
  const open = places.every((place) => readable(ctx, place, tool === 'Grep'));
  return open && !leavesFolderLate(pattern) ? null : readBlocked(ctx.readScope);
}

/** The folder before a pattern's first wildcard, if it may be outside the folder in which the search starts. */
function globPlaces(pattern: string, path: string, ctx: ClassificationContext): string[] {
  const [fixed = ''] = pattern.split(/[*?[{]/, 1);
  const folder = fixed.slice(0, fixed.lastIndexOf('/') + 1);
  if (folder.startsWith('/')) return [folder];
  // On the host, a folder in the pattern may be a link.
  const elsewhere = folder.split('/').includes('..') || (ctx.onHost && folder !== '');
  return elsewhere ? [path === '' ? folder : `${path}/${folder}`] : [];
}

/** Whether a pattern leaves its folder with ".." after the first wildcard. Braces can also combine to "..". */
function leavesFolderLate(pattern: string): boolean {
  if (!/[{}]/.test(pattern)) {
    const wildcard = pattern.search(/[*?[]/);
    return wildcard >= 0 && pattern.slice(wildcard).split('/').includes('..');
  }
  return pattern.includes('..') || /[{,/]\.(?=[},/])/.test(pattern) || outsideBraces(pattern).includes('..');
}

function outsideBraces(pattern: string): string {
  let depth = 0;
  let outside = '';
  for (const character of pattern) {
    if (character === '{') depth += 1;
    else if (character === '}') depth -= 1;
    else if (depth <= 0) outside += character;
  }
  return outside;
}

function writes(tool: string, input: Fields, ctx: ClassificationContext): Classification {
  const path = firstText(input, 'file_path', 'notebook_path');
  const reason = givenPaths(input)
    .map((place) => writeBlocked(ctx, place))
    .find((entry) => entry !== null);
  const whole = tool === 'Write';
  return {
    effect: 'internal',
    title: `${whole ? 'Datei schreiben' : 'Datei ändern'}: ${shorten(baseName(path), 60)}`,
    preview: whole
      ? { kind: 'file', path, content: displayText(input.content) }
      : {
          kind: 'file',
          path,
          old: displayText(input.old_string),
          new: firstText(input, 'new_string', 'new_source', 'edits'),
        },
    ...(reason === undefined ? {} : { blocked: reason }),
  };
}

function givenPaths(input: Fields): string[] {
  return PATH_FIELDS.map((name) => displayText(input[name])).filter((path) => path !== '');
}

function webLookup(what: string, value: unknown): Classification {
  const target = displayText(value);
  return { effect: 'read', title: `${what}: ${shorten(target)}`, preview: textPreview(target) };
}

function shell(tool: string, input: Fields, ctx: ClassificationContext): Classification {
  const command = displayText(input.command);
  if (ctx.containerShell) {
    return {
      effect: 'internal',
      title: `Befehl im Computer: ${shorten(command, 60) || tool}`,
      preview: textPreview(command),
      // The permission covers every later command, so it can't be permanent.
      grant: { key: 'Bash', label: 'Befehle im Computer des Agenten', scopes: ['once', 'task'] },
    };
  }
  return {
    effect: 'production',
    title: 'Shell-Befehl',
    preview: textPreview(command),
    blocked:
      'In diesem Lauf gibt es keine Shell: Sie gibt es nur im Computer des Agenten, nicht auf dem Host und nicht in Aufträgen von außen.',
  };
}
