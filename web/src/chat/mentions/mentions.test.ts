/*
 * Checks mentions from typing to display: when "@" asks for suggestions, what these insert, which
 * parts of an unsent text are marked, and how an agent's message becomes Markdown. The cases are
 * tables of input and expected output, run on small fake records. One test also renders the
 * Markdown, to check what a reader sees.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { aChat, anAgent, aRound } from '../../../../test/fakes/records.ts';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { mentionsToMarkdown } from './mentions-to-markdown.ts';
import { splitMentions } from './split-mentions.ts';
import { mentionQuery, mentionSuggestions } from './suggestions.ts';

test('"@" opens the suggestions only at the start of a word', () => {
  const cases: [string, string | undefined][] = [
    ['@', ''],
    ['Frag @Em', 'em'],
    ['Zeile\n@Ö', 'ö'],
    ['post@anna', undefined],
    ['@Emil ', undefined],
    ['(@e', undefined],
  ];
  // The second argument names the failing input, since all cases share one assertion.
  for (const [before, query] of cases) expect(mentionQuery(before), before).toBe(query);
});

test('a shared name is inserted with its id, and people outside the round are only shown', () => {
  const emil = anAgent({ id: 'agt_1', name: 'Emil', role: 'Technik' });
  const anna = anAgent({ id: 'agt_2', name: 'Anna' });
  const person = (userId: string, name: string) => ({ userId, name, role: 'member' as const });
  const chat = aChat({
    type: 'group',
    group: aRound({
      leadId: anna.id,
      people: [person('usr_me', 'Ada'), person('usr_2', 'EMIL'), person('usr_3', 'x'.repeat(61))],
    }),
  });
  const team = [
    { id: 'usr_2', name: 'EMIL' },
    { id: 'usr_9', name: 'Alma' },
    { id: 'usr_me', name: 'Alex' },
  ];
  const offered = (query: string) =>
    mentionSuggestions(chat, [emil, anna], 'usr_me', query, team).map(({ hint, insert }) => [hint, insert]);
  // Emil and EMIL differ only in case, so both are inserted with their ids, while Anna's name is
  // unique and stays plain. Ada is the current user and is left out, as is the name of 61
  // characters. Alma is missing because the query is empty.
  expect(offered('')).toEqual([
    ['Technik', '@[Emil](agt_1) '],
    ['Leitung', '@Anna '],
    ['Mensch', '@[EMIL](usr_2) '],
    ['alle nacheinander', '@alle '],
  ]);
  // Alma matches but isn't in the round, so she comes last and inserts nothing. Alex has the
  // current user's id and is left out.
  expect(offered('al')).toEqual([
    ['alle nacheinander', '@alle '],
    ['nicht in dieser Runde', ''],
  ]);
});

test('the field highlights exactly the texts that become mentions', () => {
  const marked = (text: string) =>
    splitMentions(text, ['Anna', 'Anna Berg', '']).flatMap((part) => (part.mention ? [part.text] : []));
  expect(marked('@anna berg, @Annabel, @ALLE und @[Emil](agt_1), a@anna')).toEqual([
    '@anna berg',
    '@ALLE',
    '@[Emil](agt_1)',
  ]);
  expect(splitMentions('', [])).toEqual([]);
});

test("an agent's message with thousands of mentions never shows their Markdown", () => {
  const agents = [{ id: 'agt_1234567890abcdef', name: 'Emil' }];
  for (const [count, links] of [
    [100, 100],
    [101, 0],
    [5000, 0],
  ] as const) {
    const text = mentionsToMarkdown('@Emil '.repeat(count), agents);
    // Splitting at each link's address gives one piece more than there are links: 101 pieces for
    // 100 links, and 1 for none.
    expect(text.split('](#/agents/agt_')).toHaveLength(links + 1);
    const shown = renderToStaticMarkup(createElement(MarkdownView, { text }));
    expect(shown).toContain(`>${'@Emil '.repeat(count).trim()}<`);
  }
});

test("mentions in an agent's message become links with the current name, escaped for Markdown", () => {
  const agents = [
    { id: 'agt_1', name: 'A_b_*' },
    { id: 'agt_2', name: 'Emil' },
  ];
  const humans = [{ id: 'usr_2', name: 'Jonas' }];
  const cases: [string, string][] = [
    ['*@A_b_** und @[Emil alt](agt_2)', '*[@A\\_b\\_\\*](#/agents/agt_1)* und [@Emil](#/agents/agt_2)'],
    ['@jonas, @[Wer_](agt_9) `@alle` @alle', '[@Jonas](#/owner), @Wer\\_ `@alle` [@alle](#/agents)'],
    ['@[Ada alt](human)', '[@Ada](#/owner)'],
  ];
  for (const [text, markdown] of cases) {
    expect(mentionsToMarkdown(text, agents, 'Ada', humans), text).toBe(markdown);
  }
  expect(mentionsToMarkdown('@ada', agents, 'Ada')).toBe('[@Ada](#/owner)');
});
