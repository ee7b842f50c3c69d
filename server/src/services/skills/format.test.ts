/*
 * Pins what a skill's header, file set, hash and folder name may look like, by calling the pure
 * functions of `format.ts` and `safeSkillMd` on strings and plain objects. Tables pair an input
 * with its exact result or its German refusal. The limits on description, file count and total
 * size are tried at the last allowed value and one past it. `safeSkillMd` also meets generated
 * headers, which a YAML parser then reads back. No test shares state with another, so their order
 * does not matter.
 */
import { describe, expect, it, test } from 'vitest';
import { isMap, isScalar } from 'yaml';
import { parseYaml } from '#base/files/front-matter.ts';
import { skillMd } from '../../../../test/fakes/services/skill-repositories.ts';
import { checkFiles, hashOf, skillFrontmatter, skillSlug, trustOf } from './format.ts';
import { safeSkillMd } from './safe-md.ts';

const MIB = 1024 * 1024;

test.each([
  ['---\r\nname: " a "\r\ndescription: b\r\nnorv_name: 7\r\n---\r\nText', { name: 'a', description: 'b' }],
  [`---\nname: a\ndescription: ${'x'.repeat(1024)}\n---`, { name: 'a', description: 'x'.repeat(1024) }],
  [`---\nname: a\ndescription: ${'x'.repeat(1025)}\n---`, '„description“ ist zu lang (max. 1024 Zeichen).'],
  ['Text', 'SKILL.md braucht einen Frontmatter-Block (--- name/description ---).'],
  ['---\n---\n', 'SKILL.md braucht einen Frontmatter-Block (--- name/description ---).'],
  ['--- \nname: a\n---\n', 'SKILL.md braucht einen Frontmatter-Block (--- name/description ---).'],
  ['---\n\n---\n', 'Frontmatter ist leer.'],
  ['---\nnur Text\n---\n', 'Frontmatter ist leer.'],
  ['---\nname: 123\ndescription: b\n---\n', 'Frontmatter: „name“ fehlt.'],
  ['---\nname: a\ndescription: " "\n---\n', 'Frontmatter: „description“ fehlt.'],
  ['---\nname: a: b\n---\n', expect.stringMatching(/^Frontmatter ist kein gültiges YAML: Zeile 2: /)],
  ['---\nname: *x\n---\n', expect.stringMatching(/^Frontmatter ist kein gültiges YAML: /)],
  [`---\nname: a\n${'k'.repeat(16_000)}: b\n---\n`, 'Frontmatter ist zu groß (max. 16000 Zeichen).'],
])('the front matter of %j', (text, expected) => {
  const result = skillFrontmatter(text);
  expect(result.ok ? result.header : result.error).toEqual(expected);
});

// The length is checked before the YAML is parsed, so these several hundred thousand characters
// never reach the parser. The time limit fails if that order is reversed and parsing becomes slow.
test('a header with very many keys is refused at once', () => {
  const keys = Array.from({ length: 60_000 }, (_, i) => `k${i}: x`).join('\n');
  const start = performance.now();
  expect(skillFrontmatter(`---\nname: a\ndescription: b\n${keys}\n---\n`)).toMatchObject({ ok: false });
  expect(performance.now() - start).toBeLessThan(200);
});

