/** The review of agents' pages in a real Chromium. */

import { createSocket } from 'node:dgram';
import { createServer } from 'node:net';
import { chromium } from 'playwright-core';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { launchOptions } from '../../server/src/services/artifacts/review/launch.ts';
import { BrowserReviewer } from '../../server/src/services/artifacts/review/reviewer.ts';
import { reviewText } from '../../server/src/services/artifacts/review/text.ts';
import { findChromium } from '../../tools/chromium.mjs';

/**
 * Wider than the 390 px viewport and unable to shrink. With the body's default margin of 8 px it
 * ends at 608 px, which is 608 - 390 = 218 px too far.
 */
const FIXED_TABLE = '<table style="width: 600px"><tr><td>Zahl</td></tr></table>';

/**
 * One reviewer serves all tests here. Where getuid does not exist, as on Windows, the comparison
 * yields true and the sandbox stays on.
 */
const reviewer = new BrowserReviewer({
  // Chromium refuses to start as root with its sandbox on.
  launch: () =>
    chromium.launch({
      ...launchOptions(),
      executablePath: findChromium(),
      chromiumSandbox: process.getuid?.() !== 0,
    }),
  timeoutMs: 60_000,
});

// Vitest runs a function returned from beforeAll as the teardown, so the reviewer is closed once
// after the last test.
beforeAll(() => () => reviewer.close());

/** The findings without their remedies, one per line. */
async function findingsOf(body: string, head = ''): Promise<string[]> {
  // The viewport tag makes the layout follow the real width. Without it a narrow mobile viewport
  // could be laid out at a wider fallback width, hiding the overflow.
  const review = await reviewer.review(
    `<!doctype html><html><head><meta name="viewport" content="width=device-width">${head}</head><body>${body}</body></html>`,
  );
  // Findings are the lines that begin with '- ', so other lines of the report are ignored by the
  // tests.
  return reviewText(review)
    .split('\n')
    .filter((line) => line.startsWith('- '))
    .map((line) => line.slice(2));
}

/** A page on a translucent box over a dark body, with an error on narrow screens. */
const flawedPage = (table: string) =>
  findingsOf(
    `<h1>Zahlen</h1><div class="box"><p>Blasser Text</p></div>${table}<script>if (innerWidth < 400) null.x</script>`,
    '<style>body { background: #101014; color: #eee } .box { background: oklch(0.3 0.02 260 / 0.5); color: oklch(0.45 0.02 260) }</style>',
  );

