import { Agent, get } from 'node:http';

/**
 * Returns a function that sends a GET request over one kept-alive connection, and resolves to the milliseconds until
 * the last byte of the response.
 */
export function createRequester(url: string, headers: Record<string, string> = {}): () => Promise<number> {
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  return () =>
    new Promise((resolve, reject) => {
      const begun = performance.now();
      get(url, { agent, headers }, (response) => {
        if (response.statusCode !== 200) reject(new Error(`${url} answered ${response.statusCode}`));
        response.on('end', () => resolve(performance.now() - begun)).resume();
      }).on('error', reject);
    });
}
