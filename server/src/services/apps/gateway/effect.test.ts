import { expect, test } from 'vitest';
import { callEffect } from './effect.ts';

const CHANGE = { risk: 'write', effect: 'modify-external' } as const;
const READ = { risk: 'read', effect: 'read' } as const;

test.each([
  [CHANGE, { archived: true }, 'delete'],
  [CHANGE, { in_trash: 'true' }, 'delete'],
  [CHANGE, { in_trash: false, archived: 'false' }, 'modify-external'],
  [{ risk: 'write', effect: 'money' } as const, { archived: true }, 'money'],
  [READ, { in_trash: true }, 'read'],
  [READ, { pipeline: [{ $match: {} }, { $merge: 'kunden' }] }, 'production'],
])('a call of a tool with %j and the input %j counts as %s', (tool, input, effect) => {
  expect(callEffect(tool, input)).toBe(effect);
});
