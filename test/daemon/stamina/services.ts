/**
 * Work of every kind that a fault can interrupt, besides chats: a task, a mission, a round, routines, webhooks, pages
 * and projects. Each kind remembers what the daemon has acknowledged, to compare it with what is stored after the
 * fault.
 *
 * Keep in mind:
 * - A new kind of work gets a `Service` here, and is then interrupted by kills, a full disk and a locked database.
 */

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Artifact, ArtifactHookInfo } from '@norv/shared/records/artifact';
import type { Chat } from '@norv/shared/records/chat';
import type { LiveDataset } from '@norv/shared/records/live';
import type { Message } from '@norv/shared/records/message';
import type { MissionView } from '@norv/shared/records/mission';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import { expect } from 'vitest';
import { ownToolStep, toolStep } from '../../fakes/steps.ts';
import { expectAnswer, type Installation, isAnswer, messagesOf, script } from '../installation.ts';
import { hire, ok } from '../requests.ts';
import type { TestDaemon } from '../start.ts';

const WAIT_LIMIT_MS = 60_000;

/** A result that its review accepts: the stand-in reads its own answer from the end of the prompt. */
const ACCEPTED = 'Erledigt.\n---\n#say {"passed":true,"summary":"Gut.","issues":[]}';
const REPORT = ownToolStep('report_result', { title: 'Fertig', content: ACCEPTED });

export interface Service {
  name: string;
  /** Requests the piece of work with this number, and resolves when the daemon has acknowledged all of it. */
  work(daemon: TestDaemon, n: number): Promise<unknown>;
  /** A request that changes something of this kind, which `work` doesn't need. */
  change(): [method: string, path: string, body: object];
  /** Expects everything acknowledged to be stored, and nothing to be there twice. */
  expectStored(daemon: TestDaemon): Promise<void>;
}

/** Expects that no service has unfinished work. */
export async function expectNothingWaits(installation: Installation): Promise<void> {
  const left = `
    SELECT 'task ' || title || ' ' || status FROM tasks
      WHERE status IN ('new', 'running', 'waiting')
    UNION ALL SELECT 'mission ' || goal || ' ' || status FROM missions
      WHERE status IN ('running', 'waiting')
    UNION ALL SELECT 'pass ' || id || ' ' || status FROM group_cycles WHERE status = 'running'
    UNION ALL SELECT 'waiting turn ' || cause || ' ' || ref FROM waiting_turns WHERE cause = 'webhook'
    UNION ALL SELECT 'due time ' || planned || ' ' || status FROM routine_runs
      WHERE status IN ('pending', 'running')`;
  await expect.poll(() => installation.column(left)).toEqual([]);
}

/** Polls as long as the daemon answers, and passes on errors at once. */
async function waitUntil(daemon: TestDaemon, reached: () => Promise<boolean>, what: string): Promise<void> {
  for (const limit = performance.now() + WAIT_LIMIT_MS; !(await reached()); await sleep(25)) {
    // Fail at once when the daemon was killed, because its database would never change.
    await ok(daemon, 'GET', '/api/health');
    if (performance.now() > limit) expect.fail(`Waited in vain for ${what}`);
  }
}

/** Sends a message with steps, and resolves when its answer has ended with these words. */
async function sendAndAwaitAnswer(daemon: TestDaemon, chatId: string, words: string, ...steps: string[]) {
  await ok(daemon, 'POST', `/api/chats/${chatId}/messages`, script('Bitte', ...steps, `#say ${words}`));
  await waitUntil(daemon, async () => (await messagesOf(daemon, chatId)).some(isAnswer(words)), `„${words}“`);
}

const PAUSE_FILE = 'pause';

/** An invented tool name. Its call in `FAKE_TOOL_LOG` shows that an agent has reached that step. */
export const PAUSE_CALL = 'Pause';

/** The step at which all agents of the services wait until the function of `pauseAgents` is called. */
const pausedStep = (installation: Installation) =>
  `#tool ${PAUSE_CALL} {}\n#while ${join(installation.root, PAUSE_FILE)}`;

