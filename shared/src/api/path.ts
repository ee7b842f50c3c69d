import type { Method } from './index.ts';

/**
 * Fills the parameters in a path such as `/api/projects/:id`. All other values become the query: true as 1, and without
 * those that are false, empty or missing.
 */
export function buildPath(path: string, values: object = {}): string {
  const query = new Map<string, unknown>(Object.entries(values));
  const filled = path.replace(/:(\w+)/g, (_, name: string) => {
    const value = query.get(name);
    query.delete(name);
    return encode(value);
  });
  const parts = Array.from(query)
    .filter(([, value]) => value || value === 0)
    .map(([name, value]) => `${name}=${encode(value === true ? 1 : value)}`);
  return parts.length > 0 ? `${filled}?${parts.join('&')}` : filled;
}

/** Returns the address and the body of a call from its path and its `RequestArgs`. */
export function readArgs(method: Method, path: string, args: readonly unknown[]) {
  const [values, body] = method === 'GET' || path.includes(':') ? args : [undefined, ...args];
  return { address: buildPath(path, Object(values)), body: body && Object(body) };
}

function encode(value: unknown): string {
  return encodeURIComponent(String(value).toWellFormed());
}
