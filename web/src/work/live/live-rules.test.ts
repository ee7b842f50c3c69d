/*
 * Pins down the pure rules behind the live page's controls: reading and writing condition values,
 * choosing datasets for rules, finding a mentioned agent, judging freshness, wording state lines
 * and masking addresses. The tests render nothing and call the functions directly with small
 * literal records. Those that depend on time pass in one fixed moment, so that ages don't vary
 * with the clock.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { LiveDataset, LiveTriggerOp } from '@norv/shared/records/live';
import { expect, test } from 'vitest';
import { overallFreshness } from './freshness.ts';
import { parseInstructionMention } from './instruction-mention.ts';
import { maskSecretUrl } from './menu/secret-url.ts';
import { conditionValueText, parseConditionValue } from './menu/triggers/condition-value.ts';
import { datasetRuleWhen, offeredDatasets } from './menu/triggers/dataset-rule.ts';
import { pushRuleStateText, sourceStateText, triggerStateText } from './state-texts.ts';

const NOW = Date.parse('2031-01-22T12:00:00Z');
/**
 * Gives the UTC text form in which the records hold their times: one minute ago is 11:59 on the
 * same day.
 */
const minutesAgo = (minutes: number) => new Date(NOW - minutes * 60_000).toISOString();

test('values of conditions are parsed as German numbers for numeric operators, and else as JSON or text', () => {
  // For numeric operators a dot before three digits groups thousands, so "10.000" is 10000, but
  // "0.125" stays a fraction because no group starts with a lone zero. Input that isn't wholly a
  // number, or is too large to be finite like "9e999", gives undefined. With "==", "1,5" isn't
  // JSON and therefore stays text, while quotes keep "10" from becoming a number.
  const cases: [LiveTriggerOp, string, unknown][] = [
    ['>', '10.000', 10_000],
    ['>=', '1.234.567,8', 1_234_567.8],
    ['<', '1,234', 1.234],
    ['<=', '-1,5', -1.5],
    ['>', '2.5', 2.5],
    ['>', '0.125', 0.125],
    ['>', '', undefined],
    ['>', '12 €', undefined],
    ['>', '1,5.2', undefined],
    ['>', '9e999', undefined],
    ['==', '1,5', '1,5'],
    ['==', '10', 10],
    ['==', '"10"', '10'],
    ['contains', ' abc ', 'abc'],
  ];
  // The message names the operator and the input, because the loop stops at the first case that
  // fails.
  for (const [op, text, value] of cases)
    expect(parseConditionValue(text, op), `${op} ${text}`).toEqual(value);
});

// Both functions have to agree on one notation. The number 1.234 must not be shown as "1.234" for
// "<", since reading that back would give 1234, and the text "10" needs quotes under "==" to stay
// text.
test('opening and saving a rule keeps its stored value', () => {
  const cases: [LiveTriggerOp, unknown][] = [
    ['<', 1.234],
    ['>', 1234],
    ['>', 0.125],
    ['>', 1e-7],
    ['==', '10'],
    ['==', 'abc'],
    ['!=', { a: [1] }],
    ['==', ''],
  ];
  for (const [op, value] of cases) {
    expect(parseConditionValue(conditionValueText(value, op), op), `${op} ${value}`).toEqual(value);
  }
  // The daemon reads "1.234" as a fraction, not as a thousand.
  expect(parseConditionValue(conditionValueText('1.234', '<'), '<')).toBe(1.234);
});

test('each kind of rule offers only suitable datasets', () => {
  // One dataset of each kind: "a" has neither a source nor an interval, "team" has a built-in
  // source, and "b" has an interval.
  const schema = {
    datasets: { a: {}, team: { source: { kind: 'norv', what: 'agents' } as const }, b: { every: 60 } },
  };
  expect(offeredDatasets('changed', schema)).toEqual(['a', 'b']);
  expect(offeredDatasets('red', schema)).toEqual(['team', 'b']);
  // The form keeps leftovers from other kinds of rule. "changed" can't use "team" and falls back
  // to the first offered dataset, "a". The condition drops the blank path, and also the value "7",
  // which "empty" doesn't need. With no suitable dataset there is no rule at all.
  const form = { dataset: 'team', path: ' ', op: 'empty', value: '7' } as const;
  expect(datasetRuleWhen('changed', form, schema)).toEqual({ dataset: 'a', changed: true });
  expect(datasetRuleWhen('condition', form, schema)).toEqual({ dataset: 'team', op: 'empty' });
  expect(datasetRuleWhen('red', form, { datasets: { a: {} } })).toBeNull();
});