/** Builds the details of a task, so that its agent takes these steps in each run. */
function inEachRun(...steps: string[]): string {
  return Array(9).fill(steps.join('\n')).join('\n#next\n');
}

/** Makes the services' agents wait in the middle of their work until the returned function is called. */
export function pauseAgents(installation: Installation): () => void {
  return installation.pause(PAUSE_FILE).release;
}

/** Hires the agents and sets up one of each: a round, routines, a live page with a webhook, and a project. */
export async function startServices(
  installation: Installation,
  daemon: TestDaemon,
  sentLog: string,
): Promise<Service[]> {
  const names = ['Tina', 'Theo', 'Pia', 'Rosa', 'Paul'] as const;
  const [tina, theo, pia, rosa, paul] = await Promise.all(
    names.map((name) => hire(daemon, name, { level: 'L0' })),
  );
  if (!tina || !theo || !pia || !rosa || !paul) throw new Error('unreachable');
  // An observer may not order anything.
  await ok(daemon, 'PATCH', `/api/agents/${tina.agent.id}`, { level: 'L1' });
  await ok(daemon, 'PATCH', `/api/agents/${theo.agent.id}`, { connectors: ['Mail'] });
  return [
    tasks(installation, tina.chat.id, sentLog),
    missions(installation),
    await round(installation, daemon, [rosa.agent.id, paul.agent.id]),
    await routines(installation, daemon, rosa.chat.id),
    await page(installation, daemon, pia.chat.id),
    await project(installation, daemon, paul.agent.id),
  ];
}

/** Tina gives Theo tasks, each of which sends one mail that a person approves. */
function tasks(installation: Installation, chatId: string, sentLog: string): Service {
  const assigned: string[] = [];
  const open = () =>
    installation.column("SELECT title FROM tasks WHERE title GLOB 'Mail *' AND status <> 'done'");
  const finish = async (daemon: TestDaemon) => {
    const isDone = async () => {
      await approveTaskCards(installation, daemon);
      // The agent could not deliver its result, so resume the task as a person would.
      for (const id of installation.column(
        "SELECT id FROM tasks WHERE title GLOB 'Mail *' AND status = 'blocked'",
      )) {
        await ok(daemon, 'POST', `/api/tasks/${id}/resume`);
      }
      return open().length === 0;
    };
    await waitUntil(daemon, isDone, 'the end of the tasks');
  };
  const mail = (subject: string) =>
    toolStep('mcp__claude_ai_Mail__send_message', { to: 'kunde@example.com', subject, body: 'Hallo' });
  return {
    name: 'tasks',
    async work(daemon, n) {
      // Finish the earlier tasks first, because an agent can delegate only three at a time.
      await finish(daemon);
      const title = `Mail ${n}`;
      const brief = `\n${inEachRun(pausedStep(installation), mail(title), REPORT)}`;
      // biome-ignore lint/suspicious/noThenProperty: the tool's parameter has this name.
      const order = { agent: 'Theo', title, brief: `Bitte:${brief}`, then: `Ich berichte von ${title}.` };
      const ask = ownToolStep('ask_colleague', order);
      await sendAndAwaitAnswer(daemon, chatId, `${title} ist vergeben.`, ask);
      assigned.push(title);
      await finish(daemon);
    },
    change: () => {
      const [id] = installation.column(
        "SELECT id FROM tasks WHERE title GLOB 'Mail *' ORDER BY created DESC",
      );
      return ['POST', `/api/tasks/${id}/cancel`, {}];
    },
    async expectStored() {
      const stored = installation.column("SELECT title FROM tasks WHERE title GLOB 'Mail *'");
      expect(stored, 'tasks').toEqual(expect.arrayContaining(assigned));
      const approved = installation.column(`SELECT t.title FROM approvals a JOIN tasks t ON t.id = a.task_id
        WHERE a.status = 'approved'`);
      const sent = existsSync(sentLog)
        ? (readFileSync(sentLog, 'utf8').match(/(?<="subject":")[^"]+/g) ?? [])
        : [];
      for (const title of new Set(sent)) {
        const count = (list: string[]) => list.filter((one) => one === title).length;
        expect(count(sent), `approved mails of ${title}`).toBeLessThanOrEqual(count(approved));
      }
    },
  };
}

