/*
 * Renders HTML through `renderPdf` with a real WeasyPrint and judges the result by picture widths,
 * text, warnings and the requests that reached a server. The setup creates permitted and forbidden
 * files, a local HTTPS server and an `execution` whose Python has its name resolution and
 * connections replaced. `render` then turns one document into a saved PDF and reads the widths
 * back from it. The tests share these files and the list `requests`, which those that expect
 * requests empty again.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, describe, expect, test } from 'vitest';
import type { Execution } from '../../server/src/runtime/adapter.ts';
import { hostPlace } from '../../server/src/runtime/host-place.ts';
import { renderPdf } from '../../server/src/services/office/pdf/index.ts';
import { hasPrograms } from '../programs.ts';
import { officeJudges } from './libreoffice.ts';

const judges = officeJudges();
const PUBLIC = '93.184.216.34';
/**
 * The addresses to which each host name resolves. No connection goes there: all of them end at the test's own server.
 */
const ADDRESSES = {
  'cdn.test': ['2606:2800:220:1::1', PUBLIC],
  'moved.test': [PUBLIC],
  'other-name.test': [PUBLIC],
  'mixed.test': [PUBLIC, '192.168.1.5'],
  'shared.test': ['100.64.0.1'],
  'mapped.test': ['::ffff:127.0.0.1'],
  'nat64.test': ['64:ff9b::a00:1'],
  'zone.test': ['fe80::1%eth0'],
};

/** The width of each picture. In a PDF, the widths show which pictures were loaded. */
const PICTURES = {
  'Projekt #1/größe 1.png': 11,
  'Projekt #1/.norv/run/logo.png': 12,
  'Projekt #1/in-svg.png': 13,
  'data.png': 14,
  'remote.png': 15,
  'Projekt #1-nebenan/geheim.png': 66,
  'Projekt #1/.claude/geheim.png': 66,
};

