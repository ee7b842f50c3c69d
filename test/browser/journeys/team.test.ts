/*
 * Takes a team of agents through one long story: they are founded, work through a three-step plan,
 * carry on after the daemon is killed, fill a live page, show it to a guest, and lose a
 * conversation while its mission runs. The agents follow a script, which is written to a JSON file
 * before the start and whose path reaches the daemon in `FAKE_SCENES`. The texts that the test
 * sends and waits for must therefore agree with `scenes`. Each part needs what the earlier ones
 * have left behind, so their order is fixed. The clipboard hands the webhook address and the
 * shared link to the test.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { Installation } from '../../daemon/installation.ts';
import { FROM_OUTSIDE, WITH_COMMAND_LINE } from '../../daemon/start.ts';
import { ownToolStep } from '../../fakes/steps.ts';
import { journey } from './journey.ts';
import { sidebar } from './steps.ts';

const result = (title: string, content: string) => ownToolStep('report_result', { title, content });
/**
 * The department is the key under which the `propose_agents` scene founds "Feste", so both have to
 * change together.
 */
const colleague = (name: string, role: string) => {
  return { name, role, description: `Du ${role}.`, level: 'L2', first_message: '', department: 'feste' };
};

/**
 * The name `gaeste` has to be the same here, in the schema of the `artifact` step and in the
 * `artifact_data` step. Every call rebuilds the whole list, so the items stand in the order of the
 * data, and missing data give an empty list. The guest's check at the end reads these `li`
 * elements.
 */
const PAGE = `<!doctype html><html lang="de"><title>Anmeldungen</title><h1>Anmeldungen</h1><ul></ul><script>
norv.subscribe('gaeste', (guests) => {
  document.querySelector('ul').replaceChildren(...(guests ?? []).map(({ name }) => {
    const item = document.createElement('li');
    item.textContent = name;
    return item;
  }));
});
</script></html>`;

/** The steps of all agents. `wait` is a step that lasts until the test ends it or the run is repeated. */
const scenes = (wait: string) => [
  { system: 'Du benennst Chats', runs: [['#say Sommerfest']] },
  { system: 'Du prüfst das Ergebnis', runs: [['#say {"passed":true,"summary":"Gut.","issues":[]}']] },
  {
    system: '): Ort suchen',
    runs: [[result('Drei Orte', 'Mein Vorschlag: die **Alte Mühle**.'), '#say Fertig.']],
  },
  {
    system: '): Einladung schreiben',
    runs: [
      [ownToolStep('set_plan', { steps: ['Ton finden', 'Text schreiben'] }), wait],
      [result('Einladung', 'Wir feiern in der Alten Mühle.'), '#say Fertig.'],
    ],
  },
  {
    system: '): Seite bauen',
    runs: [
      [
        ownToolStep('artifact', {
          title: 'Anmeldungen',
          content: PAGE,
          live: true,
          schema: { datasets: { gaeste: {} } },
        }),
        result('Seite für Anmeldungen', 'Die Seite steht.'),
        '#say Fertig.',
      ],
    ],
  },
  { system: '): Dankesbriefe', runs: [[wait]] },
  {
    system: 'Du bist CEO',
    prompt: 'Plane den Dank',
    runs: [
      [
        ownToolStep('propose_plan', {
          goal: 'Alle haben Dank bekommen',
          criteria: ['Jeder hat einen Brief'],
          steps: [{ key: 'a', title: 'Dankesbriefe', brief: 'Schreib allen Helfern.', agent: 'Ben' }],
        }),
        '#say Ben übernimmt das.',
      ],
    ],
  },
  {
    system: 'Du bist CEO',
    prompt: 'Mach einen Plan',
    runs: [
      [
        ownToolStep('propose_plan', {
          goal: 'Das Fest steht',
          criteria: ['Jeder kann sich anmelden'],
          steps: [
            {
              key: 'a',
              title: 'Ort suchen',
              brief: 'Vergleich drei Orte.',
              agent: 'Paula',
              checkpoint: true,
            },
            { key: 'b', title: 'Einladung schreiben', brief: 'Kurz.', agent: 'Ben', after: ['a'] },
            { key: 'c', title: 'Seite bauen', brief: 'Mit allen Gästen.', agent: 'Paula', after: ['b'] },
          ],
        }),
        '#say Nach dem ersten Schritt frage ich dich.',
      ],
    ],
  },
  {
    system: 'Du bist CEO',
    prompt: 'Stell mir ein Team',
    runs: [
      [
        ownToolStep('propose_agents', {
          departments: [{ key: 'feste', name: 'Feste' }],
          agents: [colleague('Paula', 'sucht Orte und Anbieter'), colleague('Ben', 'schreibt Texte')],
        }),
        '#say Zwei Kollegen für dein Fest.',
      ],
    ],
  },
  {
    system: 'Du bist Paula',
    prompt: '<wake_up',
    runs: [
      [
        ownToolStep('artifact_data', {
          id: '{artifact}',
          name: 'gaeste',
          op: 'append',
          value: { name: 'Olga' },
        }),
        '#say Olga steht auf der Liste.',
      ],
    ],
  },
  {
    system: 'Du bist Paula',
    runs: [
      [
        ownToolStep('propose_routine', {
          title: 'Anmeldungen',
          trigger: 'webhook',
          kind: 'agent',
          text: 'Trag die Anmeldung auf der Seite ein.',
        }),
        '#say Sobald du es einrichtest, trage ich jede Anmeldung ein.',
      ],
    ],
  },
];