async function approveTaskCards(installation: Installation, daemon: TestDaemon): Promise<void> {
  const open = installation.column(
    "SELECT message_id FROM approvals WHERE status = 'open' AND task_id IS NOT NULL AND message_id IS NOT NULL",
  );
  for (const id of open) await ok(daemon, 'POST', `/api/messages/${id}/approve`, {});
}

/** The CEO plans missions of two steps, between which a person is asked. */
function missions(installation: Installation): Service {
  const accepted: string[] = [];
  const step = (title: string, agent: string, more: object) => {
    return { key: title, title, brief: inEachRun(pausedStep(installation), REPORT), agent, ...more };
  };
  /** Answers whatever a mission asks until none is under way any more. */
  const finish = async (daemon: TestDaemon) => {
    await waitUntil(
      daemon,
      async () => {
        const open = installation.column(
          `SELECT id || ' ' || (card ->> 'kind') FROM messages
            WHERE card ->> 'type' = 'mission-check' AND card ->> 'status' = 'open'`,
        );
        for (const question of open) {
          const [id, kind] = question.split(' ');
          const decision = kind === 'stuck' ? 'retry' : 'continue';
          await ok(daemon, 'POST', `/api/messages/${id}/mission`, { decision });
        }
        return (
          installation.column("SELECT id FROM missions WHERE status IN ('running', 'waiting')").length === 0
        );
      },
      'the end of the missions',
    );
  };
  return {
    name: 'missions',
    async work(daemon, n) {
      await finish(daemon);
      const chat = await ok<Chat>(daemon, 'POST', '/api/ceo/chats');
      const steps = [
        step(`Erst ${n}`, 'Theo', { checkpoint: true }),
        step(`Dann ${n}`, 'Paul', { after: [`Erst ${n}`] }),
      ];
      const plan = JSON.stringify({ goal: `Ziel ${n}`, criteria: ['Fertig'], steps });
      await sendAndAwaitAnswer(daemon, chat.id, `Plan ${n}.`, `#tool mcp__norv__propose_plan ${plan}`);
      const views = await ok<MissionView[]>(daemon, 'GET', '/api/missions');
      const mission = views.find(({ chatId }) => chatId === chat.id);
      await ok(daemon, 'POST', `/api/messages/${mission?.messageId}/plan`, { decision: 'apply' });
      accepted.push(`Ziel ${n}`);
      await finish(daemon);
    },
    change: () => {
      const [id] = installation.column('SELECT id FROM missions ORDER BY created DESC');
      return ['POST', `/api/missions/${id}/stop`, {}];
    },
    async expectStored() {
      const begun = "SELECT goal FROM missions WHERE status IN ('running', 'waiting', 'done')";
      expect(installation.column(begun), 'missions').toEqual(expect.arrayContaining(accepted));
      const again = `SELECT title FROM tasks
        WHERE (title GLOB 'Erst *' OR title GLOB 'Dann *') AND status NOT IN ('blocked', 'cancelled')
        GROUP BY title HAVING count(*) > 1`;
      expect(installation.column(again), 'steps with two tasks').toEqual([]);
    },
  };
}

async function round(installation: Installation, daemon: TestDaemon, memberIds: string[]): Promise<Service> {
  const { id } = await ok<Chat>(daemon, 'POST', '/api/groups', { memberIds });
  const accepted: string[] = [];
  return {
    name: 'a round',
    async work(daemon, n) {
      const words = `Beitrag ${n}.`;
      const { text } = script('@Rosa bitte', pausedStep(installation), `#say ${words}`);
      accepted.push((await ok<Message>(daemon, 'POST', `/api/chats/${id}/messages`, { text })).id);
      await waitUntil(daemon, async () => (await messagesOf(daemon, id)).some(isAnswer(words)), `„${words}“`);
    },
    change: () => ['POST', `/api/chats/${id}/messages`, { text: 'Zu spät' }],
    async expectStored() {
      const stored = installation.column('SELECT id FROM messages WHERE chat_id = ?', id);
      expect(stored, 'messages of the round').toEqual(expect.arrayContaining(accepted));
      const again = `SELECT text FROM messages WHERE author = 'agent' AND text GLOB 'Beitrag *'
        GROUP BY text HAVING count(*) > 1`;
      expect(installation.column(again), 'repeated posts').toEqual([]);
    },
  };
}

