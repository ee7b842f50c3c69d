import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import Database from 'better-sqlite3';
import { describe, expect, test } from 'vitest';
import { toolStep } from '../../fakes/steps.ts';
import { type Colleague, hire, ok } from '../requests.ts';
import {
  answered,
  expectAnswer,
  expectVersionedEdit,
  invite,
  isAnswer,
  messagesOf,
  promiseStep,
  Site,
  script,
  WEDNESDAY_NOON,
} from '../site.ts';
import { type Caller, stopDaemons, type TestDaemon } from '../start.ts';
import { type Dice, dice, LONG_RUN } from './scale.ts';
import { expectNothingWaits, openServices, type Service } from './services.ts';

const KILLS = LONG_RUN ? 500 : 25;
const TASK_KILLS = LONG_RUN ? 100 : 4;
const FIRST_STARTS = LONG_RUN ? 40 : 2;
const LIMIT_PER_KILL_MS = 30_000;
const MINUTE = 60_000;

/**
 * Starts the daemon in its own process group, so that a kill can include git and the command lines, as that of a
 * container or a service manager does. Ctrl-C doesn't reach this group, so the daemon also ends with the test's
 * process.
 */
const OWN_GROUP = ['setsid', 'setpriv', '--pdeathsig=KILL'];

/** A person in a chat. `tally` is a file to which their agent adds a stroke with each approved action. */
interface Seat {
  at(daemon: TestDaemon): Caller;
  chatId: string;
  tally?: string;
}

/** Everything that the daemon has acknowledged to people, and all effects of agents outside the database. */
interface Witness {
  /** The texts of acknowledged messages by the message's id. */
  accepted: Map<string, string>;
  approved: Set<string>;
  /** The last acknowledged role of the edited agent, and one that was sent after it. */
  roles: string[];
  strokes: number;
  marks: number;
}

