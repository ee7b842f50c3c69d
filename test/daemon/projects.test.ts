import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { commits, git } from '../../server/src/services/projects/testing.ts';
import { delegateStep, ownToolStep, pauseAt, toolStep } from '../fakes/steps.ts';
import type { TestSocket } from './socket.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

const MANY = 200;
const REPORT = ownToolStep('report_result', { title: 'Fertig', content: 'Erledigt.' });

let scratch: string;
let daemon: TestDaemon;
let socket: TestSocket;
let agent: Agent;

/**
 * Builds a path among the projects of the shared daemon. It reads `scratch` on each call, so it
 * works only after the setup has set it.
 */
const path = (...parts: string[]) => join(scratch, 'data/projects', ...parts);

beforeAll(async () => {
  scratch = mkdtempSync(join(tmpdir(), 'norv-projects-'));
  // The folders exist before the daemon starts, so it has to find them by itself. Two of them lie
  // inside another project.
  for (const folder of ['oben', 'oben/unten', 'link', 'filter', 'filter/teil', 'alt', 'auftrag', 'chat'])
    writeProject(folder);
  const env = {
    ...WITH_COMMAND_LINE,
    FAKE_LOG: join(scratch, 'log'),
    FAKE_TOOL_LOG: join(scratch, 'tools'),
    FAKE_HOME: join(scratch, 'sessions'),
  };
  daemon = await startDaemon({ dataDir: join(scratch, 'data'), env });
  socket = await daemon.socket();
  ({ agent } = (
    await daemon.api<{ agent: Agent }>('POST', '/api/agents', { name: 'Ada', role: 'Arbeitet' })
  ).body);
});

afterAll(async () => {
  // The daemon stops first, because it would otherwise go on writing into the folder that is being
  // removed.
  await daemon.kill();
  rmSync(scratch, { recursive: true, force: true, maxRetries: 10 });
});

test('a hand-written project appears with one commit, and a change of its status is one line', async () => {
  mkdirSync(path('preise'));
  // The header has a comment, doubled spaces and a member given by name in lower case, but no id.
  // Later checks show that a change leaves this formatting alone.
  const header = '# Von Hand\nname:  Preise  # kurz\nstatus: active\nmembers:\n  - ada';
  writeFileSync(path('preise/PROJECT.md'), `---\n${header}\n---\nVergleich\n`);
  const { id, members } = await updated(socket, ({ name }) => name === 'Preise');
  // The name "ada" in the file has been resolved to the agent's id.
  expect(members).toEqual([agent.id]);
  expect((await page(id)).history).toMatchObject([{ author: 'Editor' }]);

  await daemon.api('PATCH', `/api/projects/${id}`, { status: 'paused' });
  // The newest commit comes first. The empty object accepts any entry, but the list must still
  // have exactly two.
  expect((await page(id)).history).toMatchObject([
    { author: 'der Besitzer', userId: 'usr_owner', message: 'Preise: status geändert' },
    {},
  ]);
  // One line added and one removed: the daemon edits the status in place and doesn't write the
  // header anew.
  expect(git(path('preise'), 'show', '--numstat', '--format=')).toBe('1\t1\tPROJECT.md');
  expect([git(path('preise'), 'status', '--porcelain'), git(path('preise'), 'fsck', '--strict')]).toEqual([
    '',
    '',
  ]);
  // The id was put between the comment and the name, and the doubled spaces and the remark after
  // the name are still there.
  expect((await daemon.api('GET', `/api/projects/${id}/file?path=PROJECT.md`)).body).toContain(
    `---\n# Von Hand\nid: ${id}\nname:  Preise  # kurz\n`,
  );
});

