import { join } from 'node:path';
import { FROM_OUTSIDE } from './start.ts';

/**
 * The options of the node service on a person's machine, which keeps all its files in `folder`. `url` is the hub's
 * address; with a token the node signs in as that device.
 */
export function machineOptions(folder: string, url: string, token?: string) {
  const file = (name: string) => join(folder, name);
  return {
    url: `${url.replace('http', 'ws')}/node`,
    name: 'Testrechner',
    platform: 'linux',
    version: '1.0.0',
    image: 'norv/computer:test',
    mirror: file('mirror'),
    dockerBin: '/nonexistent/docker',
    rootsFile: file('roots.json'),
    lockFile: file('node.lock'),
    macHome: file('home'),
    pin: { file: file('hub.json'), pairing: 'test' },
    helper: { port: 0, tokenFile: file('helper.json') },
    headers: token ? { ...FROM_OUTSIDE, authorization: `Bearer ${token}` } : {},
  };
}
