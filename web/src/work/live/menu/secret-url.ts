/** Shortens a secret address to host and path without its last segment, which is the key. */
export function maskSecretUrl(url: string): string {
  try {
    const { host, pathname } = new URL(url);
    return `${host}${pathname.replace(/\/[^/]*\/?$/, '/••••')}`;
  } catch {
    return '••••';
  }
}