journey('a team plans a party', 'desktop-light-mouse', async (journey) => {
  const installation = new Installation();
  // The test never ends this pause itself. Ben's first run is cut short by the kill, and his run
  // for the thank-you letters by the deletion of the conversation.
  const pause = installation.pause('weiter');
  const FAKE_SCENES = join(installation.root, 'scenes.json');
  // The scenes contain the step of the pause and the file lies in the installation's folder, so
  // both must exist before this line, and the file before the daemon starts.
  writeFileSync(FAKE_SCENES, JSON.stringify(scenes(pause.step)));
  await journey.start({
    dataDir: installation.dataDir,
    env: { ...WITH_COMMAND_LINE, FAKE_HOME: join(installation.root, 'sessions'), FAKE_SCENES },
  });
  // Without these permissions the browser could refuse `clipboard`, which reads what the copy
  // buttons have written.
  const person = await journey.open('/', { permissions: ['clipboard-read', 'clipboard-write'] });
  const { page } = person;
  // The locator is evaluated anew at each use, and `last()` picks the lowest of several buttons
  // with the same name. `exact` has no effect on regular expressions.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last();

  await person.sendMessage('Stell mir ein Team für das Sommerfest zusammen.');
  await person.press(button('2 anlegen'));
  // The numbers follow from the `propose_agents` scene, which proposes Paula, Ben and one
  // department.
  await page.getByText('2 Agenten angelegt, 1 Abteilung').waitFor();
  await person.sendMessage('Mach einen Plan.');
  await person.press(button('Übernehmen'));
  // Only the step "Ort suchen" has a `checkpoint`. Ben's step comes after it, so he doesn't start
  // before this button is pressed.
  await button('Weiter so').waitFor();
  await person.check('checkpoint');
  await person.press(button('Weiter so'));

  // The daemon is killed while Ben writes. After the restart he continues by himself.
  await expect.poll(() => page.getByRole('button', { name: 'Hintergrundarbeit öffnen' }).count()).toBe(2);
  await person.press(button('Hintergrundarbeit öffnen'));
  // On phones the plan is outside the visible area, so only wait until it exists.
  await page.getByText('Text schreiben').waitFor({ state: 'attached' });
  await person.check('step at work');
  // "Text schreiben" belongs to the plan that Ben sets right before his pause, so the kill hits
  // him in the middle of a run. SIGKILL leaves the daemon no chance to tidy up.
  await journey.stop('SIGKILL');
  // The page must notice the loss before the daemon returns, or a quick restart could hide this
  // message.
  await page.getByText('Verbindung zu norvd unterbrochen').waitFor();
  await journey.startAgain();
  // Only the second run of Ben's scene contains this text, and nobody has sent a message since the
  // restart.
  await page.getByText('Wir feiern in der Alten Mühle.').waitFor();
  await person.press((await sidebar(person)).getByRole('link', { name: 'Sommerfest', exact: true }));
  // The goal is reached after the last step, "Seite bauen", so from here on the page for the
  // guests exists.
  await page.getByText('Vorhaben erreicht: „Das Fest steht“').waitFor();
  await person.check('mission done');

  // A routine and another service write into the page that the last step has made.
  await person.press((await sidebar(person)).getByRole('link', { name: /^Paula/ }));
  await person.sendMessage('Trag ein, wer sich anmeldet.');
  await person.press(button('Einrichten'));
  // The trial wakes Paula, and her `<wake_up` scene appends Olga to the data before she says so.
  await person.press(button(/Probe/));
  await page.getByText('Olga steht auf der Liste.').waitFor();
  await person.press((await sidebar(person)).getByRole('button', { name: /^Anmeldungen/ }));
  const viewer = page.getByRole('dialog', { name: 'Artefakt' });
  await viewer.frameLocator('iframe').getByText('Olga').waitFor();
  await person.press(viewer.getByRole('button', { name: /^Live/ }));
  await person.press(button('Einrichten…'));
  // The two names differ only in the ellipsis, and the exact match keeps them apart.
  await person.press(button('Einrichten'));
  await person.press(button('Webhook-URL kopieren'));
  const call = { method: 'POST', headers: FROM_OUTSIDE, body: JSON.stringify({ name: 'Familie Öztürk' }) };
  // Status 202 only says that the call was accepted, so the next line waits until the page has
  // counted it.
  expect((await fetch(await clipboard(page), call)).status).toBe(202);
  // The counter shows 1 although the list has two guests, because Olga came through Paula's step
  // and not through the webhook.
  await page.getByText('heute 1/500').waitFor();
  await person.check('live page');

  // A person without a paired device reads the shared page.
  await person.press(button('Teilen…'));
  await person.press(button('Link anlegen'));
  await person.press(button(/^Link „.*“ kopieren$/));
  // The clipboard now holds the link instead of the webhook address, so each must be read before
  // the next copy.
  const guest = await journey.open(await clipboard(page), { extraHTTPHeaders: FROM_OUTSIDE });
  const guests = guest.page.frameLocator('iframe').getByRole('listitem');
  // The script in the frame fills the list after loading, hence the polling. Olga was appended
  // first and stands first.
  await expect.poll(() => guests.allTextContents()).toEqual(['Olga', 'Familie Öztürk']);
  await guest.check('shared page');
  await person.press(button('Fertig'));
  await person.press(viewer.getByRole('button', { name: 'Schließen' }));

  // A conversation is deleted while its mission runs.
  await person.press((await sidebar(person)).getByRole('link', { name: 'Sommerfest', exact: true }));
  await person.sendMessage('Plane den Dank.');
  await person.press(button('Übernehmen'));
  // Ben's only run for this mission is the pause, so it can't finish by itself before the
  // conversation is deleted.
  await page.getByText('Vorhaben übernommen: „Alle haben Dank bekommen“').waitFor();
  await person.press((await sidebar(person)).getByRole('button', { name: /^Gespräch „Sommerfest“/ }));
  await person.press(page.getByRole('menuitem', { name: 'Löschen…' }));
  await page.getByText('1 Vorhaben: „Alle haben Dank bekommen“').waitFor();
  await person.check('deleting the conversation');
  await person.press(button('Löschen'));
  await page.getByText('Gespräch „Sommerfest“ gelöscht').waitFor();
  // On phones the sidebar is still open.
  await person.press(page.getByRole('navigation', { name: 'Norvd' }).getByRole('link', { name: /^Ben/ }));
  await page.getByText('abgebrochen').first().waitFor();
  await person.check('afterwards');
  // The check for damage comes last, after the installation has come to rest.
  await installation.expectAtRest();
  installation.expectUndamaged();
});

function clipboard(page: Page): Promise<string> {
  return page.evaluate(() => navigator.clipboard.readText());
}
