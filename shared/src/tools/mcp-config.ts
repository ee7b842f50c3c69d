/** Reads the configuration texts of MCP servers. The daemon and the desktop shell must read them alike. */
import stripJsonComments from 'strip-json-comments';
import { errorText } from '../errors.ts';
import { type Fields, fields, isRecord } from '../json.ts';

/**
 * A configuration text that can't be parsed. The message is German and never quotes the text, which may contain keys.
 */
export class McpConfigError extends Error {
  override readonly name = 'McpConfigError';
}

/** The pattern must match the end of the message, because other messages of the parser quote the text. */
const ERROR_POSITION = / at position (\d+)(?: \(line \d+ column \d+\))?$/;

/** Parses JSON that may have comments and trailing commas. Throws `McpConfigError`. */
export function parseJsonLoose(text: string): unknown {
  const json = stripJsonComments(text, { trailingCommas: true, whitespace: false });
  try {
    return JSON.parse(json);
  } catch (error) {
    const position = ERROR_POSITION.exec(errorText(error))?.[1];
    if (position === undefined) throw new McpConfigError('Kein gültiges JSON.');
    const before = json.slice(0, Number(position));
    const line = before.split('\n').length;
    const column = before.length - before.lastIndexOf('\n');
    throw new McpConfigError(`Kein gültiges JSON (Zeile ${line}, Spalte ${column}).`);
  }
}

/**
 * Returns the servers of a configuration by name, for any of the supported clients. Returns null if it contains no list
 * of servers.
 */
export function serverCollection(value: unknown): Fields | null {
  const config = fields(value);
  const servers = config.mcpServers ?? config.servers ?? fields(config.mcp).servers ?? config.context_servers;
  return isRecord(servers) ? servers : null;
}

/** Splits a text into shell words, without variables, globs or pipes. Throws `McpConfigError` for an open quote. */
export function words(text: string): string[] {
  const result: string[] = [];
  let word: string | null = null;
  let quote: string | null = null;
  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index);
    if (quote === null && /\s/.test(character)) {
      if (word !== null) result.push(word);
      word = null;
      continue;
    }
    word ??= '';
    if (character === quote) quote = null;
    else if (quote === null && (character === '"' || character === "'")) quote = character;
    else if (character === '\\' && quote !== "'" && index + 1 < text.length) word += text.charAt(++index);
    else word += character;
  }
  if (quote !== null) throw new McpConfigError('Anführungszeichen nicht geschlossen.');
  if (word !== null) result.push(word);
  return result;
}
