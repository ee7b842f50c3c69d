import { expect, test } from 'vitest';
import { accessNeed, inDir, invalidDir } from './access.ts';
import { appAllowed, isMessagingBundle, isScriptingBundle } from './apps.ts';

const NO_PATH = 'Ordner bitte als Pfad, z. B. ~/Norv/3D.';
const UPWARDS = 'Pfade mit „..“ gehen nicht.';
const WHOLE_HOME = 'Nicht der ganze Home-Ordner — nimm einen Unterordner, z. B. ~/Norv/3D.';
const HIDDEN = 'Nicht in ~/Library oder versteckten Ordnern.';
const ELSEWHERE = 'Nur Ordner in deinem Home-Ordner oder auf einem Laufwerk unter /Volumes.';

test.each([
  [' ~/Norv/3D/ ', null],
  ['/Users/ida/Belege', null],
  ['/Volumes/Archiv', null],
  ['~/Belege/Library', null],
  ['Norv/3D', NO_PATH],
  ['~', NO_PATH],
  ['~/../ida', UPWARDS],
  ['/Users/ida/Belege/..', UPWARDS],
  ['~/', WHOLE_HOME],
  ['~//', WHOLE_HOME],
  ['~/Library/Mail', HIDDEN],
  ['~/library/Messages', HIDDEN],
  ['/Users/anna/LIBRARY', HIDDEN],
  ['~/Belege/.git', HIDDEN],
  ['/Users/ida/Library', HIDDEN],
  ['/Users/ida/Belege/.git', HIDDEN],
  ['/Users/./ida/Library', HIDDEN],
  ['/', ELSEWHERE],
  ['/etc', ELSEWHERE],
  ['/Users/ida', ELSEWHERE],
  ['/Volumes', ELSEWHERE],
  ['/Volumes/Macintosh HD/Users', ELSEWHERE],
  ['/Volumes/./Macintosh HD', ELSEWHERE],
])('the folder %s for a shell: %s', (folder, reason) => {
  expect(invalidDir(folder)).toBe(reason);
});

test.each([
  ['Mail', ['*'], true],
  ['Mail', [], false],
  ['Finder', ['*'], false],
  ['finder ', ['Finder'], true],
  ['Keychain Access', ['keychain access', '*'], false],
  ['Electron', ['*'], false],
  ['Passwo\u0308rter', ['*'], false],
])('the app "%s" with the list %j is allowed: %s', (app, list, allowed) => {
  expect(appAllowed(app, list)).toBe(allowed);
});

test.each([
  ['click', null, 'see', 'level:operate'],
  ['click', null, 'operate', null],
  ['click', { app: 7 }, 'operate', null],
  ['click', { app: 'Mail' }, 'operate', null],
  ['click', { app: '1Password' }, 'operate', null],
  ['open_app', { app: ' Terminal ' }, 'operate', 'app:Terminal'],
  ['read_ui', { app: 'Terminal' }, 'see', null],
  ['shell', { cwd: '~/Norv/3D/' }, 'full', null],
  ['shell', { cwd: '~/Norvd/' }, 'full', 'dir:~/Norvd'],
  ['shell', { cwd: '~/a/../b' }, 'full', null],
  ['shell', {}, 'full', null],
  ['constructor', {}, 'off', null],
] as const)('%s with %j at level %s lacks %s', (tool, input, level, expected) => {
  const need = accessNeed(tool, input, { level, apps: ['*'], dirs: [' ~/Norv/ '] });
  expect(need && `${need.kind}:${need.value}`).toBe(expected);
});

test('a path lies in a folder only if whole segments match', () => {
  const paths = ['/a/b', '/a', '/ab', '/a/../b', '', '/a//'];
  expect(paths.filter((path) => inDir(path, ' /a/ '))).toEqual(['/a/b', '/a', '/a//']);
  expect(inDir('/a', '/')).toBe(false);
});

test('bundles match by id, prefix or word, in any case', () => {
  const messaging = ['COM.GATHER.GATHER', 'com.google.Chrome.app.x', 'org.x.SMS'];
  const scripting = ['net.Scribus', 'com.adobe.x', 'org.Slic3r.x'];
  const all = [...messaging, ...scripting, 'com.google.Chrome', '', null];
  expect(all.filter(isMessagingBundle)).toEqual(messaging);
  expect(all.filter(isScriptingBundle)).toEqual(scripting);
});
