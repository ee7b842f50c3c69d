import type { EnvEntries } from '#services/installation/env-file.ts';

const SECRET_KEY = /(KEY|SECRET|PASSWORD|TOKEN|_SK)$/;
/** The minimal length of masked values. Shorter ones would also match ordinary words. */
const MIN_LENGTH = 6;

/**
 * Masks the secrets of the environment file and logins in addresses. Findings quote outside programs, whose messages
 * may contain their settings.
 */
export function withoutSecrets(text: string, entries: EnvEntries): string {
  const secrets = Object.entries(entries)
    .flatMap(([key, value = '']) => (SECRET_KEY.test(key) ? value : passwordsIn(value)))
    .filter((secret) => secret.length >= MIN_LENGTH);
  // The text may be JSON, in which some characters are escaped.
  return [...secrets, ...secrets.map((secret) => JSON.stringify(secret).slice(1, -1))]
    .sort((a, b) => b.length - a.length)
    .reduce((masked, secret) => masked.replaceAll(secret, '•••'), text)
    .replace(/(:\/\/)[^\s/"]{1,500}@/g, '$1•••@');
}

/** The password of an address such as `rest:https://name:password@host`, as it stands there and decoded. */
function passwordsIn(value: string): string[] {
  // Somebody may have forgotten to encode a slash in the password.
  const login = /:\/\/([^/]*)@/.exec(value)?.[1] ?? /:\/\/(.*)@/.exec(value)?.[1] ?? '';
  const password = login.slice(login.indexOf(':') + 1);
  if (password === login) return [];
  try {
    return [password, decodeURIComponent(password)];
  } catch {
    return [password];
  }
}
