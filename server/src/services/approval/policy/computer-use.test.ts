import { expect, test } from 'vitest';
import { classify } from './classify.ts';
import { COMPUTER_USE_PREFIX } from './computer-use.ts';
import type { ClassificationContext } from './record.ts';

/** An AppleScript that sends the same command to each app. */
function tell(command: string, ...apps: string[]): string {
  return apps.map((app) => `tell application "${app}" to ${command}`).join('\n');
}

const QUERY = 'get name of every window';
const CHANGE = 'set name of window 1 to "a"';

const ctx: ClassificationContext = {
  workDir: '/work',
  connectorPrefixes: [],
  computerUse: 'full',
  computerUseApps: ['Finder', 'Notizen', 'Mail', 'Kontakte'],
  computerUseDirs: ['/Users/ada/Projekt'],
};
const judge = (name: string, input: object, more: Partial<ClassificationContext> = {}) =>
  classify(COMPUTER_USE_PREFIX + name, input, { ...ctx, ...more });

test('level, apps and folders limit the allowed calls', () => {
  const cases: [string, object, Partial<ClassificationContext>, string | null][] = [
    [
      'screenshot',
      {},
      { computerUse: undefined },
      'Mein Rechner ist für diesen Agenten aus (Profil → Mein Rechner).',
    ],
    [
      'click',
      {},
      { computerUse: 'see' },
      'Für „click“ reicht die Stufe des Agenten auf deinem Rechner nicht.',
    ],
    ['click', {}, {}, null],
    ['type', { app: 'Notizen' }, {}, null],
    [
      'type',
      { app: 'Terminal' },
      {},
      '„Terminal“ ist gesperrt oder steht nicht in der App-Liste des Agenten (Profil → Mein Rechner).',
    ],
    [
      'automation',
      { applescript: tell(QUERY, 'Finder') },
      {},
      'AppleScript braucht die Ziel-App (`app`) aus der App-Liste.',
    ],
    ['automation', {}, {}, 'automation braucht `shortcut` oder `applescript`.'],
    ['shell', { cwd: '/Users/ada/Projekt/' }, {}, null],
    ['shell', { cwd: '/etc' }, {}, '„/etc“ ist kein freigegebener Ordner (Profil → Mein Rechner).'],
    ['shell', {}, { computerUseDirs: [] }, 'Die Shell braucht freigegebene Ordner (Profil → Mein Rechner).'],
    ['fly', {}, {}, 'Werkzeug „fly“ gibt es für deinen Rechner nicht.'],
  ];
  for (const [name, input, more, reason] of cases) {
    expect(judge(name, input, more).blocked ?? null, `${name} ${JSON.stringify(input)}`).toBe(reason);
  }
  expect(judge('fly', {})).toMatchObject({ effect: 'modify-external', title: 'fly auf deinem Rechner' });
});

test('the list of all apps excludes blocked apps and those that must be listed explicitly', () => {
  const apps = ['Mail', 'Terminal', 'Finder', ' keychain access '];
  expect(apps.filter((app) => !judge('click', { app }, { computerUseApps: ['*'] }).blocked)).toEqual([
    'Mail',
  ]);
});

test('the autonomy setting decides which calls always ask, except for scripts', () => {
  const asks = (computerUseAutonomy: ClassificationContext['computerUseAutonomy']) =>
    ['clipboard', 'shell', 'automation', 'click'].map(
      (name) => judge(name, {}, { computerUseAutonomy }).alwaysAsk,
    );
  expect(asks(undefined)).toEqual([true, true, true, undefined]);
  expect(asks('independent')).toEqual([undefined, undefined, true, undefined]);
  expect(asks('autopilot')).toEqual([undefined, undefined, true, undefined]);
});

