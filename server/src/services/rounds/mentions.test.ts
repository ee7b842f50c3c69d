import { expect, it } from 'vitest';
import { askedHuman, mentionedHumans, parseMentions } from './mentions.ts';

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

it('finds the people who are mentioned or asked a question by name', () => {
  expect(mentionedHumans('@Olga, @Paula und @[Olga](human)', people, agents)).toEqual(['usr_owner', 'human']);
  const asked = [
    'Passt das, Max (Berlin)?',
    'Olga weiß es. Oder?',
    'Wo ist Olgas Auto?',
    'Und @[Olga](usr_owner)?',
  ];
  expect(asked.map((text) => askedHuman(text, people))).toEqual(['usr_2', null, null, 'usr_owner']);
});
