import { request as send } from 'node:http';
import type { PeopleServer } from '../../../test/fakes/people.ts';

export interface RawAnswer {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  /** Read, if it is JSON. */
  body: unknown;
}

/** A request with an address and headers that `fetch` would correct. */
export function raw(
  { url }: Pick<PeopleServer, 'url'>,
  path: string,
  { method = 'GET', body = '', ...headers }: Record<string, string> = {},
): Promise<RawAnswer> {
  return new Promise((resolve, reject) => {
    const { port } = new URL(url);
    const sent = send({ host: '127.0.0.1', port, path, method, headers, agent: false }, (response) => {
      let text = '';
      response.setEncoding('utf8').on('data', (piece) => {
        text += piece;
      });
      response.on('error', reject).on('end', () => {
        const json = response.headers['content-type']?.startsWith('application/json');
        resolve({
          status: response.statusCode ?? 0,
          headers: response.headers,
          body: json && text ? JSON.parse(text) : text,
        });
      });
    });
    sent.on('error', reject).end(body);
  });
}
