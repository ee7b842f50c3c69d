import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { decide } from '#services/approval/policy/decide.ts';
import { grantFor } from '#services/approval/policy/grants.ts';
import { startOAuthServer, startOAuthToolServer } from '../../../../../test/fakes/services/oauth-server.ts';
import type { FakeTool } from '../../../../../test/fakes/services/tool-server.ts';
import { listConnectionTools } from '../connections/records.ts';
import { removeConnection } from '../connections/removal.ts';
import { oauthCallback, oauthStart } from '../connections/sign-in.ts';
import { SignInRequired } from '../oauth/errors.ts';
import { changeTool } from '../tools/change.ts';
import { checkConnection } from '../tools/check.ts';
import { syncCatalog } from '../tools/listing.ts';
import { appScene, DESTRUCTIVE, READING, signInAs, WRITING } from '../tools/testing.ts';
import { agentConnections, setAgentConnection } from './enablements.ts';
import type { GatewayAfter, GatewayCheck, GatewayContext } from './types.ts';

const TOOLS: FakeTool[] = [
  { name: 'list', title: 'Bestand', description: 'Zeigt den Bestand.', ...READING },
  { name: 'update', ...WRITING },
  { name: 'wipe', ...DESTRUCTIVE },
];
const allow: GatewayCheck = async ({ input }) => ({ allowed: true, input });
const refusal = (text: unknown) => ({ content: [{ type: 'text', text }], isError: true });

async function gatewayScene(tools = TOOLS) {
  const scene = await appScene(tools);
  const { apps, agent, connectionId } = scene;
  await checkConnection(apps, connectionId);
  setAgentConnection(apps, agent.id, connectionId, 'all');
  const context: GatewayContext = { agentId: agent.id, runId: 'run_1', taskId: null, principal: OWNER_ID };
  const offered = (principal = OWNER_ID) =>
    apps.gatewayTools({ ...context, principal }, allow).map(({ name }) => name);
  const call = (name: string, input = {}, check = allow, after?: GatewayAfter) =>
    apps
      .gatewayTools(context, check, after)
      .find((tool) => tool.name === name)
      ?.handler(input, { signal: new AbortController().signal });
  /** Connects an app of the catalogue without a server, as if somebody had signed in with this account. */
  const connectMail = (name: string, account: string) => {
    const id = scene.connect(name, { appId: 'gmail', oauthClient: { clientId: 'client' } });
    apps.rows.update(id, { status: 'active' });
    signInAs(scene.engine, id, account);
    const inputSchema = { type: 'object' as const, properties: { to: {}, subject: {}, body: {} } };
    syncCatalog(apps, id, [
      { name: 'send_message', ...WRITING },
      { name: 'gmail_send', inputSchema, ...WRITING },
    ]);
    setAgentConnection(apps, agent.id, id, 'all');
  };
  return { ...scene, context, offered, call, connectMail };
}

test('an agent gets only tools within its scope, and a personal connection only for its person', async () => {
  const { apps, agent, connectionId, offered } = await gatewayScene();
  const connectionsFor = (principal: string) => agentConnections(apps, { agentId: agent.id, principal });
  expect(offered()).toEqual(['lager__list', 'lager__update']);
  expect(apps.agentAppsText(agent.id, OWNER_ID)).toBe('- Lager (Werkzeuge mcp__apps__lager__…, 2)');
  for (const principal of ['usr_mia', 'cht_round']) {
    expect([offered(principal), apps.agentAppsText(agent.id, principal)]).toEqual([[], null]);
    expect(apps.classification(agent.id, 'lager__list', {}, principal)).toBeNull();
  }
  expect(connectionsFor('usr_mia')).toEqual([]);

  apps.setShared(connectionId, true, OWNER_ID);
  setAgentConnection(apps, agent.id, connectionId, 'read');
  expect([offered('usr_mia'), offered('cht_round')]).toEqual([['lager__list'], ['lager__list']]);
  expect(apps.agentAppsText(agent.id, 'cht_round')).toBe(
    '- Lager (Werkzeuge mcp__apps__lager__…, 1, nur lesen)',
  );
  expect(connectionsFor('usr_mia')).toEqual([{ connectionId, scope: 'read', visible: 1 }]);

  setAgentConnection(apps, agent.id, connectionId, null);
  expect(connectionsFor(OWNER_ID)).toEqual([{ connectionId, scope: null, visible: 0 }]);
});