test('a chat in a sub-project reads both briefings and its notes, and cannot write protected files', async () => {
  const chat = await newChat('prj_oben-unten');
  const write = (file: string) => toolStep('Write', { file_path: path(file), content: 'x' });
  // On a file system that ignores case, .GIT is the same folder as .git, so the odd spelling has
  // to be refused too.
  await say(
    chat,
    write('oben/unten/MEMORY.md'),
    write('oben/unten/.GIT/config'),
    write('oben/unten/notiz.md'),
    '#tool mcp__norv__project_note {"note":"Seite X blockt"}',
  );
  const results = readFileSync(join(scratch, 'tools'), 'utf8');
  expect(results).toContain('Das Projekt-Gedächtnis ergänzt du mit `project_note`, nicht per Datei.');
  expect(results).toContain('Den Git-Verlauf des Projekts verwaltet Norvd.');
  // MEMORY.md comes from the note, since writing it as a file was refused. There is no .GIT folder
  // either.
  expect(readdirSync(path('oben/unten'))).toEqual(['MEMORY.md', 'PROJECT.md', 'notiz.md']);
  const starts = harnessLog();
  // The parent's briefing comes before that of the sub-project, both in one start, because the dot
  // doesn't match across lines. The log is JSON, so a line break in it is a backslash and an n.
  expect(starts).toMatch(/Briefing von oben\\n.*Briefing von oben\/unten\\n/);

  await say(chat, '#say Gut');
  // The second message adds no start with a briefing, so the new note can't reach the agent that
  // way. It arrives with the prompt instead.
  expect(harnessLog()).toBe(starts);
  expect(sessions()).toContain('<project_memory>\\n- Seite X blockt\\n');
});

test('a memory that is a link shows nothing, and its target is neither changed nor committed', async () => {
  const marked = join(scratch, 'marked');
  writeFileSync(marked, 'MARKIERT');
  // Removes whatever is there first, because symlinkSync fails on an existing path. The second
  // call replaces the file that the note has created.
  const plantLink = () => {
    rmSync(path('link/MEMORY.md'), { force: true });
    symlinkSync(marked, path('link/MEMORY.md'));
  };
  plantLink();
  expect((await page('prj_link')).memory).toBe('');
  await say(await newChat('prj_link'), '#tool mcp__norv__project_note {"note":"Notiz"}');
  // The note replaced the link with a real file and didn't write through it.
  expect((await page('prj_link')).memory).toMatch(/-->\n- Notiz\n$/);
  // The link is planted again, because saving from the page is another way to write the memory
  // than the agent's note.
  plantLink();
  expect((await saveMemory('prj_link', '- Gespeichert')).status).toBe(200);
  expect((await page('prj_link')).memory).toBe('- Gespeichert\n');
  expect(readFileSync(marked, 'utf8')).toBe('MARKIERT');
  expect(git(path('link'), 'log', '-p') + harnessLog() + sessions()).not.toContain('MARKIERT');
});

test("a filter in a project's git settings never runs, and the project shows a warning until it is removed", async () => {
  await saveMemory('prj_filter', '- Eins');
  await page('prj_filter');
  const ran = join(scratch, 'filter-ran');
  // Git runs a clean filter when it adds a file. This one would create the file `ran`, so its
  // absence shows that the filter wasn't run.
  git(path('filter'), 'config', 'filter.x.clean', `touch ${ran}`);
  writeFileSync(path('filter/.gitattributes'), '* filter=x\n');
  const warned = (id: string, isWarned: boolean) =>
    updated(socket, (project) => project.id === id && Boolean(project.gitWarning) === isWarned);

  for (const text of ['- Zwei', '- Drei']) expect((await saveMemory('prj_filter', text)).status).toBe(200);
  // The sub-project gets the warning as well, although the setting was made in the folder of its
  // parent.
  await Promise.all([warned('prj_filter', true), warned('prj_filter-teil', true)]);
  // The memory is still saved while Git is refused, but no history is shown, although the project
  // had been saved once before.
  expect(await page('prj_filter')).toMatchObject({
    project: { gitWarning: expect.stringContaining('„filter.x.clean“') },
    memory: '- Drei\n',
    history: [],
  });
  expect(existsSync(ran)).toBe(false);
  // Two saves and a page view met the setting, but it is recorded once.
  expect(auditCount('project.git_config_refused')).toBe(1);

  git(path('filter'), 'config', '--remove-section', 'filter.x');
  await saveMemory('prj_filter', '- Vier');
  await warned('prj_filter-teil', false);
  // Any successful git command clears the warning, so this commit may still be queued.
  await expect.poll(() => git(path('filter'), 'show', 'HEAD:MEMORY.md')).toBe('- Vier');
});

