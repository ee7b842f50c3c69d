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
import {
  answered,
  expectAnswer,
  expectVersionedEdit,
  Installation,
  invite,
  isAnswer,
  messagesOf,
  promiseStep,
  script,
  WEDNESDAY_NOON,
} from '../installation.ts';
import { type HiredAgent, hire, ok } from '../requests.ts';
import { type Caller, stopDaemons, type TestDaemon } from '../start.ts';
import { LONG_RUN, type Random, seededRandom } from './run-options.ts';
import { expectNothingWaits, type Service, startServices } from './services.ts';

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

/** A person and their chat. */
interface Participant {
  at(daemon: TestDaemon): Caller;
  chatId: string;
  /** The file in which their agent counts its approved actions. */
  counterFile?: string;
}

/** Everything that the daemon has acknowledged to people, and all effects of agents outside the database. */
interface Acknowledged {
  /** The texts of acknowledged messages by the message's id. */
  accepted: Map<string, string>;
  approved: Set<string>;
  /** The last acknowledged role of the edited agent, and one that was sent after it. */
  roles: string[];
  /** The actions that the agents have counted. */
  actions: number;
  /** The number of the next message or piece of work. */
  nextNumber: number;
}

describe.runIf(process.platform === 'linux')('kill -9', () => {
  test(`${KILLS} times under load loses nothing, repeats nothing and leaves nothing hanging`, {
    timeout: KILLS * LIMIT_PER_KILL_MS,
  }, async () => {
    const installation = new Installation();
    const random = seededRandom();
    const clock = installation.clock(new Date(WEDNESDAY_NOON));
    const sentLog = join(installation.root, 'sent');
    const start = () =>
      installation.start({ through: OWN_GROUP, env: { ...clock.options.env, FAKE_CONNECTOR_LOG: sentLog } });
    let daemon = await start();
    const services = await startServices(installation, daemon, sentLog);
    const [ada, ben, edited] = [
      await hire(daemon, 'Ada', { level: 'L0' }),
      await hire(daemon, 'Ben', { level: 'L0' }),
      await hire(daemon, 'Cleo', { level: 'L0' }),
    ];
    const member = await invite(daemon, 'Mia');
    const participants: Participant[] = [
      ...[ada, ben].map(({ agent, chat }) => ({
        at: (daemon: TestDaemon) => daemon,
        chatId: chat.id,
        counterFile: join(installation.dataDir, 'work', agent.id, 'chat', 'zaehler.txt'),
      })),
      { at: member.at, chatId: member.chatWith(ada) },
    ];
    const acknowledged: Acknowledged = {
      accepted: new Map(),
      approved: new Set(),
      roles: [],
      actions: 0,
      nextNumber: 0,
    };

    for (let kill = 1; kill <= KILLS; kill++) {
      for (const { counterFile } of participants)
        if (counterFile) acknowledged.actions += takeCount(counterFile);
      const events = await daemon.socket();
      const load = Promise.all([
        ...participants.map((participant, n) =>
          untilKilled(
            daemon,
            keepWriting(installation, daemon, participant, acknowledged, seededRandom(kill * 10 + n)),
          ),
        ),
        // Use only two services at a time. With all of them, each would only have begun before the kill. Tasks and
        // missions from before earlier kills continue by themselves.
        ...random
          .some(services, 2)
          .map((service) => untilKilled(daemon, keepWorking(daemon, service, acknowledged))),
        untilKilled(daemon, keepEditing(daemon, edited, acknowledged)),
      ]);
      // Advance the clock, so that the routine of every minute is due.
      clock.set(installation.now(MINUTE));
      // Kill after a number of events, so that a slow machine gets as far as a fast one. Much work is half done right
      // after an event.
      const due = random.between(1, 180);
      const limit = { interval: 2, timeout: 4 * LIMIT_PER_KILL_MS };
      const reached = expect.poll(() => events.messages.length, limit).toBeGreaterThan(due);
      await Promise.race([load, reached]);
      await sleep(random.pick([0, random.between(1, 80)]));
      await killNow(daemon.process, random.pick(['alone', 'with its children']));
      await load;
      await stopDaemons();
      if (kill % 4 === 0) await killWhileStarting(installation, random);

      const restart = installation.now().toISOString();
      daemon = await start();
      expect(installation.unfinished(restart), `left at work by kill ${kill}`).toEqual([]);
      const foreign = readdirSync(installation.temporary).filter(
        (name) => !name.includes(`-${daemon.process.pid}-`),
      );
      expect(foreign, 'left in the temporary folder').toEqual([]);
      expectNothingLostOrRepeated(installation, acknowledged);
      for (const service of services) await service.expectStored(daemon);
      const { role } = await ok<Agent>(daemon, 'GET', `/api/agents/${edited.agent.id}`);
      if (acknowledged.roles.length > 1) expect(acknowledged.roles).toContain(role);
      acknowledged.roles = [`Nach dem ${kill}. Mal`];
      await expectVersionedEdit(daemon, edited, `Nach dem ${kill}. Mal`);
      if (kill % 50 === 0) console.log(`${kill} of ${KILLS} kills`);
      // Wait for answers only at every fifth kill, so that other kills also hit chats that are still starting.
      if (kill % 5 > 0) continue;
      installation.expectUndamaged();
      await Promise.all(
        participants.map((participant) =>
          sendMessage(participant.at(daemon), participant, acknowledged, [], true),
        ),
      );
    }

    // Each service also finishes its earlier work here.
    await Promise.all([
      ...services.map((service) => service.work(daemon, acknowledged.nextNumber++)),
      ...participants.map((participant) =>
        sendMessage(participant.at(daemon), participant, acknowledged, countingSteps(participant), true),
      ),
    ]);
    await expect
      .poll(() => installation.column("SELECT text FROM commitments WHERE status = 'open'"))
      .toEqual([]);
    await installation.expectAtRest();
    await expectNothingWaits(installation);
    for (const service of services) await service.expectStored(daemon);
    for (const { counterFile } of participants)
      if (counterFile) acknowledged.actions += takeCount(counterFile);
    expectNothingLostOrRepeated(installation, acknowledged);
    const broken = installation.column(
      "SELECT DISTINCT hint FROM commitments WHERE status <> 'fulfilled' AND hint NOT LIKE '%dabei neu gestartet%'",
    );
    expect(broken).toEqual([]);
    expect(installation.column("SELECT text FROM messages WHERE status = 'error'")).toEqual([]);

    const count = (rows: string) => installation.column<number>(`SELECT count(*) FROM ${rows}`)[0];
    const seen = {
      messages: acknowledged.accepted.size,
      approvals: acknowledged.approved.size,
      actions: acknowledged.actions,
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
    const random = seededRandom();
    for (let n = 0; n < FIRST_STARTS; n++) {
      const installation = new Installation();
      await killWhileStarting(installation, random);
      const daemon = await installation.start();
      await expectVersionedEdit(daemon, await hire(daemon, 'Ada', { level: 'L0' }), 'Rechnet');
      installation.expectUndamaged();
      await stopDaemons();
    }
  });

  // Set up the locks by hand, because random kills hit these moments too rarely in a short run.
  test.each([
    ['in a commit', ['index.lock', 'HEAD.lock', 'refs/heads/main.lock'], null],
    ['while it made the repository', ['config.lock'], 'anew'],
  ])('of git %s does not keep later changes from being versioned', async (_, locks, anew) => {
    const installation = new Installation();
    const first = await installation.start();
    const ada = await hire(first, 'Ada', { level: 'L0' });
    await first.kill('SIGKILL');
    const gitDir = join(installation.dataDir, '.git');
    if (anew) rmSync(gitDir, { recursive: true });
    mkdirSync(join(gitDir, 'refs/heads'), { recursive: true });
    for (const lock of locks) writeFileSync(join(gitDir, lock), '');

    await expectVersionedEdit(await installation.start(), ada, 'Rechnet');
  });

  test('of one daemon leaves the run folders of another one alone', async () => {
    const [installation, other] = [new Installation(), new Installation()];
    const neighbour = await other.start({ env: { TMPDIR: installation.temporary } });
    const { chat } = await hire(neighbour, 'Ada', { level: 'L0' });
    const pause = other.pause('weiter');
    await ok(neighbour, 'POST', `/api/chats/${chat.id}/messages`, script('Warte', pause.step, '#say Fertig'));
    await expect.poll(() => readdirSync(installation.temporary)).toHaveLength(1);
    const otherFolders = readdirSync(installation.temporary);

    const first = await installation.start();
    await expectAnswer(first, (await hire(first, 'Ben', { level: 'L0' })).chat.id, 'Hallo');
    expect(readdirSync(installation.temporary)).toHaveLength(2);
    await first.kill('SIGKILL');
    await installation.start();
    expect(readdirSync(installation.temporary)).toEqual(otherFolders);
    pause.release();
    await answered(neighbour, chat.id, 'Fertig');
  });
});

describe.runIf(process.platform === 'linux')('kill -9 with tasks', () => {
  test('a working task and one that waits for the screen go on by themselves, one with a card after its decision', async () => {
    const team = await taskTeam();
    const { installation } = team;
    const pause = installation.pause('arbeitet');
    await team.assign('Arbeit', pause.step);
    await team.assign('Karte', mailStep('Karte'));
    await team.assign('Bildschirm', pause.step);
    await expect.poll(team.statuses).toEqual(['Arbeit running', 'Karte waiting', 'Bildschirm running']);
    await team.kill('with its children');

    // This daemon has no computers, so the wait for the screen is stored by hand.
    const db = new Database(installation.database);
    db.exec(`UPDATE tasks SET status = 'waiting', step = 'wartet: du steuerst gerade den Bildschirm'
      WHERE title = 'Bildschirm'`);
    db.close();
    pause.release();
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
    const { installation } = team;
    const random = seededRandom();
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
        installation.column<number>("SELECT count(*) FROM audit WHERE action GLOB 'task.*'")[0] ?? 0;
      const due = countSteps() + random.between(0, 6);
      await approveUntil(() => countSteps() >= due || allDone());
      await sleep(random.pick([0, random.between(1, 60)]));
      await team.kill(random.pick(['alone', 'with its children']));
      await team.start();
      await approveUntil(allDone);
    }

    expect(team.statuses()).toEqual(titles.map((title) => `${title} done`));
    const approved = installation.column(
      "SELECT t.title FROM approvals a JOIN tasks t ON t.id = a.task_id WHERE a.status = 'approved'",
    );
    for (const title of titles) {
      const count = (list: string[]) => list.filter((entry) => entry === title).length;
      expect(count(team.sent()), `mails of ${title}`).toBeGreaterThan(0);
      expect(count(team.sent()), `mails of ${title}`).toBeLessThanOrEqual(count(approved));
    }
    await installation.expectAtRest();
    installation.expectUndamaged();
  });
});

