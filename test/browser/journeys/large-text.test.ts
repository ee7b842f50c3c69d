/*
 * Puts a long agent name and wide content on small screens, and checks that the screens have no
 * faults and their buttons can be reached. `SCENES` scripts what the agents answer and goes to the
 * daemon as a file. `startWithLongName` sends the messages that set off these scenes and returns
 * the chats. The journey then opens one screen after another, waits for content from the scenes,
 * checks the screen and on most of them tries the buttons.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { hire, ok } from '../../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../../daemon/start.ts';
import { ownToolStep, toolStep } from '../../fakes/steps.ts';
import { scratchFolder } from '../../scratch-folder.ts';
import { type Journey, journey } from './journey.ts';
import { LONG_NAME, search } from './steps.ts';
import type { TestPerson } from './test-person.ts';

/**
 * A task list, a table with six columns and a long command in a code block: content that is wider
 * than a phone and has to wrap or scroll within its own area.
 */
const ANSWER = `Das ist der Stand:

- [x] Angebote eingeholt
- [ ] Vertrag geprüft

| Anbieter | Standort | Speicher | Datensicherung | Kündigungsfrist | Monatspreis |
|---|---|---|---|---|--:|
| Nordwolke | Hamburg | 200 GB | täglich | drei Monate | 24,00 € |

\`\`\`
rsync --archive --compress --delete /srv/webseite/ sicherung.example:/srv/sicherungen/webseite/
\`\`\``;
/**
 * One step for each of the twelve lines. Blank lines become a `#say` without text and must stay,
 * because they separate the list, the table and the code block.
 */
const SAY_ANSWER = ANSWER.split('\n').map((line) => `#say ${line}`);

const MAIL = {
  to: ['buchhaltung@weber-metallbau.example'],
  subject: 'Rechnung 2026-118: kleine Erinnerung',
  body: 'Guten Tag Frau Weber,\n\ndie Rechnung 2026-118 über 1.240,00 € war am 17. Dezember fällig.',
};
/**
 * `role` also completes the sentence in `description`, so it needs a verb in the second person:
 * "schreibst Beiträge und Newsletter" becomes "Du schreibst Beiträge und Newsletter."
 */
const colleague = (name: string, role: string) => {
  // `messen` must equal the `key` of the department in the same proposal.
  return { name, role, description: `Du ${role}.`, level: 'L1', first_message: '', department: 'messen' };
};

/**
 * Each `prompt` is a piece of a message that `startWithLongName` sends: "Was fehlt noch?" is found
 * in the round's message after the mention. Change both places together.
 */
const SCENES = [
  { system: 'Du benennst Chats', runs: [['#say Messestand']] },
  { system: '', prompt: 'Wie weit bist du?', runs: [SAY_ANSWER] },
  {
    system: '',
    prompt: 'Was fehlt noch?',
    runs: [[...SAY_ANSWER, '#say ', '#say @Anna Berg, passt das?']],
  },
  { system: '', prompt: 'Erinnere Frau Weber', runs: [[toolStep('mcp__claude_ai_Mail__send', MAIL)]] },
  {
    system: '',
    prompt: 'Sieh in den Tickets nach',
    runs: [
      [
        ownToolStep('request_app', {
          service: 'Linear',
          reason: 'um die offenen Fehler der Website zu lesen',
        }),
      ],
    ],
  },
  {
    system: 'Du bist CEO',
    prompt: 'Stell mir ein Team',
    runs: [
      [
        ownToolStep('propose_agents', {
          departments: [{ key: 'messen', name: 'Messen und Veranstaltungen' }],
          agents: [
            colleague('Mia', 'planst Kampagnen und behältst die Termine im Blick'),
            colleague('Ben', 'schreibst Beiträge und Newsletter'),
          ],
        }),
      ],
    ],
  },
];

