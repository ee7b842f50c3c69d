import { expect, test } from 'vitest';
import { harvestSystem } from './harvest/prompt.ts';
import { importSystem } from './import.ts';
import { CHECK_SYSTEM, retroSystem, SKILL_SYSTEM } from './learning/prompts.ts';

/** Tests run no model. The snapshots show every change of a prompt, so that it is reviewed as a whole. */
test.each([
  ['harvest', harvestSystem('Jonas', null)],
  ['harvest-without-a-name', harvestSystem(null, null)],
  ['harvest-in-a-round', harvestSystem(null, 'Jonas, Mia und Tom')],
  ['check', CHECK_SYSTEM],
  ['retrospective', retroSystem('Jonas')],
  ['skill', SKILL_SYSTEM],
  ['import', importSystem('Jonas')],
  ['import-without-a-name', importSystem(null)],
])('the prompt %s', async (name, text) => {
  await expect(`${text}\n`).toMatchFileSnapshot(`snapshots/${name}.md`);
});