/** An installation on which Ada gives tasks to Ben, who has a mail connector and must ask before he sends. */
async function taskTeam() {
  const installation = new Installation();
  const sentLog = join(installation.root, 'sent');
  const startDaemon = () => installation.start({ through: OWN_GROUP, env: { FAKE_CONNECTOR_LOG: sentLog } });
  let daemon = await startDaemon();
  const [ada, ben] = [await hire(daemon, 'Ada', { level: 'L0' }), await hire(daemon, 'Ben', { level: 'L0' })];
  await ok(daemon, 'PATCH', `/api/agents/${ada.agent.id}`, { level: 'L1' });
  await ok(daemon, 'PATCH', `/api/agents/${ben.agent.id}`, { connectors: ['Mail'] });
  return {
    installation,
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
        `#insist mcp__norv__ask_colleague ${request}`,
      );
    },
    approveOpenCards: async () => {
      for (const id of installation.column("SELECT message_id FROM approvals WHERE status = 'open'")) {
        await ok(daemon, 'POST', `/api/messages/${id}/approve`, {});
      }
    },
    statuses: () => installation.column("SELECT title || ' ' || status FROM tasks ORDER BY rowid"),
    /** The subjects of the mails that went out. */
    sent: (): string[] =>
      existsSync(sentLog) ? (readFileSync(sentLog, 'utf8').match(/(?<="subject":")[^"]+/g) ?? []) : [],
  };
}

