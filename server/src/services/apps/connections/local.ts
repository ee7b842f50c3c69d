/**
 * Own local servers: commands that run with the daemon's rights, next to the vault's key and the database. Only the
 * owner may therefore make one, see its variables or change it.
 */

import type { ConnectionEnvVar, McpImportEntry } from '@norv/shared/records/apps';
import { isOwner } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { maskText } from '../access-values.ts';
import { checkCommand } from '../import/command-rules.ts';
import { readMcpEntries } from '../import/desktop.ts';
import type { Apps } from '../index.ts';
import { invalid, readName } from './input.ts';
import { freeName, freeSlug } from './names.ts';
import { commandTarget, targetText } from './records.ts';
import type { ConnectionRow, LocalCommand } from './rows.ts';
import { bindingsSync } from './secrets.ts';
import { buildEnv, checkEnvVars } from './variables.ts';

const AUDITED_COMMAND_MAX = 300;

export function createCommand(
  apps: Apps,
  wishedName: unknown,
  input: { command?: unknown; args?: unknown; env?: unknown },
  by: string,
): ConnectionRow {
  const { store, vault, rows } = apps;
  if (!isOwner(by)) {
    throw new HttpError(
      403,
      'Lokale MCP-Server (Befehle auf dem Rechner von norvd) richtet nur der Besitzer ein.',
    );
  }
  const { command, args } = checkCommand(input);
  const name = freeName(rows, readName(wishedName) || command, by);
  const holder = { userId: by, slug: freeSlug(rows, name), name };
  const list = input.env ?? [];
  if (!Array.isArray(list)) throw invalid('env');
  const variables = checkEnvVars(vault, list, by);

  return store.transaction(() => {
    const { env, secretRefs } = buildEnv(vault, variables, { ...holder, id: null, secretRefs: [] });
    const stdio = { command, args, env };
    const row = rows.insert({ ...holder, appId: null, transport: 'stdio', config: { stdio }, secretRefs });
    bindingsSync(apps, row);
    const target = cut(commandTarget(stdio), AUDITED_COMMAND_MAX);
    store.audit('human', 'app.connected', row.id, { app: 'custom-local', name, command: target });
    return row;
  });
}

/** The variables for the editor: first the plain ones, then the secret ones without their values. */
export function envOf(apps: Apps, connectionId: string, by: string): ConnectionEnvVar[] {
  const { row, stdio } = commandRow(apps, connectionId, by);
  const unbound = { secretId: null, secretName: null, hint: null };
  const refs = row.secretRefs.filter(({ location }) => location === 'env');
  const secrets = apps.vault.labels(refs.flatMap(({ secretId }) => secretId ?? []));
  return [
    ...Object.entries(stdio.env).map(([name, value]) => ({
      name,
      value,
      secret: false,
      ...unbound,
      required: false,
    })),
    ...refs.map(({ name, secretId, optional }) => {
      const secret = secrets.get(secretId ?? '');
      const bound = secret && { secretId: secret.id, secretName: secret.name, hint: secret.hint };
      return { name, value: null, secret: true, ...(bound ?? unbound), required: !optional };
    }),
  ];
}

/** Replaces all variables. The running process ends after its last call. Secrets of removed variables stay in the vault, unbound. */
export function changeEnv(apps: Apps, connectionId: string, list: unknown, by: string): ConnectionEnvVar[] {
  const { store, vault, rows } = apps;
  const { row, stdio } = commandRow(apps, connectionId, by);
  if (!Array.isArray(list)) throw new HttpError(400, 'env muss eine Liste sein.');
  const variables = checkEnvVars(vault, list, by);
  // Refuse plain variables without a value, because they would not be stored. One example is a secret variable that was
  // just changed to a plain one.
  const empty = variables.find(({ secret, value }) => !secret && !value);
  if (empty) throw new HttpError(400, `${empty.name}: Wert fehlt.`);

  const changed = store.transaction(() => {
    const { env, secretRefs } = buildEnv(vault, variables, row);
    const updated = rows.update(row.id, {
      config: { ...row.config, stdio: { ...stdio, env } },
      secretRefs: [...row.secretRefs.filter(({ location }) => location !== 'env'), ...secretRefs],
    });
    bindingsSync(apps, updated);
    store.audit('human', 'app.env_changed', row.id, { variables: variables.map(({ name }) => name) });
    return updated;
  });
  apps.pool.replaceOutdated(changed);
  return envOf(apps, row.id, by);
}

/** The servers of a desktop configuration. One `exists` if the person sees a connection of its name or its target. */
export function claudeEntries(
  { rows }: Apps,
  text: string,
  resolved: unknown,
  userId: string,
): McpImportEntry[] {
  const connections = rows.list(userId);
  const names = new Set(connections.map(({ name }) => name.toLowerCase()));
  const targets = new Set(connections.map(targetText));
  return readMcpEntries(text, resolved).map((entry) => {
    const { command, url } = entry.template ?? {};
    const target = command ? commandTarget(command) : url && maskText(url);
    return { ...entry, exists: names.has(entry.key.toLowerCase()) || (!!target && targets.has(target)) };
  });
}

export function mustBeOwnerForLocal(by: string): void {
  if (isOwner(by)) return;
  throw new HttpError(403, 'Lokale MCP-Server (Befehle auf dem Rechner von norvd) ändert nur der Besitzer.');
}

function commandRow(
  { rows }: Apps,
  connectionId: string,
  by: string,
): { row: ConnectionRow; stdio: LocalCommand } {
  const row = rows.getFor(connectionId, by);
  mustBeOwnerForLocal(by);
  const { stdio } = row.config;
  if (row.appId || !stdio) throw new HttpError(400, 'Variablen gibt es nur bei eigenen lokalen MCP-Servern.');
  return { row, stdio };
}
