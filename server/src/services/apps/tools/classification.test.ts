/*
 * Pins down how hints, names and catalogue patterns combine into a tool's risk and effect. The
 * tables compute the risk first and pass it on to `effectFor`, because the effect depends on it.
 * Apps with a `stdio` transport are tested separately, since their patterns take precedence over
 * the hints. The last tests cover the matching of patterns, including its running time on very
 * long names.
 */
import { expect, test } from 'vitest';
import type { McpTool } from '../client/index.ts';
import { catalogEffect, effectFor, isUnclearTool, riskFor } from './classification.ts';

/**
 * There is no transport, so the patterns do not overrule the hints on risk. The dot in `a.b` tests
 * that it is matched literally.
 */
const APP = {
  name: 'Beispiel',
  effects: { '*web-fetch': 'money', '*flag*update*': 'production', 'a.b': 'legal' },
} as const;

// A reading hint wins over a destructive one, but a name that deletes wins over `destructiveHint:
// false`. `apify-web-fetch` stays a reading tool by its hint and still gets the effect `money`
// from the catalogue.
test.each<[string, McpTool['annotations'], string, string]>([
  ['delete_all', { readOnlyHint: true, destructiveHint: true }, 'read', 'read'],
  ['list_items', { destructiveHint: true }, 'destructive', 'delete'],
  ['pay_invoice', { destructiveHint: true }, 'destructive', 'money'],
  ['list_items', { readOnlyHint: false }, 'write', 'modify-external'],
  ['delete_item', { readOnlyHint: false, destructiveHint: false }, 'destructive', 'delete'],
  ['generate_image', undefined, 'write', 'modify-external'],
  ['update_item', {}, 'write', 'modify-external'],
  ['apify-web-fetch', { readOnlyHint: true }, 'read', 'money'],
  ['get_flag_update', undefined, 'write', 'production'],
])('%s with the hints %j has the risk %s and the effect %s', (name, annotations, risk, effect) => {
  const found = riskFor(APP, { name, annotations });
  expect([found, effectFor(APP, name, found)]).toEqual([risk, effect]);
});

test.each<[string, McpTool['annotations'], boolean]>([
  ['vorgaenge', undefined, true],
  ['bestellhistorie', undefined, true],
  ['bestellhistorie', { readOnlyHint: true }, false],
  ['pay_invoice', { readOnlyHint: false }, false],
  ['vorgaenge', { readOnlyHint: false }, true],
  ['list_orders', undefined, false],
  ['crm_delete_contact', undefined, false],
  ['flug_buchen', undefined, false],
  ['list_tasks', undefined, false],
  ['create_task', undefined, true],
  ['send_message', undefined, false],
])(
  'whether an own tool %s with the hints %j asks only because of its name: %s',
  (name, annotations, isUnclear) => {
    // The effect is derived as for a listed tool without a manual effect, which is the case
    // `isUnclearTool` expects.
    const effect = effectFor(null, name, riskFor(null, { name, annotations }));
    expect(isUnclearTool(null, { name, effect, annotations })).toBe(isUnclear);
  },
);

test.each<[string, McpTool['annotations'], string, string]>([
  ['post-search', { destructiveHint: true }, 'read', 'read'],
  ['tidy', { readOnlyHint: true }, 'destructive', 'delete'],
  ['run', undefined, 'write', 'money'],
  // A tool of an older version, which the rules no longer name.
  ['list_items', { destructiveHint: true }, 'destructive', 'delete'],
])(
  'for a local app the catalogue decides: %s with the hints %j has the risk %s',
  (name, annotations, risk, effect) => {
    // The transport type `stdio` makes these patterns decisive, so `post-search` reads despite its
    // destructive hint. `list_items` has no pattern and falls back to its hints.
    const effects = { 'post-search': 'read', tidy: 'delete', run: 'money' } as const;
    const local = { name: 'Lokal', effects, transport: { type: 'stdio' } };
    const found = riskFor(local, { name, annotations });
    expect([found, effectFor(local, name, found)]).toEqual([risk, effect]);
  },
);

// A star may match nothing, as in `flagupdate`, but the parts must keep their order, so
// `update_flag` fails. Without a final star, nothing may follow `web-fetch`.
test.each([
  ['WEB-FETCH', 'money'],
  ['web-fetch-more', null],
  ['flagupdate', 'production'],
  ['update_flag', null],
  ['a.b', 'legal'],
  ['axb', null],
])('the catalogue patterns give %s the effect %s', (name, effect) => {
  expect(catalogEffect(APP, name)).toBe(effect);
});

test('the beginning and the end of a pattern cannot match the same characters', () => {
  // The head `ab` ends at position 2, but the tail `bc` would have to start at 3 - 2 = 1. They
  // would share the `b`, so there is no match.
  expect(catalogEffect({ name: '', effects: { 'ab*bc': 'money' } }, 'abc')).toBeNull();
});

test.each(['flag', 'A', 'a_', 'aB', '_'])(
  'a name of 100,000 times "%s" is classified without backtracking',
  (part) => {
    // Measures the processor time in microseconds, so the limit is one second. Waiting for other
    // processes does not count towards it.
    const started = process.cpuUsage();
    riskFor(APP, { name: part.repeat(100_000) });
    expect(process.cpuUsage(started).user).toBeLessThan(1_000_000);
  },
);
