import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';

/** Starts the remote control of a browser with these tabs, the one in front first. A test opens more in `tabs`. */
export async function testTabs(...tabs: string[]): Promise<{ url: string; tabs: string[] }> {
  const server = createServer(({ url = '' }, response) => {
    const [, , action, id = ''] = url.split('/');
    const at = tabs.indexOf(id);
    if (at >= 0) tabs.splice(at, 1);
    if (at >= 0 && action === 'activate') tabs.unshift(id);
    response.end(JSON.stringify(tabs.map((tab) => ({ id: tab, type: 'page', url: 'https://a.de' }))));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, tabs };
}