test('the scripts that can be remembered', () => {
  const script = (applescript: string, more: Partial<ClassificationContext> = {}) => {
    const k = judge('automation', { applescript, app: 'Finder' }, more);
    return [k.effect, Boolean(k.alwaysAsk), k.grant?.key.split('|')[1], k.grant?.scopes.at(-1)];
  };
  const none = ['internal', true, undefined, undefined];
  expect(script(tell(QUERY, 'Finder'))).toEqual(['read', true, 'read:finder', 'task']);
  expect(script(tell(QUERY, 'Finder'), { computerUseAutonomy: 'autopilot' }).slice(0, 2)).toEqual([
    'read',
    false,
  ]);
  for (const computerUseAutonomy of ['careful', 'autopilot'] as const) {
    expect(script(tell(CHANGE, 'Finder'), { computerUseAutonomy })).toEqual([
      'internal',
      true,
      'app:finder',
      'always',
    ]);
  }
  expect(script(tell(QUERY, 'Notizen'))).toEqual(['internal', true, 'app:notizen', 'always']);
  for (const closed of [
    tell(CHANGE, 'Mail'),
    tell(CHANGE, 'Kontakte'),
    tell(CHANGE, 'Finder', 'Notizen'),
    tell(CHANGE, 'Notizen', 'Mail'),
    tell(CHANGE, 'Terminal'),
    CHANGE,
    tell('run macro "a"', 'Finder'),
    tell('do shell script "ls"', 'Finder'),
    tell('set URL of window 1 to "javascript:1"', 'Finder'),
  ]) {
    expect(script(closed), closed).toEqual(none);
  }
});

test('a script that would take seconds to parse is refused before parsing', () => {
  const since = performance.now();
  const applescript = 'a '.repeat(2_000_000);
  expect(judge('automation', { app: 'Finder', applescript }).blocked).toMatch(/zu lang/);
  expect(performance.now() - since).toBeLessThan(200);
});

test('the titles and previews', () => {
  const cases: [string, object, string][] = [
    ['screenshot', { app: 'Notizen' }, 'Bildschirmfoto von deinem Rechner (Notizen)'],
    ['read_ui', {}, 'Liest eine App auf deinem Rechner'],
    ['locate', { role: 'button' }, 'Sucht „button“ in einer App auf deinem Rechner'],
    ['click', { id: 4 }, 'Klick auf ein gefundenes Element auf deinem Rechner'],
    [
      'click',
      { x: 1.5, y: 2.4, double: true, app: 'Mail' },
      'Doppelklick bei 2, 2 in Mail auf deinem Rechner',
    ],
    ['drag', { from_x: 1, from_y: 2, to_x: 3, to_y: 4 }, 'Zieht von 1, 2 nach 3, 4 auf deinem Rechner'],
    ['ui_action', { title: 'OK' }, 'Drückt „OK“ auf deinem Rechner'],
    ['ui_action', { select: 'Blau', app: 'Notizen' }, 'Wählt „Blau“ aus in Notizen'],
    ['ui_action', { value: '' }, 'Setzt ein gefundenes Element auf deinem Rechner'],
    [
      'automation',
      { applescript: tell(CHANGE, 'Notes', 'Mail', 'Mail'), app: 'Finder' },
      'AppleScript: Notes, Mail',
    ],
    ['automation', { applescript: 'do shell script "ls"', app: 'Finder' }, 'AppleScript gegen Finder'],
    ['automation', { applescript: 'beep', app: 'Finder' }, 'AppleScript ohne App'],
    ['automation', { shortcut: 'Feierabend' }, 'Kurzbefehl „Feierabend“ ausführen'],
    ['shell', { cwd: '/a', command: 'ls' }, 'Shell in /a: ls'],
  ];
  for (const [name, input, title] of cases) expect(judge(name, input).title).toBe(title);

  expect(judge('shell', { cwd: '/a', command: 'ls' }).preview).toEqual({ kind: 'text', text: '/a\n$ ls' });
  expect(judge('click', { x: 1, _token: 's' }).preview).toEqual({
    kind: 'fields',
    fields: [{ name: 'x', value: '1' }],
  });
  const applescript = 'run macro "a"\nset URL of window 1 to "javascript:1"';
  expect(judge('automation', { applescript }).preview).toEqual({
    kind: 'text',
    text: `${applescript}\n\n⚠︎ Führt ein gespeichertes Makro, einen Kurzbefehl oder ein Keyboard-Maestro-Makro aus — sein Code ist hier nicht sichtbar.\n\n⚠︎ Setzt eine javascript:-URL — der Browser führt diesen Text als Code aus.`,
  });
});
