/*
 * Checks what several people notice of each other in shared rounds and direct messages: who
 * joined, what is new, who decided something and who has left. One daemon and four people, Olga,
 * Mia, Tom and Jan, serve all the tests, and each test starts conversations of its own. Members
 * act either by calls from their phone or through a page behind a proxy that carries their token.
 * Notifications go to a fake push service, where `rang` reads them by name.
 */
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { User } from '@norv/shared/records/state';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { testTask } from '../../server/src/db/store/testing.ts';
import { FROM_OUTSIDE, type TestDevice } from '../daemon/start.ts';
import { startExpo } from '../fakes/services/expo.ts';
import { openPage, SIZES } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { type Hired, shareDaemon } from './support/shared-daemon.ts';

interface Member {
  user: User;
  phone: TestDevice;
}

/**
 * Started before the daemon is set up, because its address goes into the daemon's environment.
 */
const expo = await startExpo();
const norvd = shareDaemon(() => ({ NORV_PUSH: '', NORV_PUSH_URL: expo.url }));
let paula: Hired;
let mia: Member;
let tom: Member;
let jan: Member;
beforeAll(async () => {
  await norvd.ask('PUT', '/api/owner', { name: 'Olga' });
  paula = await norvd.hire('Paula');
  // The three are invited one after the other, as each `await` in the list ends before the next
  // begins.
  [mia, tom, jan] = [await join('Mia'), await join('Tom'), await join('Jan')];
  // Vitest runs a function returned from `beforeAll` once the tests are done.
  return () => expo.close();
});

/** Invites a person whose phone takes notifications. */
async function join(name: string): Promise<Member> {
  // The name becomes part of the push token, and `rang` finds a person's notifications by looking
  // for it there. A name that contains another, such as Jan and Janina, would mix up the two.
  const member = await norvd.invite(name);
  const { status } = await member.phone.api('PUT', '/api/devices/me', {
    pushToken: `ExponentPushToken[phone-of-${name}]`,
  });
  expect(status).toBe(200);
  return member;
}

/** Opens the interface as a member, by default on the desktop. */
async function openAs({ phone }: Member, path = '', viewport = SIZES.desktop): Promise<Page> {
  // The page itself does not sign in: the proxy gets the phone's token as a header, which makes
  // the page that of this member. Each call starts another proxy, so pages of different people can
  // be open side by side.
  const token = { ...FROM_OUTSIDE, authorization: `Bearer ${phone.token}` };
  const { url } = await startRecordingProxy(norvd.url, token);
  return openPage(`${url}/#${path}`, { viewport });
}

async function say({ phone }: Member, { id }: Chat, text: string, threadId?: string): Promise<Message> {
  const { status, body } = await phone.api<Message>('POST', `/api/chats/${id}/messages`, { text, threadId });
  expect(status).toBe(200);
  return body;
}

/** Creates a round of Olga and Paula with these people. */
function startRound(title: string, people: Member[]): Promise<Chat> {
  const peopleIds = people.map(({ user }) => user.id);
  return norvd.ask('POST', '/api/groups', { title, memberIds: [paula.agent.id], peopleIds });
}

/** The notifications on somebody's phone, as its lock screen shows them. */
const rang = (name: string) =>
  expo.notifications().flatMap(({ to, title, body }) => (to.includes(name) ? `${title} | ${body}` : []));

