import { describe, expect, it } from 'vitest';
import { deviceLogin, plainText } from './device-login.ts';

describe('link and code', () => {
  it.each([
    ['nothing yet', 'startet', null, null],
    [
      'a full stop after the link',
      'Open https://a.example/device. Code: AB3D-EF9H',
      'https://a.example/device',
      'AB3D-EF9H',
    ],
    [
      'a page that is only for reading',
      'See https://a.example/docs, then (https://b.example/VERIFY)',
      'https://b.example/VERIFY',
      null,
    ],
    ['no telling name', 'https://a.example/x https://b.example/y', 'https://a.example/x', null],
    ['no code', 'http://a.example/device ab3d-ef9h ABCD ABC-DEFG ABCD-EFGH-x x_ABCD-EFGH', null, null],
    [
      'a code in the link',
      'https://a.example/device?c=ABCD-1234-EFGH',
      'https://a.example/device?c=ABCD-1234-EFGH',
      'ABCD-1234-EFGH',
    ],
  ])('with %s', (_case, text, url, code) => {
    expect(deviceLogin(text)).toEqual({ url, code });
  });
});

describe('the terminal text', () => {
  const ESC = '\u001b';
  const styled =
    `${ESC}]0;Anmelden\u0007${ESC}[?25l${ESC}[1;94mhttps://a.example/device${ESC}[0m${ESC}(B\n` +
    `${ESC}]8;;https://b.example/${ESC}\\AB3D-EF9H${ESC}]8;;${ESC}\\ übrig`;

  it('is the same however its escape sequences are split', () => {
    for (let size = 1; size <= styled.length; size++) {
      const plain = plainText();
      let text = '';
      for (let at = 0; at < styled.length; at += size) text += plain(styled.slice(at, at + size));
      expect(text).toBe('https://a.example/device\nAB3D-EF9H übrig');
    }
  });
});