describe.runIf(process.platform === 'linux')('kill -9', () => {
  test(`${KILLS} times under load loses nothing, repeats nothing and leaves nothing hanging`, {
    timeout: KILLS * LIMIT_PER_KILL_MS,
  }, async () => {
    const site = new Site();
    const moments = dice();
    const clock = site.clock(new Date(WEDNESDAY_NOON));
    const sentLog = join(site.root, 'sent');
    const start = () =>
      site.start({ through: OWN_GROUP, env: { ...clock.options.env, FAKE_CONNECTOR_LOG: sentLog } });
    let daemon = await start();
    const services = await openServices(site, daemon, sentLog);
    const [ada, ben, edited] = [
      await hire(daemon, 'Ada', { level: 'L0' }),
      await hire(daemon, 'Ben', { level: 'L0' }),
      await hire(daemon, 'Cleo', { level: 'L0' }),
    ];
    const member = await invite(daemon, 'Mia');
    const seats: Seat[] = [
      ...[ada, ben].map(({ agent, chat }) => ({
        at: (daemon: TestDaemon) => daemon,
        chatId: chat.id,
        tally: join(site.dataDir, 'work', agent.id, 'chat', 'striche.txt'),
      })),
      { at: member.at, chatId: member.chatWith(ada) },
    ];
    const witness: Witness = { accepted: new Map(), approved: new Set(), roles: [], strokes: 0, marks: 0 };

    for (let kill = 1; kill <= KILLS; kill++) {
      for (const { tally } of seats) if (tally) witness.strokes += takeStrokes(tally);
      const events = await daemon.socket();
      const load = Promise.all([
        ...seats.map((seat, n) =>
          untilKilled(daemon, chat(site, daemon, seat, witness, dice(kill * 10 + n))),
        ),
        // Use only two services at a time. With all of them, each would only have begun before the kill. Tasks and
        // missions from before earlier kills continue by themselves.
        ...moments.some(services, 2).map((service) => untilKilled(daemon, serve(daemon, service, witness))),
        untilKilled(daemon, edit(daemon, edited, witness)),
      ]);
      // Advance the clock, so that the routine of every minute is due.
      clock.set(site.now(MINUTE));
      // Kill after a number of events, so that a slow machine gets as far as a fast one. Much work is half done right
      // after an event.
      const due = moments.between(1, 180);
      const reached = expect.poll(() => events.messages.length, { interval: 2 }).toBeGreaterThan(due);
      await Promise.race([load, reached]);
      await sleep(moments.pick([0, moments.between(1, 80)]));
      await killNow(daemon.process, moments.pick(['alone', 'with its children']));
      await load;
      await stopDaemons();
      if (kill % 4 === 0) await killWhileStarting(site, moments);

      const restart = site.now().toISOString();
      daemon = await start();
      expect(site.unfinished(restart), `left at work by kill ${kill}`).toEqual([]);
      const foreign = readdirSync(site.temporary).filter((name) => !name.includes(`-${daemon.process.pid}-`));
      expect(foreign, 'left in the temporary folder').toEqual([]);
      expectNothingLostOrRepeated(site, witness);
      for (const service of services) await service.expectKept(daemon);
      const { role } = await ok<Agent>(daemon, 'GET', `/api/agents/${edited.agent.id}`);
      if (witness.roles.length > 1) expect(witness.roles).toContain(role);
      witness.roles = [`Nach dem ${kill}. Mal`];
      await expectVersionedEdit(daemon, edited, `Nach dem ${kill}. Mal`);
      if (kill % 50 === 0) console.log(`${kill} of ${KILLS} kills`);
      // Wait for answers only at every fifth kill, so that other kills also hit chats that are still starting.
      if (kill % 5 > 0) continue;
      site.expectUndamaged();
      await Promise.all(seats.map((seat) => converse(seat.at(daemon), seat, witness, [], true)));
    }

    // Each service also finishes its earlier work here.
    await Promise.all([
      ...services.map((service) => service.work(daemon, witness.marks++)),
      ...seats.map((seat) => converse(seat.at(daemon), seat, witness, strokeSteps(seat), true)),
    ]);
    await expect.poll(() => site.column("SELECT text FROM commitments WHERE status = 'open'")).toEqual([]);
    await site.expectAtRest();
    await expectNothingWaits(site);
    for (const service of services) await service.expectKept(daemon);
    for (const { tally } of seats) if (tally) witness.strokes += takeStrokes(tally);
    expectNothingLostOrRepeated(site, witness);
    expect(site.column("SELECT hint FROM commitments WHERE status <> 'fulfilled'")).toEqual([]);
    expect(site.column("SELECT text FROM messages WHERE status = 'error'")).toEqual([]);

    const count = (rows: string) => site.column<number>(`SELECT count(*) FROM ${rows}`)[0];
    const seen = {
      messages: witness.accepted.size,
      approvals: witness.approved.size,
      strokes: witness.strokes,
      promises: count('commitments'),
      runsCutOff: count("runs WHERE status = 'cancelled'"),
      mails: count("approvals WHERE status = 'approved' AND task_id IS NOT NULL"),
      missions: count('missions'),
      posts: count("messages WHERE text GLOB 'Beitrag *'"),
      webhookCalls: count('routine_events'),
      dueTimes: count('routine_runs'),
      pages: count('artifact_versions'),
      projectNotes: count("messages WHERE text GLOB 'Notiert: *'"),
    };
    console.log(`${KILLS} kills:`, seen);
    for (const [what, times] of Object.entries(seen))
      expect(times, `the load had ${what}`).toBeGreaterThan(0);
  });

  test('during the very first start leaves a data folder that the next start completes', {
    timeout: (FIRST_STARTS + 2) * LIMIT_PER_KILL_MS,
  }, async () => {
    const moments = dice();
    for (let n = 0; n < FIRST_STARTS; n++) {
      const site = new Site();
      await killWhileStarting(site, moments);
      const daemon = await site.start();
      await expectVersionedEdit(daemon, await hire(daemon, 'Ada', { level: 'L0' }), 'Rechnet');
      site.expectUndamaged();
      await stopDaemons();
    }
  });

  // Set up the locks by hand, because random kills hit these moments too rarely in a short run.
  test.each([
    ['in a commit', ['index.lock', 'HEAD.lock', 'refs/heads/main.lock'], null],
    ['while it made the repository', ['config.lock'], 'anew'],
  ])('of git %s does not keep later changes from being versioned', async (_, locks, anew) => {
    const site = new Site();
    const first = await site.start();
    const ada = await hire(first, 'Ada', { level: 'L0' });
    await first.kill('SIGKILL');
    const gitDir = join(site.dataDir, '.git');
    if (anew) rmSync(gitDir, { recursive: true });
    mkdirSync(join(gitDir, 'refs/heads'), { recursive: true });
    for (const lock of locks) writeFileSync(join(gitDir, lock), '');

    await expectVersionedEdit(await site.start(), ada, 'Rechnet');
  });

  test('of one daemon leaves the run folders of another one alone', async () => {
    const [site, other] = [new Site(), new Site()];
    const neighbour = await other.start({ env: { TMPDIR: site.temporary } });
    const { chat } = await hire(neighbour, 'Ada', { level: 'L0' });
    const gate = other.gate('weiter');
    await ok(neighbour, 'POST', `/api/chats/${chat.id}/messages`, script('Warte', gate.step, '#say Fertig'));
    await expect.poll(() => readdirSync(site.temporary)).toHaveLength(1);
    const theirs = readdirSync(site.temporary);

    const first = await site.start();
    await expectAnswer(first, (await hire(first, 'Ben', { level: 'L0' })).chat.id, 'Hallo');
    expect(readdirSync(site.temporary)).toHaveLength(2);
    await first.kill('SIGKILL');
    await site.start();
    expect(readdirSync(site.temporary)).toEqual(theirs);
    gate.open();
    await answered(neighbour, chat.id, 'Fertig');
  });
});