describe('checkFiles', () => {
  const MD = { path: 'SKILL.md', content: 'x' };
  // Empty contents let a test raise the number of files without adding bytes.
  const many = (count: number) => Array.from({ length: count }, (_, i) => ({ path: `f${i}`, content: '' }));

  // Paths are normalised before they are checked, so `a\..\b` is reported as `a/../b`, and
  // `/SKILL.md` collides with `SKILL.md`. An entry that is not an object is read as one with an
  // empty path. A `SKILL.md` in base64 counts as missing, as does one in lower case. In the last
  // row the one byte of `SKILL.md` takes the total past 10 MiB.
  it.each([
    [[], '400 Keine Dateien'],
    [{}, '400 Keine Dateien'],
    [[MD, ...many(200)], '413 Zu viele Dateien (max. 200).'],
    [[MD, { path: 'a//b' }], '400 Ungültiger Dateipfad: a//b'],
    [[MD, { path: 'a/' }], '400 Ungültiger Dateipfad: a/'],
    [[MD, { path: './a' }], '400 Ungültiger Dateipfad: ./a'],
    [[MD, { path: 'a\\..\\b' }], '400 Ungültiger Dateipfad: a/../b'],
    [[MD, null], '400 Ungültiger Dateipfad: (leer)'],
    [[MD, { path: '/SKILL.md' }], '400 Datei doppelt: SKILL.md'],
    [[{ ...MD, encoding: 'base64' }], '400 SKILL.md fehlt.'],
    [[{ path: 'skill.md', content: 'x' }], '400 SKILL.md fehlt.'],
    [[MD, { path: 'a', content: 'x'.repeat(10 * MIB) }], '413 Skill ist zu groß (max. 10 MB).'],
  ])('refuses %#: %s', (files, expected) => {
    // Stays empty if nothing is thrown, so an accepted file set fails the comparison too.
    let refusal = '';
    try {
      checkFiles(files);
    } catch (error) {
      refusal = `${(error as { status: number }).status} ${(error as Error).message}`;
    }
    expect(refusal).toBe(expected);
  });

  // Both limits are met exactly: 2 + 198 = 200 files, and 1 + (10 MiB - 1) bytes. An unknown
  // encoding falls back to `utf8`, and `executable` is stored only when truthy, so 0 leaves no
  // key.
  it('normalises paths and flags, and accepts exactly the largest set', () => {
    const files = [
      { path: '/SKILL.md', content: 'x', executable: 0 },
      { path: 'a\\b.sh', content: 'x'.repeat(10 * MIB - 1), encoding: 'utf16', executable: 'yes' },
      ...many(198),
    ];
    expect(checkFiles(files).slice(0, 2)).toEqual([
      { path: 'SKILL.md', content: 'x', encoding: 'utf8' },
      { path: 'a/b.sh', content: files[1]?.content, encoding: 'utf8', executable: true },
    ]);
  });
});

// `.sh` alone is a file name without an extension, so it does not count as a script. Extensions
// are compared in lower case, which makes `RUN.PY` one.
test.each([
  [[], 'markdown_only'],
  [['README.md'], 'files'],
  [['.sh'], 'files'],
  [['tools/RUN.PY'], 'scripts'],
])('a skill with the further files %j is %s', (paths, trust) => {
  expect(trustOf(['SKILL.md', ...paths].map((path) => ({ path })))).toBe(trust);
});

// The input is unsorted on purpose. `localeCompare` puts `SKILL.md` after `b.sh`, whereas a
// comparison by code units would put the capital first and change the hash. The encoding does not
// enter the hash.
test('the hash of a file set stays the same, because databases hold it', () => {
  const files = [
    { path: 'b.sh', content: 'eA==', encoding: 'base64', executable: true },
    { path: 'SKILL.md', content: 'Größe', encoding: 'utf8' },
    { path: 'a.md', content: 'x', encoding: 'utf8' },
  ] as const;
  // The first digits of: printf '%s' '[["a.md","x",false],["b.sh","eA==",true],["SKILL.md","Größe",false]]' | sha256sum
  expect(hashOf(files)).toBe('e2eef919e327b0d3');
});

// Accents fall away through NFKD, but `ß` has no decomposition and needs its own replacement.
// Outer hyphens are stripped before the cut to 64 characters, so 63 letters and a hyphen keep that
// hyphen.
test.each([
  ['Geschäftsmails auf Deutsch', 'geschaftsmails-auf-deutsch'],
  ['Angebot & Rechnung (Kleinunternehmer)', 'angebot-rechnung-kleinunternehmer'],
  ['Maß', 'mass'],
  ['  ', 'skill'],
  [`${'a'.repeat(63)} bcdefg`, `${'a'.repeat(63)}-`],
])('%j becomes the folder %s', (name, slug) => {
  expect(skillSlug(name)).toBe(slug);
});

