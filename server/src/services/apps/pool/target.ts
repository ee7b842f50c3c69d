/** Builds the target of a connection's MCP client. This is the only place that reads a connection's vault values. */
import { delimiter, dirname, isAbsolute } from 'node:path';
import { memberOf } from '@norv/shared/team/people';
import { commandDir } from '#base/processes/trusted-path.ts';
import type { AccessContext } from '#services/vault/index.ts';
import { isSecretEnv } from '../access-values.ts';
import { type CatalogAppDef, type CatalogOptionDef, catalogApp, optionDefault } from '../catalog/index.ts';
import type { ClientTarget } from '../client/index.ts';
import { inlineSecrets } from '../connections/records.ts';
import type { ConnectionRow, SecretRef } from '../connections/rows.ts';
import { pathOf } from '../connections/secrets.ts';
import type { Apps } from '../index.ts';
import { sameOriginFetch } from './same-origin-fetch.ts';

/** The names and values that options and secrets add to requests or to the environment, by location. */
type Placed = Record<SecretRef['location'], [name: string, value: string][]>;

const LOCATIONS = ['header', 'query', 'env'] as const;

/** Throws with a German message if a required value is missing from the vault, or the command or address is. */
export function buildTarget(apps: Apps, row: ConnectionRow, context: AccessContext): ClientTarget {
  const app = catalogApp(row.appId);
  if (app?.transport.type === 'internal') {
    return { transport: 'internal', server: app.transport.server, auth: apps.tokenSource(row.id) };
  }

  const placed: Placed = { header: [], query: [], env: [] };
  for (const option of app?.options ?? []) placeOption(placed, option, row.config.options?.[option.id]);
  const secrets: string[] = [];
  for (const ref of row.secretRefs) {
    if (!ref.secretId) continue;
    const value = apps.vault.resolve(ref.secretId, { ...context, path: pathOf(ref) });
    if (value !== null) secrets.push(...placeSecret(placed, app, ref, value));
    else if (!ref.optional) throw new Error(`${ref.label} fehlt im Tresor.`);
  }
  if (row.transport === 'stdio') return localTarget(app, row, Object.fromEntries(placed.env), secrets);

  const address = app?.transport.type === 'http' ? app.transport.url : row.config.url;
  if (!address) throw new Error('Keine MCP-URL.');
  const url = new URL(address);
  for (const [name, value] of placed.query) url.searchParams.set(name, value);
  const ownerFetch = secrets.length > 0 ? sameOriginFetch : undefined;
  return {
    transport: 'http',
    url: url.href,
    headers: Object.fromEntries(placed.header),
    auth: row.config.auth === 'oauth' ? apps.tokenSource(row.id) : undefined,
    fetch: memberOf(row.userId) ? apps.memberFetch : ownerFetch,
    secrets: [...secrets, ...inlineSecrets(row)],
  };
}

/**
 * The PATH with which a command given by its full path finds the interpreter beside it, which a daemon that runs as a
 * service would not. A folder that others may write is never added.
 */
export function besideCommand(command: string): { PATH?: string } {
  if (!isAbsolute(command)) return {};
  const join = (...parts: (string | undefined)[]) => ({ PATH: parts.filter(Boolean).join(delimiter) });
  const uid = process.getuid?.();
  // On systems without user ids the owner of the folder cannot be checked. The folder then comes last in the PATH,
  // where it cannot replace other programs.
  if (uid === undefined) return join(process.env.PATH, dirname(command));
  const folder = commandDir(command, uid);
  return folder ? join(folder, process.env.PATH) : {};
}

function placeOption(placed: Placed, option: CatalogOptionDef, setting = optionDefault(option)): void {
  const toggled = setting === true ? (option.value ?? 'true') : '';
  const value = option.kind === 'toggle' ? toggled : String(setting).trim();
  if (!value) return;
  for (const location of LOCATIONS) {
    const name = option[location];
    if (name) placed[location].push([name, value]);
  }
}

/** Returns each form of the value that a server could quote in an error. */
function placeSecret(placed: Placed, app: CatalogAppDef | null, ref: SecretRef, value: string): Set<string> {
  const format = ref.format ?? app?.secrets.find(({ key }) => key === ref.key)?.format;
  const encoded = format === 'basic' ? Buffer.from(value.trim()).toString('base64') : value;
  const sent = (ref.prefix ?? '') + encoded;
  placed[ref.location].push([ref.name, sent]);
  return new Set([value, encoded, sent]);
}

function localTarget(
  app: CatalogAppDef | null,
  row: ConnectionRow,
  env: Record<string, string>,
  secrets: string[],
): ClientTarget {
  if (app?.transport.type === 'stdio') {
    return { transport: 'stdio', command: app.transport.command, args: app.transport.args, env, secrets };
  }
  const own = app ? undefined : row.config.stdio;
  if (!own) throw new Error('Kein Befehl für diesen lokalen Server.');
  // Members see the errors of shared connections, so plain variables that look secret are masked as well.
  const plainSecrets = Object.entries(own.env).flatMap(([name, value]) =>
    value && isSecretEnv(name, value) ? [value] : [],
  );
  return {
    transport: 'stdio',
    command: own.command,
    args: own.args,
    env: { ...own.env, ...env, ...besideCommand(own.command) },
    secrets: [...secrets, ...inlineSecrets(row), ...plainSecrets],
  };
}
