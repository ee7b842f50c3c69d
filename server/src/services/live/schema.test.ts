/*
 * Checks how the schema that an agent writes becomes the stored form, and which stored texts must
 * stay the same. The first tests send raw input through `normalizeSchema`, once for the cleaned
 * result and then for one refusal per table row. The later ones pass normalized schemas to
 * `carryWritable`, and fixed sources to `sourceConfig` and `appHash`. The small builders in
 * between make input that is valid except for the part under test, so that the expected message
 * comes from that part.
 */
import type { LiveAppSource } from '@norv/shared/records/live';
import { expect, test } from 'vitest';
import { appHash, carryWritable, normalizeSchema, sourceConfig } from './schema.ts';

/**
 * Knows only the exact text "Ada", so the owner " Ada " below resolves only if it is trimmed
 * first.
 */
const resolve = (reference: string) => (reference === 'Ada' ? 'agt_ada' : null);
/**
 * Has the long tool name and its input as JSON text, the two forms that are rewritten when the
 * source is read.
 */
const APP = { kind: 'app', tool: 'mcp__apps__gmail__search_mail', input: '{"b":1,"a":2}' };

test('keeps the known fields in their normal form, and drops all others', () => {
  // Unusable values are dropped without an error: `every` 59 is below the minimum of 60, `wake` 1
  // is not `true`, and an empty `agent` counts as none. For `mails`, the undefined `every` falls
  // back to the one in the source, where 300.4 passes the minimum of 300 and is rounded to 300.
  // The long instruction has 1001 characters but is trimmed to the permitted 1000 before it is
  // measured. A schedule wins over a dataset, so "nichts" is never looked up.
  const schema = normalizeSchema(
    {
      extra: 1,
      datasets: {
        constructor: {
          description: '  Karten  ',
          writable: null,
          wake: 1,
          every: 59,
          owner: ' Ada ',
          color: 'red',
        },
        mails: { source: { ...APP, pick: ' items ', every: 300.4 }, every: undefined },
        agents: { source: { kind: 'norv', what: 'agents' }, every: 60 },
      },
      actions: { go: { instruction: ' Los ', confirm: true, agent: '' } },
      triggers: {
        many: {
          when: { dataset: 'constructor', op: '>', value: '10', path: ' open ' },
          instruction: `${'x'.repeat(1000)} `,
        },
        daily: { when: { schedule: ' täglich 07:00 ', dataset: 'nichts' }, instruction: 'Lies' },
      },
    },
    resolve,
  );
  // The value "10" stays a string, because a numeric text is enough for a comparison with ">".
  expect(schema).toEqual({
    datasets: {
      constructor: { description: 'Karten', owner: 'agt_ada' },
      mails: {
        every: 300,
        source: { kind: 'app', tool: 'gmail__search_mail', input: { b: 1, a: 2 }, pick: 'items' },
      },
      agents: { source: { kind: 'norv', what: 'agents' } },
    },
    actions: { go: { instruction: 'Los', confirm: true } },
    triggers: {
      many: {
        when: { dataset: 'constructor', op: '>', path: 'open', value: '10' },
        instruction: 'x'.repeat(1000),
      },
      daily: { when: { schedule: 'täglich 07:00' }, instruction: 'Lies' },
    },
  });
});

const dataset = (entry: object) => ({ datasets: { a: entry } });
/**
 * Offers one plain dataset and one with a norv source, since `changed` is refused only for the
 * latter.
 */
const trigger = (when: object) => ({
  datasets: { a: {}, own: { source: { kind: 'norv', what: 'tasks' } } },
  triggers: { t: { when, instruction: 'x' } },
});
/**
 * Makes 21 entries, one more than the limit of 20. The names n0 to n20 are valid, so the refusal
 * comes from the count.
 */
const many = (entry: object) => Object.fromEntries(Array.from({ length: 21 }, (_, i) => [`n${i}`, entry]));

