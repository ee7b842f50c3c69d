/** Connects the daemon to Claude with the token of a subscription, which is stored in the vault. */
import { CLAUDE_TOKEN, CLAUDE_TOKEN_PREFIX } from '@norv/shared/claude-token';
import { errorText } from '@norv/shared/errors';
import { helpLink } from '#services/installation/help-codes.ts';
import type { Installation } from '#services/installation/record.ts';
import { Api } from '../api.ts';
import { gray, safeLine } from '../output.ts';
import { askSecret, note, say, wait } from './dialog.ts';

const CHECK_MS = 120_000;
const HELP = helpLink('D301');
const HINT = `Auf deinem Mac/PC \`claude setup-token\` ausführen und das Token hier einfügen (Claude-Abo).
Alternativ später in der App: Einstellungen › Modelle & Anmeldung › Claude.`;

/**
 * The result of the setup. `present`: there already was a login, and no new token was given. `skipped`: there is still
 * none.
 */
export type ClaudeResult = 'present' | 'connected' | 'error' | 'skipped';

/**
 * Stores a Claude token. Never throws. `given` is the token from the command line. With `yes`, the person is not asked
 * for one.
 */
export async function connectClaude(
  installation: Installation,
  given: string | undefined,
  yes: boolean,
): Promise<ClaudeResult> {
  const api = new Api(installation);
  const state = await api.get('/api/setup/claude').catch(() => null);
  if (state && !state.claudeLoginMissing && given === undefined) {
    const inVault = state.tokenSet ? ' (Token im Tresor)' : '';
    say.ok(
      state.name === 'claude-cli'
        ? `Claude verbunden${inVault}`
        : `Runtime ${safeLine(state.name)} braucht keinen Claude-Login`,
    );
    return 'present';
  }

  const token = usableToken(given) || (yes ? '' : await askClaudeToken());
  if (!token) {
    say.warn(
      `Claude noch nicht verbunden — nachholen mit sudo norvd setup --claude-token … oder in der App. ${gray(HELP)}`,
    );
    return 'skipped';
  }
  try {
    await api.post('/api/setup/claude-token', { token });
  } catch (error) {
    say.error(`Token nicht gespeichert: ${errorText(error)}  ${HELP}`);
    return 'error';
  }
  return checkLogin(installation);
}

function usableToken(given: string | undefined): string {
  const token = given?.trim() ?? '';
  if (given === undefined || CLAUDE_TOKEN.test(token)) return token;
  say.warn(
    `--claude-token sieht nicht nach einem Token aus \`claude setup-token\` aus (beginnt mit ${CLAUDE_TOKEN_PREFIX}) — übersprungen.`,
  );
  return '';
}

function askClaudeToken(): Promise<string> {
  note('Claude verbinden', HINT);
  return askSecret('Token (leer = überspringen):', {
    accepts: CLAUDE_TOKEN,
    hint: `${CLAUDE_TOKEN_PREFIX}… (Ausgabe von claude setup-token)`,
  });
}

async function checkLogin(installation: Installation): Promise<ClaudeResult> {
  const api = new Api(installation, CHECK_MS);
  try {
    await wait(
      'Token im Tresor · prüfe Claude mit einem kurzen Testlauf',
      async () => {
        const { ok, message } = await api.post('/api/setup/claude-check');
        if (!ok) throw new Error(message || 'keine Antwort');
      },
      { done: 'Claude verbunden', failed: 'Claude antwortet nicht' },
    );
    return 'connected';
  } catch (error) {
    say.error(
      `${safeLine(errorText(error))}\nHol mit claude setup-token ein neues Token, und trag es ein: sudo norvd setup --claude-token …  ${HELP}`,
    );
    return 'error';
  }
}
