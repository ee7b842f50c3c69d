/*
 * Checks how `parseInvitation` reads links, bare codes and a separately entered address, and that
 * `pair` rejects an unusable invitation with a readable message.
 */
import { expect, test } from 'vitest';
import { pair, parseInvitation } from './invitation.ts';

test('every form of an invitation is understood', () => {
  // An address inside the input takes precedence over the second argument, and an unreadable
  // address gives a null host, not an error. In links with a query, the host comes from the relay,
  // or from `directUrl` if there is none.
  const cases: [input: string, address: string, expected: object][] = [
    [' norv://pair#K7Q0%2DZM4A@norv.example:8443/ ', '', { code: 'K7Q0-ZM4A', host: 'norv.example:8443' }],
    ['norv://pair#K7Q0', 'https://norv.example:8443/', { code: 'K7Q0', host: 'norv.example:8443' }],
    ['K7Q0@norv.example/@x', 'other', { code: 'K7Q0', host: 'norv.example' }],
    ['K7Q0', 'norv.example', { code: 'K7Q0', host: 'norv.example' }],
    ['K7Q0', 'http://[', { code: 'K7Q0', host: null }],
    [
      'norv://pair?directUrl=&secret=s&relay=wss%3A%2F%2Frelay.example%2Frelay&pub=p',
      'other',
      { secret: 's', code: null, directUrl: null, host: 'relay.example', pub: 'p' },
    ],
    [
      'norv://pair?directUrl=http%3A%2F%2F10.0.0.2%3A4317&secret=s',
      '',
      { directUrl: 'http://10.0.0.2:4317', host: '10.0.0.2:4317', relay: null },
    ],
  ];
  for (const [input, address, expected] of cases) {
    expect(parseInvitation(input, address)).toMatchObject(expected);
  }
  // A lone `%` is no valid escape sequence.
  expect(() => parseInvitation('norv://pair#%')).toThrow('beschädigt');
});

test('an invitation that cannot work is refused before any request', async () => {
  const device = { name: 'PC', platform: 'linux' };
  const refusal = (input: string) => pair(parseInvitation(input), device, () => {}).catch(String);
  expect(await refusal('K7Q0ZM')).toContain('Adresse des Servers fehlt');
  expect(await refusal('@norv.example')).toContain('Code fehlt.');
  expect(await refusal('K7-Q0-Z@norv.example')).toContain('Der Code ist zu kurz.');
  // The name begins like a loopback address but is an ordinary domain, so a check for the prefix
  // `127.` would wrongly allow plain HTTP.
  const open = 'norv://pair?directUrl=http%3A%2F%2F127.example.com&secret=s';
  expect(await refusal(open)).toContain('127.example.com ist ungültig oder unverschlüsselt');
});