test('a mention at the start of an instruction matches the longest agent name', () => {
  const members = ['Zähler', 'Zähler Nord'].map((name) => ({
    ...({ agentId: name, role: 'contributor', via: 'invited' } as const),
    agent: { id: name, name } as Agent,
  }));
  const read = (text: string) => parseInstructionMention(text, members);
  expect(read('Zahlen @Zähler')).toBeNull();
  expect(read('@zähler nord Zahlen prüfen')).toEqual({ agentId: 'Zähler Nord', text: 'Zahlen prüfen' });
  expect(read('@Zähler')).toEqual({ agentId: 'Zähler', text: '' });
  expect(read('@Zählerwerk weiter')).toEqual({ unknownName: 'Zählerwerk' });
});

test('datasets become overdue with time, except for the daemon’s own figures', () => {
  // The second spread wins, so a case can replace any default, such as the freshness or the update
  // time.
  const dataset = (name: string, age: number, more: Partial<LiveDataset> = {}): LiveDataset => ({
    ...{
      name,
      value: null,
      rev: 1,
      origin: 'agent',
      actor: null,
      freshness: 'fresh',
      updated: minutesAgo(age),
    },
    ...more,
  });
  // Both expect an update every 60 seconds. At nine minutes "team" would be long overdue if its
  // source didn't exempt it, while "a" is still fresh after one minute and overdue after three.
  const schema = {
    datasets: { a: { every: 60 }, team: { every: 60, source: { kind: 'norv', what: 'agents' } as const } },
  };
  // A later check counts like an update, so "a" is fresh again although its value is three minutes
  // old. An error in one dataset outranks another that is overdue.
  const state = (...datasets: LiveDataset[]) => overallFreshness(datasets, schema, NOW);
  expect(state(dataset('a', 1), dataset('team', 9))).toEqual({ freshness: 'fresh', newest: minutesAgo(1) });
  expect(state(dataset('a', 3)).freshness).toBe('overdue');
  expect(state(dataset('a', 3, { checked: minutesAgo(1) })).freshness).toBe('fresh');
  expect(state(dataset('a', 3), dataset('x', 0, { freshness: 'error' })).freshness).toBe('error');
  expect(state(dataset('a', 0, { updated: '', freshness: 'empty' }))).toEqual({
    freshness: 'empty',
    newest: null,
  });
});

test('the state line of a rule shows the most important state', () => {
  const trigger = {
    needsApproval: false,
    paused: false,
    lastFired: minutesAgo(5),
    lastSkipped: minutesAgo(2),
  };
  const rule = { lastFired: minutesAgo(5), lastSkipped: minutesAgo(2), today: 20, maxPerDay: 20 };
  // Each trigger line takes away the reason that won before: a problem beats a missing approval,
  // which beats a pause, and then the later of skipping and firing decides. The push rule names
  // its cap because 20 of 20 are used up. For a source, a changed page beats the paused state.
  const lines = [
    triggerStateText({ ...trigger, needsApproval: true, problem: 'Datensatz „a“ fehlt' }, NOW),
    triggerStateText({ ...trigger, needsApproval: true }, NOW),
    triggerStateText({ ...trigger, paused: true }, NOW),
    triggerStateText(trigger, NOW),
    triggerStateText({ ...trigger, lastSkipped: minutesAgo(9) }, NOW),
    pushRuleStateText(rule, NOW),
    sourceStateText({ state: 'paused', pageChanged: { version: 3, by: 'Ada' }, lastRun: null }, NOW),
    sourceStateText({ state: 'error', lastRun: minutesAgo(2) }, NOW),
  ];
  expect(lines).toEqual([
    'Datensatz „a“ fehlt',
    'wartet auf Freigabe',
    'pausiert — was inzwischen kommt, holt er nicht nach',
    'ausgesetzt vor 2 min',
    'zuletzt vor 5 min',
    'ausgesetzt vor 2 min (Deckel) · heute 20/20',
    'Seite geändert (v3 von Ada)',
    'abgerufen vor 2 min',
  ]);
});

test('a secret address is shown without its key', () => {
  // The last part of the path is the key, also with a slash behind it. Host, port and the rest of
  // the path stay readable, and the scheme is dropped.
  expect(maskSecretUrl('https://norvd.example:8443/hook/art_1/geheim/')).toBe(
    'norvd.example:8443/hook/art_1/••••',
  );
  // Text that isn't an address is masked completely, because no part of it is known to be
  // harmless.
  expect(maskSecretUrl('geheim')).toBe('••••');
});
