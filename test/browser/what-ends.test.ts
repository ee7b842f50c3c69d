/** The questions before something is deleted, left or archived list what ends with it. */

import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testTask } from '../../server/src/db/store/testing.ts';
import { openPage } from './support/page.ts';
import { openSettings } from './support/settings.ts';
import { shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();

test('each question lists what ends or pauses', async () => {
  const { agent, chat } = await norvd.hire('Paula');
  const { agent: emil } = await norvd.hire('Emil');
  const { user: mia } = await norvd.invite('Mia');
  const round = await norvd.ask<Chat>('POST', '/api/groups', {
    title: 'Umzug',
    memberIds: [agent.id, emil.id],
    leadId: agent.id,
    peopleIds: [mia.id],
  });
  // Writes straight into the daemon's store, without any agent having to run. Paula's own chat and
  // the round each get one task, one commitment and one routine, and the round also has its shared
  // work.
  norvd.write((store) => {
    store.setGroupWork(round.id, { mode: 'work', goal: 'Alles ist verpackt' });
    for (const { id: chatId } of [chat, round]) {
      const { workspaceId } = chat;
      const place = { workspaceId, agentId: agent.id, chatId, messageId: null };
      // In the round the requests come from Mia, in Paula's own chat from the owner. This decides
      // what the questions about Mia may list.
      const userId = chatId === round.id ? mia.id : OWNER_ID;
      store.addMessage({ chatId, author: 'human', userId, text: 'Bitte' });
      testTask(store, agent.id, chatId, { status: 'paused', requestedBy: userId });
      const due = '2031-01-02T08:00:00Z';
      store.createCommitment({
        ...{ workspaceId, agentId: agent.id, chatId, source: 'agent', text: 'Frist Weber' },
        ...{ trigger: 'time', taskId: null, due },
      });
      store.createRoutine({
        ...{ ...place, title: 'Fristenliste', kind: 'agent', text: 'Prüfe die Fristen' },
        ...{ schedule: 'täglich 08:00', alsoAtNight: false },
      });
    }
  });
  // The commitment is due at 08:00 UTC, which is 09:00 in German winter time. Each line starts
  // with the number of entries of its kind.
  const promise = '1 Zusage: „Frist Weber“ (Do., 02.01., 09:00)';
  const routine = '1 Routine: „Fristenliste“ (täglich 08:00)';
  const work = '1 Arbeitsrunde: „Umzug“';
  const task = '1 Hintergrundarbeit: „Auftrag“';

  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  const question = page.getByRole('alertdialog');
  // Reads the open question and then cancels it, so nothing is deleted and the next question finds
  // the same data. Waiting until it is gone keeps the next call from reading the old dialog.
  const lists = async () => {
    await question.getByText('Das endet:').waitFor();
    const lines = await question.getByRole('listitem').allTextContents();
    await question.getByRole('button', { name: 'Abbrechen' }).click();
    await question.waitFor({ state: 'detached' });
    return lines;
  };
  await page.getByRole('button', { name: 'Chat-Menü' }).click();
  await page.getByRole('menuitem', { name: 'Chat löschen…' }).click();
  // The shared work belongs to the round, so deleting this chat lists three kinds without it.
  expect(await lists()).toEqual([task, promise, routine]);

  await page.goto(`${norvd.url}/#/agents/${agent.id}`);
  await page.getByRole('button', { name: 'Agent löschen' }).click();
  // Deleting Paula touches both chats and the round's work, so all four kinds appear. Only the
  // number of lines is compared here, not their texts.
  expect(await lists()).toHaveLength(4);

  await page.goto(`${norvd.url}/#/chats/${round.id}`);
  await page.getByRole('button', { name: 'Mia aus der Runde nehmen' }).click();
  // What Mia asked for in the round is listed, along with the work of the round itself.
  expect(await lists()).toEqual([task, promise, routine, work]);

  await page.getByRole('button', { name: 'Paula: Optionen' }).click();
  await page.getByRole('menuitem', { name: 'Aus der Runde nehmen' }).click();
  // Taking Paula out of the round lists no task, unlike the question about Mia just before.
  expect(await lists()).toEqual([promise, routine, work]);

  await page.getByRole('button', { name: 'Chat-Menü' }).click();
  await page.getByRole('menuitem', { name: 'Chat löschen…' }).click();
  // The title has to be looked at before lists() runs, because that closes the question.
  await question.getByText('Runde „Umzug“ löschen?').waitFor();
  expect(await lists()).toHaveLength(4);

  const people = await openSettings(page, 'Menschen');
  await people.getByRole('button', { name: 'Mia: Menü' }).click();
  await page.getByRole('menuitem', { name: 'Entfernen…' }).click();
  // Everything Mia asked for lies in the round, so removing her altogether lists the same as
  // taking her out of it.
  expect(await lists()).toEqual([task, promise, routine, work]);
});
