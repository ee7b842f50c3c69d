import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { BROWSER_TOOLS } from './browser-tools.ts';
import { classify } from './classify.ts';
import { decide } from './decide.ts';
import { FILES_ON_DISK, readBlocked } from './paths.ts';
import type { ClassificationContext } from './record.ts';

const OUTSIDE = 'Nur Dateien im eigenen Arbeitsordner sind erlaubt.';
const CONFIG =
  'Die Konfiguration des Laufordners (.claude/, .norv-skills/, CLAUDE.md, .mcp.json) verwaltet Norvd.';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'norvd-classify-')));
afterAll(() => rmSync(home, { recursive: true, force: true }));

/** Creates an agent's work folder with various links, next to a colleague's folder and a closed one. */
function folders(): ClassificationContext {
  const workDir = join(home, 'own');
  const colleague = join(home, 'colleague');
  for (const path of ['own/files/deep', 'own/.claude', 'own/tasks/foreign', 'colleague/.claude', 'closed']) {
    mkdirSync(join(home, path), { recursive: true });
  }
  for (const path of ['own/files/a.txt', 'colleague/note.md', 'colleague/.claude/token', 'closed/passwd']) {
    writeFileSync(join(home, path), '');
  }
  const links: [string, string][] = [
    ['own/docs', join(home, 'closed')],
    ['own/inner', './files'],
    ['own/deep', 'files/deep'],
    ['own/self', '.'],
    ['own/notes', '.claude'],
    ['own/other', 'tasks/foreign'],
    ['own/later', join(home, 'closed', 'not-there-yet')],
    ['own/near', colleague],
    ['colleague/out', join(home, 'closed')],
  ];
  for (const [path, target] of links) symlinkSync(target, join(home, path));
  return {
    ...FILES_ON_DISK,
    workDir,
    readRoots: [colleague],
    connectorPrefixes: ['mcp__claude_ai_Acme__'],
    foreignTask: (path) => (path.startsWith(join(workDir, 'tasks/foreign')) ? 'Fremder Auftrag.' : null),
    protected: (path) => (path === join(workDir, 'files/project.md') ? 'Projektdatei.' : null),
  };
}

const ctx = folders();
const blocked = (tool: string, input: unknown, more: Partial<ClassificationContext> = {}) =>
  classify(tool, input, { ...ctx, ...more }).blocked;

test('the paths that a run may read', () => {
  const cases: [string, object, boolean][] = [
    ['Read', {}, true],
    ['Read', { file_path: 'files/a.txt' }, true],
    ['Read', { file_path: join(home, 'colleague/note.md') }, true],
    ['Read', { file_path: join(home, 'colleague/.claude/token') }, false],
    ['Read', { file_path: join(home, 'colleague/out/passwd') }, false],
    ['Read', { file_path: join(home, 'closed/passwd') }, false],
    ['Read', { file_path: '../closed/passwd' }, false],
    ['NotebookRead', { notebook_path: join(home, 'closed/passwd') }, false],
    ['Grep', { pattern: 'x', path: join(home, 'colleague') }, false],
    ['Grep', { pattern: 'x', path: join(home, 'colleague/note.md') }, true],
    ['Grep', { pattern: 'x', file_path: 'files/a.txt', path: '/etc' }, false],
    ['Glob', { pattern: '**/*.md' }, true],
    ['Glob', { pattern: '*.{ts,tsx}' }, true],
    ['Glob', { pattern: '/etc/*.conf', path: 'files' }, false],
    ['Glob', { pattern: '../../notes/*.md' }, false],
    ['Glob', { pattern: '../*.md', path: 'files' }, true],
    ['Glob', { pattern: '*/../../closed/*' }, false],
    ['Glob', { pattern: '{../closed,files}/*' }, false],
    ['Glob', { pattern: '.{.,x}/closed/*' }, false],
    ['Glob', { pattern: '.{,x}./closed/*' }, false],
  ];
  for (const [tool, input, allowed] of cases) {
    expect(blocked(tool, input), `${tool} ${JSON.stringify(input)}`).toBe(
      allowed ? undefined : readBlocked(),
    );
  }
  expect(blocked('Read', { file_path: 'tasks/foreign/a' })).toBe('Fremder Auftrag.');
  expect(blocked('Read', { file_path: '/etc/passwd' }, { readScope: 'round' })).toContain('dieser Runde');
});

