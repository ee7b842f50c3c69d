import { fields } from '@norv/shared/json';
import { secretForms } from '#services/vault/redact.ts';
import type { Tab } from './tab.ts';

const PERCENT_ESCAPE = /%([\da-f]{2})/gi;
const CHARSETS = ['utf-8', 'windows-1252'];

/**
 * Pauses every request of the tab from now on, aborts those whose address carries the password in any encoding,
 * and calls `onLeak` for them. Requests are answered from the event listener, so also while the fill is waiting.
 */
export async function guardUrls(tab: Tab, password: string, onLeak: () => void): Promise<void> {
  const forms = secretForms(password);
  tab.on('Fetch.requestPaused', ({ requestId, request }) => {
    if (typeof requestId !== 'string') return;
    const { url } = fields(request);
    if (
      typeof url === 'string' &&
      decodedForms(url).some((text) => forms.some((form) => text.includes(form)))
    ) {
      onLeak();
      void tab.trySend('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else {
      void tab.trySend('Fetch.continueRequest', { requestId });
    }
  });
  await tab.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

/**
 * Returns the address as sent and decoded in several ways. No list of encoded passwords would be complete: a page
 * chooses its character set, and a script may escape only parts of the password.
 */
function decodedForms(url: string): string[] {
  const decoded = [url, url.replaceAll('+', ' ')].flatMap((text) => {
    const bytes = Buffer.from(text.replace(PERCENT_ESCAPE, byteOf), 'latin1');
    return CHARSETS.map((charset) => new TextDecoder(charset).decode(bytes));
  });
  return [url, ...decoded];
}

function byteOf(_escape: string, hex: string): string {
  return String.fromCharCode(Number.parseInt(hex, 16));
}
