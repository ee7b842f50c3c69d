import { fields } from '@norv/shared/json';
import { secretForms } from '#services/vault/redact.ts';
import type { Tab } from './tab.ts';

/**
 * Pauses every request of the tab from now on, aborts those whose address carries the password in any encoding,
 * and calls `onLeak` for them. Requests are answered from the event listener, so also while the fill is waiting.
 */
export async function guardUrls(tab: Tab, password: string, onLeak: () => void): Promise<void> {
  const forms = secretForms(password);
  tab.on('Fetch.requestPaused', ({ requestId, request }) => {
    if (typeof requestId !== 'string') return;
    const { url } = fields(request);
    if (typeof url === 'string' && forms.some((form) => url.includes(form))) {
      onLeak();
      void tab.trySend('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else {
      void tab.trySend('Fetch.continueRequest', { requestId });
    }
  });
  await tab.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}
