/** A project that an agent proposes, from the card to the work in its new chat. */

import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import { expect, test } from 'vitest';
import { commits } from '../../server/src/services/projects/testing.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { openPage, startWithPage } from './support/page.ts';

// Covers the whole way of a proposal: an agent's tool call becomes a card, the person edits the
// name, and the kickoff text starts work in another chat.
test('a proposed project is made under the name that the person gives it, and its work begins at once', async () => {
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const ask = async <T>(method: string, path: string, body?: unknown) =>
    (await daemon.api<T>(method, path, body)).body;
  const { chat } = await ask<{ agent: Agent; chat: Chat }>('POST', '/api/agents', {
    name: 'Paula',
    role: 'Schreibt',
    level: 'L1',
  });
  const proposal = {
    name: 'Preise Q4',
    goal: 'Eine Preisliste für alle Kunden, die bis Oktober gilt',
    briefing: '## Regeln\n- Preise netto\n\n## Ergebnis\n- Liste als PDF',
    kickoff: 'Sammle die Preise vom letzten Jahr.\n---\n#say Die Preise sind gesammelt',
    rationale: 'Das zieht sich über mehrere Tage.',
  };
  // The lines after the dashes tell the agent which steps to play. JSON.stringify turns the line
  // breaks inside the kickoff into \n, so its own dashes and #say stay within this one #tool line
  // and are played only when the new chat receives the kickoff.
  const text = `Wir brauchen neue Preise.\n---\n#tool mcp__norv__propose_project ${JSON.stringify(proposal)}\n#say Ein Projekt hält das zusammen.`;
  await ask('POST', `/api/chats/${chat.id}/messages`, { text });

  const page = await openPage(`${daemon.url}/#/chats/${chat.id}`);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Ändern').click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Preise 2027');
  await button('Anlegen').click();

  // The exact match excludes the kickoff message, which contains the same words within a longer
  // text.
  await page.getByText('Die Preise sind gesammelt', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Preise 2027' }).first().waitFor();
  const [project, ...others] = await ask<Project[]>('GET', '/api/projects');
  // The empty rest proves that confirming the card made one project, and none under the proposed
  // name.
  expect([project?.name, others]).toEqual(['Preise 2027', []]);
  const folder = join(daemon.dataDir, 'projects', project?.path ?? '');
  // Polled, because the commit may land after the project is already listed.
  await expect.poll(() => commits(folder).at(-1)).toBe('Mensch: Projekt „Preise 2027“ angelegt');

  const card = (await ask<Message[]>('GET', `/api/chats/${chat.id}/messages?last=30`)).find(
    (one) => one.card,
  );
  // Repeats the decision on a card that was already settled through the page. The conflict status
  // keeps a second click or a second browser from making another project.
  const decide = () => daemon.api('POST', `/api/messages/${card?.id}/project`, { decision: 'create' });
  expect((await decide()).status).toBe(409);
});
