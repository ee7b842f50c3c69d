import { expect, test } from 'vitest';
import { invalidDir, settingOptions, settingValueLabel } from './setting-options.ts';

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
  ['computerUse', 'full', 'voll'],
  ['level', 'L2', 'L2 · Kollege'],
  ['inherits', 'false', 'Erbt nicht'],
  ['status', 'archived', 'archived'],
  ['role', 'L2', 'L2'],
])('%s %s reads as "%s"', (field, value, label) => {
  expect(settingValueLabel(field, value)).toBe(label);
});

test('free text has no options', () => {
  expect(settingOptions('role')).toBeNull();
  expect(settingOptions('constructor')).toBeNull();
});