test('if two tools have the same gateway name, only the first one is offered and called', async () => {
  const { offered, call, server } = await gatewayScene([
    { name: 'a_b', ...READING },
    { name: 'a.b', ...READING },
  ]);
  expect(offered()).toEqual(['lager__a_b']);
  await call('lager__a_b');
  expect(server.calls).toEqual([{ name: 'a.b', args: {} }]);
});

test('a call sends the approved input, is audited, and survives a failing post-processing', async () => {
  const { call, audited, server } = await gatewayScene();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const check = vi.fn<GatewayCheck>(async () => ({ allowed: true, input: { attachments: 'a,b' } }));
  const result = await call('lager__update', { n: 1 }, check, () => Promise.reject(new Error('kaputt')));
  expect(result).toMatchObject({ content: [{ text: '{"attachments":"a,b"}' }] });
  expect(check.mock.calls[0]?.[0]).toMatchObject({
    tool: 'mcp__apps__lager__update',
    rule: 'default',
    classification: {
      effect: 'modify-external',
      title: 'n 1 — Lager: update',
      preview: { fields: [{ name: 'n', value: '1' }] },
    },
  });
  expect(warn).toHaveBeenCalledWith('[norvd] Gateway-Nachbearbeitung', 'lager', 'kaputt');

  expect(await call('lager__update', {}, async () => ({ allowed: false, message: 'Nein.' }))).toEqual(
    refusal('Nein.'),
  );
  expect(server.calls).toHaveLength(1);
  expect(audited('app.call')).toEqual([{ app: 'lager', tool: 'update' }]);
});

test('a refused token shows on the connection, until a call gets through again', async () => {
  const { apps, call, server, connectionId } = await gatewayScene();
  const health = () => apps.connection(connectionId).health;
  server.token = 'neu';
  expect(await call('lager__list')).toMatchObject({ isError: true });
  expect([health(), apps.connection(connectionId).healthMessage]).toEqual([
    'error',
    expect.stringContaining('Token prüfen'),
  ]);
  server.token = undefined;
  for (const state of ['error', 'unchecked'] as const) {
    apps.health(connectionId, state, null);
    await call('lager__list');
    expect(health()).toBe('ok');
  }
});

test('tools that an app has renamed are listed anew as soon as a call fails, and the agent learns why', async () => {
  const { call, server, offered } = await gatewayScene();
  server.tools = [
    { name: 'stock', ...READING },
    { name: 'change', ...WRITING },
  ];
  expect(await call('lager__list')).toMatchObject({
    content: [{}, { text: expect.stringMatching(/^Dieses Werkzeug gibt es bei Lager nicht mehr\./) }],
  });
  expect(offered()).toEqual(['lager__stock']);
  server.tools = [];
  await call('lager__stock');
  expect(offered()).toEqual(['lager__stock']);
});

test.each<[string, string, FakeTool['run'] | 'dies']>([
  ['done', 'Geändert', () => 'Geändert'],
  ['failed', 'Fehler bei Lager: Zu teuer', () => Promise.reject(new Error('Zu teuer'))],
  ['unknown', 'Ob die Aktion ausgeführt wurde, ist nicht bekannt.', 'dies'],
  [
    'unknown',
    'Request timed out\nOb die Aktion ausgeführt wurde',
    () => Promise.reject(Object.assign(new Error('Request timed out'), { code: -32001 })),
  ],
])('the outcome of a change is %s if the answer is „%s“', async (outcome, answer, run) => {
  const { context, call, server } = await gatewayScene();
  const end = () => server.close().then(() => '');
  server.tools = [{ name: 'update', run: run === 'dies' ? end : run }];
  context.outcome = vi.fn();
  expect(await call('lager__update')).toMatchObject({ content: [{ text: expect.stringContaining(answer) }] });
  expect(context.outcome).toHaveBeenLastCalledWith(outcome);
});

