/** Makes the template of one server. Every function throws 400 for a server that cannot be connected. */
import { type Fields, fields, listOf } from '@norv/shared/json';
import type { AppCommand, AppTemplate } from '@norv/shared/records/apps';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { parseUrl } from '#base/url.ts';
import { isSecretEnv, isSecretName, maskArgs } from '../access-values.ts';
import { checkCommand, holdsArguments, scalarText } from './command-rules.ts';
import { checkEnvName, invalidVariable } from './env-rules.ts';
import { capitalise, withoutVersion } from './names.ts';
import { readWords } from './syntax.ts';

export type UrlTemplate = AppTemplate & { kind: 'url'; url: string };
export type CommandTemplate = AppTemplate & { kind: 'command'; command: AppCommand };

/** Headers and variables are pairs, because `__proto__` is a valid name. */
type Pairs = readonly (readonly [name: string, value: unknown])[];

const MAX_NAME = 80;
const MAX_DESCRIPTION = 120;

const PLACEHOLDER =
  /^(?:|<[^>]*>|\$?\{[^}]*\}|your[-_ ].*|.*[-_ ]here|x{3,}|(?:sk-)?\.{3}|placeholder|changeme|todo|\*+)$/is;

const SSE_PATH = /\/sse\/?$/;
const SSE_HINT =
  'Die Konfiguration nennt den alten SSE-Transport — Norvd versucht Streamable HTTP (/mcp). Klappt der Test nicht, frag beim Anbieter nach der /mcp-Adresse.';
const PROXY_HINT =
  'Die Konfiguration nutzt mcp-remote — Norvd verbindet sich direkt mit der URL, ohne lokalen Prozess.';

/** Whether a value only stands for one that the person has to fill in, such as `<your-key>`. */
export function isPlaceholder(value: string): boolean {
  return PLACEHOLDER.test(value.trim());
}

/** The template of one server object of a configuration. */
export function singleServer(name: string, server: Fields): UrlTemplate | CommandTemplate {
  const address = server.url ?? server.serverUrl ?? server.httpUrl;
  if (typeof address === 'string' && address) {
    const headers = Object.entries(fields(server.headers));
    return withDropped(urlTemplate(name, address, headers, server.type ?? server.transport), server, [
      'headers',
    ]);
  }

  const text = typeof server.command === 'string' ? server.command.trim() : '';
  if (!text) throw new HttpError(400, `„${name || 'Server'}“: weder "command" noch "url".`);
  const [command = '', ...leadingArgs] = holdsArguments(text) ? readWords(text) : [text];
  const args = listOf(server.args);
  const variables = Object.entries(fields(server.env));
  const template = commandTemplate(name, command, [...leadingArgs, ...args], variables);
  return withDropped(template, server, ['args', 'env']);
}

/** Fields that any server may have, and that change nothing about its connection. */
const COMMON_FIELDS = [
  ...['name', 'description', 'type', 'transport', 'command', 'url', 'serverUrl', 'httpUrl'],
  ...['enabled', 'disabled', 'autoApprove', 'alwaysAllow'],
];

/** Adds a hint that names the fields of the configuration which are not taken over. */
function withDropped<T extends AppTemplate>(template: T, server: Fields, taken: readonly string[]): T {
  const dropped = Object.keys(server).filter((key) => !taken.includes(key) && !COMMON_FIELDS.includes(key));
  if (dropped.length === 0) return template;
  const names = dropped.map((key) => `„${cut(key, MAX_NAME)}“`).join(', ');
  return { ...template, hint: joined(template.hint, `Nicht übernommen: ${names}.`) };
}

function joined(...hints: (string | null | undefined)[]): string | null {
  return hints.filter(Boolean).join(' ') || null;
}

/** The template of a command. A command that only forwards to a remote server becomes that server's address. */
export function commandTemplate(
  name: string,
  command: string,
  args: readonly unknown[],
  variables: Pairs,
): UrlTemplate | CommandTemplate {
  const address = mcpRemote(command, args);
  if (address) {
    const template = urlTemplate(name, address, proxyHeaders(args, variables));
    return { ...template, hint: joined(PROXY_HINT, template.hint) };
  }

  const checked = checkCommand({ command, args });
  return {
    name: cut(name || packageName(checked.args) || checked.command, MAX_NAME),
    kind: 'command',
    command: { ...checked, env: variables.map(([key, value]) => toVariable(key, value)) },
    hint: null,
  };
}