/**
 * Sets up three routines: one posts a message every minute, one posts a message for each call of its webhook, and one
 * wakes an agent for each call of another webhook.
 */
async function routines(installation: Installation, daemon: TestDaemon, chatId: string): Promise<Service> {
  const setUp = async (title: string, proposal: object) => {
    const call = ownToolStep('propose_routine', { title, ...proposal });
    await expectAnswer(daemon, chatId, `Vorschlag ${title}`, call);
    const card = (await messagesOf(daemon, chatId)).findLast((message) => message.card?.type === 'routine');
    const created = await ok<Message>(daemon, 'POST', `/api/messages/${card?.id}/routine`, {
      decision: 'create',
    });
    return (created.card?.type === 'routine' && created.card.routineId) || '';
  };
  const hookOf = async (id: string) => {
    await ok(daemon, 'PATCH', `/api/routines/${id}`, { maxPerDay: 100_000 });
    return new URL((await ok<{ url: string }>(daemon, 'GET', `/api/routines/${id}/webhook`)).url).pathname;
  };
  const clock = await setUp('Takt', { kind: 'message', text: 'Takt', schedule: 'jede Minute' });
  const message = { kind: 'message', text: 'Lieferung {{inhalt}}', trigger: 'webhook' };
  const agent = {
    kind: 'agent',
    text: `Sieh nach\n---\n${pausedStep(installation)}\n#say Gesehen`,
    trigger: 'webhook',
  };
  const paths = [await hookOf(await setUp('Lieferung', message)), await hookOf(await setUp('Wecker', agent))];
  const accepted: string[] = [];
  /** The ids of all times at which the clock's routine ran. The daemon keeps only the last 200. */
  const served = new Set<string>();
  let title = 0;
  return {
    name: 'routines',
    async work(daemon, n) {
      for (const path of paths) await callHook(daemon, path, { nr: n });
      accepted.push(`Lieferung {"nr":${n}}`);
      await ok(daemon, 'PATCH', `/api/routines/${clock}`, { title: `Takt ${n}` });
      title = n;
    },
    change: () => ['POST', paths[0] ?? '', { text: 'Zu spät' }],
    async expectStored() {
      const posted = installation.column("SELECT text FROM messages WHERE text GLOB 'Lieferung {*'");
      expect(posted, 'messages for webhook calls').toEqual(expect.arrayContaining(accepted));
      expect(posted.length, 'posted twice').toBe(new Set(posted).size);
      const events = installation.column("SELECT body FROM routine_events WHERE status <> 'discarded'");
      for (const text of accepted.slice(-5)) {
        const body = text.replace('Lieferung ', '');
        expect(
          events.filter((one) => one === body),
          `calls of ${body}`,
        ).toHaveLength(paths.length);
      }
      const ended = "SELECT id FROM routine_runs WHERE status = 'ok' AND routine_id = ?";
      for (const id of installation.column(ended, clock)) served.add(id);
      expect(
        installation.column("SELECT count(*) FROM messages WHERE text = 'Takt'"),
        'served times',
      ).toEqual([served.size]);
      const [stored] = installation.column('SELECT title FROM routines WHERE id = ?', clock);
      expectNotBefore(stored, title);
    },
  };
}

/** Calls a webhook. Throws when the call is refused, because its sender would repeat it. */
async function callHook(daemon: TestDaemon, path: string, body: object): Promise<void> {
  const answer = await daemon.api('POST', path, body);
  expect(answer, 'POST /hook').toMatchObject({ status: 202 });
}

