/**
 * Judges the servers of the owner's desktop configuration. The desktop shell reads that file and resolves each command
 * to a full path; the daemon only examines the form of the answer. A faulty server stays in the list with its reason.
 */
import { type Fields, fields, isRecord } from '@norv/shared/json';
import type { AppCommand, McpImportEntry } from '@norv/shared/records/apps';
import { INVISIBLE, visible } from '@norv/shared/text';
import { serverCollection } from '@norv/shared/tools/mcp-config';
import { HttpError } from '#base/http-error.ts';
import { commandLine, hasSecretArg, maskArgs, maskText } from '../access-values.ts';
import { isValidCommandText } from './command-rules.ts';
import { assignedNames, envStarts, isBlockedEnvName, isUnusualEnvName, setsAsWritten } from './env-rules.ts';
import { knownForm } from './launch-forms.ts';
import { fileName } from './names.ts';
import { CODE_RUNNERS, formReview, loaderArgs, runsText, SHELL_RUNNERS } from './review.ts';
import { boundedText, readJson } from './syntax.ts';
import { type CommandTemplate, singleServer } from './templates.ts';

const MAX_IMPORT = 50;

type Offer = Pick<McpImportEntry, 'status' | 'review' | 'template' | 'display'>;

/**
 * One entry per server, with `exists` still false. `resolved` maps a server's name to the full path of its command, to
 * null (not found) or to false (found in an untrusted folder). Throws 400 or 413 only for the text as a whole.
 */
export function readMcpEntries(text: string | null | undefined, resolved?: unknown): McpImportEntry[] {
  const json = boundedText(text);
  if (!json) return [];
  const config = readJson(json);
  if (!isRecord(config)) throw new HttpError(400, 'Erwartet ein JSON-Objekt mit "mcpServers".');

  const resolutions = fields(resolved);
  return Object.entries(serverCollection(config) ?? {})
    .slice(0, MAX_IMPORT)
    .map(([key, server]) =>
      importEntry(key, server, Object.hasOwn(resolutions, key) ? resolutions[key] : undefined),
    );
}

export function importEntry(key: string, server: unknown, resolution: unknown): McpImportEntry {
  try {
    const { status, review, template, display } = toOffer(key, server, resolution);
    return { key, status, reason: null, review, exists: false, template, display };
  } catch (error) {
    const reason = error instanceof HttpError ? error.message : 'Eintrag nicht lesbar.';
    return { key, status: 'blocked', reason, review: null, exists: false, template: null, display: null };
  }
}

/** The full path that will start, the shell's null or false, or the empty text when its answer is unusable. */
function absoluteCommand(command: string, resolution: unknown): string | null | false {
  if (resolution === null || resolution === false) return resolution;
  if (command.startsWith('/')) return command;
  if (typeof resolution !== 'string' || !resolution.startsWith('/') || !isValidCommandText(resolution))
    return '';
  const isNormal = !/\/\/|\/\.\.?(?:\/|$)/.test(resolution);
  return isNormal && fileName(resolution) === fileName(command) ? resolution : '';
}

function refuse(reason: string): never {
  throw new HttpError(400, reason);
}

function toOffer(key: string, server: unknown, resolution: unknown): Offer {
  if (!isRecord(server)) refuse('Kein Server-Eintrag.');
  // A configuration never sets the search path. Leaving it out lets other faults show with their own reason.
  const pathKey = Object.keys(fields(server.env)).find((name) => /^path$/i.test(name));
  const template = singleServer(key, withoutVariable(server, pathKey));
  if (template.kind === 'command') return localOffer(template, resolution, pathKey);
  return { status: 'remote', review: null, template, display: visible(maskText(template.url)) };
}

function withoutVariable(server: Fields, name: string | undefined): Fields {
  const kept = Object.entries(fields(server.env)).filter(([other]) => other !== name);
  return { ...server, env: Object.fromEntries(kept) };
}

