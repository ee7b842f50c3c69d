/**
 * Reads which tool servers the owner has configured in the assistant Claude Desktop on this Mac. The daemon on the
 * same Mac then offers to connect them, so their commands are resolved as this app would start them.
 */
import { accessSync, closeSync, constants, fstatSync, openSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { trustedCommand } from '@norv/server/base/processes/trusted-path';
import { errorCode } from '@norv/shared/errors';
import type { ClaudeMcpConfig } from '@norv/shared/installation/desktop-bridge';
import { fields, textOf } from '@norv/shared/json';
import { McpConfigError, parseJsonLoose, serverCollection, words } from '@norv/shared/tools/mcp-config';
import { folders } from '../children/search-path.ts';

export const CLAUDE_CONFIG_MAX_BYTES = 100_000;

class TooLargeError extends Error {}

/** The path of a command; false if it exists only where other users could replace it, null if there is none. */
type Resolved = string | false | null;

export function claudeDesktopConfigPath(home: string): string {
  return join(home, 'Library/Application Support/Claude/claude_desktop_config.json');
}

/**
 * Reads the configuration. Never throws: the result describes a problem with the file. `pathEnv` is the app's search
 * path.
 */
export function readClaudeDesktopConfig({
  home,
  pathEnv,
  uid = process.getuid?.() ?? -1,
}: {
  home: string;
  pathEnv: string | undefined;
  uid?: number;
}): ClaudeMcpConfig {
  const path = claudeDesktopConfigPath(home);
  try {
    const text = readSmallFile(path);
    if (text === null) return { path, text: null, resolved: {}, error: null };
    const mcpServers = serverCollection(parseJsonLoose(text)) ?? {};
    const resolved = Object.entries(mcpServers).flatMap(([name, server]) => {
      const found = resolveCommand(fields(server), folders(pathEnv), uid);
      return found === undefined ? [] : [[name, found]];
    });
    return {
      path,
      text: JSON.stringify({ mcpServers }),
      resolved: Object.fromEntries(resolved),
      error: null,
    };
  } catch (error) {
    return { path, text: null, resolved: {}, error: failureText(error) };
  }
}

/** The first word of a command line. An absolute path is one word, whatever it contains. */
function commandWord(command: unknown): string | null {
  const text = typeof command === 'string' ? command.trim() : '';
  if (text.startsWith('/') || !/\s/.test(text)) return text || null;
  try {
    return words(text)[0] || null;
  } catch {
    return null;
  }
}

function executableAt(path: string, uid: number): Resolved {
  try {
    if (!statSync(path).isFile()) return null;
    accessSync(path, constants.X_OK);
  } catch {
    return null;
  }
  return trustedCommand(path, uid) ? path : false;
}

/**
 * Finds the first trusted file of that name. Relative folders are skipped, because they depend on where a program
 * starts.
 */
function findExecutable(name: string, searched: readonly string[], uid: number): Resolved {
  let found: Resolved = null;
  for (const folder of searched) {
    if (!folder.startsWith('/')) continue;
    const candidate = executableAt(join(folder, name), uid);
    if (candidate) return candidate;
    if (candidate === false) found = false;
  }
  return found;
}

/** Resolves a server's command. Undefined if there is none, or if it depends on the folder in which it starts. */
function resolveCommand(
  { command, env }: { command?: unknown; env?: unknown },
  appFolders: readonly string[],
  uid: number,
): Resolved | undefined {
  const word = commandWord(command);
  if (word?.startsWith('/')) return executableAt(word, uid);
  if (!word || word.includes('/')) return undefined;
  const own = Object.entries(fields(env)).find(([name]) => name.toUpperCase() === 'PATH')?.[1];
  return findExecutable(word, [...folders(textOf(own)), ...appFolders], uid);
}

/** Reads a small file; null if there is none. */
function readSmallFile(path: string): string | null {
  let file: number;
  try {
    if (!statSync(path).isFile()) return null;
    file = openSync(path, 'r');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
  try {
    if (fstatSync(file).size > CLAUDE_CONFIG_MAX_BYTES) throw new TooLargeError();
    return readFileSync(file, 'utf8');
  } finally {
    closeSync(file);
  }
}

function failureText(error: unknown): string {
  if (error instanceof TooLargeError) return 'Die Claude-Konfiguration ist zu groß.';
  if (error instanceof McpConfigError) return `Die Claude-Konfiguration: ${error.message}`;
  return `Die Claude-Konfiguration: nicht lesbar (${errorCode(error) ?? 'Fehler'})`;
}
