/** Rounds that agents propose, and rounds that work alone, on a running daemon. */

import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { hire } from '../daemon/requests.ts';
import { openPage, startWithPage } from './support/page.ts';

/**
 * Used where a test has to wait for an agent's work: it asks again every 50 ms and gives up after
 * 40 s.
 */
const PATIENCE = { timeout: 40_000, interval: 50 };

/**
 * Hires the three agents one after the other, because each `await` in the returned object ends
 * before the next property is evaluated. `ask` and `rounds` go past the page to the daemon itself,
 * so a test can compare what is shown with what is stored. `ask` drops the status of the reply, so
 * a test that expects a refusal calls `daemon.api` directly.
 */
async function startWithTeam() {
  const daemon = await startWithPage();
  const ask = async <T>(method: string, path: string, body?: unknown) =>
    (await daemon.api<T>(method, path, body)).body;
  return {
    daemon,
    ask,
    paula: await hire(daemon, 'Paula', { role: 'Plant Umzüge', level: 'L2' }),
    emil: await hire(daemon, 'Emil', { role: 'Vergleicht Angebote', level: 'L2' }),
    ida: await hire(daemon, 'Ida', { role: 'Rechnet', level: 'L2' }),
    rounds: async () =>
      (await ask<{ chats: Chat[] }>('GET', '/api/state')).chats.filter(({ type }) => type === 'group'),
  };
}

test('a proposed round is made once, under the title that the person gives it, and its members begin', async () => {
  const { daemon, ask, paula, rounds } = await startWithTeam();
  const address = `${daemon.url}/#/chats/${paula.chat.id}`;
  const page = await openPage(address);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.getByRole('textbox', { name: /Nachricht/ }).fill('Mach eine Runde mit Emil');
  await page.keyboard.press('Enter');
  await button('Ändern').click();
  // The second page must show the open proposal before the first one accepts it. Opened later, it
  // would just load the decided state, and the wait for „Zur Runde“ would not prove that an open
  // page follows.
  const other = await openPage(address);
  await other.getByRole('button', { name: 'Anlegen', exact: true }).waitFor();

  await page.getByRole('textbox', { name: 'Titel' }).fill('Umzug im Mai');
  await button('Anlegen').click();
  await page.getByText('Verstanden (Emil, zur Probe): „Emil, was meinst du dazu?“').waitFor();
  expect((await rounds()).map(({ title }) => title)).toEqual(['Umzug im Mai']);

  await other.getByRole('button', { name: 'Zur Runde' }).waitFor();
  const messages = await ask<Message[]>('GET', `/api/chats/${paula.chat.id}/messages?last=30`);
  const card = messages.find((message) => message.card?.type === 'round-proposal');
  // Sends the decision once more without any page. Status 409 and a count that stays at one show
  // that the daemon itself refuses the second round.
  const decide = () => daemon.api('POST', `/api/messages/${card?.id}/round`, { decision: 'create' });
  expect((await decide()).status).toBe(409);
  expect(await rounds()).toHaveLength(1);
});

test('a work round waits for its tasks, and its lead closes it when they end without a result', async () => {
  const { daemon, ask, paula, emil, ida, rounds } = await startWithTeam();
  const memberIds = [paula, emil, ida].map(({ agent }) => agent.id);
  // The keys serve as titles of the rounds, and their order matters: deleting removes the agent
  // who has the task, while the pass before it still needs him as a member.
  const endTask = {
    abgebrochen: (task: Task) => ask('POST', `/api/tasks/${task.id}/cancel`),
    gelöscht: (task: Task) => ask('DELETE', `/api/agents/${task.agentId}`),
  };
  const page = await openPage(daemon.url);
  for (const [title, end] of Object.entries(endTask)) {
    const goal = 'Die Umzugsfirma steht fest';
    const values = { title, memberIds, leadId: paula.agent.id };
    const { id: chatId } = await ask<Chat>('POST', '/api/groups', values);
    await page.goto(`${daemon.url}/#/chats/${chatId}`);
    const toggle = page.getByRole('button', { name: 'Moderator-Zeilen zeigen' });
    // Clicked in the first pass only. The next address differs just behind the `#`, so the same
    // page lives on, and another click would turn the switch back.
    if (title === 'abgebrochen') await toggle.click();
    await page.getByRole('textbox', { name: /An alle/ }).fill('@Emil recherchiere die Mail an die Firma');
    await page.keyboard.press('Enter');
    const waiting = async () =>
      (await ask<Task[]>('GET', '/api/tasks')).find(
        (task) => task.chatId === chatId && task.status === 'waiting',
      );
    await expect.poll(waiting, PATIENCE).toBeTruthy();
    await ask('PATCH', `/api/groups/${chatId}`, { mode: 'work', goal });
    await page.getByText('Arbeitsrunde wartet auf einen Auftrag').waitFor();
    // Asked again, since `expect.poll` hands back no value. The check below it is for the type
    // checker.
    const task = await waiting();
    if (!task) throw new Error('unreachable');
    await end(task);

    await page.getByText('Auftrag abgebrochen → Paula ist dran').waitFor();
    await page.getByText('Arbeitsrunde abgeschlossen — die Runde ruht.').waitFor();
    await page.getByRole('button', { name: 'Gesehen' }).click();
    // Without this wait, the next pass could click the old button instead of its own.
    await page.getByRole('button', { name: 'Gesehen' }).waitFor({ state: 'detached' });
    expect((await rounds()).find(({ id }) => id === chatId)?.group).toMatchObject({ mode: 'talk', goal });
    // Counts what Paula wrote in a run. Exactly one post means that she got one turn, the one that
    // closes the round.
    const posts = (await ask<Message[]>('GET', `/api/chats/${chatId}/messages?last=100`)).filter(
      ({ agentId, runId }) => agentId === paula.agent.id && runId,
    );
    expect(posts).toHaveLength(1);
  }
  await page.getByText('Alles erledigt').waitFor();
});
