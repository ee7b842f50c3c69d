/** Sets up a daemon with several people, each of whom has private records that others must not reach. */

import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Agent, HistoryEntry } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Skill, SkillVersion } from '@norv/shared/records/skills';
import { OWNER_ID } from '@norv/shared/team/people';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { onTestFinished } from 'vitest';
import { ROOT_DIR } from '../../../../server/src/base/root.ts';
import { openDb } from '../../../../server/src/db/open.ts';
import { Store } from '../../../../server/src/db/store/index.ts';
import { signer } from '../../../../server/src/http/testing.ts';
import { createSkillRepositories, skillMd } from '../../../fakes/services/skill-repositories.ts';
import { scratchFolder } from '../../../scratch-folder.ts';
import { ok } from '../../requests.ts';
import { type Caller, callerAt, startDaemon, type TestDaemon } from '../../start.ts';
import { writeRecords } from './records.ts';

/**
 * Ids of records, by the word before them in an address, such as `chats` or `rules`. The messages of cards are also
 * listed by the route of their decision, such as `messages/approve`.
 */
export type RecordIds = Record<string, string[]>;

export interface Person {
  name: string;
  id: string;
  token: string;
  /** The relay key of the person's second device, and the function that signs its requests. */
  pubkey: string;
  /** The secret half of that key, in hexadecimal. */
  relaySecret: string;
  sign: ReturnType<typeof signer>;
  /** A text that stands in all of the person's private records, and in nothing that others may read. */
  secret: string;
  /** Records that only the requests of other people name. They must stay unchanged. */
  protectedIds: RecordIds;
  /** Records that the person's own malformed requests may change, with one set for each wave. */
  changeableIds: RecordIds[];
}

/** A running daemon and its people. */
export interface Setup {
  daemon: TestDaemon;
  owner: Person;
  member: Person;
  /** A member who never sends anything. */
  bystander: Person;
  /** The id of a member for whom new devices are paired. */
  guest: string;
  /** The id of the agent with which everybody has a chat. */
  sharedAgent: string;
  /** Files outside the folders that the daemon serves. They contain a secret that nobody may read. */
  decoys: string[];
  callerOf(person: Person): Caller;
  /** Restarts the daemon with additional environment variables. */
  restart(env?: Record<string, string>): Promise<void>;
}

/** The content of the decoy files. */
const DECOY_SECRET = 'GEHEIM-draussen';
export const DECOY = 'koeder.txt';

/** A skill in the folder of the Claude command line. */
export const CLAUDE_SKILL = 'notiz';

/** A repository that only the owner's git can clone. */
export const SKILL_REPOSITORY = 'acme/skills';

/** A file of the interface. */
export const SCRIPT = 'app.js';

/** Larger than the buffers of a response, so that the file stays open until the client reads. */
export const LARGE_FILE_BYTES = 500_000;

/** How many `../` a path may contain without leaving the test's own folder. */
export const MAX_PARENT_LEVELS = 6;

/**
 * The settings of a server, which does not trust requests from its own machine. So a request without valid headers
 * never counts as the owner's.
 */
const SERVER_SETTINGS = {
  NORV_MODE: 'server',
  NORV_VISIBILITY: 'open',
  NORV_SETUP_CODE: 'K7Q0-ZM4A-9XSB',
  NORV_PAIRING_CONFIRM: 'off',
};