describe('safeSkillMd', () => {
  // A dropped key takes its nested lines along, even list items that are not indented, and a kept
  // key keeps its continuation lines. Line breaks become `\n` in the header but stay as they are
  // in the body. A header that is never closed gets a closing line.
  it.each([
    ['Text ohne Kopf', 'Text ohne Kopf'],
    [
      '\uFEFF---\r\n"name": a\r\nallowed-tools:\r\n  - Read\r\n- Bash\r\ndescription: b\r\n  c\r\n---  \r\nZeile\r\n',
      '---\n"name": a\ndescription: b\n  c\n---\nZeile\r\n',
    ],
    ['---\nname: a\n{hooks: x}\n\u00a0hooks: x\nhooks: y', '---\nname: a\n---\n'],
    ['---\nname: a\rhooks: x\u0085hooks: y\n---\nText', '---\nname: a\n---\nText'],
    ["---\nname: 'a'\n  hooks: x\n---\nText", '---\n\n---\nText'],
  ])('filters %j', (text, expected) => {
    expect(safeSkillMd(text)).toBe(expected);
    // Filtering a filtered text must change nothing.
    expect(safeSkillMd(expected)).toBe(expected);
  });

  it('removes all other keys, however the header is written', () => {
    // Of the keys generated below, just these may survive; `hooks`, `allowed-tools` and `<<` must
    // not.
    const safe = new Set(['name', 'version', 'metadata']);
    const parts = {
      indents: ['', '', ' ', '\t', '- ', '\u00a0', '? '],
      keys: ['name', '"version"', "'metadata'", 'hooks', '"hooks"', 'allowed-tools', '&a name', '<<', ''],
      colons: [':', ' :', ''],
      values: [
        '',
        ' x',
        ' "x',
        ' x"',
        " 'x",
        " y'",
        ' [a',
        ' b]',
        ' {a: b',
        ' }',
        ' |',
        ' |2',
        ' *a',
        ' #c',
        'x',
      ],
      breaks: ['\n', '\n', '\r', '\r\n', '\u0085', '\u2028'],
    };
    // A fixed seed gives the same texts in each run, so a failure can be repeated. From 7 the
    // first state is 1282168116, about 0.597 of the range, which picks index 4 of the seven
    // indents: `- `.
    let state = 7;
    const pick = (values: string[]) => {
      state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
      return values[Math.floor((state / 2_147_483_648) * values.length)] ?? '';
    };
    for (let round = 0; round < 20_000; round++) {
      // Texts have one to five header lines, and one kind of line break joins all lines of a text.
      const lines = Array.from({ length: 1 + (round % 5) }, () =>
        [parts.indents, parts.keys, parts.colons, parts.values].map(pick).join(''),
      );
      const text = `---\n${lines.join(pick(parts.breaks))}\n---\nText`;
      const filtered = safeSkillMd(text);
      expect(safeSkillMd(filtered), JSON.stringify(text)).toBe(filtered);
      // The slice starts after the four characters of `---\n`. With an empty header it is empty,
      // and the document then has no map and no keys.
      const { contents } = parseYaml(filtered.slice(4, filtered.indexOf('\n---\n')), { prettyErrors: false });
      // A key that is not a scalar is kept as its node instead of being skipped, so it still faces
      // the check.
      const keys = isMap(contents) ? contents.items.map(({ key }) => (isScalar(key) ? key.value : key)) : [];
      expect(
        keys.filter((key) => !safe.has(String(key))),
        JSON.stringify(text),
      ).toEqual([]);
    }
  });

  // Guards against filtering too much: `license` and the nested `metadata` must come back
  // character for character.
  it('keeps the whole header of an ordinary skill', () => {
    const text = skillMd('pdf', 'license: MIT\nmetadata:\n  author: Mia\n');
    expect(safeSkillMd(text)).toBe(text);
  });
});