export function urlTemplate(name: string, address: string, headers: Pairs = [], type?: unknown): UrlTemplate {
  const url = parseUrl(address);
  // The message leaves the address out, because it can hold credentials.
  if (!url) throw new HttpError(400, 'URL ungültig.');
  const hasSsePath = SSE_PATH.test(url.pathname);
  if (hasSsePath) url.pathname = url.pathname.replace(SSE_PATH, '/mcp');

  const tokenHeader =
    headers.find(([key]) => /^authorization$/i.test(key)) ?? headers.find(([key]) => isSecretName(key));
  const { prefix, token } = splitToken(scalarText(tokenHeader?.[1]) ?? '');
  const dropped = headers.filter((header) => header !== tokenHeader).map(([key]) => key);

  const hints: string[] = [];
  if (hasSsePath || type === 'sse') hints.push(SSE_HINT);
  if (dropped.length > 0)
    hints.push(
      `Weitere Header (${dropped.join(', ')}) werden nicht übernommen — Norvd sendet einen Token-Header.`,
    );

  return {
    name: cut(name || nameFromUrl(address), MAX_NAME),
    kind: 'url',
    url: url.href,
    mode: tokenHeader ? 'token' : 'oauth',
    header: tokenHeader ? { name: tokenHeader[0], prefix } : null,
    token,
    hint: hints.join(' ') || null,
  };
}

/** A name for a connection from its package: `mcp-server-weather` gives `Weather`, `@acme/mcp` gives `Acme`. */
export function packageName(args: readonly string[]): string | null {
  // The name is shown to agents and audited, so an argument that holds an access value cannot provide it.
  const masked = maskArgs(args);
  const first = args.find((arg, index) => !arg.startsWith('-') && arg === masked[index]);
  if (!first) return null;
  const [bare = ''] = withoutVersion(first).split('==');
  const [, scope, name = bare] = /^@([^/]+)\/(.+)$/.exec(bare) ?? [];
  const rest = name.replace(/^(?:mcp-server-|server-|mcp-)/, '').replace(/-(?:mcp-server|mcp|server)$/, '');
  const isGeneric = !rest || ['mcp', 'server', 'mcp-server'].includes(name);
  return capitalise(isGeneric ? (scope ?? name) : rest);
}

/** A name for a connection from its domain: `mcp.example.com` gives `Example`. */
export function nameFromUrl(url: string): string {
  const host = parseUrl(url)?.hostname ?? '';
  const labels = host.replace(/^(?:www|mcp|api)\./, '').split('.');
  return capitalise(labels.at(-2) || labels[0] || 'App');
}

/** The address behind a command that is a known proxy to a remote server. */
function mcpRemote(command: string, args: readonly unknown[]): string | undefined {
  const texts = args.filter((arg) => typeof arg === 'string');
  const isProxy = (word: string) =>
    word === 'supergateway' || /(?:^|@)mcp-remote(?:@|$)/.test(word.slice(word.lastIndexOf('/') + 1));
  return isProxy(command) || texts.some(isProxy) ? texts.find((arg) => /^https:\/\//i.test(arg)) : undefined;
}

/** The headers after `--header`, with the variables that they name. */
function proxyHeaders(args: readonly unknown[], variables: Pairs): [string, string][] {
  const values = new Map(variables);
  return args.flatMap((arg, index) => {
    const text = args[index - 1] === '--header' && typeof arg === 'string' ? arg : '';
    const [, name = '', value = ''] = /^([^:]+):(.*)$/s.exec(text) ?? [];
    const filled = value.replace(/\$\{(\w+)\}/g, (all, key) => scalarText(values.get(key)) ?? all);
    return name ? [[name.trim(), filled.trim()] satisfies [string, string]] : [];
  });
}

function toVariable(name: string, received: unknown): AppCommand['env'][number] {
  checkEnvName(name);
  const value = scalarText(received);
  if (value === undefined) throw invalidVariable(name);
  const secret = isSecretEnv(name, value);
  if (!isPlaceholder(value)) return { name, value, secret, required: secret, description: null };
  return {
    name,
    value: null,
    secret,
    required: true,
    description: cut(value.trim(), MAX_DESCRIPTION) || null,
  };
}

function splitToken(value: string): { prefix: string; token: string | null } {
  const [lead = '', scheme] = /^\s*(bearer|token|basic)\s/i.exec(value) ?? [];
  const token = value.slice(lead.length).trim();
  return { prefix: scheme ? `${scheme} ` : '', token: isPlaceholder(token) ? null : token };
}