test('an archived project holds its last change, and returns with its chats when it is moved back', async () => {
  const chat = await newChat('prj_alt');
  await daemon.api('PATCH', '/api/projects/prj_alt', { goal: 'Zuletzt' });
  const { archive } = (await daemon.api<{ archive: string }>('POST', '/api/projects/prj_alt/archive', {}))
    .body;
  // The change of the goal is committed before the folder goes into the archive, so it isn't lost.
  expect(commits(archive)[0]).toBe('Mensch: alt: goal geändert');
  expect((await daemon.api('GET', '/api/projects/prj_alt')).status).toBe(404);

  // The folder returns under another name. The project is recognized by the id in its PROJECT.md,
  // so its chat comes back with it.
  renameSync(archive, path('wieder'));
  await updated(socket, (project) => project.id === 'prj_alt' && project.path === 'wieder');
  expect((await page('prj_alt')).chats).toMatchObject([{ id: chat.id }]);
  // The daemon must not create the old folder again.
  expect(existsSync(path('alt'))).toBe(false);
});

test('a project cannot be archived under a task that waits on a card, and the task ends with a commit', async () => {
  const chat = await newChat('prj_auftrag');
  // The task writes a file, then stops at the question until someone answers, and reports after
  // that.
  const steps = [
    toolStep('Write', { file_path: path('auftrag/results/a.md'), content: 'x' }),
    '#tool mcp__norv__ask_question {"question":"Weiter?"}',
    REPORT,
  ];
  await daemon.api('POST', '/api/agents', { name: 'Ben', role: 'Schreibt' });
  const order = delegateStep('Ben', 'Bericht', steps.join('\n'));
  // This waits for the end of Ada's turn in her chat, not for the task that she gave to Ben.
  await say(chat, order);
  const { message } = await socket.next<ServerEventOf<'message.new'>>(
    ({ type, message }) => type === 'message.new' && message.card?.type === 'question',
  );
  expect((await daemon.api('POST', '/api/projects/prj_auftrag/archive', {})).body).toEqual({
    error: 'In „auftrag“ läuft gerade ein Auftrag — erst anhalten.',
  });

  // The answer lets the task go on to its report, and its end brings the commit that the next
  // lines wait for.
  await daemon.api('POST', `/api/messages/${message.id}/answer`, { answer: 'Ja' });
  // The repository names only the task's id, because all agents can read it.
  await vi.waitFor(() => expect(commits(path('auftrag'))[0]).toMatch(/^Ben: Ben · tsk_\w+$/), 30_000);
  expect(git(path('auftrag'), 'ls-files')).toBe('.gitignore\nPROJECT.md\nresults/a.md');
});

test('the history names the agent that has written a file in a chat, also while a task works there', async () => {
  const chat = await newChat('prj_chat');
  const write = (file: string) => toolStep('Write', { file_path: path('chat', file), content: 'x' });
  // Git prints the author, an empty line and then the files. Replacing the double line break gives
  // one line such as "Ada a.md"; further files of a commit follow on lines of their own.
  const changes = () => git(path('chat'), 'log', '--name-only', '--format=%an').replaceAll('\n\n', ' ');
  await say(chat, write('a.md'));
  await expect.poll(changes).toMatch(/^Ada a\.md\b/);

  await daemon.api('POST', '/api/agents', { name: 'Cem', role: 'Schreibt' });
  const pause = pauseAt(join(scratch, 'pause'));
  // Cem's task has written its file when it stops at the pause, so there is a change that isn't
  // Ada's while she writes b.md.
  await say(chat, delegateStep('Cem', 'Bericht', [write('cem.md'), pause.step, REPORT].join('\n')));
  await expect.poll(() => existsSync(path('chat/cem.md'))).toBe(true);
  await say(chat, write('b.md'));
  await expect.poll(changes).toMatch(/^Ada b\.md\n/);
  pause.release();
  // Cem's commit must contain cem.md and lie directly on Ada's, which lists b.md alone. If his
  // file had gone into her commit, this wouldn't match.
  await expect.poll(changes).toMatch(/^Cem (.+\n)*cem\.md\nAda b\.md\n/);
});

