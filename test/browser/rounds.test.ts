/*
 * Plays rounds, which are group chats of people and agents, through real browser pages and checks
 * what each person sees and may do. One daemon and one set of agents serve the whole file: the
 * setup hires Paula, Emil and Ida and invites Jonas before any test runs. A test scripts the
 * agents' answers first, keyed by words of the coming question, then sends that question through
 * the API and follows the pages as the turn moves on. Steps that would pass too quickly to be seen
 * are paused or held and released by hand, so the order of releases is part of each test. Final
 * results are read from the daemon's state as well as from the page.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { AppState } from '@norv/shared/records/state';
import type { Locator, Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { FROM_OUTSIDE, type TestDevice } from '../daemon/start.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { holdRequest } from './support/held-requests.ts';
import { hasFocus, openPage, SIZES } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { type Hired, shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();
/**
 * These stay undefined until the setup has run, so they can be read inside tests but not while the
 * file itself is being loaded.
 */
let paula: Hired;
let emil: Hired;
let ida: Hired;
/**
 * Jonas is a person and not an agent. The token of his phone opens his browser view, and the phone
 * can also call the API directly beside that view.
 */
let jonas: { user: { id: string }; phone: TestDevice };
beforeAll(async () => {
  paula = await norvd.hire('Paula');
  emil = await norvd.hire('Emil');
  ida = await norvd.hire('Ida');
  jonas = await norvd.invite('Jonas Weber');
});

/** Starts a round of the owner, Jonas and these agents, and opens it as both people. */
async function openRound(
  title: string,
  agents: Hired[],
  projectId?: string,
): Promise<{ round: Chat; ada: Page; jonas: Page }> {
  const memberIds = agents.map(({ agent }) => agent.id);
  // Spreading an undefined project id adds no key, so a round outside a project sends no projectId
  // at all.
  const round = await norvd.ask<Chat>('POST', '/api/groups', {
    title,
    memberIds,
    peopleIds: [jonas.user.id],
    ...(projectId && { projectId }),
  });
  // The second page reaches the daemon through a proxy that is started with Jonas's token. The
  // first page goes to the daemon directly and acts as the owner.
  const token = { ...FROM_OUTSIDE, authorization: `Bearer ${jonas.phone.token}` };
  const { url } = await startRecordingProxy(norvd.url, token);
  const pages = [openPage(`${norvd.url}/#/chats/${round.id}`), openPage(`${url}/#/chats/${round.id}`)];
  // Promise.all keeps the order of its input, so the owner's page comes first even if Jonas's page
  // loads faster.
  const [ada, his] = (await Promise.all(pages)) as [Page, Page];
  // Both pages must show the title before a test goes on. A later check that something is absent
  // would otherwise pass on a page that is still empty.
  for (const page of [ada, his]) await page.getByRole('heading', { name: title, level: 1 }).waitFor();
  return { round, ada, jonas: his };
}

/**
 * Asks the daemon anew at each call, so a test compares what is stored and not what a page still
 * remembers.
 */
const chats = async () => (await norvd.ask<AppState>('GET', '/api/state')).chats;

