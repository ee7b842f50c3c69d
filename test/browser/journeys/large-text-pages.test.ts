import { hire, ok } from '../../daemon/requests.ts';
import { journey } from './journey.ts';
import { openSettings } from './steps.ts';

journey('all settings, tools and tabs of an agent', 'large-text', async (journey) => {
  const daemon = await journey.start();
  const { agent } = await hire(daemon, 'Emma', { role: 'Schreibt Angebote und hält Kontakt zu Kunden' });
  await ok(daemon, 'POST', '/api/departments', { name: 'Vertrieb und Messen' });
  await ok(daemon, 'POST', '/api/memory/facts', { text: 'Rechnungen gehen freitags raus.' });
  const person = await journey.open(`/#/agents/${agent.id}`);
  const { page } = person;

  await page.getByRole('tab').first().waitFor();
  for (const tab of await page.getByRole('tab').all()) {
    await person.press(tab);
    await person.check(`agent, ${await tab.textContent()}`);
  }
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
