/** A web login the whole way: from the routes through a chat into the real browser of a container. */

import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { WebLogin } from '@norv/shared/web-logins/records';
import { afterAll, describe, expect, onTestFinished, test } from 'vitest';
import { secretForms } from '../../server/src/services/vault/redact.ts';
import { ACCOUNT, startLoginSite } from '../fakes/services/login-site.ts';
import { ownToolStep, toolStep } from '../fakes/steps.ts';
import { hasPrograms } from '../programs.ts';
import { hasContainers, startWithComputers } from './containers.ts';

const PATIENCE = { timeout: 180_000, interval: 200 };
const TOOL_LOG = '/home/norv/Downloads/tools.log';
/** Two names under which a container reaches this machine. Its browser treats them as two sites. */
const [SHOP, OTHER] = ['host.docker.internal', '10.0.2.2'];
/**
 * The login site is opened by https under two names. The Chromium flag keeps its certificate from
 * stopping the browser.
 */
const ENV = {
  NORV_CONTAINER_ENV: 'FAKE_TOOL_LOG',
  FAKE_TOOL_LOG: TOOL_LOG,
  NORV_WARM_CHAT_MIN: '0',
  NORV_COMPUTER_DOCKER_ARGS: '-e CHROMIUM_FLAGS=--ignore-certificate-errors',
};

const LOGIN = ownToolStep('login', { site: SHOP });
const SNAPSHOT = '#tool mcp__browser__browser_snapshot {}';
const OPEN_TAB = toolStep('mcp__browser__browser_tabs', { action: 'new' });
const navigate = (url: string) => toolStep('mcp__browser__browser_navigate', { url });