test('two people see who speaks and whom the round waits for, and either of them steps in for both', async () => {
  const { round, ada, jonas: his } = await openRound('Messe', [paula, emil, ida]);
  const pages = [ada, his];
  // These words select the scripted answers, so the message that is sent below has to contain them
  // unchanged.
  const question = 'Welche Halle';
  /** Sets what an agent says next. It waits until the returned function is called. */
  const nextSays = (name: string, text: string) => {
    // The pause is the first step of the answer and the text the second. The agent is therefore
    // seen thinking until the release, and speaks right after it.
    const pause = norvd.pause();
    norvd.answerAs(name, question, pause.step, `#say ${text}`);
    return pause.release;
  };

  // The moderator is a run too, and reads the same question.
  const moderating = norvd.pause();
  // This answer names no agent and so is left for the moderator. It stays paused nearly to the
  // end, because the moderator's turn has to last long enough to be seen and stopped.
  norvd.answer(question, moderating.step, '#say {}');
  const endPaula = nextSays('Paula', 'Halle 4.');
  const endEmil = nextSays('Emil', '@Jonas Weber, passt dir Halle 4?');
  const endIda = nextSays('Ida', 'Ich schreibe es auf.');
  // All answers are in place before this message goes out, since it starts the runs that look for
  // them.
  await norvd.say(round, `@Paula @Emil @Ida ${question} nehmen wir?`);
  // Somebody who opens the round only now sees the same.
  await his.reload();
  for (const page of pages) {
    // Paula has the turn, so the queue holds the other two in the order in which the message
    // mentions them.
    await page.getByText('Paula denkt nach').waitFor();
    await page.getByText('· als Nächstes: Emil, Ida').waitFor();
  }
  endPaula();
  for (const page of pages) await page.getByText('Emil denkt nach').waitFor();

  // Emil's answer addresses Jonas, so the round stops for him although Ida is still in the queue.
  // The owner reads his name, and he himself reads "dich".
  endEmil();
  await ada.getByText('Die Runde wartet auf Jonas Weber').waitFor();
  await his.getByText('Die Runde wartet auf dich').waitFor();
  const withoutMe = { name: 'Weiter ohne mich' };
  // A count doesn't wait for anything. It means something here because the owner's page has
  // already shown that the round is waiting.
  expect(await ada.getByRole('button', withoutMe).count()).toBe(0);
  // The click below gives Emil another turn at once, so his second answer has to be scripted
  // before it. Ida keeps her place behind him.
  const endEmilAgain = nextSays('Emil', 'Dann nehmen wir sie.');
  await his.getByRole('button', withoutMe).first().click();
  for (const page of pages) await page.getByText('Emil denkt nach').waitFor();

  endEmilAgain();
  for (const page of pages) await page.getByText('Ida denkt nach').waitFor();

  // Ida was the last in the queue. With nobody left to speak, the moderator is asked who comes
  // next.
  endIda();
  for (const page of pages) await page.getByText('Moderator überlegt, wer dran ist').waitFor();
  // The owner stops the round while the moderator is still paused, and the button has to go from
  // Jonas's page too.
  await ada.getByRole('button', { name: 'Stopp' }).click();
  for (const page of pages) {
    await page.getByRole('button', { name: 'Stopp' }).waitFor({ state: 'detached' });
  }
  // Released after both pages have lost the button, so it was the stop that ended the round and
  // not a moderator who had finished.
  moderating.release();

  // The request of one window arrives after that of another.
  norvd.answer('Und das Catering', '#say @Jonas Weber, was meinst du?');
  await norvd.say(round, '@Emil Und das Catering?');
  const notNeeded = his.getByRole('button', { name: 'Nicht nötig' }).first();
  // Keeps the request of Jonas's browser on its way. The hold has to be set up before the click
  // that sends the request.
  const late = await holdRequest(his, /\/dismiss$/);
  await notNeeded.click();
  await late.arrived;
  // The phone belongs to the same person and doesn't pass through the held page, so its request
  // reaches the daemon first. The browser's request then finds nothing left to dismiss, and its
  // page still has to end in the calm state below.
  expect((await jonas.phone.api('POST', `/api/groups/${round.id}/dismiss`)).status).toBe(200);
  late.release();
  await his.getByText('Die Runde wartet gerade auf niemanden.').waitFor();
});

