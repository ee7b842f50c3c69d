import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readEnv, writeEnv } from './env-file.ts';

let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'norv-env-'));
  file = join(folder, 'norv.env');
});

afterEach(() => rmSync(folder, { recursive: true }));

const lines = () => readFileSync(file, 'utf8').trimEnd().split('\n').slice(2);

test('a value is read without its quotes, and the last line of a key counts', () => {
  writeFileSync(file, ' A = eins zwei \nB="x"\nC=\'x"\nD=\n# E=1\nf=1\nexport G=1\nA=drei=vier\nH="\n');
  expect(readEnv(file)).toEqual({ A: 'drei=vier', B: 'x', C: '\'x"', D: '', H: '"' });
  expect(readEnv(join(folder, 'missing'))).toEqual({});
});

test('a new value is quoted where another reader would change it, and refused where no quotes help', () => {
  writeEnv(file, {
    PLAIN: 'ws://a:1/b',
    BLANK: 'a b',
    DOLLAR: 'a$b#c',
    BACKSLASH: 'a\\b',
    QUOTE: "it's",
    GONE: undefined,
  });
  expect(lines()).toEqual([
    "BACKSLASH='a\\b'",
    "BLANK='a b'",
    "DOLLAR='a$b#c'",
    'PLAIN=ws://a:1/b',
    'QUOTE="it\'s"',
  ]);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  for (const value of ['a\nB=1', `it's "here"`, 'ends with \\']) {
    expect(() => writeEnv(file, { NEW: value })).toThrow('NEW');
  }
  expect(readEnv(file).QUOTE).toBe("it's");
});

test('a line whose value does not change keeps its text, whatever the value contains', () => {
  const written = ['A=it\'s "here" $x', 'B="a b"', 'C=a\\b'];
  writeFileSync(file, [...written, 'D=1'].join('\n'), { mode: 0o644 });
  writeEnv(file, { ...readEnv(file), D: '2' });
  expect(lines()).toEqual([...written, 'D=2']);
  expect(statSync(file).mode & 0o777).toBe(0o600);
});
