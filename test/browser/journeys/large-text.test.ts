import type { Message } from '@norv/shared/records/message';
import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { approvals } from '../../../web/gallery/samples/approvals.ts';
import { apps } from '../../../web/gallery/samples/apps.ts';
import { people } from '../../../web/gallery/samples/people.ts';
import { paula, paulaChat, roundChat, workforce } from '../../../web/gallery/samples/workforce.ts';
import { aMessage, aRound } from '../../fakes/records.ts';
import { startFakeWithPage } from '../support/page.ts';
import { journey } from './journey.ts';
import { LONG_NAME, search } from './steps.ts';
import type { TestPerson } from './test-person.ts';

const ANSWER = `Das ist der Stand:

- [x] Angebote eingeholt
- [ ] Vertrag geprüft

| Anbieter | Standort | Speicher | Datensicherung | Kündigungsfrist | Monatspreis |
|---|---|---|---|---|--:|
| Nordwolke | Hamburg | 200 GB | täglich | drei Monate | 24,00 € |

\`\`\`
rsync --archive --compress --delete /srv/webseite/ sicherung.example:/srv/sicherungen/webseite/
\`\`\``;

function startWithLongName() {
  const cards = ['approval', 'team-proposal', 'app-request'].flatMap(
    (type): Message[] | Message =>
      [...approvals, ...people, ...apps].find(({ message }) => message.card?.type === type)?.message ?? [],
  );
  const answer = (chatId: string) => aMessage({ chatId, agentId: paula.id, text: ANSWER });
  return startFakeWithPage(
    structuredClone({
      app: {
        ...workforce,
        agents: workforce.agents.map((agent) => (agent === paula ? { ...agent, name: LONG_NAME } : agent)),
        chats: [
          { ...paulaChat, title: LONG_NAME },
          { ...roundChat, group: aRound({ ...roundChat.group, status: 'waiting' }) },
        ],
      },
      needsYou: cards,
      messages: {
        [paulaChat.id]: [
          aMessage({ chatId: paulaChat.id, author: 'human', text: 'Wie weit bist du?' }),
          answer(paulaChat.id),
          ...cards,
        ],
        [roundChat.id]: [answer(roundChat.id)],
      },
    }),
  );
}

for (const setup of ['large-text', 'phone-dark-touch'] as const) {
  journey('a long name on a small screen', setup, async (journey) => {
    const daemon = await startWithLongName();
    const person = await journey.open(`${daemon.url}/#/needs-you`);
    const { page } = person;
    const cards = page.locator('[data-card]');

    await cards.nth(2).waitFor();
    await person.check('inbox');
    await reachButtons(person, page.getByRole('main'));

    await page.goto(`${daemon.url}/#/chats/${paulaChat.id}`);
    await page.getByText('Angebote eingeholt').waitFor();
    await person.check('chat');
    await reachButtons(person, cards);

    await page.goto(`${daemon.url}/#/chats/${roundChat.id}`);
    await page.getByRole('heading', { name: roundChat.title }).waitFor();
    await person.check('round');

    await page.goto(`${daemon.url}/#/chats`);
    const palette = await search(person, '');
    await palette.getByRole('option').first().waitFor();
    await person.check('search');
    await person.write(palette.getByRole('combobox'), 'xyzxyz');
    await palette.getByText('Nichts gefunden.').waitFor();
    await person.check('nothing found');
    await person.write(palette.getByRole('combobox'), 'Neue Runde');
    await person.press(palette.getByRole('option', { name: 'Neue Runde' }));
    const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
    await person.press(dialog.getByRole('button', { name: LONG_NAME }));
    await person.check('new round');
    await reachButtons(person, dialog);
  });
}

/** Scrolls to every button of an area, and expects that nothing covers the button there. */
async function reachButtons({ page }: TestPerson, area: Locator): Promise<void> {
  await page.locator('[data-click-guarded]').first().waitFor({ state: 'detached' });
  const covered = () =>
    area.getByRole('button', { disabled: false }).evaluateAll((buttons) =>
      buttons.flatMap((button) => {
        button.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
        const { x, y, width, height } = button.getBoundingClientRect();
        const isHit = button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
        return isHit ? [] : (button.ariaLabel ?? button.textContent);
      }),
    );
  await expect.poll(covered).toEqual([]);
}
