/*
 * Checks how level, offered tools and features decide what agents get. It runs against the real
 * table, so adding or removing a tool changes the expected counts.
 */
import { expect, test } from 'vitest';
import { SELECTABLE_LEVELS } from './settings.ts';
import { toolsForLevel } from './tools.ts';

/**
 * Uses the highest level, so that only a wrong name can make it throw.
 */
function tool(name: string, ...features: string[]) {
  const [found] = toolsForLevel('full', { available: [name], features });
  if (!found) throw new Error(`no tool ${name}`);
  return found;
}

test('the tools are limited by the level and by what the helper offers', () => {
  // The counts add up: 4 tools for seeing, 8 more for operating, 2 more for full.
  expect(SELECTABLE_LEVELS.map((level) => toolsForLevel(level).length)).toEqual([0, 4, 12, 14]);
  expect(toolsForLevel('full', { available: [] })).toEqual([]);
});

test('features choose texts and schemas, and only in background mode', () => {
  expect(tool('open_app', 'relaunch').description).toContain('oder holt sie nach vorn');
  expect(tool('open_app', 'background').description).toContain('tut es nichts');
  expect(tool('open_app', 'background', 'relaunch').description).toContain('Chromium');
  expect(tool('click', 'background').inputSchema.required).toBeUndefined();
  // Without "background", the feature "session" has no effect.
  expect(tool('type', 'session')).toEqual(tool('type'));
  const type = tool('type', 'background', 'session');
  expect(Object.keys(type.inputSchema.properties)).toEqual(['text', 'app', 'x', 'y']);
  expect(type.description).toBe(`${tool('type', 'background').description} ${type.session?.note}`);
});

test('definitions are deep copies, and their texts fit the limit of the harnesses', () => {
  // With a shallow copy, the 1 would end up in `POINT` and so in every coordinate.
  Object.assign(tool('click').inputSchema.properties.x ?? {}, { maximum: 1 });
  expect(tool('click').inputSchema.properties.x?.maximum).toBe(100_000);
  for (const features of [[], ['background'], ['background', 'relaunch', 'session']]) {
    for (const { description } of toolsForLevel('full', { features }))
      expect(description.length).toBeLessThan(2048);
  }
});