test('an autopilot asks for the German tools of an own app that pay or delete, and for no others', async () => {
  const reads = `bestellungen_auflisten bestellstatus_abfragen kunden_suchen rechnung_lesen kontostand_abrufen
    zeige_zahlungen buchungen_anzeigen artikel_finden buchstaben_zaehlen verfuegbarkeit_pruefen`.split(/\s+/);
  const heavy = `ueberweisen rechnung_bezahlen bestellung_aufgeben flug_buchen gutschein_kaufen kunde_loeschen
    eintrag_löschen adresse_entfernen vertrag_kuendigen buchung_stornieren`.split(/\s+/);
  const { apps, agent, connectionId } = await gatewayScene([...reads, ...heavy].map((name) => ({ name })));
  // Destructive tools are locked until a person releases them.
  for (const { id } of listConnectionTools(apps, connectionId))
    changeTool(apps, id, { status: 'active' }, OWNER_ID);
  const asking = apps.gatewayTools(
    { agentId: agent.id, runId: 'r', taskId: null, principal: OWNER_ID },
    allow,
  );
  const decisions = asking.map(({ name }) => {
    const classification = apps.classification(agent.id, name, {}, OWNER_ID);
    return [name.slice('lager__'.length), classification && decide('L3', classification).kind];
  });
  expect(decisions.filter(([, kind]) => kind === 'allow').map(([name]) => name)).toEqual(reads.toSorted());
  expect(decisions.filter(([, kind]) => kind === 'ask')).toHaveLength(heavy.length);
});

test("a tool's very long title is shortened on the card", async () => {
  const { apps, agent } = await gatewayScene([{ name: 'update', title: 'x'.repeat(100_000), ...WRITING }]);
  expect(apps.classification(agent.id, 'lager__update', {}, OWNER_ID)?.title).toBe(
    `Lager: ${'x'.repeat(120)}`,
  );
});

type Scene = Awaited<ReturnType<typeof gatewayScene>>;

test.each<[string, (scene: Scene) => unknown]>([
  [
    'the tool is blocked',
    ({ apps, tool }) => changeTool(apps, tool('update').id, { rule: 'block' }, OWNER_ID),
  ],
  [
    'the scope is lowered',
    ({ apps, agent, connectionId }) => setAgentConnection(apps, agent.id, connectionId, 'read'),
  ],
  [
    'the connection is made anew',
    async ({ apps, agent, connectionId, connect }) => {
      removeConnection(apps, connectionId);
      const { connection } = await checkConnection(apps, connect('Lager'));
      setAgentConnection(apps, agent.id, connection.id, 'all');
    },
  ],
])('an approved call is not sent if %s while its card is open', async (_name, withdraw) => {
  const scene = await gatewayScene();
  const result = await scene.call('lager__update', {}, async () => {
    await withdraw(scene);
    return { allowed: true };
  });
  expect(result).toEqual(refusal('Dieses Werkzeug ist nicht (mehr) freigeschaltet.'));
  expect(scene.server.calls).toEqual([]);
});

test("errors for the agent and the audit log contain no secret arguments of the connection's command", async () => {
  const { apps, call, connectionId, engine, audited } = await gatewayScene();
  const config = { stdio: { command: 'x', args: ['--password', 'mein-wort'], env: {} } };
  engine.store.db
    .prepare('UPDATE connections SET config = ? WHERE id = ?')
    .run(JSON.stringify(config), connectionId);
  const filler = 'x '.repeat(97);
  vi.spyOn(apps.pool, 'invokeTool').mockRejectedValue(new Error(`${filler}mein-wort ist falsch`));
  expect(await call('lager__list')).toEqual(refusal(`Fehler bei Lager: ${filler}••• ist falsch`));
  expect(audited('app.call')).toEqual([{ app: 'lager', tool: 'list', error: `${filler}••• is` }]);
});