test('a round whose agents are gone says so, and only its owner brings in another', async () => {
  // This test deletes its agents, so it hires two of its own. The shared ones are needed again
  // further down.
  const agents = [await norvd.hire('Vera'), await norvd.hire('Otto')];
  const { round, ada, jonas: his } = await openRound('Standbau', agents);
  const hint = 'Hier antwortet kein Agent mehr';
  norvd.answer('Ist Halle 4 frei', '#say Halle 4 ist frei.');
  await norvd.say(round, '@Vera Ist Halle 4 frei?');
  for (const page of [ada, his]) await page.getByText('Halle 4 ist frei.').first().waitFor();
  // The hint is absent while the agents exist, which ties its later appearance to their deletion.
  expect(await ada.getByText(hint).count()).toBe(0);

  for (const { agent } of agents) await norvd.ask('DELETE', `/api/agents/${agent.id}`);
  // Neither page is reloaded, so the hint has to reach windows that are already open.
  for (const page of [ada, his]) await page.getByText(hint).waitFor();
  const bringIn = { name: 'Agent dazuholen' };
  expect(await his.getByRole('button', bringIn).count()).toBe(0);
  // Every div around the hint matches, from the outermost inwards. The last match is the innermost
  // one, which keeps the click on the button beside the hint and off others with the same name.
  const composer = ada.locator('div', { has: ada.getByText(hint) }).last();
  await composer.getByRole('button', bringIn).click();
  await ada.getByText('Liest mit, auch den bisherigen Verlauf').waitFor();
  await ada.getByRole('menuitem', { name: 'Emil' }).click();
  for (const page of [ada, his]) await page.getByText(hint).waitFor({ state: 'detached' });
  // Emil alone must remain, so the two deleted agents have left the stored member list as well as
  // the page.
  const group = (await chats()).find(({ id }) => id === round.id)?.group;
  expect(group?.members.map(({ agentId }) => agentId)).toEqual([emil.agent.id]);
});

test('the dialog keeps what was chosen while it is closed, and two people alone get a direct message', async () => {
  const page = await openPage(norvd.url);
  const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
  // A name given as a string matches any part of the label, so chip('Emil') also finds the chip
  // once it reads "Emil · Leitung".
  const chip = (name: string) => dialog.getByRole('button', { name });
  const open = () => page.getByRole('button', { name: 'Neue Runde' }).first().click();
  await open();
  await chip('Paula').click();
  await chip('Emil').click();
  await dialog.getByRole('combobox', { name: 'Leitung' }).click();
  await page.getByRole('option', { name: 'Emil' }).click();
  // A click on a chosen chip takes it out again. Emil leaves the round here while he is its lead.
  await chip('Emil · Leitung').click();
  await chip('Ida').click();
  await dialog.getByRole('button', { name: 'Abbrechen' }).click();
  // The dialog has to be gone from the page before it is opened again. What it shows then can't
  // come from elements that were merely hidden.
  await dialog.waitFor({ state: 'detached' });

  await open();
  expect(await dialog.getByRole('button', { pressed: true }).allInnerTexts()).toEqual(['Paula', 'Ida']);
  // Chosen again, Emil leads again.
  await chip('Emil').click();
  await chip('Emil · Leitung').waitFor();

  // Takes all three agents out again. With Jonas as the one remaining choice there are two people,
  // so the dialog offers a direct message and no mode.
  for (const name of ['Paula', 'Emil', 'Ida']) await chip(name).click();
  await chip('Jonas Weber').click();
  await dialog.getByText('Zu zweit — das wird eine Direktnachricht.').waitFor();
  expect(await dialog.getByText('Modus').count()).toBe(0);
  await dialog.getByRole('button', { name: 'Direktnachricht öffnen' }).click();
  // The click returns before the daemon has stored the chat, so the state is polled.
  await expect.poll(async () => (await chats()).some(({ purpose }) => purpose === 'dm')).toBe(true);
});

test('on a phone, the reason why a round is refused comes into view', async () => {
  const { agent } = await norvd.hire('Lena');
  // A private agent together with another person is the combination that gets refused below.
  await norvd.ask('PATCH', `/api/agents/${agent.id}`, { visibility: 'private' });
  // The height is cut to 560 pixels so that the content is likely to need scrolling. On a tall
  // screen the reason could be in view without any help.
  const page = await openPage(norvd.url, { viewport: { ...SIZES.phone, height: 560 } });
  await page.getByRole('button', { name: 'Neue Runde' }).first().click();
  const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
  for (const name of ['Lena', 'Ida', 'Jonas Weber']) await dialog.getByRole('button', { name }).click();
  await dialog.getByRole('button', { name: 'Runde starten' }).click();
  const reason = dialog.getByText('Lena ist privat');
  await reason.waitFor();
  // Waiting for the text isn't enough, since text that is scrolled out of sight still counts as
  // visible. The lower edges are compared instead, both measured from the top of the window.
  const bottomOf = (part: Locator) => part.evaluate((element) => element.getBoundingClientRect().bottom);
  expect(await bottomOf(reason)).toBeLessThanOrEqual(await bottomOf(dialog.locator('.ui-dialog-body')));
});

