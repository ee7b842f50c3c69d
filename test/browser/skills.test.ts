/** The CEO's card for skills, from the proposal to the installed skill. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Skill } from '@norv/shared/records/skills';
import { expect, onTestFinished, test } from 'vitest';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { createSkillRepositories, skillMd } from '../fakes/services/skill-repositories.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { openPage, startWithPage } from './support/page.ts';

// The same chat gets two proposals. The first is accepted as shown, while in the second one
// repository changes between the display of the card and the click.
test('skills that the CEO proposes are installed with a click, but only as they were shown', async () => {
  const repositories = createSkillRepositories();
  onTestFinished(() => repositories.remove());
  // Both skills carry a script beside their SKILL.md, which is why pdf is later expected with the
  // trust 'scripts' and the catalog skill with 'markdown_only'.
  for (const name of ['pdf', 'docx']) {
    repositories.push('acme/skills', {
      [`skills/${name}/SKILL.md`]: skillMd(name),
      [`skills/${name}/run.sh`]: 'ls',
    });
  }
  repositories.push('acme/moving', { 'SKILL.md': skillMd('moving') });
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, ...repositories.env } });
  const ask = async <T>(method: string, path: string, body?: unknown) =>
    (await daemon.api<T>(method, path, body)).body;
  const { agent } = await ask<{ agent: Agent }>('POST', '/api/agents', {
    name: 'Paula',
    role: 'Schreibt',
    level: 'L1',
  });
  const chat = await ask<Chat>('POST', '/api/ceo/chats');
  // A proposal travels as the text of an ordinary chat message that holds a propose_skills step.
  // It names the agent as 'Paula', and the library must later list her id instead.
  const propose = (...refs: string[]) => {
    const items = refs.map((ref) => ({ ref, agents: ['Paula'] }));
    const text = ownToolStep('propose_skills', { items, rationale: 'Für eure Angebote.' });
    return ask('POST', `/api/chats/${chat.id}/messages`, { text });
  };

  await propose('catalog:angebot-kleinunternehmer', 'acme/skills/pdf');
  const page = await openPage(`${daemon.url}/#/chats/${chat.id}`);
  await page.getByRole('button', { name: 'Übernehmen' }).click();
  // The library may be read only after the card reports success, otherwise the request could
  // overtake the installation.
  await page.getByText('eingerichtet', { exact: true }).first().waitFor();
  const { library } = await ask<{ library: Skill[] }>('GET', '/api/skills');
  expect(library.map(({ slug, agents, trust }) => [slug, agents, trust])).toEqual([
    ['angebot-kleinunternehmer', [agent.id], 'markdown_only'],
    ['pdf', [agent.id], 'scripts'],
  ]);

  await propose('acme/skills/docx', 'acme/moving/moving');
  const apply = page.getByRole('button', { name: 'Übernehmen' });
  // The card has to be on screen before the push below. Only then does the click accept a state
  // that differs from the one shown.
  await apply.waitFor();
  repositories.push('acme/moving', { 'SKILL.md': skillMd('moving', '', 'Ganz anders') });
  await apply.click();
  await page.getByText(/hat sich seit dem Vorschlag geändert \(neuer Stand\)/).waitFor();
  const after = await ask<{ library: Skill[] }>('GET', '/api/skills');
  // Only the changed skill is checked here; what becomes of docx is left open.
  expect(after.library.map(({ slug }) => slug)).not.toContain('moving');
});