test('each person who joins a round is asked about, seen by everybody, and told', async () => {
  const round = await startRound('Umzug', [mia, tom]);
  const [olga, mias] = await Promise.all([
    openPage(`${norvd.url}/#/chats/${round.id}`),
    openAs(mia, `/chats/${round.id}`, SIZES.phone),
  ]);
  await expect.poll(() => rang('Tom')).toEqual(['Umzug | Olga hat dich dazugeholt']);
  // Jan is not in the round yet and opens the start page, so that his later steps show how the
  // round reaches somebody who was elsewhere.
  const jans = await openAs(jan);
  await jans.getByRole('navigation', { name: 'Norvd' }).getByText('Runden').waitFor();

  const members = olga.getByRole('complementary', { name: 'Mitglieder & Grenzen' });
  const dialog = olga.getByRole('alertdialog', { name: 'Jan in die Runde holen?' });
  const joined = mias.getByText('Jan ist dazugekommen und sieht den bisherigen Verlauf');
  // Jan is brought in, taken out and brought in again. Mia must see the line about his joining
  // once after the first pass and twice after the second, so a repeated joining is neither
  // swallowed nor doubled. The second pass ends before the removal, which leaves Jan in the round
  // for the rest.
  for (const time of [1, 2]) {
    await members.getByRole('button', { name: 'Mensch dazuholen' }).click();
    await olga.getByText('Liest mit, auch den bisherigen Verlauf').waitFor();
    await olga.getByRole('menuitem', { name: 'Jan' }).click();
    await dialog.getByText('Jan liest dann auch alles, was hier bisher geschrieben wurde.').waitFor();
    await dialog.getByRole('button', { name: 'Dazuholen' }).click();
    await expect.poll(() => joined.count()).toBe(time);
    await mias.getByText('Runde · Olga, Mia, Tom, Jan · Paula').waitFor();
    if (time === 2) break;
    await members.getByRole('button', { name: 'Jan aus der Runde nehmen' }).click();
    await olga.getByRole('alertdialog').getByRole('button', { name: 'Herausnehmen' }).click();
    await mias.getByText('Jan ist nicht mehr in der Runde').waitFor();
  }

  const news = jans.getByRole('img', { name: 'Neue Nachrichten' });
  await news.waitFor();
  await expect.poll(() => rang('Jan').at(-1)).toContain('Olga hat dich dazugeholt');
  // Tom has been told of his own joining and of neither of Jan's. The count covers all that his
  // phone got so far, so it depends on no earlier test having rung it.
  expect(rang('Tom')).toHaveLength(1);
  await jans.getByRole('link', { name: 'Umzug' }).click();
  await jans.getByRole('heading', { name: 'Umzug', level: 1 }).waitFor();
  // Going on to another chat shows whether the mark is really gone and not just hidden while the
  // round is open.
  await jans.getByRole('navigation', { name: 'Norvd' }).getByRole('link', { name: 'Paula' }).first().click();
  await news.waitFor({ state: 'detached' });
});

test('people see when words were written that waited for a connection', async () => {
  const round = await startRound('Hallenmiete', [mia, tom]);
  const olga = await openPage(`${norvd.url}/#/chats/${round.id}`);
  await olga.getByRole('textbox').last().waitFor();
  await norvd.say(round, 'Soll ich heute 5.000 Euro überweisen?');
  // The message claims to have waited for 90 minutes: 90 × 60,000 = 5,400,000 ms. If it arrives at
  // 14:00, it was written at 12:30.
  const wish = { id: 'late', until: Date.now() + 60_000, age: 90 * 60_000 };
  const late = { text: 'Ja, mach das so', wish };
  await mia.phone.api('POST', `/api/chats/${round.id}/messages`, late);
  const note = olga.getByText(/^Schon um \d\d:\d\d geschrieben, erst um \d\d:\d\d angekommen$/);
  await note.waitFor();
  // The lock screen has to name the time as well, since a bare "Ja" could be taken for an answer
  // to something newer.
  await expect.poll(() => rang('Tom').at(-1)).toMatch(/um \d\d:\d\d geschrieben · Ja, mach das so$/);
  // After the reload the note can no longer come from the live event, and it must not appear
  // twice.
  await olga.reload();
  await note.waitFor();
  expect(await note.count()).toBe(1);
});

test('an answer in a thread stands above the field until the thread is opened', async () => {
  const round = await startRound('Küche', [mia, tom]);
  const question = await say(tom, round, 'Wann kommt die Küche?');
  const other = await say(tom, round, 'Und der Herd?');
  const toms = await openAs(tom, `/chats/${round.id}`);
  await toms.getByText('Und der Herd?').first().waitFor();
  // Opening another chat ends Tom's view of the round, so that what follows arrives while he is
  // away.
  const leave = () => toms.getByRole('link', { name: 'Paula' }).first().click();
  const comeBack = () => toms.getByRole('link', { name: 'Küche' }).click();
  await leave();

  for (let number = 1; number <= 14; number++) await say(mia, round, `Kiste ${number}`);
  // The answer belongs to the first question, which by now has 14 later messages and another
  // question below it. The line above the field quotes the question, not the answer.
  await say(mia, round, '@Tom morgen um acht, bitte sei da', question.id);
  const line = toms.getByRole('button', { name: 'Neue Antwort von Mia zu „Wann kommt die Küche?“' });
  const thread = toms.getByRole('complementary', { name: 'Thread' });
  await comeBack();
  await line.waitFor();
  // Seeing the round is not the same as reading the thread: the line has to outlast leaving,
  // returning and a reload.
  await leave();
  await comeBack();
  await toms.reload();
  // An answer that arrives in the open round stands there first, because it is newer.
  await line.waitFor();
  // This second answer comes while the round is open. Its thread is opened first, and the line for
  // the older answer must still be there to click.
  await say(mia, round, 'Der kommt mit.', other.id);
  await toms.getByRole('button', { name: 'Neue Antwort von Mia zu „Und der Herd?“' }).click();
  await thread.getByText('Der kommt mit.').waitFor();
  await line.click();
  await thread.getByText('morgen um acht, bitte sei da').waitFor();
  await thread.getByRole('button', { name: 'Thread schließen' }).click();
  await thread.waitFor({ state: 'detached' });
  // Both threads have been opened by now, so no line may be left.
  expect(await toms.getByText('Neue Antwort von').count()).toBe(0);
});

