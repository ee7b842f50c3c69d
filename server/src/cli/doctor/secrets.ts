import type { EnvEntries } from '#services/installation/env-file.ts';

const SECRET_KEY = /(KEY|SECRET|PASSWORD|TOKEN|_SK)$/;
/** The minimal length of masked values. Shorter ones would also match ordinary words. */
const MIN_LENGTH = 6;

/**
 * Masks the secrets of the environment file and logins in addresses. Findings quote outside programs, whose messages
 * may contain their settings.
 */
export function withoutSecrets(text: string, entries: EnvEntries): string {
  const secrets = Object.entries(entries).flatMap(([key, value]) =>
    SECRET_KEY.test(key) && value && value.length >= MIN_LENGTH ? value : [],
  );
  return secrets
    .sort((a, b) => b.length - a.length)
    .reduce((masked, secret) => masked.replaceAll(JSON.stringify(secret).slice(1, -1), '•••'), text)
    .replace(/(:\/\/)[^\s/@"]{1,500}@/g, '$1•••@');
}
