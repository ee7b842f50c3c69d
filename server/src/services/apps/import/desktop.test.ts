import { words } from '@norv/shared/tools/mcp-config';
import { expect, it } from 'vitest';
import { importEntry, readMcpEntries } from './desktop.ts';

/** Returns the import entry for a command line. The desktop shell has found its program and trusts it. */
function entryOf(line: string, env = {}) {
  const [command = '', ...args] = words(line);
  return importEntry(
    'a',
    { command, args, env },
    command.startsWith('/') ? command : `/Users/mia/bin/${command}`,
  );
}

const OUTSIDE = 'Befehl außerhalb der bekannten Formen (npx, uvx, node, python, docker …) — bitte ansehen.';
const SHELL = 'Norvd kann einen Shell-Befehl nicht prüfen — bitte ansehen.';
const CODE =
  'Im Befehl steht Programmcode als Text (etwa python -c oder node -e) — Norvd kann ihn nicht prüfen, bitte ansehen.';
const loads = (flags: string) =>
  `Argumente, die Code oder Pakete aus einer anderen Quelle laden: ${flags} — bitte ansehen.`;

it.each([
  'npx -y @acme/notiz@1.2.0 --registry x env list path=/x',
  'pnpm dlx notiz',
  'uvx notiz[alle]==1.0',
  'uv --directory /srv/x run --directory=y server.py',
  'uv tool run notiz',
  'node server.js -e x -p 8080',
  'bun run server.ts',
  'deno run -A --allow-net=a.example jsr:@acme/notiz',
  'python3.12 -u -m notiz -c x',
  'docker run -it --rm -e NODE_OPTIONS=x -ePATH=y --env=HOME=z --network none --pull=always bild -v x',
  '/Users/mia/bin/server --stdio',
])('imports %s with one click', (line) => {
  expect(entryOf(line, { GOOGLE_API_KEY: 'k', PYTHONUNBUFFERED: '1' })).toMatchObject({
    status: 'ready',
    review: null,
  });
});

it.each([
  ...[
    'npx -y',
    'npx github:mia/x',
    'npx x.tgz',
    'npx ./x',
    'npx x@npm:y',
    'npx Cross-Env@7 x',
    'pnpm exec x',
  ],
  ...[
    'npx --prefer-offline x',
    'uvx x.whl',
    'uv run https://a.example/x.py',
    'node data:x.js',
    'sh x.sh -c x',
  ],
  ...[
    'deno run https://a.example/x.ts',
    'python3 -m pip',
    'python -m HTTP.server.x',
    '/Users/mia/bin/perl5.36 x',
  ],
  ...['docker run -v /:/host bild', 'docker run --network HOST bild', 'podman run --net=container:x bild'],
  ...['docker run --privileged bild', 'docker run --rm=false bild', 'docker run --name bild'],
])('finds %s outside the known forms', (line) => {
  expect(entryOf(line).review).toBe(OUTSIDE);
});

it.each([
  [
    'npx --cache -x --reg=https://u --reg y --@a:registry=z x',
    `${OUTSIDE} ${loads('--cache, --reg, --@a:registry')}`,
  ],
  ['npx -yc x', `${OUTSIDE} ${loads('-yc')}`],
  ['npm exec --no-strict_ssl -- --git', `${OUTSIDE} ${loads('--no-strict_ssl')}`],
  ['npx tsx --import x', loads('--import')],
  ['uvx --from https://a.example -qiu x', `${OUTSIDE} ${loads('--from, -qi')}`],
  ['node --experimental_loader=x -r y a.js', `${OUTSIDE} ${loads('--experimental-loader, -r')}`],
  ['nohup /bin/bash -i -lc x', `${OUTSIDE} ${SHELL}`],
  ['pwsh -Co x', `${OUTSIDE} ${SHELL}`],
  ['python3 -Bcprint', `${OUTSIDE} ${CODE}`],
  ['npx x node -pe 1', CODE],
  ['uv run server', expect.stringMatching(/^uv run startet einen Programmnamen/)],
  ['npx x env --help', expect.stringMatching(/^Ein Argument „env“ hat Schalter/)],
  ['npx x a\u202eb', expect.stringMatching(/^Im Befehl stehen Steuer-/)],
  ['npx x --token abc', expect.stringMatching(/^Im Befehl steht ein Zugangswert/)],
  [
    '/usr/local/bin/server Exec',
    'Programm aus einem System- oder Homebrew-Ordner — bitte ansehen. „Exec“ startet einen weiteren Befehl — bitte ansehen.',
  ],
])('asks to review %s', (line, review) => {
  expect(entryOf(line).review).toEqual(review);
});

