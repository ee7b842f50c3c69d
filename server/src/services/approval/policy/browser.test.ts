/*
 * Checks which browser calls are blocked, and which effect and title the others get. Most tests
 * send a tool name and an input through `classifyBrowser` and compare single fields of the result,
 * where a missing `blocked` means that the call isn't refused here. The last test covers
 * `absoluteBrowserFilename`, which changes the input itself and classifies nothing.
 */
import { expect, test } from 'vitest';
import { absoluteBrowserFilename, classifyBrowser } from './browser.ts';
import { BROWSER_TOOLS } from './browser-tools.ts';
import type { ClassificationContext } from './record.ts';

/**
 * The two folders differ on purpose: a relative file name is joined to `runDir`, so "page.png"
 * means "/project/run/page.png".
 */
const ctx: ClassificationContext = { workDir: '/project', runDir: '/project/run', connectorPrefixes: [] };
const CDP = 'Die Fernsteuerung des Computers (Port 9222/9223) öffnet Norvd nicht.';

test("opens only web pages, and never the browser's remote control", () => {
  const scheme = (name: string) => `Nur http(s)-Seiten (und about:blank) — „${name}“ öffnet Norvd nicht.`;
  const cases: [unknown, string | undefined][] = [
    ['example.com', undefined],
    ['https://example.com:443/a', undefined],
    ['https://example.com:9223', CDP],
    ['http://[::1]:9222/json', CDP],
    ['localhost:9222', CDP],
    ['localhost:3000', undefined],
    ['127.0.0.1:9222', CDP],
    ['about:blank', undefined],
    ['about:blank#x', scheme('about:')],
    ['view-source:file:///etc/passwd', scheme('view-source:')],
    ['file:///etc/passwd', scheme('file:')],
    ['javascript:alert(1)', scheme('javascript:')],
    ['data:text/html,x', scheme('data:')],
    [7, 'Die Adresse muss Text sein.'],
    ['http://', undefined],
    ['', undefined],
    [undefined, undefined],
  ];
  for (const [url, reason] of cases) {
    expect(classifyBrowser('browser_navigate', { url }, ctx).blocked, `navigate ${url}`).toBe(reason);
    // A new tab takes an address too, so it must give the same answer as `browser_navigate`.
    expect(classifyBrowser('browser_tabs', { action: 'new', url }, ctx).blocked, `tabs ${url}`).toBe(reason);
  }
});

test('saving a result to a file is checked like writing the file', () => {
  const shot = (filename?: string) => classifyBrowser('browser_take_screenshot', { filename }, ctx);
  expect(shot()).toMatchObject({ effect: 'read', title: 'Macht einen Screenshot' });
  expect(shot('page.png')).toMatchObject({ effect: 'internal' });
  expect(shot('page.png').blocked).toBeUndefined();
  // Joined to `/project/run`, this name becomes "/etc/x" and leaves the work folder.
  expect(shot('../../etc/x').blocked).toBe('Speichern: Nur Dateien im eigenen Arbeitsordner sind erlaubt.');
  // The capitals show that another spelling of `.claude` doesn't get past the check.
  expect(shot('.CLAUDE/settings.json').blocked).toBe(
    'Speichern: Die Konfiguration des Laufordners (.claude/, .norv-skills/, CLAUDE.md, .mcp.json) verwaltet Norvd.',
  );
});

test("files outside the agent's own folders can't be uploaded to a page", () => {
  // Without paths nothing can be unreadable, so the empty upload passes. In the second row one
  // foreign file refuses the whole call.
  const cases: [string, object, string, string | null][] = [
    ['browser_file_upload', {}, 'Lädt 0 Dateien hoch', null],
    ['browser_file_upload', { paths: ['a.pdf', '/etc/passwd'] }, 'Lädt 2 Dateien hoch', 'Hochladen: Nur im'],
    ['browser_drop', { element: 'Ablage' }, 'Legt Daten ab auf Ablage', null],
    ['browser_drop', { paths: ['/etc/passwd'] }, 'Legt 1 Datei ab', 'Ablegen: Nur im'],
    [
      'browser_set_storage_state',
      { filename: '/etc/passwd' },
      'Lädt Cookies und Speicher aus einer Datei',
      'Laden: Nur im',
    ],
  ];
  for (const [name, input, title, reason] of cases) {
    const k = classifyBrowser(name, input, ctx);
    expect(k.title).toBe(title);
    if (reason === null) expect(k.blocked).toBeUndefined();
    else expect(k.blocked).toContain(reason);
  }
});

test('every tool of the server has its row, and unknown tools and the argument `_meta` are refused', () => {
  // Adding or removing a row in the table has to change this number.
  expect(BROWSER_TOOLS.size).toBe(72);
  // `_meta` is checked before the name is looked up, so even reading tools get `production` here,
  // and the unknown `browser_new` keeps its raw name as the title.
  for (const name of [...BROWSER_TOOLS.keys(), 'browser_new']) {
    expect(classifyBrowser(name, { _meta: {} }, ctx), name).toMatchObject({
      effect: 'production',
      title: BROWSER_TOOLS.get(name)?.title ?? name,
      blocked: 'Browser-Werkzeuge ohne _meta — den Arbeitsordner legt Norvd fest.',
    });
  }
  expect(classifyBrowser('browser_new', {}, ctx)).toMatchObject({
    effect: 'production',
    title: 'Browser: new',
    blocked: 'Norvd kennt dieses Browser-Werkzeug nicht und lässt es nicht zu.',
  });
  expect(classifyBrowser('browser_run_code_unsafe', { code: 'x' }, ctx).blocked).toContain(
    'Code im Playwright',
  );
  // The limit of 60 characters includes the ellipsis, which leaves 59 of the 100.
  expect(classifyBrowser('browser_type', { ref: 'e7', text: 'x'.repeat(100) }, ctx).title).toBe(
    `Tippt in e7: „${'x'.repeat(59)}…“`,
  );
});

test('a relative file name becomes the absolute path that the server gets', () => {
  const tool = 'mcp__browser__browser_snapshot';
  const input = { filename: './a/../b.md', depth: 1 };
  expect(absoluteBrowserFilename(tool, input, '/run')).toEqual({ filename: '/run/b.md', depth: 1 });
  // The caller's object must stay as it was; the new name is in a copy.
  expect(input.filename).toBe('./a/../b.md');
  for (const [name, same, runDir] of [
    [tool, { filename: '/b.md' }, '/run'],
    [tool, { filename: 7 }, '/run'],
    [tool, input, undefined],
    ['Write', input, '/run'],
    [tool, null, '/run'],
  ] as const) {
    // `toBe` compares identity: if there is nothing to change, the same input comes back, not a
    // copy.
    expect(absoluteBrowserFilename(name, same, runDir)).toBe(same);
  }
});