test('the prompt and the mail card name the account if an app has several', async () => {
  const { apps, agent, connectMail } = await gatewayScene([]);
  connectMail('Gmail Arbeit', 'ada@firma.example');
  connectMail('Gmail ada@heim.example', 'ada@heim.example');
  expect(apps.agentAppsText(agent.id, OWNER_ID)?.split('\n')).toEqual([
    expect.stringContaining('Konto ada@heim.example'),
    '- Gmail Arbeit (Konto ada@firma.example, Werkzeuge mcp__apps__gmail-arbeit__…, 2)',
    expect.stringMatching(/^Mehrere Einträge derselben App/),
  ]);
  const mail = { to: 'bo@example.com', subject: 'Hallo', body: 'Text' };
  expect(apps.classification(agent.id, 'gmail-arbeit__send_message', mail, OWNER_ID)).toEqual({
    effect: 'communicate',
    app: {
      name: 'Gmail Arbeit',
      logo: expect.stringMatching(/^\/brands\/apps\/gmail/),
      account: 'ada@firma.example',
    },
    title: 'Mail an bo@example.com: Hallo — Gmail Arbeit (ada@firma.example)',
    preview: expect.objectContaining({ kind: 'mail', account: 'Gmail Arbeit (ada@firma.example)' }),
  });
});

test('the card of a mail without a subject says whether the tool takes one', async () => {
  const { apps, agent, connectMail } = await gatewayScene([]);
  connectMail('Gmail', 'ada@firma.example');
  const previewOf = (mail: object) =>
    apps.classification(agent.id, 'gmail__gmail_send', mail, OWNER_ID)?.preview;
  const mail = { to: ['bo@example.com'], body: 'Hallo' };
  expect(previewOf(mail)).toMatchObject({ missingSubject: 'subject' });
  expect(previewOf({ ...mail, subject: 'Hallo' })).not.toHaveProperty('missingSubject');
});

test('nobody is asked about a mail with blind copies, which the built-in tool would not send', async () => {
  const { call, connectMail } = await gatewayScene([]);
  connectMail('Gmail', 'ada@firma.example');
  const check = vi.fn<GatewayCheck>(async () => ({ allowed: false, message: 'Nein' }));
  const mail = { to: ['ada@firma.example'], subject: 'Umzug', body: 'Text' };
  expect(await call('gmail__gmail_send', { ...mail, bcc: ['bo@weber.example'] }, check)).toEqual(
    refusal(expect.stringMatching(/^Unbekannte Felder: bcc /)),
  );
  expect(check).not.toHaveBeenCalled();
  expect(await call('gmail__gmail_send', mail, check)).toEqual(refusal('Nein'));
});

test('a built-in mail tool gets the files of the approved paths, which must be a list', async () => {
  const { apps, call, context, connectMail } = await gatewayScene([]);
  connectMail('Gmail', 'ada@firma.example');
  const send = (attachments: unknown) =>
    call('gmail__send_message', { attachments: ['alt.pdf'] }, async () => ({
      allowed: true,
      input: { attachments },
    }));
  const invoke = vi.spyOn(apps.pool, 'invokeTool').mockRejectedValue(new SignInRequired('Abgelaufen'));
  expect(await send(['a.pdf'])).toEqual(refusal('Anhänge gehen nur in einem Auftrag.'));
  context.files = (paths) => ({
    files: paths.map((name) => ({ name, mime: 'application/pdf', data: 'AA==' })),
  });
  expect(await send('a.pdf, b.pdf')).toEqual(refusal(expect.stringMatching(/^attachments muss eine Liste/)));
  expect(invoke).not.toHaveBeenCalled();

  expect(await send(['a.pdf'])).toEqual(
    refusal(expect.stringMatching(/^Gmail: Die Anmeldung ist abgelaufen\..*nicht erneut\./)),
  );
  expect(invoke.mock.calls[0]?.[1]).toEqual({
    attachments: [{ name: 'a.pdf', mime: 'application/pdf', data: 'AA==' }],
  });
});