it('asks for a review of unusual variables, and of an own program that the desktop shell does not trust', () => {
  expect(entryOf('npx x', { NODE_ENV: 'a', NOTIZ: 'b', klein: 'c', RUSTUP_HOME: 'd' }).review).toBe(
    'Ungewöhnliche Umgebungsvariablen: NODE_ENV, klein, RUSTUP_HOME — bitte ansehen.',
  );
  expect(importEntry('a', { command: '/Users/mia/server' }, undefined).review).toBe(OUTSIDE);
});

it.each([
  ['/usr/bin/ENV A=1 node x.js', 'Variablen bitte unter "env" eintragen'],
  ['npx x nohup env y', 'Variablen bitte unter "env" eintragen'],
  ['server env A=1 y', 'Variablen bitte unter "env" eintragen'],
  ['node x.js -eNODE_OPTIONS=y', 'Ein Argument setzt die Umgebungsvariable „NODE_OPTIONS“'],
  ['npx x https://a.example?a=1&2PATH=y', 'Ein Argument setzt die Umgebungsvariable „PATH“'],
  ['npx x npm_config_registry=y', 'Ein Argument setzt die Umgebungsvariable „npm_config_registry“'],
  ['./ser\u202ever', '„./ser\\u202ever“ ist ein relativer Pfad'],
  ['DB=postgres://mia:geheim@db/x npx y', '„DB=postgres://mia:•••@db/x“ ist ein relativer Pfad'],
])('blocks %s', (line, reason) => {
  expect(entryOf(line)).toMatchObject({
    status: 'blocked',
    reason: expect.stringContaining(reason),
    template: null,
  });
});

it.each<unknown[]>([
  ['npx', null, '„npx“ gibt es auf diesem Mac nicht — auch nicht im PATH deiner Login-Shell.'],
  ['/a/npx', null, '„/a/npx“ gibt es auf diesem Mac nicht.'],
  [
    '/a/npx',
    false,
    'Der Ordner von „/a/npx“ ist für andere beschreibbar oder gehört nicht dir — daraus übernimmt Norvd keinen Befehl.',
  ],
  ...[undefined, true, 'npx', '/a/npm', '/a/../npx', '/a//npx', '/a\n/npx', `/${'a'.repeat(296)}/npx`].map(
    (resolution) => ['npx', resolution, '„npx“ hat die Norvd-App nicht zu einem vollen Pfad aufgelöst.'],
  ),
])('blocks %s when it resolves to %j', (command, resolution, reason) => {
  expect(importEntry('a', { command }, resolution).reason).toBe(reason);
});

it('never imports the variable PATH', () => {
  const server = { command: 'npx', args: ['x'], env: { Path: '/b' } };
  expect(importEntry('a', server, '/a/npx')).toMatchObject({
    display: '/a/npx x',
    template: {
      command: { command: '/a/npx', env: [] },
      hint: expect.stringMatching(/^Path aus der Claude-/),
    },
  });
  expect(importEntry('a', server, undefined).reason).toBe(
    'Umgebungsvariable „Path“ ist nicht erlaubt, und ohne sie ist „npx“ nicht zu finden.',
  );
  expect(entryOf('npx x', { Path: '/a', PATH: '/b' }).reason).toBe(
    'Umgebungsvariable „PATH“ ist nicht erlaubt.',
  );
});

it('lists invalid servers together with the others, up to 50', () => {
  const url = 'https://mia:geheim@a.example/mcp';
  const more = Array.from({ length: 60 }, (_, index) => `"s${index}": {}`);
  const text = `{"mcpServers": {"a": "x", "__proto__": {"command": "npx x"}, "b": {"url": "${url}"}, ${more}}}`;
  const entries = readMcpEntries(text, JSON.parse('{"__proto__": "/a/npx"}'));
  expect(entries).toHaveLength(50);
  expect(entries.slice(0, 4)).toMatchObject([
    { key: 'a', reason: 'Kein Server-Eintrag.' },
    { key: '__proto__', status: 'ready', exists: false },
    { status: 'remote', display: 'https://mia:•••@a.example/mcp', template: { url } },
    { reason: '„s0“: weder "command" noch "url".' },
  ]);
  expect([readMcpEntries(' '), readMcpEntries('{}', 7)]).toEqual([[], []]);
  expect(() => readMcpEntries('[]')).toThrow('Erwartet ein JSON-Objekt mit "mcpServers".');
});