describe.runIf(process.platform === 'linux')('kill -9 with tasks', () => {
  test('a working task and one that waits for the screen go on by themselves, one with a card after its decision', async () => {
    const team = await taskTeam();
    const { site } = team;
    const gate = site.gate('arbeitet');
    await team.assign('Arbeit', gate.step);
    await team.assign('Karte', mailStep('Karte'));
    await team.assign('Bildschirm', gate.step);
    await expect.poll(team.statuses).toEqual(['Arbeit running', 'Karte waiting', 'Bildschirm running']);
    await team.kill('with its children');

    // This daemon has no computers, so the wait for the screen is stored by hand.
    const db = new Database(site.database);
    db.exec(`UPDATE tasks SET status = 'waiting', step = 'wartet: du steuerst gerade den Bildschirm'
      WHERE title = 'Bildschirm'`);
    db.close();
    gate.open();
    await team.start();
    await expect.poll(team.statuses).toEqual(['Arbeit done', 'Karte waiting', 'Bildschirm done']);
    expect(team.sent()).toEqual([]);

    await team.approveOpenCards();
    await expect.poll(team.statuses).toEqual(['Arbeit done', 'Karte done', 'Bildschirm done']);
    expect(team.sent()).toEqual(['Karte']);
  });

  test(`${TASK_KILLS} kills at random moments lose no task and run no approved action twice`, {
    timeout: TASK_KILLS * LIMIT_PER_KILL_MS,
  }, async () => {
    const team = await taskTeam();
    const { site } = team;
    const moments = dice();
    const titles: string[] = [];
    const approveUntil = async (isOver: () => boolean) => {
      const poll = async () => {
        await team.approveOpenCards();
        return isOver();
      };
      await expect.poll(poll, { interval: 5 }).toBe(true);
    };

    for (let kill = 1; kill <= TASK_KILLS; kill++) {
      for (const title of [`A${kill}`, `B${kill}`]) {
        await team.assign(title, '#wait 40', mailStep(title), '#wait 40');
        titles.push(title);
      }
      const allDone = () => team.statuses().every((status) => status.endsWith(' done'));
      const countSteps = () =>
        site.column<number>("SELECT count(*) FROM audit WHERE action GLOB 'task.*'")[0] ?? 0;
      const due = countSteps() + moments.between(0, 6);
      await approveUntil(() => countSteps() >= due || allDone());
      await sleep(moments.pick([0, moments.between(1, 60)]));
      await team.kill(moments.pick(['alone', 'with its children']));
      await team.start();
      await approveUntil(allDone);
    }

    expect(team.statuses()).toEqual(titles.map((title) => `${title} done`));
    const approved = site.column(
      "SELECT t.title FROM approvals a JOIN tasks t ON t.id = a.task_id WHERE a.status = 'approved'",
    );
    for (const title of titles) {
      const count = (list: string[]) => list.filter((entry) => entry === title).length;
      expect(count(team.sent()), `mails of ${title}`).toBeGreaterThan(0);
      expect(count(team.sent()), `mails of ${title}`).toBeLessThanOrEqual(count(approved));
    }
    await site.expectAtRest();
    site.expectUndamaged();
  });
});