test('an answer that is still being written when its person closes the thread stays unread', async () => {
  const round = await startRound('Kantine', [mia]);
  const question = await say(mia, round, '@Mia wer kocht?');
  const pause = norvd.pause();
  // Set up before the message that it answers, whose text contains the first argument. The pause
  // stands between the two parts, so "Es gibt" is visible while "Suppe." is held back.
  norvd.answer('Und was gibt es', '#say Es gibt', pause.step, '#say Suppe.');
  await say(mia, round, '@Paula Und was gibt es?', question.id);
  const mias = await openAs(mia, `/chats/${round.id}`);
  await mias.getByRole('button', { name: /^\d Antwort/ }).click();
  const thread = mias.getByRole('complementary', { name: 'Thread' });
  await thread.getByText('Es gibt', { exact: true }).waitFor();
  // Mia closes the thread having seen half of the answer. Had the half counted as read, no line
  // would appear once the rest has arrived.
  await thread.getByRole('button', { name: 'Thread schließen' }).click();
  await thread.waitFor({ state: 'detached' });
  pause.release();
  await mias.getByRole('button', { name: /^Neue Antwort von Paula/ }).waitFor();
});

test('people see what they write in a round whose messages have not come yet, and answers in threads stay new', async () => {
  const round = await startRound('Garten', [mia, tom]);
  const question = await say(tom, round, 'Wann kommt der Zaun?');
  // Tom begins outside the round, which leaves time to block its messages before the page asks for
  // them.
  const toms = await openAs(tom, '/agents');
  await say(mia, round, 'Am Freitag', question.id);
  const requests = new RegExp(`${round.id}/messages`);
  // Sending still works, while loading the messages fails.
  await toms.route(requests, (route) =>
    route.request().method() === 'POST' ? route.continue() : route.abort(),
  );
  await toms.getByRole('link', { name: 'Garten' }).click();
  await toms.locator('main textarea').fill('Bestell 40 Pfosten');
  await toms.locator('main textarea').press('Enter');
  const list = toms.getByRole('region', { name: 'Nachrichten' });
  await list.getByText('Ältere Nachrichten ließen sich nicht laden').waitFor();
  // The sent text stands in the list once, next to the notice that the older messages did not
  // load.
  expect(await list.getByText('Bestell 40 Pfosten', { exact: true }).count()).toBe(1);
  // With loading possible again, the answer in the thread must still be new: neither opening the
  // round nor writing in it has marked it as read.
  await toms.unroute(requests);
  await toms.getByRole('button', { name: 'Neue Antwort von Mia zu „Wann kommt der Zaun?“' }).waitFor();
});

test('somebody who is not in the round is only shown while they are mentioned, and Enter sends', async () => {
  const round = await startRound('Schlüssel', [mia, tom]);
  const mias = await openAs(mia, `/chats/${round.id}`);
  const field = mias.getByRole('textbox').last();
  await field.click();
  await mias.keyboard.type('@Ja');
  await mias.getByRole('option', { name: 'Jan nicht in dieser Runde', disabled: true }).waitFor();
  // In a list with a person to choose, Enter could take that person. Here there is none, so it has
  // to send the text just as it was typed.
  await mias.keyboard.press('Enter');
  await expect.poll(async () => (await norvd.sent(round)).map(({ text }) => text)).toEqual(['@Ja']);
});

