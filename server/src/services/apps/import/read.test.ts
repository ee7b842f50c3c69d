import { expect, it } from 'vitest';
import { checkCommand } from './command-rules.ts';
import { readMcpConfig } from './read.ts';
import { nameFromUrl, packageName } from './templates.ts';

const json = JSON.stringify;
const servers = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`s${index}`, { command: 'x' }]));

it.each([
  [
    'HTTPS://mcp.notiz.example/v1/sse/?a=1',
    { name: 'Notiz', url: 'https://mcp.notiz.example/v1/mcp?a=1', mode: 'oauth', header: null, token: null },
  ],
  [
    json({ name: {}, command: 'npx -y @acme/mcp-server@1', args: [8, true, null] }),
    { name: 'Acme', command: { command: 'npx', args: ['-y', '@acme/mcp-server@1', '8', 'true', ''] } },
  ],
  ['"__proto__": {"command": "/My Tool/x"},', { name: '__proto__', command: { command: '/My Tool/x' } }],
  [
    json({ url: 'https://a.example', headers: { 'X-Api-Key': 'k', authorization: 'bearer <token>' } }),
    {
      mode: 'token',
      header: { name: 'authorization', prefix: 'bearer ' },
      token: null,
      hint: 'Weitere Header (X-Api-Key) werden nicht übernommen — Norvd sendet einen Token-Header.',
    },
  ],
  [json({ serverUrl: 'https://a.example', headers: { 'X-Key': {} } }), { mode: 'token', token: null }],
  [
    'npx -y mcp-remote@latest https://a.example/sse --header x',
    {
      kind: 'url',
      url: 'https://a.example/mcp',
      hint: expect.stringMatching(/^Die Konfiguration nutzt mcp-remote/),
    },
  ],
  ['npx mcp-remote http://localhost:1', { kind: 'command' }],
  [
    json({
      command: 'npx',
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the proxy replaces it
      args: ['mcp-remote', 'https://a.example/mcp', '--header', 'Authorization:${AUTH}'],
      env: { AUTH: 'Bearer geheim' },
    }),
    { kind: 'url', mode: 'token', header: { name: 'Authorization', prefix: 'Bearer ' }, token: 'geheim' },
  ],
  [
    json({ command: 'npx', args: ['x'], cwd: '/srv', envFile: '.env', disabled: false }),
    { kind: 'command', hint: 'Nicht übernommen: „cwd“, „envFile“.' },
  ],
  [
    'claude mcp add -s user -t sse -H "X-Api-Key: a:b" notiz https://a.example',
    { name: 'notiz', header: { prefix: '' }, token: 'a:b', hint: expect.stringContaining('SSE-Transport') },
  ],
  [
    'claude mcp add notiz -e TOKEN=a=b \\\r\n -- __proto__=1 npx -e x',
    {
      name: 'notiz',
      command: {
        args: ['-e', 'x'],
        env: [
          { name: 'TOKEN', value: 'a=b' },
          { name: '__proto__', value: '1' },
        ],
      },
    },
  ],
  [
    'codex mcp add notiz --env TOKEN=geheim -- npx -y notiz-mcp',
    { name: 'notiz', command: { args: ['-y', 'notiz-mcp'], env: [{ name: 'TOKEN', value: 'geheim' }] } },
  ],
  [
    'codex mcp add notiz --bearer-token-env-var TOKEN --url https://a.example/mcp',
    { name: 'notiz', url: 'https://a.example/mcp' },
  ],
  ['server --stdio', { name: 'server' }],
  ['server --token geheim postgres://mia:geheim@db/x', { name: 'server' }],
  ['uvx --index-url https://mia:geheim@pakete.example notiz', { name: 'Notiz' }],
])('reads %s', (text, template) => {
  expect(readMcpConfig(text)).toMatchObject([template]);
});

