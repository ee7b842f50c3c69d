/*
 * Fills a running daemon with an agent and its surroundings, then walks through the agent's tabs,
 * a project, three tools pages and the settings, and checks each screen. Most data goes in through
 * HTTP requests, the rest through a `Store` on the daemon's own database file. All of it is
 * written before the browser opens, so the first page load already finds every record.
 */
import { join } from 'node:path';
import type { Project } from '@norv/shared/records/project';
import { OWNER_ID } from '@norv/shared/team/people';
import { openDb } from '../../../server/src/db/open.ts';
import { Store } from '../../../server/src/db/store/index.ts';
import { hire, ok } from '../../daemon/requests.ts';
import { journey } from './journey.ts';
import { openSettings } from './steps.ts';

journey('all settings, tools and tabs of an agent', 'large-text', async (journey) => {
  const daemon = await journey.start();
  const { agent, chat } = await hire(daemon, 'Emma', {
    role: 'Schreibt Angebote und hält Kontakt zu Kunden',
  });
  await hire(daemon, 'Donaudampfschifffahrtsberaterin');
  await ok(daemon, 'POST', '/api/departments', { name: 'Vertrieb und Messen' });
  await ok(daemon, 'POST', '/api/memory/facts', { text: 'Rechnungen gehen freitags raus.' });
  const project = await ok<Project>(daemon, 'POST', '/api/projects', { name: 'Umzug nach Wien' });
  const store = new Store(openDb(join(daemon.dataDir, 'norv.db')));
  const { id: agentId, workspaceId } = agent;
  const tool = 'Kundentermine-Verschieben';
  const approval = store.createApproval({
    runId: null,
    taskId: null,
    agentId,
    tool,
    input: {},
    effect: 'delete',
  });
  // Decided at once, so this approval leaves no open decision behind.
  store.decideApproval(approval, 'rejected', { decidedBy: OWNER_ID });
  const routine = { title: 'Offene Angebote nachfassen', text: 'Fass nach', schedule: 'täglich 08:00' };
  store.createRoutine({
    ...routine,
    workspaceId,
    agentId,
    chatId: chat.id,
    kind: 'message',
    alsoAtNight: false,
    messageId: null,
  });
  // The open question goes into the agent's chat for the project, not the one from `hire`. The
  // wait for "wartet auf dich" below relies on it.
  const asked = store.projectChat(agentId, project.id, OWNER_ID).chat;
  store.addMessage({
    chatId: asked.id,
    author: 'agent',
    agentId,
    text: '',
    card: {
      type: 'question',
      taskId: null,
      question: 'Welche Spedition?',
      options: [],
      freeText: true,
      status: 'open',
    },
  });
  store.db.close();
  const person = await journey.open(`/#/agents/${agent.id}`);
  const { page } = person;

  // `all()` doesn't wait for elements. Without this line the loop could run over an empty list and
  // check nothing.
  await page.getByRole('tab').first().waitFor();
  for (const tab of await page.getByRole('tab').all()) {
    await person.press(tab);
    await person.check(`agent, ${await tab.textContent()}`);
  }
  await page.goto(`${daemon.url}/#/projects/${project.id}`);
  await page.getByRole('main').getByText('wartet auf dich', { exact: true }).first().waitFor();
  // `project_note` has the shape of a name from the code, which `screenFaults` reports unless an
  // allowed pattern removes it first.
  await person.check('project', [/project_note/]);
  for (const tool of ['apps', 'skills', 'vault']) {
    await page.goto(`${daemon.url}/#/tools/${tool}`);
    await person.check(tool);
  }
  const dialog = await openSettings(person, 'Über dich');
  for (const entry of await dialog.getByRole('navigation').getByRole('button').all()) {
    await person.press(entry);
    await person.check(`settings, ${await entry.textContent()}`);
  }
});