test('the paths that a run may write', () => {
  const cases: [string, string | undefined][] = [
    ['files/new.txt', undefined],
    ['/etc/passwd', OUTSIDE],
    ['../own/files/new.txt', undefined],
    ['.CLAUDE/settings.json', CONFIG],
    ['claude.md', CONFIG],
    ['tasks/foreign/a', 'Fremder Auftrag.'],
    ['files/project.md', 'Projektdatei.'],
  ];
  for (const [path, reason] of cases) {
    expect(blocked('Write', { file_path: path }), path).toBe(reason);
    expect(blocked('NotebookEdit', { notebook_path: path }), path).toBe(reason);
  }
});

test('on the host a path is judged by where its links lead', () => {
  const cases: [string, object, string | undefined][] = [
    ['Read', { file_path: 'docs/passwd' }, readBlocked()],
    ['Read', { file_path: join(ctx.workDir, 'docs/passwd') }, readBlocked()],
    ['Read', { file_path: 'self/../closed/passwd' }, readBlocked()],
    ['Read', { file_path: '~/.ssh/id_rsa' }, readBlocked()],
    ['Read', { file_path: 'near/.claude/token' }, readBlocked()],
    ['Glob', { pattern: 'docs/*' }, readBlocked()],
    ['Write', { file_path: 'docs/new/file' }, OUTSIDE],
    ['Write', { file_path: 'later' }, OUTSIDE],
    ['Write', { file_path: 'near/note.md' }, OUTSIDE],
    ['Write', { file_path: 'notes/settings.json' }, CONFIG],
    ['Write', { file_path: 'other/new' }, 'Fremder Auftrag.'],
    ['Write', { file_path: 'inner/project.md' }, 'Projektdatei.'],
    ['mcp__browser__browser_file_upload', { paths: ['docs/passwd'] }, `Hochladen: ${readBlocked()}`],
    ['mcp__browser__browser_take_screenshot', { filename: 'docs/a.png' }, `Speichern: ${OUTSIDE}`],
  ];
  for (const [tool, input, reason] of cases) {
    const name = `${tool} ${JSON.stringify(input)}`;
    expect(blocked(tool, input, { onHost: true }), name).toBe(reason);
    if (name.includes('closed')) continue;
    expect(blocked(tool, input), `${name} in a container`).toBeUndefined();
  }
  for (const file_path of ['inner/a.txt', 'deep/../a.txt', 'files/new/er', 'near/note.md']) {
    expect(blocked('Read', { file_path }, { onHost: true }), file_path).toBeUndefined();
  }
  expect(blocked('Write', { file_path: 'inner/new/file' }, { onHost: true })).toBeUndefined();
});

test('on the host a relative path starts in the run folder, which may be outside the work folder', () => {
  const runDir = join(home, 'chat');
  mkdirSync(runDir, { recursive: true });
  symlinkSync(join(home, 'closed'), join(runDir, 'files'));
  const more = { onHost: true, runDir };
  expect(blocked('Write', { file_path: 'files/a.txt' }, more)).toBe(OUTSIDE);
  expect(blocked('Write', { file_path: 'new.txt' }, more)).toBeUndefined();
  expect(blocked('Write', { file_path: '.mcp.json' }, more)).toBe(CONFIG);
  expect(blocked('Write', { file_path: join(ctx.workDir, 'files/a.txt') }, more)).toBeUndefined();
});

