/*
 * Checks the small text and list helpers of the profile with a table of results and expected
 * values, including empty input and a zero total.
 */
import { expect, test } from 'vitest';
import {
  connectorSuggestions,
  factsLength,
  formatOfTotal,
  heartbeatSchedule,
  profileBackLabel,
} from './profile.ts';

test('the values of the profile fields are formatted and parsed correctly', () => {
  // The suggestions in their own order. "gmail" removes "Gmail" despite its case, which leaves
  // `slice(1)`, and "Slack" removes nothing.
  const all = ['Gmail', 'Google Calendar', 'Google Drive', 'Notion', 'Linear', 'Atlassian', 'HubSpot'];
  const cases: [unknown, unknown][] = [
    [profileBackLabel(undefined), 'Alle Agenten'],
    [profileBackLabel({ section: 'kiosk' }), 'Zurück'],
    [heartbeatSchedule('  '), 'off'],
    [heartbeatSchedule(' stündlich '), 'stündlich'],
    [factsLength(`<!--${'x'.repeat(4100)}\n-->\n${'y'.repeat(100)}\n`), 100],
    [connectorSuggestions(['gmail', 'Slack']), all.slice(1)],
    [connectorSuggestions(all), all],
    [formatOfTotal(3, 5), '3 von 5'],
    [formatOfTotal(0, 0), '–'],
  ];
  for (const [value, expected] of cases) expect(value).toEqual(expected);
});
