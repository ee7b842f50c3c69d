/**
 * The data folder of version 0.39.0, which a daemon of that version has filled: with three people, their agents, rounds,
 * apps and projects of all kinds, while work waited for every reason that there is. `kill -9` ended the daemon.
 *
 * `norv.sql` has its database, and `files.yaml` its files, with git's export in place of each `.git` folder. `{root}`,
 * `{mac}` and `{tools}` stand for places that differ in each test. Every secret in it is made up.
 */

import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { HistoryEntry } from '@norv/shared/records/agent';
import type { Connection, Tool } from '@norv/shared/records/apps';
import type { Artifact } from '@norv/shared/records/artifact';
import type { CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import type { Routine } from '@norv/shared/records/routine';
import type { AppState } from '@norv/shared/records/state';
import Database from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { parse } from 'yaml';
import { writeFiles } from '../../server/src/services/node/project-folders/testing.ts';
import { FakeNode } from '../fakes/node.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { ownToolStep, toolStep } from '../fakes/steps.ts';
import { Installation, messagesOf } from './installation.ts';
import { TestMachine } from './node-process.ts';
import { ok } from './requests.ts';
import { type Caller, callerAt, FROM_OUTSIDE, type TestDaemon } from './start.ts';

const EARLIER = join(import.meta.dirname, 'data-0.39');
/** Four minutes after the end of the earlier daemon. */
const NEXT_START = new Date('2031-01-22T15:05:00+01:00');

const report = [ownToolStep('report_result', { title: 'Ergebnis', content: 'Fertig.' }), '#say Fertig.'];
const SEND_NOTE = toolStep('mcp__apps__notiz__send_note', { text: 'Hallo' });
const SEND_MAIL = toolStep('mcp__claude_ai_Mail__send_email', {
  ...{ to: ['kunde@firma.example'], subject: 'Angebot', body: 'Anbei.' },
});
const SCENES = [
  { system: 'Du prüfst das Ergebnis', runs: [['#say {"passed":true,"summary":"Gut.","issues":[]}']] },
  {
    system: '): Brief\n',
    // The daemon answers the first call with what the person has written in the chat since, and sends no mail.
    runs: [[SEND_MAIL, SEND_MAIL, ...report]],
  },
  ...['Gehalt', 'Heizung', 'Umzugsliste', 'Post', 'Garten', 'Halb fertig'].map((title) => ({
    system: `): ${title}\n`,
    runs: [report],
  })),
  {
    system: 'Du bist Paula',
    prompt: 'Freigegeben: ',
    // The first call is held back with what the person has written between the card and the click.
    runs: [[SEND_NOTE, SEND_NOTE, '#say Verschickt.']],
  },
  { system: '', runs: [['#say Gut.']] },
];

/** Creates the earlier folder, and starts the present daemon on it. */
async function startOnEarlierData() {
  const installation = new Installation();
  const machine = new TestMachine();
  const server = await startToolServer({ tools: [{ name: 'send_note', run: () => 'Gesendet' }] });
  onTestFinished(() => server.close());
  const place = (text: string) =>
    text
      .replaceAll('{root}', installation.root)
      .replaceAll('{mac}', machine.home)
      .replaceAll('{tools}', server.url);
  const files: Record<string, string> = parse(readFileSync(join(EARLIER, 'files.yaml'), 'utf8'));
  for (const [path, text] of Object.entries(files)) {
    if (path.endsWith('/.git')) importHistory(join(installation.root, dirname(path)), text);
    else writeFiles(installation.root, { [path]: place(text) });
  }
  const db = new Database(installation.database);
  db.exec(place(readFileSync(join(EARLIER, 'norv.sql'), 'utf8')));
  db.close();

  const scenes = join(installation.root, 'scenes.json');
  writeFileSync(scenes, JSON.stringify(SCENES));
  const clock = installation.clock(NEXT_START);
  const env = {
    ...clock.options.env,
    NORV_COMPUTER: 'on',
    NORV_WAIT_MIN: '0',
    FAKE_SCENES: scenes,
    FAKE_CONNECTOR_LOG: join(installation.root, 'sent'),
  };
  const daemon = await installation.start({ env });
  const [mia = ''] = installation.column("SELECT id FROM users WHERE name = 'Mia'");
  const tokenOf = (person: string) =>
    `norv_${installation.column('SELECT id FROM devices WHERE user_id = ? AND revoked IS NULL', person)[0]}`;
  const asMia = callerAt(daemon.url, { ...FROM_OUTSIDE, authorization: `Bearer ${tokenOf(mia)}` });
  return { installation, clock, machine, server, env, daemon, mia, asMia, macToken: tokenOf('usr_owner') };
}

function importHistory(folder: string, exported: string): void {
  mkdirSync(folder, { recursive: true });
  const git = (args: string[], input = '') => execFileSync('git', ['-C', folder, ...args], { input });
  git(['init', '-q', '-b', 'main']);
  git(['fast-import', '--quiet'], exported);
  git(['reset', '-q', '--hard']);
}

const OF_AGENTS = ['files', 'grants', 'heartbeat', 'history', 'learned', 'routines', 'tools'];

/** Requests everything that the person can see, and returns all their messages. */
async function openEverything(caller: Caller): Promise<Message[]> {
  const open = <T>(path: string) => ok<T>(caller, 'GET', path);
  const { agents, chats, projects, tasks } = await open<AppState>('/api/state');
  const [artifacts, routines, { connections }] = await Promise.all([
    open<Artifact[]>('/api/artifacts'),
    open<Routine[]>('/api/routines'),
    open<{ connections: Connection[] }>('/api/apps'),
  ]);
  const parts = (path: string, records: readonly { id: string }[], ...names: string[]) =>
    records.flatMap(({ id }) => ['', ...names].map((name) => join(`/api/${path}`, id, name)));
  const paths = [
    ...['approvals/log', 'departments', 'files', 'me/facts', 'me/memory', 'memory/facts'],
    ...['memory/search?q=Dach', 'missions', 'needs-you', 'rules/overview', 'skills', 'vault'],
  ].map((path) => `/api/${path}`);
  paths.push(
    ...parts('agents', agents, ...OF_AGENTS),
    ...parts('projects', projects),
    ...parts('tasks', tasks, 'screens'),
    ...parts('artifacts', artifacts, 'raw', 'members'),
    ...parts('apps/connections', connections),
    ...routines.flatMap(({ id }) => [`/api/routines/${id}/runs`, `/api/routines/${id}/events`]),
  );
  const messages = (await Promise.all(chats.map(({ id }) => messagesOf(caller, id)))).flat();
  for (const { card, attachments = [] } of messages) {
    paths.push(...attachments.map(({ id }) => `/api/attachments/${id}`));
    // The project of this task is archived, and its files with it.
    if (card?.type !== 'result' || card.title === 'Keller') continue;
    paths.push(
      ...card.files.map(({ path }) => `/api/tasks/${card.taskId}/file?name=${encodeURIComponent(path)}`),
    );
  }
  await Promise.all(paths.map(open));
  return messages;
}

test('everything in a data folder of the release before opens, and lies where it belongs', async () => {
  const { installation, daemon, mia, asMia } = await startOnEarlierData();
  const results = (messages: Message[]) =>
    messages.flatMap(({ card }) =>
      card?.type === 'result' ? card.files.map(({ name }) => basename(name)) : [],
    );
  expect(results(await openEverything(daemon)).sort()).toEqual([
    ...['bestellung.txt', 'dach.txt', 'keller.txt', 'plan.md'],
  ]);
  expect(results(await openEverything(asMia))).toEqual([]);
  expect(daemon.complaints()).toBe('');

  const { agents, chats, users } = await ok<AppState>(daemon, 'GET', '/api/state');
  // Everybody's agents read the projects, so tasks no longer have their files there.
  const inData = (...names: string[]) => join(installation.dataDir, ...names);
  const ben = agents.find(({ name }) => name === 'Ben')?.id ?? '';
  const [salary = ''] = installation.column("SELECT id FROM tasks WHERE title = 'Gehalt'");
  expect(existsSync(inData('projects/umbau/.norv/tasks'))).toBe(false);
  expect(readFileSync(inData('members', mia, ben, 'tasks', salary, 'gehalt.md'), 'utf8')).toBe(
    'Mias Gehalt\n',
  );
  // Tom was removed. His round goes on with its other people.
  const party = chats.find(({ title }) => title === 'Fest')?.group?.people;
  expect(party?.map(({ name, role }) => `${name}: ${role}`)).toEqual(['Olga: owner', 'Mia: member']);
  expect(users?.map(({ name }) => name)).toEqual(['Olga', 'Mia']);
  // The chat's topic quoted a secret.
  const quoted = () => installation.column("SELECT topic FROM chats WHERE topic LIKE '%Torcode%'");
  await expect.poll(quoted).toEqual(['Torcode •••, merk ihn dir']);
  const history = await ok<HistoryEntry[]>(daemon, 'GET', `/api/agents/${ben}/history`);
  expect(history.map(({ message }) => message)).toContain('Benno angelegt');
  const { connections } = await ok<{ connections: Connection[] }>(daemon, 'GET', '/api/apps');
  const notion = connections.find(({ name }) => name.startsWith('Notion'))?.id;
  const { tools } = await ok<{ tools: Tool[] }>(daemon, 'GET', `/api/apps/connections/${notion}`);
  expect(tools.map(({ name, effect }) => [name, effect])).toEqual([
    ['API-post-page', 'modify-external'],
    ['API-post-search', 'read'],
  ]);
});

test('work that waited during an update goes on, and nothing runs twice', async () => {
  const { installation, clock, machine, server, env, daemon, asMia, macToken } = await startOnEarlierData();
  const tasks = () =>
    installation.column("SELECT title || ': ' || status FROM tasks WHERE status <> 'done' ORDER BY title");
  expect(tasks()).toEqual([
    ...['Brief: waiting', 'Garten: waiting', 'Gehalt: waiting', 'Halb fertig: blocked', 'Heizung: waiting'],
    ...['Post: waiting', 'Umzugsliste: paused'],
  ]);
  // This message came while the earlier daemon was still writing another answer.
  const replies = () =>
    installation.column(
      `SELECT reply.text FROM messages asked JOIN messages reply ON reply.chat_id = asked.chat_id
       WHERE asked.text = 'Bist du noch da?' AND reply.created > asked.created`,
    );
  await expect.poll(replies).toContainEqual(expect.stringContaining('Die Kostengrenze ist erreicht'));

  const decide = async (caller: Caller, type: CardType, text: string, route: string, body: object) => {
    const open = await ok<Message[]>(caller, 'GET', '/api/needs-you');
    const found = open.find(({ card }) => card?.type === type && JSON.stringify(card).includes(text));
    await ok(caller, 'POST', `/api/messages/${found?.id}/${route}`, body);
  };
  await ok(daemon, 'PUT', '/api/budget-settings', { enabled: true, monthlyEur: 50 });
  await expect.poll(replies).toContain('Gut.');
  await decide(asMia, 'question', 'Welches Jahr?', 'answer', { answer: '2030' });
  await decide(daemon, 'question', 'Gas oder Strom?', 'answer', { answer: 'Strom' });
  await decide(daemon, 'approval', 'kunde@firma.example', 'approve', {});
  await decide(daemon, 'approval', 'send_note', 'approve', {});
  await decide(daemon, 'mission-check', 'Umzug', 'mission', { decision: 'continue' });
  const [stuck] = installation.column("SELECT id FROM tasks WHERE title = 'Halb fertig'");
  await ok(daemon, 'POST', `/api/tasks/${stuck}/resume`);
  await expect.poll(tasks).toEqual(['Garten: waiting', 'Post: waiting']);
  await expect.poll(() => server.calls).toEqual([{ name: 'send_note', args: { text: 'Hallo' } }]);
  expect(readFileSync(env.FAKE_CONNECTOR_LOG, 'utf8').trim().split('\n')).toHaveLength(1);

  // The person's machine comes back. Both sides have changed files meanwhile.
  const [app, garden] = [join(machine.code, 'app'), join(machine.code, 'garten')];
  writeFiles(app, { 'angebot.txt': 'v0\n', 'bauen.sh': 'echo v1\n' });
  writeFiles(garden, { 'beet.txt': 'Rosen\n' });
  const { projects } = await ok<AppState>(daemon, 'GET', '/api/state');
  const details = ({ id }: Pick<Project, 'id'>) => ok<ProjectDetails>(daemon, 'GET', `/api/projects/${id}`);
  const mirrored = projects.find(({ name }) => name === 'app') ?? { id: '' };
  const { folder: mirror } = await details(mirrored);
  writeFileSync(join(mirror, 'angebot.txt'), 'by agent\n');
  for (const folder of [app, mirror]) chmodSync(join(folder, 'bauen.sh'), 0o755);
  const node = await machine.startNode(daemon.url, { token: macToken });
  await expect.poll(tasks).toEqual(['Post: waiting']);
  await expect.poll(() => readFileSync(join(app, 'angebot.txt'), 'utf8')).toBe('by agent\n');
  expect(readFileSync(join(mirror, 'bauen.sh'), 'utf8')).toBe('echo v1\n');
  expect((await details(mirrored)).device?.mirror).toMatchObject({ conflicts: [], error: null });
  await node.kill();
  connectWithContainers(daemon, machine, macToken);
  await expect.poll(() => daemon.log().match(/Knoten verbunden/g)).toHaveLength(2);
  // Work starts only on a machine that stays.
  clock.set(installation.now(45_000));
  await expect.poll(tasks).toEqual([]);
  await installation.expectAtRest();
  installation.expectUndamaged();
  // The chat with the waiting question has a session that does not exist on this machine, which is reported once.
  expect(daemon.complaints().replace(/^.*No conversation found.*\n/m, '')).toBe('');
});

/** Connects a machine that offers containers. They fail to start, so the task's run goes on beside the daemon. */
function connectWithContainers({ url }: TestDaemon, machine: TestMachine, token: string): void {
  const headers = { ...FROM_OUTSIDE, authorization: `Bearer ${token}` };
  const node = new FakeNode(`${url.replace('http', 'ws')}/node`, machine.folder, { headers });
  node.run = () => 125;
  onTestFinished(() => node.socket.terminate());
}
