import { fields } from '@norv/shared/json';
import { hostOnDomain } from '@norv/shared/web-logins/domains';
import { cdpError } from './connection.ts';
import type { Tab } from './tab.ts';

/** Subdomains that often store session data without having a cookie of their own. */
const WIPE_PREFIXES = ['www', 'app', 'account', 'accounts', 'auth', 'login', 'id', 'my'];

/** Far more cookies than a browser stores. A longer list does not come from a browser. */
const COOKIES_MAX = 20_000;

/** Deletes the cookies and stored data of the hosts and their subdomains. Rejects when the browser fails. */
export async function wipeHosts(tab: Tab, hosts: readonly string[]): Promise<void> {
  const { cookies } = await tab.send('Network.getAllCookies');
  if (!Array.isArray(cookies) || cookies.length > COOKIES_MAX) throw cdpError();
  const origins = new Set(
    hosts.flatMap((host) => [host, ...WIPE_PREFIXES.map((label) => `${label}.${host}`)]),
  );
  const deletions: Promise<void>[] = [];
  for (const { name, domain, path, partitionKey } of cookies.map(fields)) {
    const cookieHost = typeof domain === 'string' ? domain.replace(/^\./, '').toLowerCase() : '';
    if (!hosts.some((host) => hostOnDomain(cookieHost, host))) continue;
    origins.add(cookieHost);
    // A partitioned cookie is deleted only if its partition is given.
    deletions.push(tab.trySend('Network.deleteCookies', { name, domain, path, partitionKey }));
  }
  await Promise.all(deletions);
  await Promise.all(
    [...origins].map((host) =>
      tab.trySend('Storage.clearDataForOrigin', { origin: `https://${host}`, storageTypes: 'all' }),
    ),
  );
  // Errors of single commands are ignored above. This call rejects if the browser has ended meanwhile.
  await tab.url();
}
