import type { EnvEntries } from '#services/installation/env-file.ts';

const SECRET_KEY = /(KEY|SECRET|PASSWORD|TOKEN|_SK)$/;
/** Shorter values would also blank out ordinary words. */
const MIN_LENGTH = 6;

/**
 * Replaces the secrets of the environment file, and logins in addresses. Findings repeat what outside programs say, and
 * those may repeat their settings.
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
