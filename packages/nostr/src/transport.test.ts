/*
 * Sorts sample addresses by where plain HTTP is acceptable and filters them with and without
 * `localNetwork`. Filtering keeps the order of `all`, so the expected lists have to follow it.
 */
import { expect, test } from 'vitest';
import { transportAllowed } from './transport.ts';

test('secrets never cross the internet over plain HTTP', () => {
  const anywhere = ['https://a.example', 'http://localhost:4317', 'http://[::1]:1', 'http://127.0.0.2'];
  // The second number may be 64 to 127, so 100.63 and 100.128 below fall just outside.
  const mesh = ['http://mac.tail1.ts.net', 'http://100.64.0.1', 'http://100.127.255.254'];
  const house = ['http://192.168.1.5:4317', 'http://10.0.0.2', 'http://172.16.0.1', 'http://mac.local'];
  // Names such as `10.example.com` only begin like a private IPv4 address.
  const never = [
    ...['http://127.example.com', 'http://100.64.example.com', 'http://10.example.com', 'http://a.example'],
    ...[
      'http://100.63.0.1',
      'http://100.128.0.1',
      'http://8.8.8.8',
      'http://172.32.0.1',
      'http://[2001:db8::1]',
    ],
    ...['ftp://127.0.0.1', 'no address', ''],
  ];
  const all = [...anywhere, ...mesh, ...house, ...never];
  expect(all.filter((address) => transportAllowed(address))).toEqual([...anywhere, ...mesh]);
  expect(all.filter((address) => transportAllowed(address, { localNetwork: true }))).toEqual([
    ...anywhere,
    ...mesh,
    ...house,
  ]);
});
