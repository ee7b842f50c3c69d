/*
 * Lets a person hire a proposed team of two agents through the page, then reads the daemon's files
 * to see that they say the same as the page. After that the person gives a name, and the start
 * page is looked at with the new department in it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { road } from './road.ts';
import { sidebar } from './ways.ts';

road('the first team', 'desktop-dark-mouse', async (road) => {
  const { dataDir, url } = await road.start();
  const person = await road.open();
  const { page } = person;

  await person.press(page.getByRole('button', { name: 'mit Agenten aufzustellen' }));
  await page.getByText('Zwei Agenten in einer neuen Abteilung').first().waitFor();
  await person.check('team proposal');
  await person.press(page.getByRole('button', { name: '2 anlegen' }));
  await page.getByText('2 Agenten angelegt, 1 Abteilung').waitFor();

  const read = (...names: string[]) => readFileSync(join(dataDir, ...names), 'utf8');
  expect(read('departments.yaml')).toContain('- id: team\n  name: Team\n');
  // The folder `ceo` is left out, since the 2 on the page counts the agents hired here.
  const hired = readdirSync(join(dataDir, 'agents')).filter((slug) => slug !== 'ceo');
  // Comparing with a list of two matchers also fixes its length: a third folder fails just like a
  // missing one.
  expect(hired.map((slug) => read('agents', slug, 'AGENT.md'))).toEqual(
    Array(2).fill(expect.stringContaining('\ndepartment: team')),
  );

  await person.say('Ich heiße Olga');
  await page.getByText('Freut mich, Olga.').first().waitFor();
  // Only the part behind "#" changes, so the page is not loaded again.
  await page.goto(`${url}/#/chats`);
  if (road.look.size === 'phone') {
    await page.getByRole('group', { name: 'Abteilung' }).getByRole('button', { name: 'Team' }).waitFor();
  } else {
    await page.getByRole('heading', { name: 'Hallo Olga, woran arbeiten wir heute?' }).waitFor();
    await (await sidebar(person)).getByRole('button', { name: /^Team\b/, expanded: true }).waitFor();
  }
  await person.check('afterwards');
});