test('nobody writes to a person who has left, whoever began the conversation', async () => {
  // A person of her own for this test, because she is deleted in it and the others are needed
  // later.
  const lea = await join('Lea');
  const begun = async (by: Member, to: Member) =>
    (await by.phone.api<Chat>('POST', '/api/dms', { userId: to.user.id })).body;
  // One conversation was begun by the person who leaves and one by the person who stays. `pages`
  // and the list of senders below keep this order, since they are matched by index.
  const chats = [await begun(lea, tom), await begun(jan, lea)];
  await say(lea, chats[0]!, 'Hallo Tom');
  const pages = [await openAs(tom, `/chats/${chats[0]!.id}`), await openAs(jan, `/chats/${chats[1]!.id}`)];
  for (const page of pages) {
    await page.getByText('Direktnachricht — nur ihr beide lest sie').waitFor();
    // Typed but not sent before Lea is removed, to see what becomes of a draft when the field goes
    // away.
    await page.getByRole('textbox').last().fill('Schließt du heute ab?');
  }

  await norvd.ask('DELETE', `/api/users/${lea.user.id}`);
  for (const [index, page] of pages.entries()) {
    await page.getByText('Hier liest niemand mehr mit.').waitFor();
    await page.getByText('Direktnachricht', { exact: true }).waitFor();
    // The draft stays readable although it can no longer be sent.
    await page.getByText('Nicht gesendet: Schließt du heute ab?').waitFor();
    const { api } = [tom, jan][index]!.phone;
    // Goes past the page straight to the daemon, which has to refuse by itself and not rely on the
    // missing field.
    const refused = await api('POST', `/api/chats/${chats[index]!.id}/messages`, { text: 'Schließt du ab?' });
    expect(refused).toMatchObject({ status: 409, body: { error: 'Hier liest niemand mehr mit.' } });
  }
});

test('nobody in a round reads a decision of somebody else as their own, also after that person has left', async () => {
  const round = await startRound('Miete', [mia, tom]);
  // Tom made this decision and Mia looks at it, so the page has to name him.
  const card: CardOf<'approval'> = {
    ...{ type: 'approval', approvalId: 'apr_miete', taskId: null, status: 'approved', effect: 'money' },
    ...{ title: 'Miete überweisen', tool: 'pay', reason: '', risk: '', input: {} },
    ...{ preview: { kind: 'text', text: '1.250,50 €' }, decidedBy: { kind: 'human', userId: tom.user.id } },
  };
  // Nothing in this card says who answered. Mia must therefore see a plain "Antwort:" that names
  // nobody, least of all herself.
  const question: CardOf<'question'> = {
    ...{ type: 'question', taskId: null, question: 'Ab wann?', options: [], freeText: true },
    ...{ status: 'answered', answer: 'Ab Mai' },
  };
  // Written straight into the store, so the cards exist in their decided state without an agent's
  // turn or a person's click.
  norvd.write((store) => {
    const ofPaula = { chatId: round.id, author: 'agent', agentId: paula.agent.id } as const;
    for (const one of [card, question]) store.addMessage({ ...ofPaula, card: one });
  });
  const mias = await openAs(mia, `/chats/${round.id}`);
  await mias.getByText('freigegeben von Tom', { exact: true }).waitFor();
  await mias.getByText('Ab wann?').click();
  await mias.getByText('Antwort:', { exact: true }).waitFor();
  // Tom is no longer among the people of the round after this, yet his name has to remain on the
  // decision.
  await norvd.ask('DELETE', `/api/groups/${round.id}/people/${tom.user.id}`);
  await mias.getByText('Tom ist nicht mehr in der Runde').waitFor();
  await mias.getByText('freigegeben von Tom', { exact: true }).waitFor();
});

test('the page of a task in a round names the other person who wrote to the agent', async () => {
  const round = await startRound('Abschluss', [mia, tom]);
  // `write` hands back what its callback returns, here the id of the task that the page is opened
  // with.
  const taskId = norvd.write((store) => {
    const task = testTask(store, paula.agent.id, round.id, { status: 'done' });
    for (const [userId, text] of [
      [tom.user.id, 'Nimm das andere Konto.'],
      [mia.user.id, 'Und runde auf.'],
    ] as const) {
      // `taskId` ties both messages to the task, and their authors differ: one is the reader, Mia,
      // and the other is not.
      store.addMessage({ chatId: round.id, taskId: task, author: 'human', userId, text });
    }
    return task;
  });
  const mias = await openAs(mia, `/tasks/${taskId}`);
  // This fits every `div` around the message, from the outermost inwards. The last one is the
  // closest, so a "Tom" elsewhere on the page does not count.
  const history = mias.getByRole('main').locator('div', { has: mias.getByText('Nimm das andere Konto.') });
  await mias.getByText('Und runde auf.').waitFor();
  expect(await history.last().innerText()).toContain('Tom');
  // The reader's own message stands there without her name.
  expect(await mias.getByRole('main').getByText('Mia', { exact: true }).count()).toBe(0);
});