test('the sidebar shows where somebody is typing, until the person stops', async () => {
  const peopleIds = [jonas.user.id];
  const round = await norvd.ask<Chat>('POST', '/api/groups', { memberIds: [paula.agent.id], peopleIds });
  const direct = await norvd.ask<Chat>('POST', '/api/dms', { userId: jonas.user.id });
  const page = await openPage(norvd.url);
  // The label names Jonas, so typing by somebody else would not be counted.
  const dots = page
    .getByRole('navigation', { name: 'Norvd' })
    .getByRole('img', { name: /Jonas Weber schreibt/ });
  /** Reports the state each time, as a browser does, because it expires after some seconds. */
  const dotsWhile = async (on: boolean) => {
    for (const { id } of [round, direct]) await jonas.phone.api('POST', `/api/chats/${id}/typing`, { on });
    return dots.count();
  };
  // Two marks are expected, one for the round and one for the direct message. Each poll reports
  // the typing again before it counts, which keeps the state from expiring while the page catches
  // up.
  await expect.poll(() => dotsWhile(true)).toBe(2);
  await expect.poll(() => dotsWhile(false)).toBe(0);
});

test('only the person who may decide a card gets its buttons, and a project shows where a round waits', async () => {
  const parent = await norvd.ask<Project>('POST', '/api/projects', { name: 'Haus' });
  const project = await norvd.ask<Project>('POST', '/api/projects', { name: 'Garten', parentId: parent.id });
  const { round, ada, jonas: his } = await openRound('Schlüssel', [paula], project.id);
  const routine = { title: 'Gießen', kind: 'message', text: 'Bitte gießen', schedule: 'täglich 08:00' };
  // One run does both things in turn: the tool step puts up a card for the owner, then the text
  // makes the round wait for Jonas. The two kinds of waiting are thus on the page together.
  norvd.answer('Wer gießt', ownToolStep('propose_routine', routine), '#say @Jonas Weber, holst du sie?');
  await norvd.say(round, '@Paula Wer gießt?');
  await ada.getByRole('button', { name: 'Einrichten' }).waitFor();
  await his.getByText(/^Wartet auf .+\. Niemand sonst kann das entscheiden\.$/).waitFor();
  // Jonas's card has been drawn by now, so the missing button isn't just late.
  expect(await his.getByRole('button', { name: 'Einrichten' }).count()).toBe(0);

  await his.getByText('Die Runde wartet auf dich').waitFor();
  // His address is that of the proxy. Going to the daemon's own address would open the page as the
  // owner.
  const { origin } = new URL(his.url());
  await his.goto(`${origin}/#/projects`);
  // Looks in the main area alone, because the sidebar can carry the same mark.
  await his.getByRole('main').getByRole('img', { name: 'wartet auf dich' }).waitFor();
  await his.setViewportSize(SIZES.phone);
  await his.goto(`${origin}/#/chats`);
  // The name has to start with the inner project and end with the title of the waiting round, so
  // one link tells both where and what.
  await his.getByRole('link', { name: /^Garten .*wartet auf dich · Schlüssel$/ }).waitFor();
});