/** A site on which Ada gives tasks to Ben, who has a mail connector and must ask before he sends. */
async function taskTeam() {
  const site = new Site();
  const sentLog = join(site.root, 'sent');
  const startDaemon = () => site.start({ through: OWN_GROUP, env: { FAKE_CONNECTOR_LOG: sentLog } });
  let daemon = await startDaemon();
  const [ada, ben] = [await hire(daemon, 'Ada', { level: 'L0' }), await hire(daemon, 'Ben', { level: 'L0' })];
  await ok(daemon, 'PATCH', `/api/agents/${ada.agent.id}`, { level: 'L1' });
  await ok(daemon, 'PATCH', `/api/agents/${ben.agent.id}`, { connectors: ['Mail'] });
  return {
    site,
    start: async () => {
      daemon = await startDaemon();
    },
    kill: async (how: Parameters<typeof killNow>[1]) => {
      await killNow(daemon.process, how);
      await stopDaemons();
    },
    /** Ada gives Ben a task. Each of its runs takes these steps and then delivers a result. */
    assign: async (title: string, ...steps: string[]) => {
      const run = [...steps, '#tool mcp__norv__report_result {"title":"Fertig","content":"Erledigt"}'].join(
        '\n',
      );
      const brief = `\n${Array(5).fill(run).join('\n#next\n')}`;
      // biome-ignore lint/suspicious/noThenProperty: the tool's parameter has this name.
      const request = JSON.stringify({ agent: 'Ben', title, brief: `Bitte:${brief}`, then: 'Ich berichte.' });
      await expectAnswer(
        daemon,
        ada.chat.id,
        `${title} ist vergeben.`,
        `#tool mcp__norv__ask_colleague ${request}`,
      );
    },
    approveOpenCards: async () => {
      for (const id of site.column("SELECT message_id FROM approvals WHERE status = 'open'")) {
        await ok(daemon, 'POST', `/api/messages/${id}/approve`, {});
      }
    },
    statuses: () => site.column("SELECT title || ' ' || status FROM tasks ORDER BY rowid"),
    /** The subjects of the mails that went out. */
    sent: (): string[] =>
      existsSync(sentLog) ? (readFileSync(sentLog, 'utf8').match(/(?<="subject":")[^"]+/g) ?? []) : [],
  };
}

function mailStep(subject: string): string {
  return toolStep('mcp__claude_ai_Mail__send_message', { to: 'kunde@example.com', subject, body: 'Hallo' });
}

function expectNothingLostOrRepeated(site: Site, { accepted, approved, strokes }: Witness): void {
  const stored = new Map(
    site
      .column("SELECT json_array(id, text) FROM messages WHERE author = 'human'")
      .map((row): [string, string] => JSON.parse(row)),
  );
  expect(
    [...accepted].filter(([id, text]) => stored.get(id) !== text),
    'lost messages',
  ).toEqual([]);
  const granted = new Set(site.column("SELECT id FROM messages WHERE card ->> 'status' = 'approved'"));
  expect(
    [...approved].filter((id) => !granted.has(id)),
    'lost decisions',
  ).toEqual([]);
  const edits = site.column(
    "SELECT id FROM messages WHERE card ->> 'status' = 'approved' AND card ->> 'tool' = 'Edit'",
  );
  expect(strokes, 'actions, each of which needs an approval').toBeLessThanOrEqual(edits.length);

  const faults = {
    'stored twice': "SELECT text FROM messages WHERE author = 'human' GROUP BY text HAVING count(*) > 1",
    'answered twice': `SELECT substr(text, instr(text, 'Antwort ')) AS mark FROM messages
      WHERE author = 'agent' AND text GLOB '*Antwort [0-9]*.' GROUP BY mark HAVING count(*) > 1`,
    'promised twice': 'SELECT text FROM commitments GROUP BY text HAVING count(*) > 1',
    // A wake-up that a kill interrupts is repeated, and only one of them finishes.
    'not kept exactly once': `SELECT c.text FROM commitments c
      LEFT JOIN (SELECT object, count(*) AS times FROM audit WHERE action = 'commitment.fulfilled' GROUP BY object)
        ON object = c.id
      WHERE coalesce(times, 0) <> (c.status = 'fulfilled')`,
    'a card behind its promise': `SELECT c.text FROM commitments c LEFT JOIN messages m ON m.id = c.message_id
      WHERE m.card ->> 'status' IS NOT c.status`,
    'finished, but not paid': `SELECT id FROM runs WHERE status = 'done' AND id NOT IN (SELECT run_id FROM costs)`,
  };
  for (const [fault, sql] of Object.entries(faults)) expect(site.column(sql), fault).toEqual([]);
}