function mailStep(subject: string): string {
  const mail = JSON.stringify({ to: 'kunde@example.com', subject, body: 'Hallo' });
  // The message that orders the next task holds the mail back once, because that message might call the mail off.
  return `#insist mcp__claude_ai_Mail__send_message ${mail}`;
}

function expectNothingLostOrRepeated(
  installation: Installation,
  { accepted, approved, actions }: Acknowledged,
): void {
  const stored = new Map(
    installation
      .column("SELECT json_array(id, text) FROM messages WHERE author = 'human'")
      .map((row): [string, string] => JSON.parse(row)),
  );
  expect(
    [...accepted].filter(([id, text]) => stored.get(id) !== text),
    'lost messages',
  ).toEqual([]);
  const granted = new Set(
    installation.column("SELECT id FROM messages WHERE card ->> 'status' = 'approved'"),
  );
  expect(
    [...approved].filter((id) => !granted.has(id)),
    'lost decisions',
  ).toEqual([]);
  const edits = installation.column(
    "SELECT id FROM messages WHERE card ->> 'status' = 'approved' AND card ->> 'tool' = 'Edit'",
  );
  expect(actions, 'actions, each of which needs an approval').toBeLessThanOrEqual(edits.length);

  const faults = {
    'stored twice': "SELECT text FROM messages WHERE author = 'human' GROUP BY text HAVING count(*) > 1",
    // Told of a decision, the stand-in quotes its prompt. Several of them may name the same message that waits.
    'answered twice': `SELECT substr(text, instr(text, 'Antwort ')) AS mark FROM messages
      WHERE author = 'agent' AND text GLOB '*Antwort [0-9]*.' AND text NOT GLOB '*Du schreibst „*'
      GROUP BY mark HAVING count(*) > 1`,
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
  for (const [fault, sql] of Object.entries(faults)) expect(installation.column(sql), fault).toEqual([]);
}

/** Sends messages until the daemon is killed. Most wait for the previous answer, and some don't. */
async function keepWriting(
  installation: Installation,
  daemon: TestDaemon,
  participant: Participant,
  acknowledged: Acknowledged,
  random: Random,
): Promise<never> {
  for (;;) {
    const steps = random.pick([
      Array.from({ length: random.between(1, 8) }, () => '#say Wort für Wort\n#wait 15'),
      [promiseStep(`Zusage ${acknowledged.nextNumber}`, installation.now(random.between(0, 500)))],
      countingSteps(participant),
    ]);
    await sendMessage(participant.at(daemon), participant, acknowledged, steps, random.fraction() < 0.8);
  }
}

/** Returns the step in which the agent counts an action in its file. It needs an approval. */
function countingSteps({ counterFile }: Participant): string[] {
  if (!counterFile) return [];
  return [toolStep('Edit', { file_path: counterFile, old_string: '.', new_string: '|.' })];
}

/**
 * Sends one message. With `waitForAnswer` it approves all open cards until the answer is there, also those from before
 * a kill.
 */
async function sendMessage(
  caller: Caller,
  { chatId }: Participant,
  acknowledged: Acknowledged,
  steps: string[],
  waitForAnswer: boolean,
) {
  const mark = `Antwort ${acknowledged.nextNumber++}.`;
  const message = script('Bitte', ...steps, `#say ${mark}`);
  const { id } = await ok<Message>(caller, 'POST', `/api/chats/${chatId}/messages`, message);
  acknowledged.accepted.set(id, message.text);

  for (const limit = performance.now() + 60_000; waitForAnswer; await sleep(25)) {
    const messages = await messagesOf(caller, chatId);
    if (messages.some(isAnswer(mark))) return;
    if (performance.now() > limit) expect.fail(`No „${mark}“ after ${JSON.stringify(messages.slice(-5))}`);
    for (const { id, card } of messages) {
      if (card?.type !== 'approval' || card.status !== 'open') continue;
      await ok(caller, 'POST', `/api/messages/${id}/approve`, {});
      acknowledged.approved.add(id);
    }
  }
}

/** Requests one piece of a service's work after the other. */
async function keepWorking(daemon: TestDaemon, service: Service, acknowledged: Acknowledged): Promise<never> {
  for (;;) {
    await service.work(daemon, acknowledged.nextNumber++);
    await sleep(100);
  }
}

async function keepEditing(
  daemon: TestDaemon,
  { agent }: HiredAgent,
  acknowledged: Acknowledged,
): Promise<never> {
  for (;;) {
    const role = `Rolle ${acknowledged.nextNumber++}`;
    acknowledged.roles.push(role);
    await ok(daemon, 'PATCH', `/api/agents/${agent.id}`, { role });
    acknowledged.roles = [role];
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
async function killWhileStarting(installation: Installation, random: Random): Promise<void> {
  const lock = join(installation.dataDir, 'norvd.lock');
  const child = await new Promise<ChildProcess>((spawned) => {
    installation.start({ through: OWN_GROUP, spawned }).catch(() => {});
  });
  const holder = () => existsSync(lock) && JSON.parse(readFileSync(lock, 'utf8')).pid;
  await expect.poll(holder, { interval: 1 }).toBe(child.pid);
  await sleep(random.between(0, 250));
  await killNow(child, random.pick(['alone', 'with its children']));
}

/** Returns the number of counted actions, and sets the counter to zero. */
function takeCount(counterFile: string): number {
  const count = existsSync(counterFile) ? readFileSync(counterFile, 'utf8').split('|').length - 1 : 0;
  mkdirSync(dirname(counterFile), { recursive: true });
  writeFileSync(counterFile, '.');
  return count;
}
