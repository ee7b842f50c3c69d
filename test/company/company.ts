/** A company to live in. `n.mjs` starts it and sends it commands; `README.md` describes both. */

import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { COMMANDS } from './commands.ts';
import { writeJson } from './folder.ts';
import { url } from './norvd.ts';

async function carryOut({ person, args, input }: { person: string; args: string[]; input: string }) {
  const [name = '', ...rest] = args;
  const command = COMMANDS[name];
  if (!command) throw new Error(`Es gibt: ${Object.keys(COMMANDS).join(', ')}`);
  const result = await command(person, rest, input);
  if (typeof result === 'string') return result;
  const isText = Array.isArray(result) && result.every((line) => typeof line === 'string');
  return isText ? result.join('\n') : JSON.stringify(result, null, 1);
}

const server = createServer(async (request, response) => {
  try {
    response.end(await carryOut(JSON.parse(await text(request))));
  } catch (error) {
    response.writeHead(400).end(`Fehler: ${error instanceof Error ? error.message : error}`);
  }
});

// A call or a page of one player may fail at any time, and the company goes on.
process.on('uncaughtException', (error) => console.error(error));
await COMMANDS.start?.('', [], '');
await once(server.listen(0, '127.0.0.1'), 'listening');
writeJson('company.json', { port: (server.address() as AddressInfo).port, url, pid: process.pid });