describe.runIf(hasContainers() && hasPrograms('openssl'))('a web login in a real computer', () => {
  // Each attempt gets its own data folder in here, and all go together at the end. The retries
  // help when something is still writing into the folder while it is deleted.
  const folder = mkdtempSync(join(tmpdir(), 'norv-web-login-'));
  afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

  test('signs in without leaving the password anywhere, and signs out when the unlock is removed', async () => {
    // The daemon of a failed attempt still runs during the next one.
    const dataDir = mkdtempSync(join(folder, 'data-'));
    const site = await startLoginSite();
    onTestFinished(site.close);
    const [shop, other] = [SHOP, OTHER].map((host) => `https://${host}:${site.port}`);
    let daemon = await startWithComputers({ env: ENV, dataDir });
    const { instance } = daemon;
    // Listens before the agent exists, so that the later search for the password covers the
    // messages of the whole test.
    const events = await daemon.socket();
    // Fails at once on any status but 200, so the steps below can use the body without checking
    // it.
    const api = async <T>(method: string, path: string, body?: object) => {
      const answer = await daemon.api<T>(method, path, body);
      expect(answer.status).toBe(200);
      return answer.body;
    };
    const hired = { name: 'Ada', role: 'Kauft ein', level: 'L3' };
    const { agent, chat } = await api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', hired);
    const sh = (script: string, ...args: string[]) => instance.sh(agent.id, script, ...args);
    const computer = (action: string) => api('POST', `/api/computer/${agent.id}/${action}`, {});

    let turns = 0;
    /** Plays the tool calls in one turn of the chat, and returns their results. */
    async function turn(...calls: string[]): Promise<string[]> {
      const path = `/api/chats/${chat.id}/messages`;
      // The number makes each closing text unique. Otherwise the reply of an earlier turn would
      // already satisfy the poll.
      const end = `Ende ${++turns}`;
      await api('POST', path, { text: `Los\n---\n${calls.join('\n')}\n#say ${end}` });
      const reply = async () => (await api<Message[]>('GET', path)).findLast(({ text }) => text === end);
      await expect.poll(reply, PATIENCE).toMatchObject({ status: 'done' });
      const lines = (await sh(`cat ${TOOL_LOG}`)).split('\n');
      return lines.slice(-calls.length).map((line) => JSON.parse(line).output);
    }

    const values = { ...ACCOUNT, domain: SHOP, level: 'free', agentIds: [agent.id] };
    // Begins with the page that asks for a second factor. The login stops there, and the snapshot
    // right after it must be refused, as the page could still show what was typed.
    const { id } = await api<WebLogin>('POST', '/api/web-logins', { ...values, loginUrl: `${shop}/code` });
    await computer('start');
    expect(await turn(LOGIN, SNAPSHOT)).toEqual([
      expect.stringMatching(/^Zweiter Faktor nötig/),
      expect.stringContaining('der Browser ist kurz gesperrt'),
    ]);

    // From now on the login starts at the page without a second factor. The next turn works in a
    // new tab, and first signs in at the other name by address alone, without the login tool.
    await api('PATCH', `/api/web-logins/${id}`, { loginUrl: `${shop}/` });
    // The page that asks for the second factor stays open for the person.
    const [, , answer, , snapshot] = await turn(
      OPEN_TAB,
      navigate(`${other}/enter`),
      LOGIN,
      navigate(`${shop}/`),
      SNAPSHOT,
    );
    expect(answer).toMatch(/^Angemeldet bei host\.docker\.internal\./);
    expect(snapshot).toContain('Dein Konto');
    expect(await api('GET', `/api/web-logins/${id}/log`)).toMatchObject({
      entries: ['ok', '2fa', 'ok'].map((result) => ({ result, agentId: agent.id })),
    });

    // Stop the computer, so that the browser writes its profile to disk.
    await computer('stop');
    await computer('start');
    const forms = secretForms(ACCOUNT.password);
    // The words arrive as arguments and go to `grep` as a list of fixed texts, one per line. `-a`
    // searches binary files such as the browser's databases too. `true` covers the failure that
    // `grep` reports when it finds nothing.
    const search = 'printf "%s\\n" "$@" | grep -rlaF -f - /home/norv /tmp 2>/dev/null; true';
    // The name of the shop has to turn up among the cookies. This shows that the search reaches
    // the browser's profile, and gives the empty result for the password its meaning.
    expect(await sh(search, SHOP)).toMatch(/Cookies$/m);
    expect(await sh(search, ...forms)).toBe('');
    const files = readdirSync(dataDir, { recursive: true, withFileTypes: true }).filter((file) =>
      file.isFile(),
    );
    // Outside the container, the password must be missing from all files of the daemon, from its
    // log and from what it sent over the socket.
    const stored = files.map((file) => readFileSync(join(file.parentPath, file.name), 'utf8'));
    const everything = [...stored, daemon.log(), JSON.stringify(events.messages)].join('\n');
    expect(forms.filter((form) => everything.includes(form))).toEqual([]);
    // Four results in a fixed order: the snapshot of the shop is at index 1, that of the other
    // name at index 3.
    const visitBoth = () => turn(navigate(`${shop}/`), SNAPSHOT, navigate(`${other}/`), SNAPSHOT);
    expect((await visitBoth())[1]).toContain('Dein Konto');
    expect(daemon.complaints()).toBe('');

    await computer('stop');
    await api('PATCH', `/api/web-logins/${id}`, { agentIds: [] });
    // The unlock is removed while the computer is stopped, and the daemon is killed right after.
    // The signing out must therefore outlast both and happen later.
    await daemon.kill('SIGKILL');
    daemon = await startWithComputers({ env: ENV, dataDir, instance });
    // Only the shop asks for a login again. The other name keeps its session, so the profile was
    // not simply emptied.
    const [, atShop, , atOther] = await visitBoth();
    expect(atShop).toContain('button "Los"');
    expect(atOther).toContain('Dein Konto');
  });

  test('types nothing for a task of a round', async () => {
    const site = await startLoginSite();
    onTestFinished(site.close);
    const daemon = await startWithComputers({ env: ENV });
    const api = async <T>(method: string, path: string, body?: object) =>
      (await daemon.api<T>(method, path, body)).body;
    const hire = async (name: string) =>
      (await api<{ agent: Agent }>('POST', '/api/agents', { name, role: 'Kauft ein', level: 'L3' })).agent.id;
    const [ada, ben] = [await hire('Ada'), await hire('Ben')];
    // Ada has the unlock, so the refusals below cannot come from a missing one.
    const { id } = await api<WebLogin>('POST', '/api/web-logins', {
      ...ACCOUNT,
      domain: SHOP,
      level: 'free',
      agentIds: [ada],
      loginUrl: `https://${SHOP}:${site.port}/`,
    });
    const invited = await api<{ user: { id: string } }>('POST', '/api/users', { name: 'Mia' });
    // Once without further people and once with an invited person. Both rounds must be refused,
    // which gives the two entries in the log.
    for (const peopleIds of [[], [invited.user.id]]) {
      const round = await api<Chat>('POST', '/api/groups', { memberIds: [ada, ben], peopleIds });
      const task = JSON.stringify({ title: 'Einkauf', description: `Los\n${LOGIN}` });
      const text = `@Ada kauf ein\n---\n#tool mcp__norv__create_task ${task}\n#say Mache ich.`;
      await api('POST', `/api/chats/${round.id}/messages`, { text });
    }
    const log = () => api<{ entries: object[] }>('GET', `/api/web-logins/${id}/log`);
    const refused = { result: 'no-access', agentId: ada };
    await expect.poll(log, PATIENCE).toMatchObject({ entries: [refused, refused] });
    // The site got no request at all, so the refusal came before the browser opened the login
    // page.
    expect(site.requests).toEqual([]);
    expect(daemon.complaints()).toBe('');
  });
});
