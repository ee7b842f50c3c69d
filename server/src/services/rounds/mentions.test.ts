/*
 * Checks how typed names and id tokens in a round's text resolve to agents and people, using one
 * cast with overlapping names.
 */
import { expect, it } from 'vitest';
import { askedHumans, mentionedHumans, parseMentions } from './mentions.ts';

const agents = [
  { agentId: 'agt_1', name: 'Paula', muted: false },
  { agentId: 'agt_2', name: 'Emil', muted: true },
  { agentId: 'agt_3', name: 'Ida', muted: false },
];
const people = [
  { id: 'usr_owner', name: 'Olga' },
  { id: 'usr_1', name: 'Ida' },
  { id: 'usr_2', name: 'Max (Berlin)' },
];

it.each<[string, string | null, string[]]>([
  ['@emil und @alle, dazu @[Egal](agt_3)', 'agt_3', ['agt_2', 'agt_1']],
  ['@Ida heißen zwei', null, []],
  ['`@Paula` post@paula.example @allesamt', null, []],
  ['@[Paula](agt_9)', null, []],
])('finds the agents in %j', (text, author, expected) => {
  expect(parseMentions(text, agents, author, people)).toEqual(expected);
});

it('finds the people who are mentioned', () => {
  // Nobody in `people` has the id "human"; it is accepted as the owner's older id.
  expect(mentionedHumans('@Olga, @Paula und @[Olga](human)', people, agents)).toEqual(['usr_owner', 'human']);
});

it.each<[string, string[], string[]]>([
  ['Passt das, Max (Berlin)?', [], ['usr_2']],
  ['Olga weiß es. Oder?', [], []],
  ['Olga, nimmst du am 19. Januar z. B. die Strahler an?', [], ['usr_owner']],
  ['Wo ist Olgas Auto?', [], []],
  // The id of the mention has decided who is asked.
  ['@[Tom](usr_4), Tom, wann kommst du?', ['usr_3'], []],
  ['tom, wann kommst du?', ['usr_1', 'usr_4', 'usr_3'], ['usr_4']],
  ['Tom, wann kommst du?', ['usr_1'], ['usr_3', 'usr_4']],
])('finds the people who are asked by name in %j', (text, writers, expected) => {
  // With two Toms, `writers` decides: usr_1, usr_4, usr_3 gives usr_4, but usr_1 alone gives both.
  const toms = ['usr_3', 'usr_4'].map((id) => ({ id, name: 'Tom' }));
  expect(askedHumans(text, [...people, ...toms], () => writers)).toEqual(expected);
});