test('on the host a link that replaces a whole folder gives no access', () => {
  mkdirSync(join(home, 'work/ada'), { recursive: true });
  for (const name of ['chat', 'project']) symlinkSync(join(home, 'closed'), join(home, 'work/ada', name));
  const workDir = join(home, 'work/ada/chat');
  const more = { onHost: true, workDir, readRoots: [join(home, 'work/ada/project')] };
  for (const file_path of ['passwd', join(home, 'work/ada/project/passwd')]) {
    expect(blocked('Read', { file_path }, { ...more, mountRoots: [join(home, 'work')] })).toBe(readBlocked());
  }
  expect(blocked('Write', { file_path: 'passwd' }, { ...more, mountRoots: [join(home, 'work')] })).toBe(
    OUTSIDE,
  );
  // In a folder that no container can write, the person created the link themselves.
  expect(blocked('Read', { file_path: 'passwd' }, more)).toBeUndefined();
});

test('a shell is allowed only in a container', () => {
  expect(classify('Bash', { command: 'ls' }, ctx)).toMatchObject({
    effect: 'production',
    title: 'Shell-Befehl',
  });
  expect(blocked('Bash', { command: 'ls' })).toContain('In diesem Lauf gibt es keine Shell');
  expect(classify('Bash', { command: ['ls'] }, { ...ctx, containerShell: true })).toMatchObject({
    effect: 'internal',
    grant: { key: 'Bash', scopes: ['once', 'task'] },
  });
});

test('the tools of MCP servers', () => {
  const announce = (effect: unknown) => classify('mcp__norv__announce', { effect }, ctx);
  expect(
    [announce('read'), announce('constructor'), announce('money')].map((k) => [k.effect, k.uncertain]),
  ).toEqual([
    ['internal', true],
    ['modify-external', true],
    ['money', true],
  ]);
  expect(classify('mcp__norv__report_result', {}, ctx)).toMatchObject({ effect: 'read' });
  expect(classify('mcp__apps__notes__update', {}, ctx)).toMatchObject({
    title: 'notes__update',
    blocked: 'Dieses App-Werkzeug ist für den Agenten nicht freigeschaltet.',
  });
  expect(classify('mcp__claude_ai_Other__send_message', {}, ctx)).toMatchObject({
    effect: 'communicate',
    title: 'Other: send_message',
    blocked: 'Konnektor „Other“ ist für diesen Agenten nicht freigeschaltet (Profil → Zugänge).',
  });
  expect(classify('Teleport', {}, ctx)).toMatchObject({ effect: 'modify-external', uncertain: true });

  const level = (own: 'L0' | 'L1', name: string) =>
    decide(own, classify(`mcp__claude_ai_ACME__${name}`, {}, ctx)).kind;
  expect([level('L0', 'create_list'), level('L0', 'list_files'), level('L1', 'create_chat_message')]).toEqual(
    ['ask', 'allow', 'ask'],
  );
});

test('invalid input never throws', () => {
  const tools = [
    ...['Read', 'Glob', 'Write', 'Edit', 'Skill', 'WebFetch', 'Bash', 'Teleport', 'mcp__', 'mcp__apps__x'],
    ...['mcp__norv__announce', 'mcp__Mail__send', 'mcp__Mail__send_draft'],
    ...[...BROWSER_TOOLS.keys(), 'other'].map((name) => `mcp__browser__${name}`),
    ...['click', 'drag', 'ui_action', 'automation', 'shell', 'other'].map(
      (name) => `mcp__computer_use__${name}`,
    ),
  ];
  const names = [
    'file_path',
    'path',
    'pattern',
    'command',
    'url',
    'filename',
    'paths',
    'to',
    'app',
    'cwd',
    'x',
  ];
  const values = [7, null, [null], {}, ['ls', 3], '\0', '/'.repeat(10_000), '../'.repeat(5_000)];
  const inputs = values.map((value) => Object.fromEntries(names.map((name) => [name, value])));
  for (const onHost of [false, true]) {
    for (const tool of tools) {
      for (const input of [null, undefined, 'text', 3, [], ...inputs])
        classify(tool, input, { ...ctx, onHost });
    }
  }
  let deep: unknown = 'x';
  for (let level = 0; level < 20_000; level += 1) deep = [deep];
  for (const tool of ['Read', 'mcp__computer_use__drag', 'mcp__Mail__send']) {
    classify(tool, { file_path: deep, from_x: deep, to: deep }, ctx);
  }
});
