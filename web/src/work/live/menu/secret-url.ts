/** The host and path of an address whose last path segment is a key. The key itself is only ever copied. */
export function maskSecretUrl(url: string): string {
  try {
    const { host, pathname } = new URL(url);
    return `${host}${pathname.replace(/\/[^/]*\/?$/, '/••••')}`;
  } catch {
    return '••••';
  }
}

export function isHttpUrl(text: string | null | undefined): text is string {
  return /^https?:\/\//i.test(text ?? '');
}