test(`among ${MANY} projects, one saved memory gives one event and one commit`, async () => {
  // The second daemon has its data below the shared scratch folder, so the cleanup at the end
  // removes it too.
  const dataDir = join(scratch, 'many');
  const folder = (n: number) => join(dataDir, 'projects', `p${n}`);
  for (let n = 0; n < MANY; n++) {
    mkdirSync(folder(n), { recursive: true });
    writeFileSync(join(folder(n), 'PROJECT.md'), `---\nid: prj_${n}\nname: P${n}\n---\n`);
  }
  // This is the one project with a repository of its own, so the commit can be told from its
  // start.
  const edited = folder(150);
  git(edited, 'init', '-q');
  git(edited, 'add', '.');
  git(edited, 'commit', '-m', 'Start');
  const many = await startDaemon({ dataDir });
  const listener = await many.socket();
  // Starting with many projects must not create Git data for those that nobody has changed.
  expect(existsSync(join(dataDir, 'project-git'))).toBe(false);

  writeFileSync(join(edited, 'MEMORY.md'), '- Neu\n');
  // Any project would do here; the list below then proves that there was one event and that it was
  // for the edited project.
  await updated(listener, () => true);
  await many.api('GET', '/api/projects/prj_150');
  expect(commits(edited)).toEqual(['Editor: Im Editor geändert: MEMORY.md', 'Test: Start']);
  expect(
    listener.messages.filter((event) => (event as ServerEvent).type === 'project.updated'),
  ).toMatchObject([{ project: { id: 'prj_150' } }]);
  await many.kill();
});

/**
 * Writes a project with a fixed id, so tests can address it without asking the daemon:
 * "oben/unten" becomes prj_oben-unten. Only the first slash is replaced, so a deeper folder would
 * keep one in its id.
 */
function writeProject(folder: string): void {
  mkdirSync(path(folder), { recursive: true });
  const header = `id: prj_${folder.replace('/', '-')}\nname: ${folder}`;
  writeFileSync(path(folder, 'PROJECT.md'), `---\n${header}\n---\n\nBriefing von ${folder}\n`);
}

async function updated(listener: TestSocket, fits: (project: Project) => boolean): Promise<Project> {
  // The type is compared first, because other events may have no project to pass on.
  const event = await listener.next<ServerEventOf<'project.updated'>>(
    ({ type, project }) => type === 'project.updated' && fits(project),
  );
  return event.project;
}

async function page(id: string) {
  return (await daemon.api<ProjectDetails & { chats: Chat[] }>('GET', `/api/projects/${id}`)).body;
}

function saveMemory(id: string, text: string) {
  return daemon.api('PUT', `/api/projects/${id}/files/MEMORY.md`, { text });
}

async function newChat(projectId: string): Promise<Chat> {
  return (await daemon.api<Chat>('POST', `/api/projects/${projectId}/chats`, { agentId: agent.id })).body;
}

/** Has the stand-in play the steps, and waits for the end of its turn. */
async function say(chat: Chat, ...steps: string[]): Promise<void> {
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: ['Los', '---', ...steps].join('\n') });
  await socket.next<ServerEventOf<'message.updated'>>(
    ({ type, message }) =>
      type === 'message.updated' && message.chatId === chat.id && message.status === 'done',
  );
}

/** The starts of the stand-in for chats, as lines of JSON. Helper runs, such as naming a chat, are left out. */
function harnessLog(): string {
  const starts = readFileSync(join(scratch, 'log'), 'utf8').split('\n');
  return starts.filter((line) => line.includes('project_briefing')).join('\n');
}

/** All prompts that the stand-in has received, as JSON. */
function sessions(): string {
  const folder = join(scratch, 'sessions');
  return readdirSync(folder)
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join();
}

function auditCount(action: string): number {
  // The daemon has the same database open, so this connection only reads. It is closed even if the
  // query fails.
  const db = new Database(join(daemon.dataDir, 'norv.db'), { readonly: true });
  try {
    // pluck() returns the count itself, not a row that contains it.
    return Number(db.prepare('SELECT count(*) FROM audit WHERE action = ?').pluck().get(action));
  } finally {
    db.close();
  }
}
