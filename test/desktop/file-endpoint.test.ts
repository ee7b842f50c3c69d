/** Data that the relay of a hidden server can't carry: files and agents' screens go through the real Caddy. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import type { Chat } from '@norv/shared/records/chat';
import type { Attachment } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, inject, onTestFinished, test } from 'vitest';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { blankPage } from '../browser/support/page.ts';
import { hasDeploymentPrograms } from '../cli/box.ts';
import { FakeComputers } from '../fakes/computers.ts';
import { startWithPeople } from '../fakes/people.ts';
import { agreeInBrowser, startOAuthServer, startOAuthToolServer } from '../fakes/services/oauth-server.ts';
import { startRelay } from '../fakes/services/relay.ts';
import { startFakeVnc } from '../fakes/vnc.ts';
import { startCaddy } from './caddy.ts';
import { pairOverRelay, startHiddenServer } from './hidden-server.ts';

const webDir = () => join(inject('installation'), 'web/dist');

/**
 * Gives the page the cookie by which the bridge recognizes its own window. `Strict` matters for
 * the sign-in test: the browser withholds such a cookie when another site leads to the bridge. The
 * clipboard permissions serve the test that pastes.
 */
async function openWindow({ origin, secret }: { origin: string; secret: string }) {
  const page = await blankPage({ permissions: ['clipboard-read', 'clipboard-write'] });
  await page
    .context()
    .addCookies([{ name: 'norv_bridge', value: secret, url: origin, sameSite: 'Strict', httpOnly: true }]);
  return page;
}

