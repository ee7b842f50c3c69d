/*
 * Checks the texts shown for amounts, times, durations and messages against fixed expectations.
 * The time zone is set to Berlin, and calls that depend on the present get `NOW`, so the results
 * do not change with the day or the machine. Many inputs sit right at a limit where rounding,
 * midnight or the year changes the text.
 */
import { expect, test, vi } from 'vitest';
import { aChat, aMessage } from '../../../test/fakes/records.ts';
import {
  formatBytes,
  formatDayHeading,
  formatDuration,
  formatEuro,
  formatRelative,
  formatShortDate,
  formatTokens,
  previewText,
  truncateText,
} from './format.ts';
import { groupChatsByDate } from './rules/chats.ts';

// The time zone has to be set before the imported modules create their formatters.
vi.hoisted(() => {
  process.env.TZ = 'Europe/Berlin';
});

/** Noon on the day after the change to summer time, so yesterday had only 23 hours. */
const NOW = Date.parse('2026-03-30T10:00:00.000Z');
const ago = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();

test('amounts, token counts and sizes are formatted', () => {
  // 9999 tokens are still below the limit for one decimal, so 9.999 is rounded to "10,0". From
  // 10,000 on, there is no decimal.
  const cases: [string, string][] = [
    [formatEuro(undefined), '–'],
    [formatEuro(0), '0,00 €'],
    [formatEuro(0.004), '< 0,01 €'],
    [formatEuro(1234.5), '1234,50 €'],
    [formatTokens(null), '–'],
    [formatTokens(999), '999 Tokens'],
    [formatTokens(1000), '1,0 k Tokens'],
    [formatTokens(9999), '10,0 k Tokens'],
    [formatTokens(12_000), '12 k Tokens'],
    [formatBytes(1_048_575), '1024 KB'],
    [formatBytes(4_500_000), '4,3 MB'],
  ];
  for (const [text, expected] of cases) expect(text).toBe(expected);
});

test('relative times follow the calendar, even after a day with 23 hours', () => {
  // Days change at local midnight: 23:30 UTC on 28 March is already 00:30 on the 29th in Berlin
  // and so yesterday, while 22:30 UTC is still the 28th.
  const cases: [string, string][] = [
    [formatRelative(ago(-5), NOW), 'gerade eben'],
    [formatRelative(ago(59), NOW), 'gerade eben'],
    [formatRelative(ago(60), NOW), 'vor 1 min'],
    [formatRelative(ago(6 * 3600 - 1), NOW), 'vor 5 h'],
    [formatRelative(ago(6 * 3600), NOW), '06:00'],
    [formatRelative('gestern', NOW), '–'],
    [formatShortDate('2026-03-28T23:30:00.000Z', NOW), 'gestern'],
    [formatShortDate('2026-03-28T22:30:00.000Z', NOW), '28.03.'],
    [formatDayHeading('2026-03-29T21:30:00.000Z', NOW), 'Gestern'],
    [formatDayHeading('2026-03-05T12:00:00.000Z', NOW), 'Donnerstag, 5. März'],
    // A date whose day has come again since has its year.
    [formatShortDate('2025-03-31T12:00:00.000Z', NOW), '31.03.'],
    [formatShortDate('2025-03-30T12:00:00.000Z', NOW), '30.03.25'],
    [formatDayHeading('2025-03-05T12:00:00.000Z', NOW), 'Mittwoch, 5. März 2025'],
  ];
  for (const [text, expected] of cases) expect(text).toBe(expected);

  const active = (time: string) => aChat({ lastMessage: { ...aMessage(), created: time } });
  const pinned = { ...active('2025-01-01T12:00:00.000Z'), pinned: true };
  // The pin outweighs the age. The other times are limits in Berlin: the first second of 30 March,
  // the first of 24 March, six days back, and the last of 23 March.
  const chats = [
    pinned,
    active('2026-03-29T22:00:00.000Z'),
    active('2026-03-23T23:00:00.000Z'),
    active('2026-03-23T22:59:59.000Z'),
  ];
  const groups = groupChatsByDate(chats, NOW).map(({ label, chats: members }) => [label, members]);
  expect(groups).toEqual([
    ['Angeheftet', [chats[0]]],
    ['Heute', [chats[1]]],
    ['Letzte 7 Tage', [chats[2]]],
    ['Älter', [chats[3]]],
  ]);
});

test('durations', () => {
  const start = '2026-03-30T10:00:00.000Z';
  const after = (seconds: number) => new Date(Date.parse(start) + seconds * 1000).toISOString();
  // 3599 seconds round to 60 minutes, which must become "1 h" and not "60 min". An end before the
  // start counts as no end.
  const cases: [string | null, string | undefined][] = [
    [null, undefined],
    [after(-60), undefined],
    [after(30), '< 1 min'],
    [after(90 * 60), '1 h 30 min'],
    [after(120 * 60), '2 h'],
    [after(3599), '1 h'],
  ];
  for (const [end, expected] of cases) expect(formatDuration(start, end)).toBe(expected);
});

test('shortened texts never contain half a character', () => {
  expect(truncateText('a'.repeat(28))).toHaveLength(28);
  expect(truncateText(`${'a'.repeat(25)} b${'c'.repeat(9)}`)).toBe(`${'a'.repeat(25)} b…`);
  // The emoji takes two UTF-16 units, and a cut after four units would keep only its first half.
  // It is dropped whole, so the result is shorter than `max`.
  expect(truncateText('aaa🙂bbb', 5)).toBe('aaa…');
});

test('the preview of a message is one line without Markdown', () => {
  expect(previewText('# Titel\n\n- **Eins**\n  * `zwei`\n> drei | vier')).toBe('Titel Eins zwei drei vier');
  // Underscores in a name, a star between digits, `#12` without a space and a `>` inside a line
  // are not Markdown and have to stay.
  expect(previewText('pegel_nette_2026.csv: **120*80 cm**,\n#12 > 5')).toBe(
    'pegel_nette_2026.csv: 120*80 cm, #12 > 5',
  );
});