test('the card of a mail lists its files and the subject of the answered mail, and a missing file gets no card', async () => {
  const { apps, call, context, connectMail } = await gatewayScene([]);
  connectMail('Gmail', 'ada@firma.example');
  const modified = '2026-01-20T09:05:00.000Z';
  context.files = ([path = '']) =>
    path.endsWith('weg.pdf')
      ? { error: `Anhang ${path}: nicht gefunden` }
      : {
          files: [
            { name: 'a.pdf', mime: 'application/pdf', data: 'AA==', source: { path, anchor: '/', modified } },
          ],
        };
  const invoke = vi.spyOn(apps.pool, 'invokeTool');
  const card = async (path: string) => {
    const previews: unknown[] = [];
    const input = {
      to: 'bo@weber.example',
      subject: 'Angebot',
      body: 'Hallo',
      message_id: 'm1',
      attachments: [path],
    };
    const answer = await call('gmail__send_message', input, async ({ classification }) => {
      previews.push(classification.preview);
      return { allowed: false, message: 'Nein' };
    });
    return { previews, answer };
  };
  const mail = {
    result: { content: [{ type: 'text', text: '{"subject":"Anfrage"}' }] },
    client: {} as never,
  };
  invoke.mockResolvedValueOnce(mail);
  const files = [{ name: 'a.pdf', size: 1, modified }];
  expect((await card('outputs/a.pdf')).previews).toMatchObject([{ inReplyTo: 'Anfrage', files }]);
  invoke.mockRejectedValueOnce(new Error('Kein Netz'));
  expect((await card('outputs/a.pdf')).previews).toMatchObject([{ inReplyTo: 'eine frühere Mail', files }]);
  expect(await card('weg.pdf')).toEqual({ previews: [], answer: refusal('Anhang weg.pdf: nicht gefunden') });
});

test('the card of a moved appointment names it with both times, although the call has only its id', async () => {
  const { apps, agent, engine, connect, call } = await gatewayScene([]);
  const id = connect('Kalender', { appId: 'google-calendar', oauthClient: { clientId: 'client' } });
  apps.rows.update(id, { status: 'active' });
  signInAs(engine, id, 'ada@firma.example');
  syncCatalog(apps, id, [
    { name: 'calendar_update_event', title: 'Termin ändern', ...WRITING },
    { name: 'calendar_list_events', title: 'Termine lesen', ...READING },
  ]);
  setAgentConnection(apps, agent.id, id, 'all');
  const event = { summary: 'Beratung Wolf', start: '2031-01-17T10:00:00+01:00', series: 'ganze Serie' };
  const text = JSON.stringify({ events: [event] });
  const invokeTool = vi
    .spyOn(apps.pool, 'invokeTool')
    .mockResolvedValueOnce({ result: { content: [{ type: 'text', text }] }, client: {} as never })
    .mockRejectedValueOnce(new Error('Kein Netz'));
  const titles: string[] = [];
  for (const event_id of ['x7', 'x8']) {
    const change = { event_id, start: '2031-01-20', time_zone: 'Europe/London' };
    await call(`${apps.rows.find(id)?.slug}__calendar_update_event`, change, async ({ classification }) => {
      titles.push(classification.title);
      return { allowed: false, message: 'Nein' };
    });
  }
  const place = 'Kalender (ada@firma.example): Termin ändern';
  expect(titles).toEqual([
    `Beratung Wolf (ganze Serie) · Mo., 20.01.31 · bisher Fr., 17.01.31, 10:00 Ortszeit Berlin — ${place}`,
    `Mo., 20.01.31 · event_id x8 — ${place}`,
  ]);

  invokeTool.mockClear();
  await call(`${apps.rows.find(id)?.slug}__calendar_list_events`, { event_id: 'x7' }, async () => ({
    allowed: false,
    message: 'Nein',
  }));
  expect(invokeTool, 'a call that reads the appointment itself').not.toHaveBeenCalled();
});

