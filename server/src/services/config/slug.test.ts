/*
 * Checks how names become slugs, and how `freeSlug` numbers a taken one, using a real folder and a
 * test store.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testAgent, testStore } from '#db/store/testing.ts';
import { freeSlug, slugify } from './slug.ts';

// Nothing usable remains of the third name, so the fallback applies.
test.each([
  ['Ärger & Co.', 'aerger-co'],
  ['Élodie ß', 'elodie-ss'],
  ['！？ 👩‍👧', 'agent'],
  ['x'.repeat(50), 'x'.repeat(40)],
])('the folder of %s is %s', (name, slug) => {
  expect(slugify(name)).toBe(slug);
});

test('a folder name is free when neither a folder nor another agent has it', () => {
  const agents = mkdtempSync(join(tmpdir(), 'norv-slug-'));
  onTestFinished(() => rmSync(agents, { recursive: true }));
  mkdirSync(join(agents, 'ida'));
  const store = testStore();
  const { agent } = testAgent(store, { slug: 'ida-2' });
  // `ida` exists as a folder and `ida-2` belongs to the agent.
  expect(freeSlug(store, agents, 'Ida')).toBe('ida-3');
  // An agent's own slug does not block it.
  expect(freeSlug(store, agents, 'Ida', agent.id)).toBe('ida-2');
  store.archiveAgent(agent.id);
  expect(freeSlug(store, agents, 'Ida')).toBe('ida-2');
});
