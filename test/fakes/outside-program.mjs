#!/usr/bin/env node
/**
 * Stands in for an outside program in a box of `test/cli/box.ts`, and is linked under its name. It logs the call, and
 * answers as the first matching row of the answers says. Without one it succeeds and prints nothing.
 */
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

const [, self = '', ...args] = process.argv;
const folder = dirname(dirname(self));
const call = [basename(self), ...args].join(' ');
appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify({ call, env: process.env })}\n`);

const file = join(folder, 'answers.json');
/** @type {import('../cli/box.ts').Answer[]} */
const answers = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : [];
const calls = readFileSync(join(folder, 'calls.jsonl'), 'utf8')
  .split('\n')
  .filter(Boolean)
  .map((line) => JSON.parse(line).call);
const answer = answers.find(({ call: pattern, from = 1 }) => {
  const matches = new RegExp(pattern);
  return matches.test(call) && calls.filter((earlier) => matches.test(earlier)).length >= from;
});
process.stdout.write(answer?.out ?? '');
process.stderr.write(answer?.err ?? '');
process.exitCode = answer?.code ?? 0;