it('marks secret variables and placeholders', () => {
  const env = { API_KEY: ' echt ', ORDNER: ' <your-dir> ', LEER: null, PORT: 80, NO_PROXY: 'sk-...' };
  expect(readMcpConfig(json({ command: 'x', env }))[0]?.command?.env).toEqual([
    { name: 'API_KEY', value: ' echt ', secret: true, required: true, description: null },
    { name: 'ORDNER', value: null, secret: false, required: true, description: '<your-dir>' },
    { name: 'LEER', value: null, secret: false, required: true, description: null },
    { name: 'PORT', value: '80', secret: false, required: false, description: null },
    { name: 'NO_PROXY', value: null, secret: true, required: true, description: 'sk-...' },
  ]);
});

it('returns the first 20 servers', () => {
  for (const config of [servers(25), { servers: servers(25) }])
    expect(readMcpConfig(json(config)).map(({ name }) => name)).toEqual(Object.keys(servers(20)));
});

it.each([
  ['Nichts eingefügt.', ' \n'],
  ['Zu lang.', 'x'.repeat(100_001)],
  ['Keine Server im Block gefunden.', '{"mcpServers": {"a": 1}}'],
  ['Keinen MCP-Server erkannt — erwartet "mcpServers", "command" oder "url".', '{"a": {}}'],
  ['„z“: weder "command" noch "url".', json({ mcpServers: { ...servers(24), z: {} } })],
  ['URL ungültig.', json({ url: 'mia geheim' })],
  ['URL ungültig.', `https://mia@${'ü'.repeat(300)}.example/mcp`],
  ['Kein Befehl erkannt.', 'claude mcp add notiz npx x'],
  ['Anführungszeichen nicht geschlossen.', "npx 'x"],
  ['Argument ungültig.', json({ command: 'x', args: [['a']] })],
  ['Umgebungsvariable „HEADERS“ ungültig.', json({ command: 'x', env: { HEADERS: {} } })],
  ['Umgebungsvariable „1A“ ungültig.', json({ command: 'x', env: { '1A': '' } })],
  ['Umgebungsvariable „Npm_Config_Registry“ ist nicht erlaubt.', 'Npm_Config_Registry=x npx y'],
  [
    expect.stringContaining('config.toml'),
    '[mcp_servers.notiz]\ncommand = "npx"\nargs = ["-y", "notiz"]\nenv = { TOKEN = "geheim" }',
  ],
  [expect.stringContaining('config.toml'), 'command = "npx"'],
])('refuses a paste with: %s', (message, text) => {
  const status = message === 'Zu lang.' ? 413 : 400;
  expect(() => readMcpConfig(text)).toThrow(expect.objectContaining({ status, message }));
});

it.each([
  ['Befehl fehlt (z. B. npx).', {}],
  ['Befehl ungültig.', { command: 'a\tb' }],
  ['Befehl ungültig.', { command: ['npx'] }],
  ['Nur der Befehl (z. B. „npx“) — Argumente in die Liste darunter.', { command: 'npx -y x' }],
  ['Höchstens 60 Argumente.', { command: 'x', args: Array(61).fill('') }],
  ['Argument ungültig.', { command: 'x', args: ['x'.repeat(1001)] }],
  ['Argument ungültig.', { command: 'x', args: ['\0'] }],
])('refuses a command with: %s', (message, input) => {
  expect(() => checkCommand(input)).toThrow(message);
});

it('names a server after its package or domain', () => {
  const packages = [
    'mcp-server-weather',
    'notes-mcp@2',
    'tool==1.2',
    '@acme/mcp',
    '@acme/server-git@1',
    'mcp',
  ];
  expect(packages.map((name) => packageName(['-y', name])).join()).toBe('Weather,Notes,Tool,Acme,Git,Mcp');
  expect(['https://api.notiz.example', 'http://localhost:1', '?'].map(nameFromUrl).join()).toBe(
    'Notiz,Localhost,App',
  );
});
