/*
 * Checks that computer keys can be split into agent and holder and joined again, and that the
 * docker names derived from them carry the instance. The owner, member and round keys built at the
 * top feed both the table and the name checks.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import {
  computerKey,
  containerName,
  infoKey,
  insideKey,
  isOutsideKey,
  isRoundKey,
  keyAgent,
  keyFolder,
  keyUser,
  keyVolumes,
  loginVolumes,
  outsideComputerKey,
  ownerKey,
  readScope,
  roundComputerKey,
} from './keys.ts';

const owner = computerKey('agt_1', OWNER_ID);
const member = computerKey('agt_1', 'usr_2');
const round = roundComputerKey('agt_1', 'cht_3');

test.each([
  [owner, 'agt_1', 'usr_owner', 'agt_1', 'agt_1', 'norv'],
  [member, 'agt_1.usr_2', 'usr_2', 'agt_1.usr_2', 'agt_1.usr_2', 'member'],
  [round, 'agt_1.round:cht_3', 'round:cht_3', 'agt_1.round:cht_3', 'agt_1.round-cht_3', 'round'],
  [outsideComputerKey(owner), 'agt_1.outside', 'outside', 'agt_1', 'agt_1.outside', 'outside'],
  [
    outsideComputerKey(member),
    'agt_1.usr_2.outside',
    'usr_2.outside',
    'agt_1.usr_2',
    'agt_1.usr_2.outside',
    'outside',
  ],
  [
    outsideComputerKey(round),
    'agt_1.round:cht_3.outside',
    'round:cht_3.outside',
    'agt_1.round:cht_3',
    'agt_1.round-cht_3.outside',
    'outside',
  ],
])('%s', (key, form, user, inside, folder, scope) => {
  expect(key).toBe(form);
  expect(keyAgent(key)).toBe('agt_1');
  expect(keyUser(key)).toBe(user);
  expect(insideKey(key)).toBe(inside);
  expect(keyFolder(key)).toBe(folder);
  expect(readScope(key)).toBe(scope);
  // Only the bare agent id counts: 'agt_1.outside' has the holder 'outside', not the owner's id.
  expect(ownerKey(key)).toBe(key === 'agt_1');
  expect(isRoundKey(key)).toBe(form.includes('round:'));
  expect(isOutsideKey(key)).toBe(scope === 'outside');
  expect(outsideComputerKey(outsideComputerKey(key))).toBe(outsideComputerKey(key));
  // Splitting at the first dot keeps 'usr_2.outside' whole, so joining restores the key.
  expect(infoKey({ agentId: keyAgent(key), userId: keyUser(key) })).toBe(key);
});

test("an agent id with a dot cannot address another person's computer", () => {
  // Without the error, the owner's key for this id would equal the key of usr_2's computer of
  // agt_1.
  expect(() => computerKey('agt_1.usr_2', OWNER_ID)).toThrow('Ungültige Agenten-ID');
  expect(() => roundComputerKey('agt_1.usr_2', 'cht_3')).toThrow('Ungültige Agenten-ID');
});

test('names for docker differ between instances and contain no colon', () => {
  // Docker names drop the colon, while keyFolder turns it into a dash.
  expect(containerName(round)).toBe('norv-agt_1.roundcht_3');
  expect(containerName(member, 'test')).toBe('norv-test-agt_1.usr_2');
  expect(keyVolumes(owner, 'test')).toEqual([
    'norv-test-profile-agt_1',
    'norv-test-claude-agt_1',
    'norv-test-downloads-agt_1',
    'norv-test-desktop-agt_1',
  ]);
  // No computer key appears here, since the agents of an instance share these logins.
  expect(loginVolumes('test')).toEqual([
    '-v',
    'norv-test-codex-login:/home/norv/.codex',
    '-v',
    'norv-test-grok-login:/home/norv/.grok',
  ]);
});