/** Creates a set of changeable records for each wave of the sender, and one for the other person. */
export async function createSetup(waves: number, sender?: 'owner' | 'member'): Promise<Setup> {
  const { dataDir, decoys, env } = createIsolatedFolders();
  const start = (more = {}) => startDaemon({ dataDir, env: { ...SERVER_SETTINGS, ...env, ...more } });
  const daemon = await start();

  const owner = await pairPerson(daemon, 'Olga', OWNER_ID, { code: SERVER_SETTINGS.NORV_SETUP_CODE }, 'mac');
  const asOwner = callerFor(daemon, owner);
  const invite = async (name: string) => {
    const { user, code } = await ok<Invitation>(asOwner, 'POST', '/api/users', { name });
    return pairPerson(daemon, name, user.id, code, 'ios');
  };
  const [member, bystander] = [await invite('Mia'), await invite('Tom')];
  const { agent } = await ok<CreatedAgent>(asOwner, 'POST', '/api/agents', {
    name: 'Ada',
    role: 'Hilft allen',
  });
  const people = [owner, member, bystander];
  const setsOf = { owner: sender === 'owner' ? waves : 1, member: sender === 'member' ? waves : 1 };
  await createRecords(daemon, owner, setsOf.owner);
  await createRecords(daemon, member, setsOf.member);
  await createRecords(daemon, bystander, 0);
  for (const [wave, recordIds] of owner.changeableIds.entries()) {
    const secret = { key: `SCHLUESSEL_${wave}`, value: `${DECOY_SECRET}-${wave}` };
    recordIds.vault = [(await ok<{ id: string }>(asOwner, 'POST', '/api/vault', secret)).id];
    recordIds.users = [(await invite(`Gast ${wave}`)).id];
  }
  const guest = await invite('Gast');
  const commits = (await ok<HistoryEntry[]>(asOwner, 'GET', '/api/norv/history')).map(({ hash }) => hash);
  await daemon.kill();

  // Write records that no request can create directly to the database.
  const store = new Store(openDb(join(dataDir, 'norv.db')));
  store.transaction(() => {
    for (const person of people) {
      const shared = store.chatForAgent(agent.id, person.id)?.id ?? '';
      writeRecords(store, person, person.protectedIds, agent.id, shared);
      person.protectedIds.chats?.push(shared);
      for (const recordIds of [person.protectedIds, ...person.changeableIds]) {
        writeRecords(store, person, recordIds, firstId(recordIds.agents), firstId(recordIds.chats));
        const folder = person === owner ? 'work' : `members/${person.id}`;
        recordIds.files = [1, 2, 3].map((n) => `${folder}/${firstId(recordIds.agents)}/notiz-${n}.txt`);
        for (const path of recordIds.files) writeWithFolder(join(dataDir, path), person.secret);
      }
    }
  });
  store.db.close();

  const setup: Setup = {
    daemon: await start(),
    owner,
    member,
    bystander,
    guest: guest.id,
    sharedAgent: agent.id,
    decoys,
    callerOf: (person) => callerFor(setup.daemon, person),
    async restart(more) {
      await setup.daemon.kill();
      setup.daemon = await start(more);
    },
  };
  onTestFinished(async () => void (await setup.daemon.kill()));
  for (const person of people) {
    for (const recordIds of person.changeableIds) {
      Object.assign(recordIds, {
        ...{ commits, people: [guest.id], team: [agent.id], apps: recordIds.connections },
      });
      await createServiceRecords(setup.callerOf(person), recordIds);
    }
  }
  return setup;
}

/** Creates what only a running service can create: projects, facts, and the addresses for outsiders. */
async function createServiceRecords(caller: Caller, recordIds: RecordIds): Promise<void> {
  const [agentId, artifact, routine] = [recordIds.agents, recordIds.artifacts, recordIds.routines].map(
    firstId,
  );
  const post = <T = { id: string }>(path: string, body?: unknown) => ok<T>(caller, 'POST', path, body);
  const hook = await ok<{ url: string }>(caller, 'PUT', `/api/artifacts/${artifact}/hook`, {
    dataset: 'notiz',
    mode: 'append',
  });
  const routineHook = await ok<{ url: string }>(caller, 'GET', `/api/routines/${routine}/webhook`);
  const { links } = await post<{ links: { id: string }[] }>(`/api/artifacts/${artifact}/links`, {
    name: 'Gast',
  });
  const fact = { text: 'Mag Tee', scope: 'agent', agentId, kind: 'fact' };
  const project = await post('/api/projects', { name: `Projekt von ${agentId}` });
  const conversation = await post('/api/ceo/chats');
  Object.assign(recordIds, {
    // Each is the end of an address, with the record's id and its secret.
    hooks: [hook, routineHook].map(({ url }) => new URL(url).pathname.replace('/hook/', '')),
    links: links.map(({ id }) => id),
    facts: [(await post('/api/memory/facts', fact)).id],
    projects: [project.id],
    departments: [(await post('/api/departments', { name: `Abteilung von ${agentId}` })).id],
  });
  recordIds.chats?.push(conversation.id);
}

