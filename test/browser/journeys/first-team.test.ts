/*
 * Has the CEO propose a team, accepts it and checks the result both in the data folder and on the
 * page. The files are read only after the page reports two agents, since nothing else tells the
 * test that they have been written.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { journey } from './journey.ts';
import { sidebar } from './steps.ts';

journey('the first team', 'desktop-dark-mouse', async (journey) => {
  const { dataDir, url } = await journey.start();
  const person = await journey.open();
  const { page } = person;

  await person.press(page.getByRole('button', { name: 'mit Agenten aufzustellen' }));
  await page.getByText('Zwei Agenten in einer neuen Abteilung').first().waitFor();
  await person.check('team proposal');
  await person.press(page.getByRole('button', { name: '2 anlegen' }));
  await page.getByText('2 Agenten angelegt, 1 Abteilung').waitFor();

  const read = (...names: string[]) => readFileSync(join(dataDir, ...names), 'utf8');
  expect(read('departments.yaml')).toContain('- id: team\n  name: Team\n');
  const hired = readdirSync(join(dataDir, 'agents')).filter((slug) => slug !== 'ceo');
  // Comparing with an array of two also fixes the number of agents: a third one, or one outside
  // the department, fails the test. The CEO's folder is left out above.
  expect(hired.map((slug) => read('agents', slug, 'AGENT.md'))).toEqual(
    Array(2).fill(expect.stringContaining('\ndepartment: team')),
  );

  await person.sendMessage('Ich heiße Olga');
  await page.getByText('Freut mich, Olga.').first().waitFor();
  // Only the part behind "#" changes, so the page is not loaded again.
  await page.goto(`${url}/#/chats`);
  // Phones show departments as a group of buttons in the page; larger sizes list them in the
  // sidebar.
  if (journey.setup.size === 'phone') {
    await page.getByRole('group', { name: 'Abteilung' }).getByRole('button', { name: 'Team' }).waitFor();
  } else {
    await page.getByRole('heading', { name: 'Hallo Olga, woran arbeiten wir heute?' }).waitFor();
    await (await sidebar(person)).getByRole('button', { name: /^Team\b/, expanded: true }).waitFor();
  }
  await person.check('afterwards');
});
