/*
 * Checks how registry entries become hits and how their packages become start commands or a reason
 * for refusal. Small builders supply a valid entry or package, and each row overrides only the
 * fields that matter to it. Hits are compared partially, refusals completely.
 */
import { expect, it } from 'vitest';
import type { RegistryServer } from './answer.ts';
import { toRegistryHit } from './hit.ts';
import { packageCommand } from './package-command.ts';

/**
 * Hides the global `URL` class in this module. The host ends in `.notiz.example`, the domain that
 * the default name `example.notiz/mcp` stands for when reversed, so an entry with this address
 * counts as verified.
 */
const URL = 'https://mcp.notiz.example/mcp';
const npm = (more = {}) => ({ registryType: 'npm', identifier: '@mia/notiz', version: '1.0.0', ...more });
const http = (more = {}) => ({ remotes: [{ type: 'streamable-http', url: URL, ...more }] });
const sse = { remotes: [{ type: 'sse', url: URL }] };
const secret = (name: string, value?: string) => ({ name, value, isSecret: true });

it.each<[Partial<RegistryServer>, object]>([
  [
    { ...http(), packages: [npm()], websiteUrl: 'javascript:alert(1)' },
    {
      name: 'Notiz',
      transport: 'streamable-http',
      connectable: true,
      verified: true,
      command: null,
      website: null,
    },
  ],
  [http({ url: 'https://falschnotiz.example/mcp' }), { verified: false, appId: null, connectionId: null }],
  [
    { ...http({ url: 'https://mia.github.io' }), name: 'io.GitHub.mia/mcp' },
    { name: 'mcp', verified: false },
  ],
  [http({ url: `${URL}/?a=1` }), { appId: 'notiz', connectionId: 'con_1' }],
  [http({ headers: [secret('A', 'Token {x}'), { name: 'B' }] }), { header: { name: 'A', prefix: 'Token ' } }],
  [http({ headers: [secret('A', '{x}')] }), { header: { prefix: '', required: false } }],
  [http({ headers: [secret('authorization')] }), { header: { prefix: 'Bearer ' } }],
  [http({ headers: [secret('X-API-Key')] }), { header: { prefix: '' } }],
  [
    http({ headers: [secret('A'), { name: 'B', isRequired: true }] }),
    { connectable: false, header: null, reason: 'Braucht 2 Header (A, B) — Norvd unterstützt einen.' },
  ],
  [http({ url: 'https://{firma}.notiz.example' }), { reason: expect.stringMatching(/^Die URL braucht/) }],
  [http({ variables: { firma: {} } }), { reason: expect.stringMatching(/^Die URL braucht/) }],
  [http({ url: 'http://notiz.example/{a}' }), { connectable: false, reason: 'Nur https-Adressen.' }],
  [
    { ...sse, packages: [npm()] },
    { transport: 'package', url: URL, connectable: true },
  ],
  [sse, { transport: 'sse', reason: 'Nur SSE (alter Transport) — Norvd spricht Streamable HTTP.' }],
  [
    { title: ' Titel ' },
    { name: 'Titel', transport: 'package', verified: false, reason: 'Keine Remote-Adresse.' },
  ],
])('converts %j to a hit', (server, hit) => {
  // Both lists hold the same address under different ids, so a match must fill `appId` and
  // `connectionId` separately.
  const known = (id: string) => [{ id, transport: 'http' as const, target: URL }];
  const context = { catalog: known('notiz'), connections: known('con_1') };
  expect(toRegistryHit({ name: 'example.notiz/mcp', ...server }, context)).toMatchObject(hit);
});

// The first usable package wins, and an unreadable one such as `7` does not stop the search. In
// the last row `latest` adds no version, the runtime argument is left out, a named argument yields
// its name and default, and `leer` disappears because it has no value.
it.each([
  [[npm({ registryType: 'pypi' }), 7, npm()], 'npx -y @mia/notiz@1.0.0'],
  [
    [npm({ transport: { type: 'sse' } }), npm({ registryType: 'pypi', identifier: 'notiz' })],
    'uvx notiz==1.0.0',
  ],
  [
    [
      npm({
        version: 'latest',
        runtimeArguments: [{ value: '--registry=x' }],
        packageArguments: [{ type: 'named', name: '--port', default: '1' }, { value: 'a' }, { name: 'leer' }],
      }),
    ],
    'npx -y @mia/notiz --port 1 a',
  ],
])('starts a package of %j', (packages, line) => {
  const { command } = packageCommand(packages);
  expect([command?.command, ...(command?.args ?? [])].join(' ')).toBe(line);
});

// Each row spoils one valid npm package. An identifier such as `--call=x` would be read by `npx`
// as an option, and a version such as `github:mia/x` would name another source than the registry.
// A required argument without a name appears as `?`.
it.each([
  [{ identifier: 1 }, 'Paket-Angaben nicht lesbar.'],
  [{ registryType: 'oci' }, 'Nur als oci-Paket — Norvd startet npm- und PyPI-Pakete.'],
  [{ identifier: '--call=x' }, 'Paketname ungültig.'],
  [{ version: 'github:mia/x' }, 'Paketname ungültig.'],
  [
    { packageArguments: [{ name: '--dir', isRequired: true }], runtimeArguments: [{ isRequired: true }] },
    'Braucht Start-Argumente (--dir, ?) — über „Eigene App → Befehl“ eintragen.',
  ],
  [
    { environmentVariables: [{ name: 'NODE_OPTIONS' }] },
    'Braucht die Umgebungsvariable „NODE_OPTIONS“ — die setzt Norvd nicht.',
  ],
])('refuses a package with %j', (fields, reason) => {
  expect(packageCommand([npm(fields)])).toEqual({ command: null, reason });
});

it('prefills only variables that are neither secret nor placeholders', () => {
  // Five pairs must leave three variables: the first `ORT` wins over its duplicate, and `a-b` is
  // dropped. `API_KEY` and the placeholder `<ort>` keep their entries but lose their values, so
  // the person has to fill them in.
  const environmentVariables = ['API_KEY=a', 'ORT=<ort>', 'ORT=b', 'a-b=c', 'PORT=1'].map((pair) => {
    const [name, value] = pair.split('=');
    return { name, default: value };
  });
  expect(packageCommand([npm({ environmentVariables })]).command?.env).toMatchObject([
    { name: 'API_KEY', value: null, secret: true },
    { name: 'ORT', value: null, secret: false },
    { name: 'PORT', value: '1' },
  ]);
});