/** Pia saves a live page again and again, while a person and another service write into its data. */
async function page(installation: Installation, daemon: TestDaemon, chatId: string): Promise<Service> {
  const save = (n: number) => {
    const schema = { datasets: { notiz: { writable: 'user' }, eingang: {} } };
    const input = { title: 'Brett', kind: 'html', content: contentOf(n), live: true, schema };
    return ownToolStep('artifact', input);
  };
  const contentOf = (n: number) => `<p>Fassung ${n}</p>${'<p>Füllung</p>'.repeat(2000)}<footer>Ende</footer>`;
  await expectAnswer(daemon, chatId, 'Die Seite steht.', save(0));
  const [artifact] = await ok<Artifact[]>(daemon, 'GET', '/api/artifacts');
  const address = `/api/artifacts/${artifact?.id}`;
  const hook = await ok<ArtifactHookInfo>(daemon, 'PUT', `${address}/hook`, {
    dataset: 'eingang',
    mode: 'set',
  });
  const hookPath = new URL(hook.url ?? '').pathname;
  const last = { saved: 0, notiz: 0, eingang: 0 };
  return {
    name: 'pages',
    async work(daemon, n) {
      await ok(daemon, 'PUT', `${address}/data/notiz`, { value: n });
      last.notiz = n;
      await callHook(daemon, hookPath, { nr: n });
      last.eingang = n;
      await sendAndAwaitAnswer(
        daemon,
        chatId,
        `Seite ${n} ist gespeichert.`,
        pausedStep(installation),
        save(n),
      );
      last.saved = n;
    },
    change: () => ['PUT', `${address}/data/notiz`, { value: 'Zu spät' }],
    async expectStored(daemon) {
      const values = await Promise.all(
        (['notiz', 'eingang'] as const).map((name) =>
          ok<LiveDataset>(daemon, 'GET', `${address}/data/${name}`),
        ),
      );
      expectNotBefore(values[0]?.value, last.notiz);
      expectNotBefore(values[1]?.value, last.eingang);
      const paths = installation.column(
        'SELECT path FROM artifact_versions WHERE artifact_id = ? ORDER BY version',
        address.split('/').at(-1) ?? '',
      );
      const pages = paths.map((path) => readFileSync(path, 'utf8'));
      for (const [at, text] of pages.entries()) expect(text, `version ${at + 1}`).toContain('<footer>Ende');
      expectNotBefore(pages.at(-1)?.slice(0, 30), last.saved);
    },
  };
}

/** A person changes a project's goal, and an agent its memory. Each change becomes a commit. */
async function project(installation: Installation, daemon: TestDaemon, agentId: string): Promise<Service> {
  const { id } = await ok<Project>(daemon, 'POST', '/api/projects', { name: 'Umbau', lead: agentId });
  const chat = await ok<Chat>(daemon, 'POST', `/api/projects/${id}/chats`, { agentId });
  const last = { goal: 0, note: 0 };
  return {
    name: 'projects',
    async work(daemon, n) {
      await ok(daemon, 'PATCH', `/api/projects/${id}`, { goal: `Ziel ${n}` });
      last.goal = n;
      const { memory } = await ok<ProjectDetails>(daemon, 'GET', `/api/projects/${id}`);
      const replaces = /Notiz \d+/.exec(memory)?.[0];
      const note = JSON.stringify({ note: `Notiz ${n}`, replaces });
      await sendAndAwaitAnswer(
        daemon,
        chat.id,
        `Notiert: ${n}.`,
        pausedStep(installation),
        `#tool mcp__norv__project_note ${note}`,
      );
      last.note = n;
    },
    change: () => ['PATCH', `/api/projects/${id}`, { goal: 'Zu spät' }],
    async expectStored(daemon) {
      const { project, memory } = await ok<ProjectDetails>(daemon, 'GET', `/api/projects/${id}`);
      expectNotBefore(project.goal, last.goal);
      expectNotBefore(/Notiz \d+/.exec(memory)?.[0], last.note);
    },
  };
}

/**
 * Expects that the stored value is not older than the last acknowledged one. Values are numbered in the order in
 * which they are sent.
 */
function expectNotBefore(stored: unknown, acknowledged: number): void {
  const number = Number(/\d+/.exec(JSON.stringify(stored) ?? '')?.[0] ?? 0);
  expect(number, `the number in ${JSON.stringify(stored)}`).toBeGreaterThanOrEqual(acknowledged);
}