/** Sends messages until the daemon is killed. Most wait for the previous answer, and some don't. */
async function chat(
  site: Site,
  daemon: TestDaemon,
  seat: Seat,
  witness: Witness,
  throws: Dice,
): Promise<never> {
  for (;;) {
    const steps = throws.pick([
      Array.from({ length: throws.between(1, 8) }, () => '#say Wort für Wort\n#wait 15'),
      [promiseStep(`Zusage ${witness.marks}`, site.now(throws.between(0, 500)))],
      strokeSteps(seat),
    ]);
    await converse(seat.at(daemon), seat, witness, steps, throws.fraction() < 0.8);
  }
}

/** Returns the step that adds a stroke to the tally, for which the agent needs an approval. */
function strokeSteps({ tally }: Seat): string[] {
  if (!tally) return [];
  return [toolStep('Edit', { file_path: tally, old_string: '.', new_string: '|.' })];
}

/**
 * Sends one message. With `waits` it approves all open cards until the answer is there, also those from before a
 * kill.
 */
async function converse(caller: Caller, { chatId }: Seat, witness: Witness, steps: string[], waits: boolean) {
  const mark = `Antwort ${witness.marks++}.`;
  const wish = script('Bitte', ...steps, `#say ${mark}`);
  const { id } = await ok<Message>(caller, 'POST', `/api/chats/${chatId}/messages`, wish);
  witness.accepted.set(id, wish.text);

  for (const limit = performance.now() + 60_000; waits; await sleep(25)) {
    const messages = await messagesOf(caller, chatId);
    if (messages.some(isAnswer(mark))) return;
    if (performance.now() > limit) expect.fail(`No „${mark}“ after ${JSON.stringify(messages.slice(-5))}`);
    for (const { id, card } of messages) {
      if (card?.type !== 'approval' || card.status !== 'open') continue;
      await ok(caller, 'POST', `/api/messages/${id}/approve`, {});
      witness.approved.add(id);
    }
  }
}

/** Requests one piece of a service's work after the other. */
async function serve(daemon: TestDaemon, service: Service, witness: Witness): Promise<never> {
  for (;;) {
    await service.work(daemon, witness.marks++);
    await sleep(100);
  }
}

async function edit(daemon: TestDaemon, { agent }: Colleague, witness: Witness): Promise<never> {
  for (;;) {
    const role = `Rolle ${witness.marks++}`;
    witness.roles.push(role);
    await ok(daemon, 'PATCH', `/api/agents/${agent.id}`, { role });
    witness.roles = [role];
    await sleep(400);
  }
}

const killed = new WeakSet<ChildProcess>();

/** Waits for the work's end. After the kill that is a broken connection; before it, every error is a failure. */
async function untilKilled({ process }: TestDaemon, work: Promise<never>): Promise<void> {
  await work.catch((error) => {
    if (!(killed.has(process) && error instanceof TypeError)) throw error;
  });
}

async function killNow(child: ChildProcess, how: 'alone' | 'with its children'): Promise<void> {
  if (!child.pid || child.exitCode !== null) throw new Error('The daemon has ended by itself');
  killed.add(child);
  process.kill(how === 'alone' ? child.pid : -child.pid, 'SIGKILL');
  await once(child, 'exit');
}

/** Kills a starting daemon at a random moment after it has locked the data folder. Before that it only loads code. */
async function killWhileStarting(site: Site, moments: Dice): Promise<void> {
  const lock = join(site.dataDir, 'norvd.lock');
  const child = await new Promise<ChildProcess>((spawned) => {
    site.start({ through: OWN_GROUP, spawned }).catch(() => {});
  });
  const holder = () => existsSync(lock) && JSON.parse(readFileSync(lock, 'utf8')).pid;
  await expect.poll(holder, { interval: 1 }).toBe(child.pid);
  await sleep(moments.between(0, 250));
  await killNow(child, moments.pick(['alone', 'with its children']));
}

/** Counts the strokes in a tally file, and empties it. */
function takeStrokes(tally: string): number {
  const strokes = existsSync(tally) ? readFileSync(tally, 'utf8').split('|').length - 1 : 0;
  mkdirSync(dirname(tally), { recursive: true });
  writeFileSync(tally, '.');
  return strokes;
}
