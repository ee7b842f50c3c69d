/**
 * This folder turns configurations of MCP servers into templates for the connect dialog. It only reads text: no
 * command starts, no address is contacted and no file is opened.
 *
 * A paste (this file) passes the hard rules of `command-rules.ts` and `env-rules.ts`, and the person then checks the
 * dialog. The desktop import (`desktop.ts`) takes servers over with one click, so it also applies `launch-forms.ts`
 * and `review.ts`. Templates hold access values in plain text; whatever is shown or stored passes `access-values.ts`.
 *
 * Keep in mind:
 * - Pass a command line, URL or error text of a tool server through `services/apps/access-values.ts` before it is
 *   shown, stored or given to an agent; `scrubHead` bounds the text itself.
 * - The tables in `launch-forms.ts`, `review.ts` and `env-rules.ts` decide what starts on the owner's machine with one
 *   click.
 * - `services/apps/registry/` searches the public registry, for which tests use `test/fakes/services/registry.ts`.
 */

import { type Fields, isRecord } from '@norv/shared/json';
import type { AppTemplate } from '@norv/shared/records/apps';
import { serverCollection } from '@norv/shared/tools/mcp-config';
import { HttpError } from '#base/http-error.ts';
import { fromCommandLine } from './command-line.ts';
import { scalarText } from './command-rules.ts';
import { boundedText, readJson } from './syntax.ts';
import { singleServer, urlTemplate } from './templates.ts';

const MAX_TEMPLATES = 20;

/** Makes templates of a pasted address, configuration block or command line. Throws 400 or 413. */
export function readMcpConfig(pasted: string | null | undefined): AppTemplate[] {
  const text = boundedText(pasted);
  if (!text) throw new HttpError(400, 'Nichts eingefügt.');
  if (/^https?:\/\/\S*$/i.test(text)) return [urlTemplate('', text)];
  if (text.startsWith('{')) return fromJson(readJson(text));
  if (text.startsWith('"')) return fromJson(readJson(`{${text}}`));
  if (isOtherFormat(text)) throw new HttpError(400, OTHER_FORMAT);
  return [fromCommandLine(text)];
}

const OTHER_FORMAT =
  'Dieses Format liest Norvd nicht, etwa eine config.toml von Codex. Füge den Server als JSON-Block ein, als Adresse oder als Befehl in einer Zeile.';

/** Whether the text is a configuration, such as TOML or YAML. As a command line, its access values would be arguments. */
function isOtherFormat(text: string): boolean {
  return (
    text.startsWith('[') || /^[\w.-]+(?:\s+=|:\s)/.test(text) || /\n/.test(text.replace(/\\\r?\n/g, ' '))
  );
}

function fromJson(value: unknown): AppTemplate[] {
  if (!isRecord(value)) throw new HttpError(400, 'Erwartet ein JSON-Objekt, z. B. {"mcpServers": {…}}.');

  const collection = serverCollection(value);
  if (collection) {
    const templates = objectMembers(collection).map(([name, server]) => singleServer(name, server));
    if (templates.length === 0) throw new HttpError(400, 'Keine Server im Block gefunden.');
    return templates.slice(0, MAX_TEMPLATES);
  }
  if (looksLikeServer(value)) return [singleServer(scalarText(value.name) ?? '', value)];

  const servers = objectMembers(value).filter(([, member]) => looksLikeServer(member));
  if (servers.length === 0)
    throw new HttpError(400, 'Keinen MCP-Server erkannt — erwartet "mcpServers", "command" oder "url".');
  return servers.slice(0, MAX_TEMPLATES).map(([name, server]) => singleServer(name, server));
}

function objectMembers(value: Fields): [string, Fields][] {
  return Object.entries(value).filter((entry): entry is [string, Fields] => isRecord(entry[1]));
}

function looksLikeServer(value: Fields): boolean {
  return ['command', 'url', 'serverUrl'].some((key) => Object.hasOwn(value, key));
}
