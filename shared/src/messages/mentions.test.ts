/*
 * Checks how typed names become stored tokens, how tokens are found again and how a call to
 * everybody is recognized. The people are shared constants, and each test passes on only those it
 * needs. Every test also has text in code, where names and tokens mention nobody.
 */
import { expect, test } from 'vitest';
import {
  allIndex,
  mentionedIds,
  mentionsAll,
  mentionTokens,
  normalizeMentions,
  plainMentions,
} from './mentions.ts';

const anna = { id: 'usr_1', name: 'Anna' };
const annaBerg = { id: 'usr_2', name: 'Anna Berg' };
const bot = { id: 'agt_1', name: 'C++ (Bot)' };
const emil = { id: 'agt_2', name: 'Emil' };
const otherEmil = { id: 'usr_3', name: 'EMIL' };

test('a typed name becomes a mention when exactly one person has it', () => {
  const people = [anna, annaBerg, bot, emil];
  const cases: [string, string][] = [
    ['Frag @anna, bitte', 'Frag @[Anna](usr_1), bitte'],
    ['@Anna Berg?', '@[Anna Berg](usr_2)?'],
    ['@Anna Bergmann', '@[Anna](usr_1) Bergmann'],
    ['@Annabel', '@Annabel'],
    ['post@anna.example und x.@Emil', 'post@anna.example und x.@Emil'],
    ['@c++ (bot) läuft', '@[C++ (Bot)](agt_1) läuft'],
    ['@[Emil](agt_9) und @Emil', '@[Emil](agt_9) und @[Emil](agt_2)'],
    ['`@Emil` @Emil ```\n@Emil', '`@Emil` @[Emil](agt_2) ```\n@Emil'],
  ];
  for (const [typed, stored] of cases) expect(normalizeMentions(typed, people), typed).toBe(stored);

  // Both names become the key "emil", so the mention is ambiguous and stays as typed.
  expect(normalizeMentions('@Emil', [emil, otherEmil])).toBe('@Emil');
  const unfit = [
    { id: 'a', name: 'x'.repeat(61) },
    { id: 'b', name: 'a]b' },
  ];
  expect(normalizeMentions(`@${'x'.repeat(61)} @a]b`, unfit)).toBe(`@${'x'.repeat(61)} @a]b`);
});

test('only complete tokens outside code are found, with their positions', () => {
  // The emoji takes two UTF-16 units, which the positions must count for the slices below to
  // match. The id of 41 letters is one over the limit.
  const text = `\`@[A](a)\` 😀 @[Anna](usr_1) @[B](${'b'.repeat(41)}) @[Emil](agt_2)`;
  const found = mentionTokens(text);
  expect(found.map(({ id }) => id)).toEqual(['usr_1', 'agt_2']);
  for (const { index, length, name, id } of found) {
    expect(text.slice(index, index + length)).toBe(`@[${name}](${id})`);
  }
  expect(mentionedIds('@Emil, @[Anna](usr_1), @emil', [emil])).toEqual(['agt_2', 'usr_1']);
  expect(plainMentions('`@[Anna](usr_1)` und @[Emil](agt_2)')).toBe('`@Anna` und @Emil');
});

test('"@alle" addresses everybody only as a separate word', () => {
  for (const text of ['@alle, los', 'Hallo @ALL', '(@alle)']) expect(mentionsAll(text), text).toBe(true);
  for (const text of ['@alles', '.@alle', 'a@alle', '`@alle`', '```\n@alle']) {
    expect(mentionsAll(text), text).toBe(false);
  }
  // The code takes 7 characters and " und " takes 5, which gives 12.
  expect(allIndex('`@alle` und @alle')).toBe(12);
});