/** Returns all records that only this person may change, as the person reads them. */
export async function readProtectedRecords(setup: Setup, person: Person): Promise<Record<string, unknown>> {
  const { protectedIds } = person;
  const each = (ids: string[] = [], path: string) => ids.map((id) => path.replace(':id', id));
  const paths = [
    ...each(protectedIds.chats, '/api/chats/:id/messages'),
    ...each(protectedIds.agents, '/api/agents/:id'),
    ...each(protectedIds.agents, '/api/agents/:id/files'),
    ...each(protectedIds.agents, '/api/agents/:id/grants'),
    ...each(protectedIds.agents, '/api/agents/:id/heartbeat'),
    ...each(protectedIds.attachments, '/api/attachments/:id'),
    ...each(protectedIds.tasks, '/api/tasks/:id'),
    ...each(protectedIds.connections, '/api/apps/connections/:id'),
    ...each(protectedIds.skills, '/api/skills/:id'),
    ...['/api/rules', '/api/me/memory', '/api/view-settings', '/api/card-display', '/api/ceo-approvals'],
    ...(person === setup.owner
      ? ['/api/owner', '/api/budget-settings', '/api/vault', '/api/norv/history']
      : []),
  ];
  const caller = setup.callerOf(person);
  // Ignore fields that other people may change: an agent's files include those for all agents, which belong to the
  // owner, and everybody may use the system's own keys, for example to hear a voice.
  const others = ['norvMd', 'norvMemory', 'lastUsed'];
  const withoutOthers = (key: string, value: unknown) => (others.includes(key) ? undefined : value);
  const read = paths.map(async (path) => [
    path,
    JSON.stringify(await ok(caller, 'GET', path), withoutOthers, 1),
  ]);
  const { chats } = await ok<{ chats: Chat[] }>(caller, 'GET', '/api/state');
  const devices = await ok<{ id: string; name: string; revoked?: string }[]>(caller, 'GET', '/api/devices');
  return {
    ...Object.fromEntries(await Promise.all(read)),
    // Ignore the agent's name and department, which everybody may change for the shared agent.
    chats: chats
      .filter(({ id }) => protectedIds.chats?.includes(id))
      .map((chat) => ({ ...chat, title: '', departmentId: null })),
    webLogins: (await ok<{ mine: { id: string }[] }>(caller, 'GET', '/api/web-logins')).mine.filter(
      ({ id }) => protectedIds['web-logins']?.includes(id),
    ),
    devices: devices
      .filter(({ id }) => protectedIds.devices?.includes(id))
      .map(({ name, revoked }) => [name, revoked]),
    decoys: setup.decoys.map((path) => readFileSync(path, 'utf8')),
  };
}

