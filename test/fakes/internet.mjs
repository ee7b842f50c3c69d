/**
 * The internet as a server's doctor sees it, for a network namespace without one: every name leads to 172.17.0.1, where
 * all sites answer over https. Arguments: the certificate's file, its key's file, and a JSON file that says how the
 * sites answer now: `address` (the caller's public address), `api` (the status of /api/state) and `aheadMs` (how far
 * their clock is ahead).
 */
import { createSocket } from 'node:dgram';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:https';

const [certFile = '', keyFile = '', answersFile = ''] = process.argv.slice(2);
const TYPE_A = 1;

const names = createSocket('udp4', (query, { port, address }) => {
  const questionEnd = query.indexOf(0, 12) + 5;
  const isA = query.readUInt16BE(questionEnd - 4) === TYPE_A;
  const header = Buffer.from([...query.subarray(0, 2), 0x81, 0x80, 0, 1, 0, Number(isA), 0, 0, 0, 0]);
  // The name of the question, type A, class IN, one second, four bytes.
  const record = Buffer.from([0xc0, 12, 0, TYPE_A, 0, 1, 0, 0, 0, 1, 0, 4, 172, 17, 0, 1]);
  const parts = [header, query.subarray(12, questionEnd), ...(isA ? [record] : [])];
  names.send(Buffer.concat(parts), port, address);
});

const sites = createServer(
  { cert: readFileSync(certFile), key: readFileSync(keyFile) },
  ({ url, headers }, response) => {
    const { address, api, aheadMs } = JSON.parse(readFileSync(answersFile, 'utf8'));
    response.setHeader('date', new Date(Date.now() + aheadMs).toUTCString());
    response.statusCode = url === '/api/state' ? api : 200;
    response.end(headers.host?.startsWith('address.') ? `${address}\n` : '');
  },
);

names.bind(53, '127.0.0.1', () => sites.listen(443, '172.17.0.1', () => console.log('ready')));
