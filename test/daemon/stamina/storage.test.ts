import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ServerEvent } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { AppState } from '@norv/shared/records/state';
import { CEO_ID } from '@norv/shared/team/people';
import Database from 'better-sqlite3';
import { describe, expect, onTestFinished, test } from 'vitest';
import {
  answered,
  expectAnswer,
  expectVersionedEdit,
  Installation,
  invite,
  messagesOf,
  promiseStep,
  script,
  WEDNESDAY_NOON,
} from '../installation.ts';
import { hire, ok } from '../requests.ts';
import type { TestDaemon } from '../start.ts';
import { expectNothingWaits, PAUSE_CALL, pauseAgents, startServices } from './services.ts';

const FULL = 'Die Platte ist voll oder gestört';
const LOCKED = 'Ein anderes Programm sperrt die Datenbank';
const READ_ONLY = 'Der Datenordner ist schreibgeschützt';

/** Makes file modes apply to a daemon that runs as root. */
const BOUND_BY_MODES =
  process.getuid?.() === 0 ? ['setpriv', '--bounding-set=-dac_override', '--inh-caps=-dac_override'] : [];

/** Keeps the daemon from writing to any file until the returned function is called. */
function fillDisk(_installation: Installation, { process }: TestDaemon): () => void {
  // Limit the size of files to 0. Unlike a small file system, this needs no right to mount.
  const limit = (size: string) => execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${size}:`]);
  limit('0');
  return () => limit('unlimited');
}

function lockDatabase({ database }: Installation): () => void {
  const db = new Database(database, { timeout: 60_000 });
  onTestFinished(() => void db.close());
  db.exec('BEGIN IMMEDIATE');
  return () => db.close();
}

function protect(path: string): () => void {
  const restoreRights = () => void execFileSync('chmod', ['-R', 'u+w', path]);
  onTestFinished(restoreRights);
  execFileSync('chmod', ['-R', 'a-w', path]);
  return restoreRights;
}

/**
 * Archives the CEO, so that the reception answers in the main chat. It stores its answer in another way than an agent
 * does.
 */
function archiveCeo({ database, dataDir }: Installation): void {
  const db = new Database(database);
  db.prepare('UPDATE agents SET archived = ? WHERE id = ?').run(new Date().toISOString(), CEO_ID);
  db.close();
  rmSync(join(dataDir, 'agents/ceo'), { recursive: true });
}

describe.runIf(process.platform === 'linux')('while the daemon runs', () => {
  test.each([
    { fault: 'a full disk', begin: fillDisk, status: 507, reason: FULL },
    { fault: 'a locked database', begin: lockDatabase, status: 503, reason: LOCKED },
  ])('$fault refuses new requests but keeps running answers', async ({ begin, status, reason }) => {
    const installation = new Installation();
    const first = await installation.start();
    const [ada, ben] = [await hire(first, 'Ada', { level: 'L0' }), await hire(first, 'Ben', { level: 'L0' })];
    const member = await invite(first, 'Mia');
    // Restart, so that the daemon has not yet noted when the member's phone was last seen.
    await first.kill();
    archiveCeo(installation);
    const daemon = await installation.start();
    const events = await daemon.socket();
    const { chats } = await ok<AppState>(daemon, 'GET', '/api/state');
    const reception = chats.find(({ type }) => type === 'norv')?.id ?? '';
    // Soon after its start, the daemon commits that the CEO's folder is gone. The limit of `fillDisk` would kill that
    // git command, which a full disk does not.
    const uncommitted = ['-C', installation.dataDir, '--no-optional-locks', 'status', '--porcelain'];
    await expect.poll(() => execFileSync('git', uncommitted, { encoding: 'utf8' })).toBe('');

    // Start two answers that wait halfway, and send a message that waits behind one of them.
    const pause = installation.pause('weiter');
    const toAda = `/api/chats/${ada.chat.id}/messages`;
    await ok(daemon, 'POST', toAda, script('Erzähl', '#say Anfang', pause.step, '#wait 600', '#say Ende'));
    await ok(daemon, 'POST', toAda, script('Und dann', '#say Danach'));
    await ok(
      daemon,
      'POST',
      `/api/chats/${reception}/messages`,
      script('Hallo', pause.step, '#say Willkommen'),
    );
    await expect
      .poll(() => installation.column("SELECT id FROM messages WHERE text = 'Anfang'"))
      .toHaveLength(1);
    await expect.poll(() => installation.unfinished()).toHaveLength(4);
    // When the daemon answers this request, it has also started the process of the last run.
    await ok(daemon, 'GET', '/api/health');

    const end = begin(installation, daemon);
    const refused = { status, body: { error: expect.stringContaining(`Nicht gespeichert: ${reason}.`) } };
    const begun = performance.now();
    for (let n = 0; n < 15; n++)
      expect(await daemon.api('POST', toAda, { text: 'Zu spät' })).toMatchObject(refused);
    // The requests must not each wait five seconds for the lock.
    expect(performance.now() - begun).toBeLessThan(45_000);
    expect(await daemon.api('PATCH', `/api/agents/${ada.agent.id}`, { role: 'Zu spät' })).toMatchObject(
      refused,
    );
    expect(await daemon.api('POST', '/api/agents', { name: 'Cleo', role: 'Zu spät' })).toMatchObject(refused);
    await ok(member.at(daemon), 'GET', '/api/state');

    pause.release();
    const waiting = (event: ServerEvent) =>
      event.type === 'message.activity' && event.label === `wartet aufs Speichern (${reason})`;
    await expect.poll(() => (events.messages as ServerEvent[]).filter(waiting)).toHaveLength(2);
    expect(JSON.stringify(events.messages)).not.toContain('Zu spät');
    expect(daemon.log()).toContain(`[norvd] Nicht gespeichert: ${reason}.`);
    expect(daemon.log()).not.toMatch(/\n\s+at /);

    end();
    await answered(daemon, ada.chat.id, 'Anfang\nEnde');
    await answered(daemon, ada.chat.id, 'Danach');
    await installation.expectAtRest();
    expect((await messagesOf(daemon, reception)).at(-1)).toMatchObject({ author: 'system', status: 'done' });
    expect(daemon.log()).toContain('[norvd] Speichern geht wieder');
    await expectAnswer(member.at(daemon), member.chatWith(ben), 'Wieder da');
    await expectVersionedEdit(daemon, ben, 'Rechnet');
    expect(installation.column("SELECT text FROM messages WHERE text = 'Zu spät'")).toEqual([]);
    expect(installation.column('SELECT role FROM agents WHERE archived IS NULL ORDER BY name')).toEqual([
      'Hilft',
      'Rechnet',
    ]);
    expect(readdirSync(join(installation.dataDir, 'agents'))).toEqual(['ada', 'ben']);
    installation.expectUndamaged();
  });

  test.each([
    { fault: 'a full disk', begin: fillDisk, status: 507, reason: FULL },
    { fault: 'a locked database', begin: lockDatabase, status: 503, reason: LOCKED },
  ])(
    '$fault damages no task, mission, round, routine, page or project',
    async ({ begin, status, reason }) => {
      const installation = new Installation();
      const toolLog = join(installation.root, 'tools');
      const sentLog = join(installation.root, 'sent');
      const daemon = await installation.start({
        env: { FAKE_TOOL_LOG: toolLog, FAKE_CONNECTOR_LOG: sentLog },
      });
      const services = await startServices(installation, daemon, sentLog);

      const resume = pauseAgents(installation);
      const running = Promise.all(services.map((service) => service.work(daemon, 1)));
      running.catch(() => {});
      // Wait for the two turns that give the other agents their work.
      const begun =
        "SELECT id FROM messages WHERE status = 'done' AND text IN ('Mail 1 ist vergeben.', 'Plan 1.')";
      await expect.poll(() => installation.column(begun)).toHaveLength(2);
      const calls = (text: string) =>
        existsSync(toolLog) ? readFileSync(toolLog, 'utf8').split(text).length - 1 : 0;
      await expect.poll(() => calls(`"name":"${PAUSE_CALL}"`)).toBe(services.length);
      const changes = services.map((service) => service.change());

      const end = begin(installation, daemon);
      for (const [method, path, body] of changes) {
        const refused = path.startsWith('/hook/')
          ? { status: 503, body: { error: expect.stringContaining('Bitte später noch einmal senden.') } }
          : { status, body: { error: expect.stringContaining(`Nicht gespeichert: ${reason}.`) } };
        expect.soft(await daemon.api(method, path, body), `${method} ${path}`).toMatchObject(refused);
      }
      for (const service of services) await service.expectStored(daemon);
      resume();
      // The agents of the page and the project are told about the failure, and could try again.
      await expect.poll(() => calls(`Nicht gespeichert: ${reason}.`)).toBeGreaterThanOrEqual(2);
      end();

      await running;
      await Promise.all(services.map((service) => service.work(daemon, 2)));
      await installation.expectAtRest();
      await expectNothingWaits(installation);
      for (const service of services) await service.expectStored(daemon);
      expect(daemon.log()).not.toMatch(/\n\s+at /);
      installation.expectUndamaged();
    },
  );

  test('commitments that fall due and files that are edited on a full disk are handled afterwards', async () => {
    const installation = new Installation();
    const clock = installation.clock(new Date(WEDNESDAY_NOON));
    const daemon = await installation.start(clock.options);
    const { agent, chat } = await hire(daemon, 'Ada', { level: 'L0' });
    const due = new Date(WEDNESDAY_NOON + 3_600_000);
    await expectAnswer(daemon, chat.id, 'Versprochen', promiseStep('Ich erinnere dich', due));
    await installation.expectAtRest();

    const end = fillDisk(installation, daemon);
    clock.set(due);
    await expect.poll(daemon.log).toContain(`Nicht gespeichert: ${FULL}`);
    const file = join(installation.dataDir, 'agents/ada/AGENT.md');
    writeFileSync(file, readFileSync(file, 'utf8').replace('Hilft', 'Im Editor'));
    // Wait for both attempts to read the changed file: after the system's notification, and in the daemon's regular
    // check. Both fail during the fault.
    await expect.poll(() => daemon.log().split('Abgleich der Agent-Dateien').length - 1).toBeGreaterThan(1);
    end();

    await expect.poll(() => installation.column('SELECT status FROM commitments')).toEqual(['fulfilled']);
    await expect
      .poll(async () => (await ok<Agent>(daemon, 'GET', `/api/agents/${agent.id}`)).role)
      .toBe('Im Editor');
    await installation.expectAtRest();
    expect(installation.column('SELECT status FROM runs')).toEqual(['done', 'done']);
    expect(daemon.log()).not.toMatch(/\n\s+at /);
  });

  test('a log on the full disk drops its lines, and continues afterwards', async () => {
    const installation = new Installation();
    const log = join(installation.root, 'norvd.log');
    const daemon = await installation.start({ through: ['sh', '-c', 'exec "$@" >>"$0" 2>&1', log] });
    const { agent, chat } = await hire(daemon, 'Ada', { level: 'L0' });

    const end = fillDisk(installation, daemon);
    for (const role of ['Eins', 'Zwei', 'Drei']) {
      expect(await daemon.api('PATCH', `/api/agents/${agent.id}`, { role })).toMatchObject({ status: 507 });
    }
    end();
    await expectAnswer(daemon, chat.id, 'Noch da');
    const before = readFileSync(log, 'utf8');
    expect(await daemon.kill()).toBe(0);
    expect(readFileSync(log, 'utf8')).toBe(`${before}[norvd] SIGTERM — fahre herunter\n`);
  });

  test('a read-only folder refuses files, while the open database goes on', async () => {
    const installation = new Installation();
    const daemon = await installation.start({ through: BOUND_BY_MODES });
    const [ada, ben] = [
      await hire(daemon, 'Ada', { level: 'L0' }),
      await hire(daemon, 'Ben', { level: 'L0' }),
    ];
    const pause = installation.pause('weiter');
    const message = script('Erzähl', '#say Anfang', pause.step, '#say Ende');
    await ok(daemon, 'POST', `/api/chats/${ada.chat.id}/messages`, message);
    await expect
      .poll(() => installation.column("SELECT id FROM messages WHERE text = 'Anfang'"))
      .toHaveLength(1);

    const end = protect(installation.dataDir);
    const said = expect.stringContaining(`Nicht gespeichert: ${READ_ONLY}.`);
    for (const [method, path, body] of [
      ['PATCH', `/api/agents/${ada.agent.id}`, { role: 'Zu spät' }],
      ['POST', '/api/agents', { name: 'Cleo', role: 'Zu spät' }],
      ['DELETE', `/api/agents/${ben.agent.id}`, undefined],
      ['POST', `/api/chats/${ada.chat.id}/attachments?name=a.txt`, 'Inhalt'],
    ] as const) {
      expect(await daemon.api(method, path, body), `${method} ${path}`).toMatchObject({
        status: 503,
        body: { error: said },
      });
    }
    expect(daemon.log()).toContain(`[norvd] Nicht gespeichert: ${READ_ONLY}.`);
    pause.release();
    await answered(daemon, ada.chat.id, 'Anfang\nEnde');
    // Ben has no work folder yet, and none can be created.
    await ok(daemon, 'POST', `/api/chats/${ben.chat.id}/messages`, { text: 'Hallo' });
    await expect
      .poll(async () => (await messagesOf(daemon, ben.chat.id)).at(-1))
      .toMatchObject({ status: 'error', text: said });

    end();
    await expectAnswer(daemon, ben.chat.id, 'Wieder da');
    await expectVersionedEdit(daemon, ben, 'Rechnet');
    expect(
      installation.column('SELECT role FROM agents WHERE archived IS NULL AND id <> ? ORDER BY name', CEO_ID),
    ).toEqual(['Hilft', 'Rechnet']);
    await installation.expectAtRest();
    installation.expectUndamaged();
  });
});

describe.runIf(process.platform === 'linux')('while the daemon starts', () => {
  const nothing = () => () => {};

  test.each([
    { fault: 'a full disk', through: ['prlimit', '--fsize=0'], begin: nothing, reason: FULL },
    {
      fault: 'a disk with room for the lock alone',
      through: ['prlimit', '--fsize=1000'],
      begin: nothing,
      reason: FULL,
    },
    {
      fault: 'a read-only folder',
      through: BOUND_BY_MODES,
      begin: (installation: Installation) => protect(installation.dataDir),
      reason: READ_ONLY,
    },
    {
      fault: 'a read-only database',
      through: BOUND_BY_MODES,
      begin: (installation: Installation) => protect(installation.database),
      reason: READ_ONLY,
    },
  ])('$fault ends the daemon, and the next start finds everything', async ({ through, begin, reason }) => {
    const installation = new Installation();
    const first = await installation.start();
    const ada = await hire(first, 'Ada', { level: 'L0' });
    await expectAnswer(first, ada.chat.id, 'Vorher');
    await first.kill();

    const end = begin(installation);
    const failure = String(await installation.start({ through }).catch((error) => error));
    expect(failure).toContain('(exit code 1)');
    expect(failure).toContain(`[norvd] Der Datenordner ist nicht benutzbar: ${reason}.`);
    expect(failure).not.toMatch(/\n\s+at /);
    expect(failure).not.toContain('dann geht es weiter');
    // Ignore the lock files of the killed daemon's command lines. The next successful start ends these processes.
    const locks = readdirSync(installation.dataDir).filter(
      (name) => name.includes('lock') && !name.includes('.cli-'),
    );
    expect(locks).toEqual([]);

    end();
    const second = await installation.start({ through: BOUND_BY_MODES });
    await answered(second, ada.chat.id, 'Vorher');
    await expectAnswer(second, ada.chat.id, 'Nachher');
    installation.expectUndamaged();
  });

  test('the daemon waits for a locked database', async () => {
    const installation = new Installation();
    const first = await installation.start();
    const ada = await hire(first, 'Ada', { level: 'L0' });
    await first.kill();

    const end = lockDatabase(installation);
    const daemon = await installation.start({
      spawned: ({ stderr }) => stderr?.on('data', (text: string) => text.includes(LOCKED) && end()),
    });
    expect(daemon.log()).toContain(`${LOCKED}. Beende es, dann geht es weiter.`);
    await expectAnswer(daemon, ada.chat.id, 'Da');
  });
});