test('a mail with an older file needs a card, even if the agent may send all mails', async () => {
  const { call, context, connectMail } = await gatewayScene([]);
  connectMail('Gmail', 'ada@firma.example');
  context.files = (paths) => ({
    files: paths.map((name) => ({ name, mime: 'application/pdf', data: 'AA==' })),
  });
  const asked: unknown[] = [];
  const check: GatewayCheck = async ({ tool, input, classification }) => {
    asked.push([decide('L3', classification).kind, grantFor(tool, input, classification).scopes]);
    return { allowed: false, message: 'Nein' };
  };
  const mail = { to: ['bo@weber.example'], subject: 'Rechnung', body: 'Anbei', attachments: ['a.pdf'] };
  await call('gmail__gmail_send', mail, check);
  context.withNewer = (files) =>
    files.map((file) => ({ ...file, newer: { created: '2031-01-07T10:00:00Z' } }));
  await call('gmail__gmail_send', mail, check);
  expect(asked).toEqual([
    ['allow', ['once', 'task', 'always']],
    ['ask', ['once']],
  ]);
});

test('an attachment that changes after the card was shown is not sent', async () => {
  const { apps, call, context, connectMail } = await gatewayScene([]);
  connectMail('Gmail', 'ada@firma.example');
  const invoke = vi.spyOn(apps.pool, 'invokeTool').mockRejectedValue(new Error('Kein Server'));
  let data = 'AA==';
  context.files = (paths) => ({ files: paths.map((name) => ({ name, mime: 'application/pdf', data })) });
  const newer = { created: '2031-01-07T10:00:00Z', by: 'Clara' };
  context.withNewer = (files) => files.map((file) => ({ ...file, newer, newerPath: '/clara/a.pdf' }));
  const send = (after: string) =>
    call('gmail__send_message', { attachments: ['a.pdf'] }, async ({ files, classification }) => {
      expect(classification.preview).toMatchObject({ files: [{ name: 'a.pdf', newer }] });
      data = after;
      return { allowed: true, files };
    });
  expect(await send('BB==')).toEqual(refusal(expect.stringContaining('seit der Freigabe geändert')));
  expect(invoke).not.toHaveBeenCalled();
  expect(await send('BB==')).toEqual(refusal(expect.stringContaining('Kein Server')));
  const refuse: GatewayCheck = async () => ({ allowed: false, message: 'Nimm die von Clara.' });
  const refused = await call('gmail__send_message', { attachments: ['a.pdf'] }, refuse);
  expect(refused, 'the agent learns where it is').toEqual(
    refusal(expect.stringMatching(/^Nimm die von Clara\. .*\/clara\/a\.pdf/)),
  );
});

test('several calls with an expired sign-in post one sign-in card, and tell the agent that nothing repeats them', async () => {
  const { apps, engine, agent, connect, call, eventsOf } = await gatewayScene([]);
  const provider = await startOAuthServer();
  const server = await startOAuthToolServer(provider);
  onTestFinished(async () => void (await Promise.all([server.close(), provider.close()])));
  const { chat } = engine.store.newNorvChat(agent.id, OWNER_ID);
  provider.accessTokenSeconds = 30;
  const id = connect('Konto', { url: server.url, auth: 'oauth' });
  const started = await oauthStart(apps, id, 'http://127.0.0.1:4000');
  const returned = await provider.approve('url' in started ? started.url : '');
  await oauthCallback(apps, Object.fromEntries(returned.searchParams));
  await checkConnection(apps, id);
  setAgentConnection(apps, agent.id, id, 'read');
  expect(await call('konto__echo')).toMatchObject({ isError: false });

  provider.failNext('/token', 400, { error: 'invalid_grant' });
  const results = [
    ...(await Promise.all([call('konto__echo'), call('konto__echo')])),
    await call('konto__echo'),
  ];
  const told = expect.stringMatching(/versuch es nicht erneut\. .* nicht von selbst/);
  expect(results).toEqual(Array(3).fill(refusal(told)));
  expect(eventsOf('message.new').filter(({ message }) => message.card?.type === 'sign-in')).toMatchObject([
    { message: { chatId: chat.id, card: { connectionId: id, agents: [agent.id] } } },
  ]);
});

