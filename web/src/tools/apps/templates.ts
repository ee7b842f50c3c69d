/*
 * Turns registry results into app templates and works out how a server wants to be signed in to. A
 * package that runs locally is finished at once, while a server with a URL goes on to
 * withDetectedMode, which asks the API unless the answer is already settled.
 */
import type { AppTemplate, RegistryHit } from '@norv/shared/records/apps';
import { api } from '../../client/api/index.ts';
import { currentMachineName } from '../../widgets/records/machine-name.ts';

/**
 * Creates the template for a custom app from a result of the public registry. Asks the server which kind of
 * authentication it needs.
 */
export async function templateFromHit(hit: RegistryHit): Promise<AppTemplate> {
  // A URL wins over a command: the local branch is taken only if there is no URL.
  const { name, url, command, header } = hit;
  const origin = `Aus dem offiziellen MCP-Registry (${hit.id}).`;
  if (!url && command) {
    const local = `Läuft als lokales Paket auf deinem ${currentMachineName()} (${command.command}).`;
    const advice = hit.repo
      ? 'Community-Eintrag — schau dir das Repo an, bevor du verbindest.'
      : 'Community-Eintrag — prüf, wer dahintersteht.';
    return { name, kind: 'command', command, hint: `${origin} ${local} ${advice}` };
  }
  const hints = [
    origin,
    hit.verified
      ? 'Der Eintrag stammt vom Betreiber dieser Domain.'
      : 'Community-Eintrag — prüf, wer dahintersteht.',
  ];
  if (header?.description) hints.push(`Token: ${header.description}`);
  const template: AppTemplate = {
    name,
    kind: 'url',
    ...(url && { url }),
    mode: 'token',
    header: header && { name: header.name, prefix: header.prefix },
    hint: hints.join(' '),
  };
  // Only a required header settles the mode in advance. With an optional one the server is still
  // asked, and may turn out to use OAuth.
  return withDetectedMode(template, header?.required);
}

/** Determines whether a server needs a token or a sign-in, unless the template already says so. */
export async function withDetectedMode(template: AppTemplate, isTokenRequired = false): Promise<AppTemplate> {
  const { kind, url, token, header, mode = 'token', hint } = template;
  if (kind !== 'url' || !url || isTokenRequired || token) {
    return { ...template, mode: header || isTokenRequired ? 'token' : mode };
  }
  // A failed detection isn't an error for the caller: it counts as nothing found, and the template
  // falls back to token mode.
  const { oauth, open, provider } = await api
    .detect(url)
    .catch(() => ({ oauth: false, open: false, provider: null }));
  const hints = [hint ?? ''];
  if (open) {
    hints.push(
      'Der Server antwortet ohne Anmeldung — ein Token brauchst du nur, wenn der Anbieter es verlangt.',
    );
  } else if (oauth && provider) hints.push(`Anmeldung über ${provider}.`);
  // Trimming removes the gap left by an empty first hint. If there was no hint and nothing was
  // found, the result is null.
  return { ...template, mode: oauth ? 'oauth' : 'token', hint: hints.join(' ').trim() || null };
}