// Several rows sit just past a limit. The name of "a" and 40 times "b" has 41 characters, where 40
// are allowed. A value of 499 letters exceeds 500 because its JSON text is measured, which
// includes two quotes. `JSON.parse` is needed for "__proto__", since an object literal would set
// the prototype instead of creating a key. The rows with "constructor" make sure that inherited
// properties do not count as entries.
test.each<[unknown, string]>([
  [[], 'schema.datasets ist leer'],
  [{ datasets: many({}) }, 'Höchstens 20 Datensätze'],
  [{ datasets: { Neu: {} } }, 'Datensatz-Name „Neu“ ungültig'],
  [{ datasets: { [`a${'b'.repeat(40)}`]: {} } }, 'ungültig'],
  [JSON.parse('{"datasets":{"__proto__":{}}}'), 'Datensatz-Name „__proto__“ ungültig'],
  [dataset({ writable: 'all' }), 'writable von „a“ ist "user" oder "agent"'],
  [dataset({ owner: 'Bo' }), 'owner von „a“: einen Agenten „Bo“ gibt es nicht.'],
  [dataset({ source: { kind: 'norv', what: 'constructor' } }), 'bisher nur {"kind":"norv"'],
  [dataset({ source: { ...APP, tool: 'a b' } }), 'tool ist der Name eines Werkzeugs'],
  [dataset({ source: { ...APP, input: '{' } }), 'input ist kein gültiges JSON'],
  [dataset({ source: { ...APP, input: [] } }), 'input ist ein Objekt'],
  [dataset({ source: { ...APP, input: { a: 'x'.repeat(4000) } } }), 'input ist zu groß'],
  [dataset({ source: { ...APP, pick: 'a b' } }), 'pick ist ein Punktpfad'],
  [dataset({ source: APP, every: 299 }), 'eine App-Quelle fragt höchstens alle 300 Sekunden ab'],
  [dataset({ source: APP, every: '600' }), 'eine App-Quelle fragt höchstens'],
  [dataset({ source: APP, writable: 'user' }), 'kommt aus einer Quelle'],
  [{ ...dataset({}), actions: many({ instruction: 'x' }) }, 'Höchstens 20 Aktionen'],
  [{ ...dataset({}), actions: { a: { instruction: ' ' } } }, 'Aktion „a“ braucht instruction'],
  [
    { ...dataset({}), actions: { a: { instruction: 'x'.repeat(1001) } } },
    'Aktion „a“: instruction ist zu lang',
  ],
  [trigger({ schedule: 'alle 5min' }), 'Zeitplan „alle 5min“ nicht verstanden'],
  [trigger({ schedule: 'aus' }), 'nicht verstanden'],
  [trigger({ dataset: 'constructor', changed: true }), 'muss ein Datensatz aus dem Schema sein'],
  [trigger({ dataset: 'own', changed: true }), 'kommt aus einer Norvd-Quelle'],
  [trigger({ dataset: 'a', op: 'contains' }), 'when.op contains braucht value'],
  [trigger({ dataset: 'a', op: '>', value: '' }), 'braucht eine Zahl'],
  [trigger({ dataset: 'a', op: '==', value: 'x'.repeat(499) }), 'zu groß (max. 500 Zeichen)'],
  [trigger({ dataset: 'a', op: 'like' }), 'when.op ist einer von > >= < <= == != contains empty notEmpty'],
])('refuses %o', (schema, message) => {
  // A string given to `toThrow` needs to be only a part of the message, so the table holds short
  // excerpts.
  expect(() => normalizeSchema(schema, resolve)).toThrow(message);
});

test('a revised schema keeps the datasets writable for people unless it says otherwise', () => {
  const previous = { datasets: { a: { writable: 'user' }, b: { writable: 'user' }, c: {} } } as const;
  const schema = normalizeSchema({ datasets: { a: {}, b: { writable: 'agent' }, c: {} } });
  // The call also changes `schema`, which the next line checks. Dataset `b` keeps its explicit
  // "agent", and `c` was not writable before.
  expect(carryWritable(schema, previous)).toEqual(['a']);
  expect(schema.datasets).toEqual({ a: { writable: 'user' }, b: { writable: 'agent' }, c: {} });
  // The previous schema may already have the new name of a renamed dataset.
  for (const renamedFrom of ['a', 'earlier']) {
    // With "a", the setting is found under the former name. "earlier" is not in `previous`, so it
    // is found under the present name `b`.
    const renamed = normalizeSchema({ datasets: { b: { renamedFrom } } });
    expect(carryWritable(renamed, previous)).toEqual(['b']);
  }
});

test('the stored forms of sources and fingerprints do not change', () => {
  // The input has `b` before `a` on purpose, to show that the order of keys does not reach the
  // stored text.
  const source: LiveAppSource = { kind: 'app', tool: 'gmail__search', input: { b: 1, a: 2 } };
  expect(sourceConfig({ kind: 'norv', what: 'tasks' })).toBe('{"what":"tasks"}');
  // A missing `pick` is written as null. The interval is not part of this text, but it does go
  // into the fingerprint below.
  expect(sourceConfig(source)).toBe('{"input":{"a":2,"b":1},"pick":null,"tool":"gmail__search"}');
  // The first 16 digits of the SHA-256 of ["con_1","search","gmail__search",{"a":2,"b":1},null,600,3].
  expect(appHash({ connectionId: 'con_1', toolId: 'search' }, source, 600, 3)).toBe('59e0c20c7a4a1965');
});