describe('sources', () => {
  const change = (values: object) => (scene: Scene) =>
    changeTool(scene.apps, scene.tool('list').id, values, OWNER_ID);
  const setScope = (scope: 'read' | null) => (scene: Scene) =>
    setAgentConnection(scene.apps, scene.agent.id, scene.connectionId, scope);
  const request = ({ agent }: Scene, tool = 'lager__list') => ({
    agentId: agent.id,
    principal: OWNER_ID,
    tool,
    input: { q: 1 },
    timeoutMs: 60_000,
    maxBytes: 1000,
  });

  test.each<[string, string, (scene: Scene) => unknown]>([
    [
      'list',
      'Die Verbindung „Lager“ ist nicht aktiv.',
      ({ apps, connectionId }) => apps.change(connectionId, { status: 'disabled' }, OWNER_ID),
    ],
    ['wipe', '„wipe“ (Lager) steht in Quarantäne', setScope(null)],
    ['list', '„Bestand“ (Lager) ist abgeschaltet.', change({ status: 'disabled', rule: 'block' })],
    ['list', '„Bestand“ (Lager) ist gesperrt.', change({ rule: 'block' })],
    ['list', '„Lager“ ist für den Pfleger nicht freigeschaltet', setScope(null)],
    ['update', '„update“ (Lager) gilt als verändernd — als Quelle', setScope('read')],
    ['update', 'sagt der Nutzer das unter Werkzeuge', () => {}],
    ['list', 'ist als „Intern“ eingestuft', change({ effect: 'internal' })],
    ['list', '„Bestand“ (Lager) gilt als verändernd', change({ effect: 'communicate' })],
    ['list', 'gilt „immer fragen“', change({ rule: 'ask' })],
    ['other', 'gibt es unter den Verbindungen nicht — Name', () => {}],
  ])('%s is refused with: %s', async (tool, reason, prepare) => {
    const scene = await gatewayScene();
    prepare(scene);
    const outcome = await scene.apps.callSource(request(scene, `lager__${tool}`));
    expect(outcome).toEqual({ ok: false, reason: expect.stringContaining(reason) });
    expect(scene.server.calls).toEqual([]);
  });

  test('a tool of which a person has said that it reads is a source, also for an agent that may only read', async () => {
    const scene = await gatewayScene();
    changeTool(scene.apps, scene.tool('update').id, { effect: 'read' }, OWNER_ID);
    setScope('read')(scene);
    expect(await scene.apps.callSource(request(scene, 'lager__update'))).toMatchObject({ ok: true });
  });

  test('a tool of which a person has said that it changes something is not there for an agent that may only read', async () => {
    const scene = await gatewayScene();
    setScope('read')(scene);
    expect(scene.offered()).toEqual(['lager__list']);
    changeTool(scene.apps, scene.tool('list').id, { effect: 'modify-external' }, OWNER_ID);
    expect(scene.offered()).toEqual([]);
  });

  test("the refusal for a round reveals nothing about a person's connection", async () => {
    const { apps, agent } = await gatewayScene();
    expect(apps.sourceTarget(agent.id, 'cht_round', 'lager__list')).toEqual({
      ok: false,
      reason: expect.stringContaining('nicht (in einer Runde mit weiteren Menschen'),
      isPrivate: true,
    });
  });

  test('a source is called within its limits, and its result can be checked for the token', async () => {
    const scene = await gatewayScene();
    const { apps, server, agent } = scene;
    const token = 'ganz-eigenes-wort';
    const { connection } = await checkConnection(
      apps,
      scene.connect('Kasse', { secrets: { TOKEN: { value: token } } }),
    );
    setAgentConnection(apps, agent.id, connection.id, 'read');
    const source = request(scene, 'kasse__list');
    const outcome = await apps.callSource(source);
    expect(outcome).toMatchObject({
      result: { content: [{ text: '{"q":1}' }] },
      target: { connection: 'Kasse', title: 'Bestand', classifiedBy: 'provider' },
    });
    expect(outcome.ok && [outcome.leaks(token), outcome.leaks('x'), outcome.clean(`a ${token}`, 4)]).toEqual([
      true,
      false,
      'a ••',
    ]);

    const replacing = { pipeline: [{ $out: 'kunden' }] };
    expect(await apps.callSource({ ...source, input: replacing })).toMatchObject({
      reason: expect.stringContaining('verändert mit dieser Eingabe etwas'),
    });
    expect(await apps.callSource({ ...source, input: { q: 'x'.repeat(2000) } })).toEqual({
      ok: false,
      reason: 'Fehler bei Kasse: Antwort zu groß (über 1 kB)',
    });
    server.tools = [{ name: 'list', run: () => new Promise(() => {}) }];
    expect(await apps.callSource({ ...source, timeoutMs: 50 })).toMatchObject({
      reason: expect.stringMatching(/^Fehler bei Kasse: Zeitüberschreitung/),
    });
  });

  test('after an expired sign-in no source calls the connection', async () => {
    const scene = await gatewayScene();
    const invoke = vi
      .spyOn(scene.apps.pool, 'invokeTool')
      .mockRejectedValue(new SignInRequired('Abgelaufen'));
    const expired = { ok: false, reason: expect.stringMatching(/^Die Anmeldung bei Lager ist abgelaufen/) };
    expect(await scene.apps.callSource(request(scene))).toEqual(expired);
    expect(await scene.apps.callSource(request(scene))).toEqual(expired);
    expect(invoke).toHaveBeenCalledOnce();
  });
});