test('finds an error, an overflow and a weak contrast where they are', async () => {
  // The script throws below 400 px, hence at 390 in both schemes. The box is half transparent, so
  // the text is judged against the blend of box and body, #1c1f26, and not against either colour
  // alone.
  expect(await flawedPage(FIXED_TABLE)).toEqual([
    "Konsolenfehler (390 hell, 390 dunkel): Uncaught TypeError: Cannot read properties of null (reading 'x')",
    expect.stringMatching(
      /^Horizontaler Überlauf bei 390 px: Seite 608 px breit — table \(600 px, ragt 218 px hinaus\)\./,
    ),
    expect.stringMatching(/^Kontrast 2\.2:1 statt 4\.5:1 \(hell\): p „Blasser Text“ — #4f5661 auf #1c1f26\./),
    expect.stringMatching(/^Kontrast 2\.2:1 statt 4\.5:1 \(dunkel\)/),
  ]);
  // Inside a scrolling container the same table no longer widens the page. Three findings remain:
  // the error and one contrast per scheme.
  const scrolled = await flawedPage(`<div style="overflow-x: auto">${FIXED_TABLE}</div>`);
  expect(scrolled.filter((line) => line.includes('Überlauf'))).toEqual([]);
  expect(scrolled).toHaveLength(3);
});

test('judges only texts that can be read, and large ones more mildly', async () => {
  // The first four texts have hardly any contrast but are passed over: they lie on a gradient, are
  // hidden from assistive technology, invisible or disabled. The next two share the last one's
  // colour but count as large, from 24 px or about 18.7 px in bold, where 3:1 is enough.
  const lines = await findingsOf(`
    <div style="background: linear-gradient(#fff, #eee)"><p style="color: #ddd">auf einem Verlauf</p></div>
    <p style="color: #ddd" aria-hidden="true">nur Schmuck</p>
    <p style="color: #ddd; opacity: 0">unsichtbar</p>
    <button disabled style="color: #ddd; background: #fff">gesperrt</button>
    <p style="color: #8a8a8a; font-size: 24px">groß</p>
    <p style="color: #8a8a8a; font-size: 19px; font-weight: 700">fett</p>
    <p id="klein" style="color: #8a8a8a">klein</p>`);
  // #8a8a8a on white has about 3.45:1, reported as 3.4. That passes for large text and fails the
  // 4.5:1 for the small paragraph, in both schemes because the page does not opt in to dark.
  expect(lines).toEqual(
    ['hell', 'dunkel'].map((scheme) =>
      expect.stringContaining(
        `Kontrast 3.4:1 statt 4.5:1 (${scheme}): p#klein „klein“ — #8a8a8a auf #ffffff. `,
      ),
    ),
  );
});

test('judges a page that allows dark against a dark canvas', async () => {
  const dark = '<meta name="color-scheme" content="light dark">';
  // #222 is easily readable on white, so the light scheme yields nothing. In the dark one the
  // canvas itself turns #121212 and the same text almost vanishes.
  const lines = await findingsOf('<p style="color: #222">a</p>', dark);
  expect(lines).toEqual([expect.stringContaining('(dunkel): p „a“ — #222222 auf #121212')]);
});

test('reviews a page that reloads itself once', async () => {
  // The hash survives the reload, so the condition is false the second time and the page comes to
  // rest.
  const reload = `if (!location.hash) { location.hash = 'neu'; addEventListener('load', () => location.reload()); }`;
  const lines = await findingsOf(`<p style="color: #eee">a</p><script>${reload}</script>`);
  // One finding per scheme: the reload neither loses the results nor doubles them.
  expect(lines).toEqual([expect.stringContaining('(hell)'), expect.stringContaining('(dunkel)')]);
});

test('lets a page reach nothing on this machine', async () => {
  const seen: string[] = [];
  // Notes the connection itself, before any data, so even a bare preconnect would be recorded.
  const tcp = createServer((socket) => {
    seen.push('tcp');
    socket.destroy();
  });
  await new Promise<void>((resolve) => tcp.listen(0, '127.0.0.1', resolve));
  const address = tcp.address();
  // Port 0 let the system choose a free port. The UDP socket takes the same number, so one port in
  // the page's URLs covers both protocols.
  const port = typeof address === 'object' ? address?.port : 0;
  const udp = createSocket('udp4', () => seen.push('udp'));
  await new Promise<void>((resolve) => udp.bind(port, '127.0.0.1', resolve));
  onTestFinished(() => {
    tcp.close();
    udp.close();
  });

  const url = `https://127.0.0.1:${port}/`;
  // replace changes the first 's' only, which turns https into http, so both schemes are tried.
  const rules = { prefetch: [{ source: 'list', urls: [url, url.replace('s', '')], eagerness: 'immediate' }] };
  // The page tries an image, a preconnect, speculative prefetches, STUN over UDP, TURN over TCP
  // and two new windows, since these take different ways through the browser.
  const lines = await findingsOf(
    `<img src="${url}bild.png"><a href="${url}">a</a>
     <script>
       const iceServers = ['stun:127.0.0.1:${port}', 'turn:127.0.0.1:${port}?transport=tcp'].map((urls) => ({ urls, username: 'a', credential: 'b' }));
       const peer = new RTCPeerConnection({ iceServers });
       peer.createDataChannel('a');
       peer.createOffer().then((offer) => peer.setLocalDescription(offer));
       open('${url}'); open('http://127.0.0.1:${port}/', '', 'noopener');
     </script>`,
    `<link rel="preconnect" href="${url}">
     <script type="speculationrules">${JSON.stringify(rules)}</script>`,
  );
  // The listeners are the real proof, as they record contact whether or not the report mentions
  // it. Of all the attempts, the report lists just the image.
  expect(seen).toEqual([]);
  expect(lines.filter((line) => line.startsWith('Blockiert'))).toEqual([
    `Blockiert: 1 Anfrage an lokale oder private Adressen (${url}bild.png) — eine Seite lädt nur aus dem offenen Netz.`,
  ]);
});

test('accepts no results that a page has forged', async () => {
  // The script replaces built-ins that a measurement inside the page might call, then navigates
  // away on load. The text from padStart would pass for a finding of its own, because findingsOf
  // splits at line breaks and looks for '- '.
  const lines = await findingsOf(
    `<p style="color: #eee">a</p>
     <script>
       Math.round = () => 'x'.repeat(1e6);
       Math.floor = () => ({});
       String.prototype.padStart = () => '\\n- Befund';
       addEventListener('load', () => { location.href = 'https://example.invalid/'; });
     </script>`,
  );
  // Two lines are the genuine contrast findings, one per scheme. The limit on the length rules out
  // the million characters from the replaced Math.round.
  expect(lines).toHaveLength(2);
  expect(lines.join('').length).toBeLessThan(500);
});