test('six of many agents are brought together by keyboard alone, and work only with a lead and a goal', async () => {
  const agents: Hired[] = [];
  // The index is the agent's number, its role and its place in the array, so agents[42] is "Agent
  // 42" with "Rolle 42".
  for (let index = 0; index < 60; index++) {
    agents.push(await norvd.hire(`Agent ${index}`, { role: `Rolle ${index}` }));
  }
  const page = await openPage(norvd.url);
  const { keyboard } = page;
  await page.getByRole('navigation', { name: 'Norvd' }).getByText('Agent 0').waitFor();
  await keyboard.press('Control+k');
  await page.getByRole('dialog', { name: 'Befehlspalette' }).waitFor();
  await keyboard.type('Neue Runde');
  await keyboard.press('Enter');
  const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
  // The dialog has to put the focus into the title by itself. All keys that follow count on this
  // starting point.
  await expect.poll(() => hasFocus(dialog.getByRole('textbox', { name: 'Titel' }))).toBe(true);
  await keyboard.type('Hallenplan');
  await keyboard.press('Tab');
  // Seven numbers are typed but a round takes six agents, so the last one, 3, must change nothing.
  // The number 7 also occurs in 17 and 27, yet Enter has to pick Agent 7.
  for (const number of ['7', '42', '51', '10', '15', '59', '3']) {
    await keyboard.type(number);
    await keyboard.press('Enter');
  }
  const chosen = dialog.getByRole('button', { pressed: true });
  // The chips stand in the order of hiring, not in the order in which they were picked.
  expect(await chosen.allInnerTexts()).toEqual([
    'Agent 7',
    'Agent 10',
    'Agent 15',
    'Agent 42',
    'Agent 51',
    'Agent 59',
  ]);
  // Without the exact match the name would also fit Agent 30 to Agent 39.
  expect(await dialog.getByRole('button', { name: 'Agent 3', exact: true }).isDisabled()).toBe(true);
  await keyboard.press('Escape');

  // Move on to the chosen agents, Jonas, the lead and the mode, whose second option is a work round.
  for (const key of ['Tab', 'Tab', 'Tab', 'Tab', 'ArrowRight']) await keyboard.press(key);
  const start = dialog.getByRole('button', { name: 'Arbeitsrunde starten' });
  await dialog.getByText('Eine Arbeitsrunde braucht eine Leitung.').waitFor();
  expect(await start.isDisabled()).toBe(true);
  // Goes back one stop from the mode to the lead, opens its list and finds the agent by role. Once
  // a lead is set, the dialog asks for the goal, so it names one missing thing at a time.
  await keyboard.press('Shift+Tab');
  await keyboard.press('Enter');
  await keyboard.type('Rolle 42');
  await keyboard.press('Enter');
  await dialog.getByText('Eine Arbeitsrunde braucht ein Ziel.').waitFor();
  expect(await start.isDisabled()).toBe(true);
  await keyboard.press('Tab');
  await keyboard.press('Tab');
  await keyboard.type('Der Stand steht');
  // Six agents and the owner make seven. Jonas was passed over with Tab and isn't in the round.
  await dialog.getByText('7 Teilnehmer, dich eingerechnet').waitFor();
  for (const key of ['Tab', 'Tab', 'Tab', 'Enter']) await keyboard.press(key);

  await dialog.waitFor({ state: 'detached' });
  const round = (await chats()).find(({ title }) => title === 'Hallenplan')?.group;
  expect(round).toMatchObject({ leadId: agents[42]?.agent.id, mode: 'work', goal: 'Der Stand steht' });
  expect(round?.members).toHaveLength(6);
  expect(new URL(page.url()).hash).toMatch(/^#\/chats\/chat_/);
});

test('a round that is made from a chat waits for a click if its person writes elsewhere by then', async () => {
  const page = await openPage(`${norvd.url}/#/chats/${paula.chat.id}`);
  const place = () => new URL(page.url()).hash;
  // The round is made by this request. Holding it gives the person time to move to another chat.
  const summary = await holdRequest(page, /\/round$/);
  await page.getByRole('button', { name: 'Agent dazuholen', exact: true }).click();
  await page.getByRole('menuitem', { name: /^Emil/ }).click();
  await summary.arrived;
  const other = `#/chats/${ida.chat.id}`;
  // Only the part after the # changes, so the browser doesn't load the page again and the held
  // request stays alive.
  await page.goto(`${norvd.url}/${other}`);
  summary.release();
  await page.getByText('Runde mit Paula und Emil angelegt').waitFor();
  // The notice has appeared and the page is still on the other chat, so the finished round didn't
  // pull the person away.
  expect(place()).toBe(other);

  await page.getByRole('button', { name: 'Öffnen', exact: true }).click();
  // Finds the round by its two agents, which works as long as no other group here has exactly two.
  // The round with Vera and Otto ends with Emil alone.
  const round = (await chats()).find(({ type, group }) => type === 'group' && group?.members.length === 2);
  await expect.poll(place).toBe(`#/chats/${round?.id}`);
});