test('a key that the app refuses only when a tool is called counts as an error, until it is replaced', async () => {
  let accepted = 'richtig';
  const { apps, server, connect, agent } = await gatewayScene();
  const keyOf = () => server.requests.at(-1)?.headers.authorization;
  const run = () =>
    keyOf() === `Bearer ${accepted}`
      ? 'Mia'
      : (refusal(`Error 401: invalid API key ${keyOf()}`) as CallToolResult);
  server.tools = [
    { name: 'search', ...READING, inputSchema: { type: 'object', required: ['q'] }, run },
    { name: 'user-info', ...READING, run },
  ];
  const id = connect('Kalender', { secrets: { TOKEN: { value: 'falsch-1234' } } });
  const state = () => {
    const { status, health, healthMessage } = apps.connection(id);
    return [status, health, healthMessage];
  };
  await checkConnection(apps, id);
  expect(state()).toEqual([
    'draft',
    'error',
    expect.stringMatching(/^Der Schlüssel wird nicht angenommen: /),
  ]);
  expect(state().join()).not.toContain('falsch-1234');

  const [{ key = '' } = {}] = apps.connection(id).secrets;
  apps.change(id, { secrets: { [key]: { value: 'richtig' } } });
  expect(state()[1]).toBe('unchecked');
  await checkConnection(apps, id);
  expect(state().slice(0, 2)).toEqual(['active', 'ok']);
  expect(server.calls.map(({ name }) => name)).toEqual(['user-info', 'user-info']);

  // The app's owner has withdrawn the key.
  accepted = 'neu';
  setAgentConnection(apps, agent.id, id, 'all');
  const context = { agentId: agent.id, runId: 'run_1', taskId: null, principal: OWNER_ID };
  const [, info] = apps.gatewayTools(context, allow).filter(({ name }) => name.startsWith('kalender'));
  await info?.handler({}, { signal: new AbortController().signal });
  expect(state()[1]).toBe('error');
});
