import { describe, expect, it } from 'vitest';
import { isPrivateAddress, localTarget } from './address.ts';

describe('addresses', () => {
  // An embedded IPv4 address decides for its IPv6 form: in '2002:a00:1::' the groups a00 and 1
  // give 10.0.0.1. '::7f00:1' is not unpacked, but is private because it lies outside 2000::/3.
  it.each([
    ...['0.0.0.0', '10.1.2.3', '127.0.0.2', '224.0.0.1', '255.255.255.255', '169.254.169.254', '192.168.1.1'],
    ...[
      '100.64.0.1',
      '100.127.255.255',
      '172.16.0.1',
      '172.31.255.255',
      '192.0.0.8',
      '192.0.2.1',
      '198.19.0.1',
    ],
    ...['::', '::1', '::7f00:1', 'fd00::1', 'fe80::1%eth0', 'fec0::1', 'ff02::1', '64:ff9b:1::a00:1'],
    ...['::ffff:10.0.0.1', '::ffff:7f00:1', '64:ff9b::a00:1', '64:ff9b::10.0.0.1', '2002:a00:1::'],
    ...['2001:0:4136:e378:8000:63bf:3fff:fdd2', '2001::1'],
  ])('%s is private', (ip) => expect(isPrivateAddress(ip)).toBe(true));

  it.each([
    ...['8.8.8.8', '100.63.0.1', '100.128.0.1', '172.15.0.1', '172.32.0.1', '192.0.3.1', '198.51.100.1'],
    ...['198.20.0.1', '203.0.113.9', '2606:4700::1111', '2001:db8::1', '::ffff:8.8.8.8', '2002:808:808::1'],
    ...['64:ff9b::808:808', '2a00:1:2:3:4:5:6:7', 'example.com', ''],
  ])('%s is not private', (ip) => expect(isPrivateAddress(ip)).toBe(false));
});

describe('targets', () => {
  // The reasons name the host as the URL parser normalised it: 2130706433 and 0x7f.1 both become
  // 127.0.0.1.
  it.each([
    ['http://127.0.0.2/', '127.0.0.2 ist eine lokale bzw. private Adresse'],
    ['http://2130706433/', '127.0.0.1 ist eine lokale bzw. private Adresse'],
    ['http://0x7f.1:80/', '127.0.0.1 ist eine lokale bzw. private Adresse'],
    ['http://0/', '0.0.0.0 ist eine lokale bzw. private Adresse'],
    ['http://[::ffff:127.0.0.1]/', '::ffff:7f00:1 ist eine lokale bzw. private Adresse'],
    ['http://localhost./', 'localhost ist ein lokaler Name'],
    ['https://Drucker.LOCAL/', 'drucker.local ist ein lokaler Name'],
    ['https://nas.home.arpa/', 'nas.home.arpa ist ein lokaler Name'],
    ['http://./', 'leerer Name ist ein lokaler Name'],
    ['ftp://example.com/', 'Schema ftp: nicht erlaubt'],
    ['file:///etc/passwd', 'Schema file: nicht erlaubt'],
    ['example.com', 'keine gültige Adresse'],
  ])('%s is refused', (url, reason) => expect(localTarget(url)).toBe(reason));

  // 'notlocal' passes because LOCAL_NAME wants a dot or the start before 'local', and
  // 'local.example.com' because it wants 'local' at the end.
  it.each([
    'https://example.com/',
    'http://notlocal/',
    'https://local.example.com/',
    'http://[2606:4700::1111]:8080/',
  ])('%s is not refused by its address alone', (url) => expect(localTarget(url)).toBeNull());
});
