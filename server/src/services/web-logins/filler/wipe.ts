import { fields } from '@norv/shared/json';
import { hostOnDomain } from '@norv/shared/web-logins/domains';
import { cdpError } from './connection.ts';
import type { Tab } from './tab.ts';

/** Subdomains that often keep a session in stored data without having a cookie of their own. */
const WIPE_PREFIXES = ['www', 'app', 'account', 'accounts', 'auth', 'login', 'id', 'my'];

/** Far more than a browser keeps. A longer list comes from another program behind the port. */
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
    // A partitioned cookie is deleted only when its partition is named.
    deletions.push(tab.trySend('Network.deleteCookies', { name, domain, path, partitionKey }));
  }
  await Promise.all(deletions);
  await Promise.all(
    [...origins].map((host) =>
      tab.trySend('Storage.clearDataForOrigin', { origin: `https://${host}`, storageTypes: 'all' }),
    ),
  );
  // Single failures are ignored above, but a browser that ended meanwhile has not been wiped.
  await tab.url();
}
