/*
 * Turns the packages of a registry entry into one command that starts a package over stdio, or
 * into a German reason why none can be started. Unreadable packages are dropped first, then the
 * order of the launchers picks one, and its name, version, arguments and environment are checked
 * before the command is built. Nothing is run here, and a refusal comes back as a value, not as an
 * exception.
 */
import type { AppCommand } from '@norv/shared/records/apps';
import { cut } from '@norv/shared/text';
import { isSecretName } from '../access-values.ts';
import { ENV_NAME, isBlockedEnvName } from '../import/env-rules.ts';
import { PACKAGE_NAME } from '../import/launch-forms.ts';
import { isPlaceholder } from '../import/templates.ts';
import { type RegistryPackage, registryPackage } from './answer.ts';

export interface PackageCommand {
  command: AppCommand | null;
  /** The reason why no package can be started. Also null when the entry lists no package. */
  reason: string | null;
}

/** The kinds of packages that the daemon starts, the preferred one first. */
const LAUNCHERS = [
  { registryType: 'npm', command: 'npx', options: ['-y'], versionSeparator: '@' },
  { registryType: 'pypi', command: 'uvx', options: [], versionSeparator: '==' },
] as const;

/**
 * Anchored, so that an identifier which merely contains a package name fails.
 */
const IDENTIFIER = new RegExp(`^${PACKAGE_NAME.source}$`);
const VERSION = /^[\w.+-]{1,60}$/;

/** The command that starts one of an entry's packages, or the reason why none can be started. */
export function packageCommand(listed: readonly unknown[]): PackageCommand {
  // An entry that does not parse has no data and disappears here, so it cannot spoil the readable
  // ones.
  const packages = listed.flatMap((entry) => registryPackage.safeParse(entry).data ?? []);
  if (packages.length === 0) return noCommand(listed.length > 0 ? 'Paket-Angaben nicht lesbar.' : null);

  // A package without a transport type counts as stdio.
  const candidates = packages.filter(({ transport }) => !transport?.type || transport.type === 'stdio');
  // The launchers' order beats the list's: if a pypi package is listed before an npm one, npx is
  // still used.
  for (const launcher of LAUNCHERS) {
    const found = candidates.find(({ registryType }) => registryType === launcher.registryType);
    if (found) return launch(found, launcher);
  }
  const types = [...new Set(packages.map(({ registryType }) => registryType))];
  return noCommand(`Nur als ${types.join(', ')}-Paket — Norvd startet npm- und PyPI-Pakete.`);
}

function noCommand(reason: string | null): PackageCommand {
  return { command: null, reason };
}

function launch(entry: RegistryPackage, launcher: (typeof LAUNCHERS)[number]): PackageCommand {
  const { identifier, version } = entry;
  if (!IDENTIFIER.test(identifier) || (version && !VERSION.test(version)))
    return noCommand('Paketname ungültig.');

  const packageArguments = entry.packageArguments ?? [];
  // A required argument with neither value nor default blocks the package. The reason lists it by
  // name, else by type.
  const missing = [...packageArguments, ...(entry.runtimeArguments ?? [])]
    .filter((argument) => argument.isRequired && !preset(argument))
    .map(({ name, type }) => name || type || '?');
  if (missing.length > 0)
    return noCommand(
      `Braucht Start-Argumente (${missing.join(', ')}) — über „Eigene App → Befehl“ eintragen.`,
    );

  const env = variables(entry);
  const blocked = env.find(({ name }) => isBlockedEnvName(name));
  if (blocked) return noCommand(`Braucht die Umgebungsvariable „${blocked.name}“ — die setzt Norvd nicht.`);

  const pinned =
    version && version !== 'latest' ? identifier + launcher.versionSeparator + version : identifier;
  const args = packageArguments.flatMap((argument) => {
    const value = preset(argument);
    if (!value) return [];
    // A named argument becomes two elements: "--port" with the value 80 gives "--port", "80".
    // Without a value, its name is left out too.
    return argument.type === 'named' && argument.name ? [argument.name, value] : [value];
  });
  return {
    command: { command: launcher.command, args: [...launcher.options, pinned, ...args], env },
    reason: null,
  };
}

/**
 * An empty value counts as none and falls through to the default. The result is empty if there is
 * neither.
 */
function preset(input: { value?: string | null; default?: string | null }): string {
  return input.value || input.default || '';
}

function variables(entry: RegistryPackage): AppCommand['env'] {
  const byName = new Map<string, AppCommand['env'][number]>();
  for (const variable of entry.environmentVariables ?? []) {
    const { name, description } = variable;
    // Of two variables with the same name, the first wins. Invalid names are skipped without a
    // reason.
    if (!ENV_NAME.test(name) || byName.has(name)) continue;
    // The entry's flag or the name alone makes a variable secret, and a value that the entry gives
    // for it is then dropped.
    const secret = variable.isSecret || isSecretName(name);
    const value = preset(variable);
    byName.set(name, {
      name,
      value: secret || isPlaceholder(value) ? null : value,
      secret,
      required: variable.isRequired ?? false,
      description: description ? cut(description, 200) : null,
    });
  }
  return [...byName.values()];
}
