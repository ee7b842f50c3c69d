/*
 * Replays lists of actions through the reducer, starting from `NO_FOLDER`, and compares the
 * resulting states without any component or request. The first tests are about timing: answers
 * that arrive after the form has moved on, and a device list that loads after the person has
 * acted. The others cover the default device and the shortening of remotes.
 */
import type { ProjectFolderCheck } from '@norv/shared/records/project';
import { expect, test } from 'vitest';
import { type FolderAction, firstDevice, folderChoice, NO_FOLDER, shortRemote } from './folder-choice.ts';

const found = (path: string): ProjectFolderCheck => ({
  path,
  name: path,
  deviceId: null,
  deviceName: null,
  git: null,
  existing: null,
});
/**
 * Applies the actions from left to right, so their order stands for the order in time.
 */
const after = (...actions: FolderAction[]) => actions.reduce(folderChoice, NO_FOLDER);
const asked: FolderAction = { type: 'check', path: '/a', number: 1 };
const answered: FolderAction = { type: 'found', check: found('/a'), number: 1 };

// Each action falls between question 1 and its answer. The first two leave no check running, the
// third makes 2 the running number, so 1 no longer matches.
test.each<[string, FolderAction]>([
  ['path', { type: 'path', path: '/b' }],
  ['device', { type: 'device', deviceId: 'dev_mac' }],
  ['check', { type: 'check', path: '/b', number: 2 }],
])('an answer is dropped after another %s', (_, meanwhile) => {
  // Shows that the answer is accepted without an interruption, so the comparisons below can't pass
  // just because answers are always dropped.
  expect(after(asked, answered).check?.path).toBe('/a');
  const late = after(asked, meanwhile, answered);
  expect(late).toEqual(after(asked, meanwhile));
  expect(after(asked, meanwhile, { type: 'refused', error: 'weg', number: 1 })).toEqual(late);
});

test('a late list of devices does not change a chosen device or a typed path', () => {
  const list: FolderAction = { type: 'suggest-device', deviceId: 'dev_phone' };
  expect(after(list).deviceId).toBe('dev_phone');
  expect(after({ type: 'device', deviceId: 'dev_mac' }, list).deviceId).toBe('dev_mac');
  // Null is the starting value, so the typed path alone has held off the suggestion.
  expect(after({ type: 'path', path: '/a' }, list).deviceId).toBe(null);
});

test('the folders of a device open when it is found after the person has asked for an own folder', () => {
  const own: FolderAction = { type: 'kind', kind: 'own' };
  const list: FolderAction = { type: 'suggest-device', deviceId: 'dev_mac' };
  expect(after(own, list).showsBrowser).toBe(true);
  expect(after(list).showsBrowser).toBe(false);
  expect(after(own, { ...list, hasSystemDialog: true }).showsBrowser).toBe(false);
});

test('which device is selected by default', () => {
  const devices = ['dev_a', 'dev_b'].map((deviceId) => ({ deviceId, name: deviceId, platform: 'darwin' }));
  const mac = { local: { name: 'Dieser Mac', mac: true }, devices };
  expect(firstDevice(mac, 'dev_b', true)).toBe('dev_b');
  // The page's device isn't in the list, so the owner gets null, the daemon's own Mac.
  expect(firstDevice(mac, 'dev_phone', true)).toBe(null);
  expect(firstDevice(mac, null, false)).toBe('dev_a');
  expect(firstDevice({ local: { name: 'Server', mac: false }, devices }, null, true)).toBe('dev_a');
});

test.each(['git@git.example:ada/shop.git', 'https://git.example/ada/shop.git'])('shortens %s', (remote) => {
  expect(shortRemote(remote)).toBe('git.example/ada/shop');
});