/** Lets an agent with a long name answer and ask in a chat and in a round, and the CEO propose a team. */
async function startWithLongName(journey: Journey) {
  // The names of these two constants are also the names of the environment variables, through the
  // shorthand in `env` below.
  const FAKE_HOME = scratchFolder('norv-sessions-');
  const FAKE_SCENES = join(FAKE_HOME, 'scenes.json');
  // Written before the start, so that the file exists whenever the daemon's processes look for it.
  writeFileSync(FAKE_SCENES, JSON.stringify(SCENES));
  // The agent soon stops waiting for a decision, so that it can ask the next question.
  const daemon = await journey.start({
    env: { ...WITH_COMMAND_LINE, FAKE_HOME, FAKE_SCENES, NORV_WAIT_MIN: '0.005' },
  });
  await ok(daemon, 'PUT', '/api/view-settings', { tasks: true });
  await ok(daemon, 'PUT', '/api/owner', { name: 'Anna Berg' });
  const { agent, chat } = await hire(daemon, LONG_NAME);
  // The mail scene calls `mcp__claude_ai_Mail__send`, so the agent gets this connector before it
  // receives any message.
  await ok(daemon, 'PATCH', `/api/agents/${agent.id}`, { connectors: ['Mail'] });
  const memberIds = [agent.id, (await hire(daemon, 'Emil')).agent.id];
  const round = await ok<Chat>(daemon, 'POST', '/api/groups', { title: 'Wochenplanung', memberIds });
  const ceoChat = await ok<Chat>(daemon, 'POST', '/api/ceo/chats');
  const say = (to: Chat, text: string) => ok(daemon, 'POST', `/api/chats/${to.id}/messages`, { text });
  await say(ceoChat, 'Stell mir ein Team für die Messe zusammen.');
  await say(round, `@${LONG_NAME} Was fehlt noch?`);
  await say(chat, 'Wie weit bist du?');
  await say(chat, 'Sieh in den Tickets nach.');
  // The mail comes last, because words that follow it would withdraw its card.
  const messages = () => ok<Message[]>(daemon, 'GET', `/api/chats/${chat.id}/messages`);
  // A sent message doesn't mean that its answer is there. The card shows that the ticket scene has
  // got as far as its request.
  await expect
    .poll(async () => (await messages()).some(({ card }) => card?.type === 'app-request'))
    .toBe(true);
  await say(chat, 'Erinnere Frau Weber an die Rechnung.');
  // Nothing here waits for the answers to the mail, the round or the CEO's chat. The journey waits
  // for them on each screen.
  return { daemon, chat, round, ceoChat };
}

// Both setups have the size of a phone, one with doubled text and one with normal text in the dark
// theme.
for (const setup of ['large-text', 'phone-dark-touch'] as const) {
  journey('a long name on a small screen', setup, async (journey) => {
    const { daemon, chat, round, ceoChat } = await startWithLongName(journey);
    const person = await journey.open('/#/needs-you');
    const { page } = person;
    const cards = page.locator('[data-card]');

    // `nth` counts from zero, so this waits for three cards. In the chat below, `nth(1)` waits for
    // two: the app request and the mail.
    await cards.nth(2).waitFor();
    await person.check('inbox');
    await reachButtons(person, page.getByRole('main'));

    await page.goto(`${daemon.url}/#/chats/${chat.id}`);
    await page.getByText('Angebote eingeholt').waitFor();
    await cards.nth(1).waitFor();
    await person.check('chat');
    await reachButtons(person, cards);

    await page.goto(`${daemon.url}/#/chats/${ceoChat.id}`);
    await cards.getByText('Mia').first().waitFor();
    await person.check('team proposal');
    await reachButtons(person, cards);

    await page.goto(`${daemon.url}/#/chats/${round.id}`);
    // The round waits because the scene's last line mentions the owner.
    await page.getByText('Die Runde wartet auf dich').waitFor();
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
    // Selects the long name first, so that the check sees the dialog with a chosen member.
    await person.press(dialog.getByRole('button', { name: LONG_NAME }));
    await person.check('new round');
    await reachButtons(person, dialog);
  });
}

/** Scrolls to every button of an area, and expects that nothing covers the button there. */
async function reachButtons({ page }: TestPerson, area: Locator): Promise<void> {
  // Waits until no element is guarded against clicks any more. This passes at once if there is
  // none.
  await page.locator('[data-click-guarded]').first().waitFor({ state: 'detached' });
  // Runs anew on each poll and returns the names of the buttons that can't be hit, so a failure
  // tells which ones they are.
  const covered = () =>
    area.getByRole('button', { disabled: false }).evaluateAll((buttons) =>
      buttons.flatMap((button) => {
        // The scrolling must be instant, because the next line measures the button without a
        // pause.
        button.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
        const { x, y, width, height } = button.getBoundingClientRect();
        // Tests the centre: a button at x 20, y 300 with 200 × 40 pixels is hit at (120, 320). An
        // icon or text inside the button counts as the button. Outside the window
        // `elementFromPoint` returns null, which counts as covered.
        const isHit = button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
        return isHit ? [] : (button.ariaLabel ?? button.textContent);
      }),
    );
  // Polls, because a layout that is still moving can cover a button for a moment. An area without
  // enabled buttons passes too, so callers first wait for its content.
  await expect.poll(covered).toEqual([]);
}