function localOffer(template: CommandTemplate, resolution: unknown, pathKey: string | undefined): Offer {
  const { command, args } = template.command;
  const envAnswer = envStarts(command, args, knownForm(command, args).payload);
  if (envAnswer === 'block')
    refuse(
      'Variablen bitte unter "env" eintragen — über den Befehl env gesetzte Variablen kann Norvd nicht prüfen.',
    );
  const assigned = assignedNames(command, args).find((name) => isBlockedEnvName(name) && setsAsWritten(name));
  if (assigned)
    refuse(
      `Ein Argument setzt die Umgebungsvariable „${assigned}“ — die ist nicht erlaubt, auch nicht über env, cross-env oder einen Shell-Befehl.`,
    );

  const launch = { ...template.command, command: requireFullPath(command, resolution, pathKey) };
  const hint = pathKey
    ? `${pathKey} aus der Claude-Konfiguration übernimmt Norvd nicht — der Befehl startet über den vollen Pfad, und beim Start kommt nur sein Ordner vor den PATH (etwa für das node neben npx).`
    : null;
  return {
    status: 'ready',
    review: reviewText(launch, resolution, envAnswer === 'review'),
    template: { ...template, command: launch, hint },
    display: commandLine(launch.command, args),
  };
}

function requireFullPath(command: string, resolution: unknown, pathKey: string | undefined): string {
  // The first word of a command text such as `TOKEN=… npx x` is an access value, so it is masked like an argument.
  const shown = `„${visible(maskArgs([command]).join(''))}“`;
  const isFullPath = command.startsWith('/');
  if (command.includes('/') && !isFullPath)
    refuse(
      `${shown} ist ein relativer Pfad — er hinge vom Arbeitsordner ab. Trag in Claude den vollen Pfad ein.`,
    );

  const path = absoluteCommand(command, resolution);
  if (path) return path;
  if (path === null && isFullPath) refuse(`${shown} gibt es auf diesem Mac nicht.`);
  if (path === null) refuse(`${shown} gibt es auf diesem Mac nicht — auch nicht im PATH deiner Login-Shell.`);
  if (path === false)
    refuse(
      `Der Ordner von ${shown} ist für andere beschreibbar oder gehört nicht dir — daraus übernimmt Norvd keinen Befehl.`,
    );
  if (pathKey)
    refuse(`Umgebungsvariable „${pathKey}“ ist nicht erlaubt, und ohne sie ist ${shown} nicht zu finden.`);
  return refuse(`${shown} hat die Norvd-App nicht zu einem vollen Pfad aufgelöst.`);
}

function reviewText(
  { command, args, env }: AppCommand,
  resolution: unknown,
  mayStartEnv: boolean,
): string | null {
  const words = [command, ...args];
  const unusual = env.map(({ name }) => name).filter(isUnusualEnvName);
  const loaders = loaderArgs(command, args).map(visible);
  const notes = [
    formReview(command, args, resolution),
    mayStartEnv &&
      'Ein Argument „env“ hat Schalter oder NAME= dahinter — startet das Programm damit env, kann Norvd dessen Variablen nicht prüfen. Bitte ansehen.',
    unusual.length > 0 && `Ungewöhnliche Umgebungsvariablen: ${unusual.join(', ')} — bitte ansehen.`,
    loaders.length > 0 &&
      `Argumente, die Code oder Pakete aus einer anderen Quelle laden: ${loaders.join(', ')} — bitte ansehen.`,
    runsText(words, SHELL_RUNNERS) && 'Norvd kann einen Shell-Befehl nicht prüfen — bitte ansehen.',
    runsText(words, CODE_RUNNERS) &&
      'Im Befehl steht Programmcode als Text (etwa python -c oder node -e) — Norvd kann ihn nicht prüfen, bitte ansehen.',
    [...words, ...env.map(({ value }) => value ?? '')].some((text) => INVISIBLE.test(text)) &&
      'Im Befehl stehen Steuer- oder Richtungszeichen, die die Zeile anders aussehen lassen, als sie startet (in der Liste als Zeichencode) — bitte ansehen.',
    hasSecretArg(args) &&
      'Im Befehl steht ein Zugangswert (etwa ein Passwort in einer URL oder nach --token). Er stünde im Klartext in der Verbindung — nimmt der Server ihn auch als Umgebungsvariable, trag ihn dort ein.',
  ];
  return notes.filter(Boolean).join(' ') || null;
}