describe.runIf(
  hasPrograms(
    '/usr/lib/python3/dist-packages/weasyprint',
    'openssl',
    'pdfdetach',
    'pdfimages',
    'pdfinfo',
    'pdftotext',
  ),
)('the PDF script with WeasyPrint', () => {
  // Holds one entry for each request, made of user agent, host and URL. Tests read it with
  // `splice(0)`, which also empties it, so that the next test starts from nothing.
  const requests: string[] = [];
  let folder: string;
  let work: string;
  let execution: Execution;

  beforeAll(async () => {
    // The text file lies one level above `work` and therefore outside the roots that `render`
    // passes on.
    folder = dirname(await judges.save('geheim.txt', 'Passwort'));
    work = join(folder, 'Projekt #1');
    for (const path of Object.keys(PICTURES)) mkdirSync(dirname(join(folder, path)), { recursive: true });
    // JSON with only strings and numbers is also a valid Python dict. The paths are relative, so
    // this relies on the script running in `folder`.
    await judges.python(`from PIL import Image
for path, width in ${JSON.stringify(PICTURES)}.items(): Image.new('RGB', (width, 10), 'red').save(path)`);
    // The link itself lies in the root, but its target does not. The target's folder name begins
    // with the full name of the root, so comparing paths as plain text prefixes would wrongly
    // accept it.
    symlinkSync(`${work}-nebenan/geheim.png`, join(work, 'link.png'));
    // Gives the hidden folder a visible name, so the check has to look at the resolved path and
    // not just at the one in the document.
    symlinkSync('.claude', join(work, 'sichtbar'));
    // Opening a named pipe for reading blocks until someone writes to it, so a rendering that
    // tried to read this one would hang.
    await judges.run('mkfifo', [join(work, 'pipe.png')]);

    // `other-name.test` is left out on purpose of the test below: its address is accepted, but the
    // TLS handshake must fail.
    const names = 'subjectAltName=DNS:cdn.test,DNS:moved.test';
    // The string is split at spaces, so no single argument may contain one.
    const request = `req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /CN=test -addext ${names}`;
    await judges.run('openssl', request.split(' '));
    const file = (name: string) => readFileSync(join(folder, name));
    const server = createServer(
      { key: file('key.pem'), cert: file('cert.pem') },
      ({ url, headers }, response) => {
        requests.push(`${headers['user-agent']} ${headers.host}${url}`);
        // The redirect leads to an address that would deliver a picture. If it were followed, a
        // second request and a width of 15 would show up.
        if (headers.host === 'moved.test')
          response.writeHead(301, { location: 'https://cdn.test/moved.png' }).end();
        else response.writeHead(200, { 'content-type': 'image/png; x=1' }).end(file('remote.png'));
      },
    ).listen(0, '127.0.0.1');
    // The port is chosen by the system and is known only once the server listens.
    await once(server, 'listening');

    // A name can be resolved only once, as with a server that changes its answer.
    const network = `import socket; answers = ${JSON.stringify(ADDRESSES)}; real_connect = socket.socket.connect
socket.getaddrinfo = lambda host, port, **_: [(socket.AF_INET6 if ':' in a else socket.AF_INET, socket.SOCK_STREAM, 6, '', (a, port)) for a in answers.pop(host, [])]
socket.socket.connect = lambda self, _: real_connect(self, ('127.0.0.1', ${(server.address() as AddressInfo).port}))
`;
    // `SSL_CERT_FILE` makes Python accept the self-signed certificate as its authority, so that
    // only the host name can be wrong.
    const host = hostPlace({
      env: { PATH: '/usr/bin:/bin', HOME: folder, SSL_CERT_FILE: join(folder, 'cert.pem') },
    });
    execution = {
      location: 'container',
      start(_bin, args, options) {
        // Only the code after `-c` gets the replacement in front, so it takes effect before the
        // script's first line. The other arguments pass through unchanged, and the requested
        // program is replaced by the system's Python.
        const withNetwork = args.map((arg, index) => (args[index - 1] === '-c' ? network + arg : arg));
        return host.start('/usr/bin/python3', withNetwork, options);
      },
    };
    // Vitest runs a function returned from `beforeAll` as the teardown.
    return () => void server.close();
  });

  async function render(html: string) {
    // `.norv/run` is a root of its own. That is why its logo loads although the path from `work`
    // leads through a hidden folder.
    const result = await renderPdf(execution, html, work, [work, join(work, '.norv/run')]);
    if (!result.ok) throw new Error(result.error);
    const path = await judges.save('out.pdf', result.pdf);
    // `pdfimages -list` prints two heading lines and then a row per picture, with the width in the
    // fourth column. Without pictures, only the headings remain and the list is empty. The numeric
    // comparison is needed because `sort` otherwise orders numbers as text.
    const rows = (await judges.run('pdfimages', ['-list', path])).trim().split('\n').slice(2);
    const widths = rows.map((row) => Number(row.trim().split(/ +/)[3])).sort((a, b) => a - b);
    return { path, widths, warnings: result.warnings };
  }

  const picture = (source: string) => `<img src="${source}">`;
  const svg = (source: string) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20"><image href="${source}" width="20" height="20"/></svg>`;

  test('the same document gives the same bytes a second later', async () => {
    const bytes = async () => readFileSync((await render(`<h1>Größe</h1>${picture('in-svg.png')}`)).path);
    const first = await bytes();
    // PDF dates count whole seconds, so a creation time in the file would differ after this pause.
    await sleep(1000);
    expect((await bytes()).equals(first)).toBe(true);
  });

  test('loads pictures and styles from the roots, from data URLs and from a public host', async () => {
    // Would shadow Python's standard module if the script searched the working folder for imports.
    // The file `ran` would then exist, which the last line of this test rules out.
    writeFileSync(join(work, 'logging.py'), "open('ran', 'w')");
    writeFileSync(join(work, 'stil.css'), 'p::after { content: " aus Köln" }');
    writeFileSync(join(work, 'bild.svg'), svg('in-svg.png'));
    const data = `data:image/png;base64,${readFileSync(join(folder, 'data.png'), 'base64')}`;
    const sources = [
      'größe 1.png',
      '.norv/run/logo.png',
      'bild.svg',
      data,
      'https://cdn.test/a.png;v=1?b=2#c',
    ];
    // `geheim` is no CSS property, yet the list of warnings must stay empty: an ignored
    // declaration is not reported. The text from the imported style appears in the PDF only if
    // that file was loaded.
    const { path, widths, warnings } = await render(
      `<style>@import "stil.css"; p { geheim: 1 }</style><p>Grüße</p>${sources.map(picture).join('')}`,
    );
    expect(warnings).toEqual([]);
    expect(widths).toEqual([11, 12, 13, 14, 15]);
    expect(await judges.pdfPages(path)).toEqual([expect.stringContaining('Grüße aus Köln')]);
    // The fragment `#c` stays with the client, while the parameter and the query reach the server.
    expect(requests.splice(0)).toEqual(['Norv-PDF cdn.test/a.png;v=1?b=2']);
    expect(existsSync(join(work, 'ran'))).toBe(false);
  });

  // `%20` is the space and `%23` the `#`, which would otherwise start a fragment and cut off the
  // path.
  const OUTSIDE = '../Projekt%20%231-nebenan/geheim.png';
  // A rendering reports at most five reasons.
  test.each<{ name: string; reasons: Record<string, string>; requested?: string[] }>([
    {
      name: 'files outside the roots or hidden',
      reasons: {
        [picture(OUTSIDE)]: 'ausserhalb der Arbeitsordner: ',
        [picture('link.png')]: 'ausserhalb der Arbeitsordner: ',
        [picture('.claude/geheim.png')]: 'versteckte Datei: ',
        [picture('%2Eclaude%2Fgeheim.png')]: 'versteckte Datei: ',
        [picture('sichtbar/geheim.png')]: 'versteckte Datei: ',
      },
    },
    {
      name: 'files behind styles, fonts and SVG',
      reasons: {
        '<style>@import "../geheim.txt";</style>': 'ausserhalb der Arbeitsordner: ',
        '<style>@font-face { font-family: a; src: url(.claude/a.ttf) }</style>': 'versteckte Datei: ',
        '<p style="background: url(link.png)">x</p>': 'ausserhalb der Arbeitsordner: ',
        [svg(OUTSIDE)]: 'ausserhalb der Arbeitsordner: ',
      },
    },
    {
      name: 'addresses that name no plain file',
      reasons: {
        [picture('pipe.png')]: 'keine Datei: ',
        [picture('.norv/run')]: 'keine Datei: ',
        [picture('in-svg.png?a')]: 'nicht erlaubt: file:',
        [picture('file://rechner/a.png')]: 'nicht erlaubt: file://rechner',
        [picture('http://cdn.test/a.png')]:
          'nicht erlaubt: http (nur https, data und Dateien aus den Arbeitsordnern)',
      },
    },
    {
      name: 'hosts with an address that is not public',
      reasons: Object.fromEntries(
        ['mixed', 'shared', 'mapped', 'nat64', 'zone'].map((name) => [
          picture(`https://${name}.test/a.png`),
          `nicht erlaubt: ${name}.test`,
        ]),
      ),
    },
    {
      name: 'a redirect and a certificate for another name',
      reasons: {
        [picture('https://moved.test/a.png')]: 'HTTP 301: https://moved.test/a.png',
        [picture('https://other-name.test/a.png')]: 'CERTIFICATE_VERIFY_FAILED',
      },
      requested: ['Norv-PDF moved.test/a.png'],
    },
  ])('leaves out $name, and gives the reasons', async ({ reasons, requested = [] }) => {
    // All snippets of a case go into a single document. The warnings must match in number and in
    // order, so the order of the keys in `reasons` counts.
    const { widths, warnings } = await render(Object.keys(reasons).join(''));
    expect(widths).toEqual([]);
    expect(warnings).toEqual(Object.values(reasons).map((reason) => expect.stringContaining(reason)));
    expect(requests.splice(0)).toEqual(requested);
  });

  test('embeds no attachment and keeps ordinary links', async () => {
    // WeasyPrint embeds files for both of these forms, so both have to be without effect here.
    const { path } = await render(`<link rel="attachment" href="in-svg.png">
      <a rel="attachment" href="in-svg.png">Anhang</a> <a href="https://example.org/seite">Seite</a>`);
    expect(await judges.run('pdfdetach', ['-list', path])).toBe('0 embedded files\n');
    expect(await judges.run('pdfinfo', ['-url', path])).toContain('https://example.org/seite');
  });
});