// Skips the whole group where the deployment programs aren't installed.
describe.runIf(hasDeploymentPrograms())('a hidden server behind Caddy', () => {
  test('files go past the relay, whole and in parts, and a sign-in finds its way back', async () => {
    const provider = await startOAuthServer();
    const tools = await startOAuthToolServer(provider);
    // The tool server relies on the sign-in provider, so it is closed first.
    onTestFinished(async () => {
      await tools.close();
      await provider.close();
    });
    const { daemon, relay } = await startHiddenServer();
    const caddy = await startCaddy(daemon.url);
    // Pairing over the relay yields the key pair's secret half and the daemon's public key, which
    // the bridge needs to reach the hidden server.
    const { norvdPub, sk } = await pairOverRelay(relay);
    const bridge = await caddy.startBridge({
      webDir: webDir(),
      relay: relay.url,
      norvdPub: norvdPub ?? '',
      sk,
    });
    // `headers` comes after the spread `init`. The other way round, a request with its own headers
    // would replace the whole object and lose the cookie.
    const ask = (path: string, init: RequestInit = {}) =>
      fetch(bridge.origin + path, {
        ...init,
        headers: { cookie: `norv_bridge=${bridge.secret}`, ...init.headers },
      });
    const created = await ask('/api/agents', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ name: 'Ada', role: 'Rechnet' }),
    });
    const { chat } = (await created.json()) as { chat: Chat };

    // A text that is larger than the relay accepts, and that Caddy compresses.
    const text = 'Zeile für Zeile\n'.repeat(1_000_000);
    // Counted before the upload, so that only events caused by the file requests are compared
    // below.
    const passed = relay.events.length;
    const sent = await ask(`/api/chats/${chat.id}/attachments`, {
      method: 'POST',
      headers: { 'content-type': 'text/plain', 'x-filename': 'lang.txt' },
      body: text,
    });
    const { id } = (await sent.json()) as Attachment;
    // The text has 16 characters a line but 17 bytes, as „ü“ takes two, so about 17 MB travel each
    // way. Whole equality shows that compression on the way leaves the content unchanged.
    const whole = await ask(`/api/attachments/${id}`);
    expect(await whole.text()).toBe(text);
    // Both ends of a range count, so `0-4` asks for five bytes, „Zeile“. They must be bytes of the
    // text itself, not of its compressed form.
    const part = await ask(`/api/attachments/${id}`, { headers: { range: 'bytes=0-4' } });
    expect([part.status, await part.text()]).toEqual([206, 'Zeile']);
    // Some events are allowed for other traffic, but a file cut into relay messages would need far
    // more.
    expect(relay.events.length - passed).toBeLessThan(20);
    expect((await ask('/api/attachments/none')).status).toBe(404);

    const page = await openWindow(bridge);
    await page.goto(`${bridge.origin}/#/tools/apps`);
    await page.getByRole('button', { name: 'Eigene App' }).click();
    const dialog = page.getByRole('dialog');
    await dialog.getByRole('radio', { name: 'URL' }).click();
    await dialog.getByLabel('MCP-URL').fill(tools.url);
    await dialog.getByLabel('Name', { exact: true }).fill('Notizen');
    await dialog.getByRole('radio', { name: 'Anmeldung (OAuth)' }).click();
    // The wait starts before the click, because the sign-in window could otherwise open unnoticed.
    const opened = page.context().waitForEvent('page');
    await dialog.getByRole('button', { name: 'Mit Notizen anmelden' }).click();
    await agreeInBrowser(await opened);
    await dialog.getByText('Angemeldet als anna@firma.example').waitFor();

    // A sign-in provider on another site. On the way back from it, the browser sends no cookie.
    const elsewhere = createServer((_request, response) =>
      response.writeHead(302, { location: `${bridge.origin}/oauth/callback?code=a&state=b%22` }).end(),
    );
    // `listen` reports asynchronously, so the port can be read only after this event.
    await once(elsewhere.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void elsewhere.close());
    const { port } = elsewhere.address() as AddressInfo;
    // The link is clicked from a page outside the bridge, and the provider's redirect then leads
    // back to it. The request arrives without the cookie, yet this browser must still reach the
    // result page. The made-up code can't complete a sign-in, so the failure heading is the
    // expected result.
    const back = await openWindow(bridge);
    await back.setContent(`<a href="http://norvd.test:${port}/">Zurück</a>`);
    await back.getByRole('link').click();
    await back.getByRole('heading', { name: 'Anmeldung fehlgeschlagen' }).waitFor();
    // This browser holds no cookie for the bridge at all and takes the same way, but gets only the
    // refusal.
    const stranger = await blankPage();
    await stranger.goto(`http://norvd.test:${port}/`);
    await stranger.getByText('Nur für das Norvd-Fenster.').waitFor();
  });

  test('the screen of an agent’s computer opens and takes keys', async () => {
    // The fake computers and the fake screen server write to one log, so keys and pasted text can
    // be checked in the same place.
    const computers = new FakeComputers();
    const vnc = await startFakeVnc(computers.log);
    const relay = await startRelay({ challenges: true });
    onTestFinished(async () => {
      await relay.stop();
      await vnc.stop();
    });
    // The port is known only after the screen server has started, and it must be set before a
    // window asks for the screen.
    computers.port = vnc.port;
    const server = await startWithPeople({ with: { computer: computers } });
    server.clock.now = new Date();
    const { agent } = testAgent(server.engine.store);
    // The owner takes control of the computer, and the device below is registered to the same
    // person, so the window may send keys.
    computers.takeOver(agent.id, OWNER_ID);
    const sk = newSecretKey();
    // The device is entered directly with its public key instead of being paired. The bridge then
    // identifies itself with the matching `sk`.
    server.devices.add({ name: 'Mac', platform: 'mac', userId: OWNER_ID, pubkey: pubkeyOf(sk) });
    const caddy = await startCaddy(server.url);
    const bridge = await caddy.startBridge({
      webDir: webDir(),
      relay: relay.url,
      norvdPub: 'a'.repeat(64),
      sk,
    });

    const page = await openWindow(bridge);
    await page.goto(`${bridge.origin}/computer/${agent.id}/view?view_only=0`);
    // Keys pressed before the screen is connected would be lost, so both connecting texts have to
    // be gone first.
    await page.getByText(/Verbinde…|verbinde neu…/).waitFor({ state: 'hidden' });
    await page.keyboard.press('a');
    // The key `a` has the character code 97, which is 61 in hexadecimal. Waiting for the release
    // shows that the whole key press came through.
    await expect.poll(() => computers.log).toContain('up 61');
    await page.evaluate(() => navigator.clipboard.writeText('Text'));
    await page.keyboard.press('Control+V');
    // The pasted text must arrive as a paste on this agent's computer, not as single key presses.
    await expect.poll(() => computers.log).toContain(`paste ${agent.id} text  4`);
  });
});