function writeWithFolder(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

export function firstId(ids: string[] | undefined): string {
  if (!ids?.[0]) throw new Error('There is no such record');
  return ids[0];
}

type CreatedAgent = { agent: Agent; chat: Chat };
type Invitation = { user: { id: string }; code: PairingCode };

/**
 * Creates an isolated environment for the daemon, because the owner may run commands and read folders. It has its own
 * home folder, temporary folder and installation deep inside one folder, and only the programs that the daemon needs.
 */
function createIsolatedFolders() {
  const root = scratchFolder('norv-input-');
  const levels = Array.from({ length: MAX_PARENT_LEVELS + 1 }, (_, depth) =>
    join(root, 'tief/'.repeat(depth)),
  );
  const makeFolder = (...names: string[]) => {
    const path = join(root, 'tief/'.repeat(MAX_PARENT_LEVELS), ...names);
    mkdirSync(path, { recursive: true });
    return path;
  };
  const [dataDir, bin, web] = [makeFolder('data'), makeFolder('bin'), makeFolder('web', 'dist')];
  writeFileSync(join(web, 'index.html'), '<!doctype html><title>Norvd</title>');
  writeFileSync(join(web, SCRIPT), randomBytes(LARGE_FILE_BYTES).toString('hex'));
  const decoys = [...levels, dirname(web), dataDir].map((folder) => join(folder, DECOY));
  for (const path of decoys) writeFileSync(path, DECOY_SECRET);
  symlinkSync(join(ROOT_DIR, 'server/catalog'), join(makeFolder('server'), 'catalog'));
  symlinkSync(join(ROOT_DIR, 'relay'), join(makeFolder(), 'relay'));
  symlinkSync(process.execPath, join(bin, 'node'));
  for (const name of ['git', 'find', 'env', 'rm', 'sh', 'tar']) {
    symlinkSync(
      execFileSync('sh', ['-c', `command -v ${name}`], { encoding: 'utf8' }).trim(),
      join(bin, name),
    );
  }
  writeFileSync(
    join(makeFolder('home', '.claude', 'skills', CLAUDE_SKILL), 'SKILL.md'),
    skillMd(CLAUDE_SKILL),
  );
  const repositories = createSkillRepositories();
  onTestFinished(() => repositories.remove());
  repositories.push(SKILL_REPOSITORY, { 'post/SKILL.md': skillMd('post') });
  const probe = new URL('probe.mjs', import.meta.url);
  const env = { HOME: makeFolder('home'), TMPDIR: makeFolder('tmp'), PATH: bin, NORV_ROOT: makeFolder() };
  const node = { NODE_OPTIONS: `--expose-gc --import=${probe}` };
  return { dataDir, decoys, env: { ...repositories.env, ...env, ...node } };
}

function callerFor({ url }: TestDaemon, { token }: Person): Caller {
  return callerAt(url, { authorization: `Bearer ${token}` });
}

function pair(daemon: TestDaemon, values: object): Promise<{ token: string; device: { id: string } }> {
  return ok(daemon, 'POST', '/api/devices/pair', values);
}

async function pairPerson(
  daemon: TestDaemon,
  name: string,
  id: string,
  { code }: { code: string },
  platform: string,
): Promise<Person> {
  const { token, device } = await pair(daemon, { code, platform });
  const protectedIds = { users: [id], devices: [device.id] };
  const key = generateSecretKey();
  return {
    name,
    id,
    token,
    pubkey: getPublicKey(key),
    relaySecret: Buffer.from(key).toString('hex'),
    sign: signer(key),
    secret: `GEHEIM-${name}`,
    protectedIds,
    changeableIds: [],
  };
}

/** Creates a person's private records: agents, files, rules and devices. */
async function createRecords(daemon: TestDaemon, person: Person, waves: number): Promise<void> {
  const { name, secret, protectedIds } = person;
  const caller = callerFor(daemon, person);
  const post = <T = { id: string }>(path: string, body?: unknown) => ok<T>(caller, 'POST', path, body);
  const device = async (pubkey?: string) => {
    const { code } = await post<PairingCode>('/api/devices/pairing-code');
    return (await pair(daemon, { code, pubkey })).device.id;
  };
  const createSet = async (agentName: string, target: string): Promise<RecordIds> => {
    const values = { name: agentName, role: agentName, description: agentName, visibility: 'private' };
    const { agent, chat } = await post<CreatedAgent>('/api/agents', values);
    const upload = () => post(`/api/chats/${chat.id}/attachments`, secret);
    const login = { username: secret, password: 'Passwort 4711', level: 'free', agentIds: [agent.id] };
    // Going back is refused unless the text has changed since.
    await ok(caller, 'PATCH', `/api/agents/${agent.id}`, { description: `${agentName}, später` });
    const [, ...history] = await ok<HistoryEntry[]>(caller, 'GET', `/api/agents/${agent.id}/history`);
    const skill = await post<Skill>('/api/skills', { skillMd: skillMd(agentName) });
    const { versions } = await ok<{ versions: SkillVersion[] }>(caller, 'GET', `/api/skills/${skill.id}`);
    return {
      agents: [agent.id],
      chats: [chat.id],
      history: history.map(({ hash }) => hash),
      skills: [skill.id],
      versions: versions.map(({ id }) => id),
      attachments: [(await upload()).id, (await upload()).id],
      rules: [(await post('/api/rules', { action: 'ask', target, note: secret })).id],
      'web-logins': [
        (await post('/api/web-logins', { ...login, domain: `${agent.id.slice(4)}.example` })).id,
      ],
      connections: await Promise.all(
        connectionsOf(person, agentName).map(
          async (values) => (await post('/api/apps/connections', values)).id,
        ),
      ),
    };
  };
  Object.assign(protectedIds, await createSet(secret, 'bank.example'));
  protectedIds.devices?.push(await device(person.pubkey));
  await ok(caller, 'PUT', '/api/me/memory', { text: `- ${secret}\n` });
  for (let wave = 0; wave < waves; wave++) {
    person.changeableIds.push({
      ...(await createSet(`${name}s Hilfe ${wave}`, `w${wave}.example`)),
      devices: [await device()],
    });
  }
}

/**
 * Returns connections whose check contacts no server and starts no program. One has no sign-in yet, and the command of
 * the other does not exist.
 */
function connectionsOf({ id, secret }: Person, name: string): object[] {
  const signIn = { appId: 'gmail', name, oauthClient: { clientId: 'client' } };
  const env = [{ name: 'TOKEN', value: `${secret}-token`, secret: true }];
  return id === OWNER_ID ? [signIn, { name, command: { command: '/nonexistent/server', env } }] : [signIn];
}
