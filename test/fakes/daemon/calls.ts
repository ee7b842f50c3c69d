import { api } from '../../../web/src/client/api/index.ts';

export interface Call {
  name: string;
  method: string;
  /** Arguments in the path stand as `a1`, `a2` and so on. */
  path: string;
  body: unknown;
}

/**
 * Runs every function of the interface that calls the daemon, and returns the requests that they make. Nothing is
 * sent.
 */
export async function recordCalls(): Promise<Call[]> {
  const { fetch, location } = globalThis;
  const calls: Call[] = [];
  let current = '';
  globalThis.location ??= { origin: 'http://page' } as Location;
  globalThis.fetch = async (path, options) => {
    const body = typeof options?.body === 'string' ? JSON.parse(options.body) : undefined;
    calls.push({ name: current, method: options?.method ?? 'GET', path: String(path), body });
    // A wish is sent once the daemon has told its version. It is repeated if the answer has no data, because a sign-in
    // page in between answers like that.
    return new Response('{"ok":true,"version":"1.0.0"}');
  };
  try {
    for (const [name, call] of Object.entries(api)) {
      current = name;
      // The arguments need no real types, because the functions only put them into a path or a body.
      await Reflect.apply(call, api, argumentsFor(name));
    }
  } finally {
    globalThis.fetch = fetch;
    globalThis.location = location;
  }
  return calls;
}

function argumentsFor(name: string): unknown[] {
  if (name === 'uploadAttachment') return ['a1', new Blob(), { name: 'a2' }];
  // The third argument of `dataset` can abort the request.
  return name === 'dataset' ? ['a1', 'a2'] : ['a1', 'a2', 'a3', 'a4', 'a5'];
}
