/*
 * Tests the helpers behind the skill card: cutting off the front matter, the order and warnings of
 * the hints, and which items count as installable.
 */
import type { SkillProposalItem } from '@norv/shared/records/skills';
import { expect, test } from 'vitest';
import { isInstallable, skillHints, skillInstructions } from './skill-texts.ts';

test("a skill's instructions are its text without the front matter", () => {
  // The second `---` ends the front matter, and the third belongs to the text and must survive. A
  // greedy pattern would cut up to the last one and leave only "Ende".
  expect(skillInstructions('---\nname: x\n---\n\n## Ablauf\n---\nEnde')).toBe('## Ablauf\n---\nEnde');
  expect(skillInstructions('## Ablauf')).toBe('## Ablauf');
});

test('a skill says who gets a shell through it, unless it was skipped', () => {
  const item: SkillProposalItem = {
    source: 'installed',
    ref: 'skl_1',
    name: 'Formulare',
    description: '',
    agentIds: [],
    givesShell: true,
    visibility: { from: 'private', to: 'team' },
  };
  const paula = [{ name: 'Paula' }];
  // The order is fixed: visibility, shell in everybody's tasks, shell of the skill's own agents.
  // Becoming visible to the team is no warning; the two about shells are, as long as the skill
  // isn't applied.
  expect(skillHints(item, paula, paula).map(({ warn }) => warn)).toEqual([false, true, true]);
  // Once applied, nothing warns any more and the wording changes to the present state. The empty
  // third argument removes the middle hint, so two remain.
  expect(skillHints({ ...item, status: 'applied' }, paula, []).map(({ text, warn }) => [text, warn])).toEqual(
    [
      ['Alle Menschen im Team sehen und nutzen ihn.', false],
      ['Paula hat damit jetzt eine Shell im eigenen Computer', false],
    ],
  );
  expect(skillHints({ ...item, status: 'skipped' }, paula, paula)).toEqual([]);
  expect(isInstallable(item)).toBe(false);
  // Being skipped doesn't rule an item out; of the states, only "applied" does.
  expect(isInstallable({ ...item, source: 'catalog', status: 'skipped' })).toBe(true);
});
