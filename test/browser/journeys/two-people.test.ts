import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import { expect } from 'vitest';
import { FROM_OUTSIDE } from '../../daemon/start.ts';
import { type RecordingProxy, startRecordingProxy } from '../support/recording-proxy.ts';
import { journey } from './journey.ts';
import { aPdf, attach, goToChat, openSettings, search } from './steps.ts';
import type { TestPerson } from './test-person.ts';

/** Words that only the owner or only the member may ever receive. */
const OWNERS = { agent: 'Zebulon', role: 'Tagebuchpflege', said: 'Gehaltsliste', file: 'Testament' };
const MEMBERS = { agent: 'Quirina', role: 'Bewerbungshilfe', said: 'Arzttermin', file: 'Lebenslauf' };

type Secrets = typeof OWNERS;

/** The ids of the records that a person has created. */
interface CreatedIds {
  agent: string;
  sharedChat: string;
  privateChat: string;
  message: string;
  attachment: string;
  card: string;
}

journey('two people', 'phone-dark-touch', async (journey) => {
  const daemon = await journey.start();
  await daemon.api('PUT', '/api/owner', { name: 'Ada Berger' });
  await daemon.api('POST', '/api/agents', { name: 'Paula', role: 'Buchhaltung' });
  const ownersProxy = await startRecordingProxy(daemon.url);
  const owner = await journey.open(ownersProxy.url);

  const people = await openSettings(owner, 'Menschen');
  await owner.press(people.getByRole('button', { name: 'Mensch einladen' }));
  await owner.write(owner.page.getByRole('textbox', { name: 'Name' }), 'Mara Lindt');
  await owner.press(owner.page.getByRole('button', { name: 'Einladen', exact: true }));
  const invitation = owner.page.getByRole('dialog', { name: 'Mara Lindt ist eingeladen' });
  const pairingCode = (await invitation.getByText(/^\d{3} \d{3}$/).innerText()).replace(' ', '');
  await owner.check('invitation');

  // The member connects through a proxy. From the daemon's own machine she would count as the owner, paired or not.
  journey.expectFailure(/status of 401 .*\/api\/devices\/me\)/);
  journey.expectFailure(/status of 403 .*\/api\/devices\/pair\)/);
  const membersProxy = await startRecordingProxy(daemon.url, FROM_OUTSIDE);
  const member = await journey.open(membersProxy.url);
  const code = member.page.getByRole('textbox', { name: 'Code' });
  await member.write(code, pairingCode === '000000' ? '111111' : '000000');
  await member.page.getByRole('alert').getByText('Code ungültig oder abgelaufen').waitFor();
  await member.check('wrong code');
  expect(membersProxy.responses().join()).not.toMatch(/Buchhaltung|Ada Berger/);
  await member.write(code, pairingCode);

  // Her first screen is the list of her chats on a phone, and otherwise the CEO's greeting.
  const main = member.page.getByRole('main');
  await main
    .getByRole('link', { name: 'Paula' })
    .or(main.getByRole('heading', { name: 'Hallo Mara,' }))
    .waitFor();
  await member.check('first screen');
  const { me } = (await ask<AppState>(member, 'GET', '/api/state')).body;
  expect(me).toMatchObject({ role: 'member' });
  await owner.press(invitation.getByRole('button', { name: 'Fertig' }));
  await people.getByText(/^1 Gerät/).waitFor();
  await owner.check('people');
  await owner.page.keyboard.press('Escape');
  await goToChat(member, 'Paula');
  await goToChat(owner, 'Paula');

  // Both talk at the same time, so each page is connected while the other person's data change.
  const [ownersIds, membersIds] = await Promise.all([talk(owner, OWNERS), talk(member, MEMBERS)]);
  journey.expectFailure(/status of 40[34] .*\/api\//);
  await tryToReach(member, OWNERS, ownersIds);
  await tryToReach(owner, MEMBERS, membersIds);

  // Nothing has changed, and both pages have received every event up to now.
  for (const [person, { privateChat }] of [
    [owner, ownersIds],
    [member, membersIds],
  ] as const) {
    await person.page.goto(new URL(`#/chats/${privateChat}`, person.page.url()).href);
    await person.press(person.page.getByRole('button', { name: 'Übernehmen' }));
    await person.page.getByRole('button', { name: 'Übernehmen' }).waitFor({ state: 'detached' });
  }

  // When the member is removed, her open page loses its access.
  journey.expectFailure(/status of 401 |WebSocket connection .* HTTP Authentication failed/);
  await owner.page.goto(`${ownersProxy.url}/#/chats`);
  await owner.page.getByText('Direktnachrichten').waitFor();
  const team = await openSettings(owner, 'Menschen');
  await owner.press(team.getByRole('button', { name: 'Mara Lindt: Menü' }));
  await owner.press(owner.page.getByRole('menuitem', { name: 'Entfernen…' }));
  await owner.press(owner.page.getByRole('button', { name: 'Entfernen', exact: true }));
  await member.page.getByRole('heading', { name: 'Diesen Browser verbinden' }).waitFor();
  await member.page.getByText('Wer ihn öffnet, liest deine Chats.').waitFor();
  await owner.page.getByText('Direktnachrichten').waitFor({ state: 'detached' });

  const ownersMarks = [...Object.values(OWNERS), ...Object.values(ownersIds)];
  const membersMarks = [...Object.values(MEMBERS), ...Object.values(membersIds)];
  expectOnly(ownersProxy, ownersMarks, membersMarks);
  expectOnly(membersProxy, membersMarks, ownersMarks);
});

/** Talks to the shared agent, whose chat is open, and then to a private agent, which leaves a card. */
async function talk(person: TestPerson, secrets: Secrets): Promise<CreatedIds> {
  const { page } = person;
  const sharedChat = page.url().split('/').at(-1) ?? '';
  await attach(person, [aPdf(`${secrets.file}.pdf`)]);
  await person.sendMessage(`Denk an: ${secrets.said}`);
  await page.getByText(`Verstanden: „Denk an: ${secrets.said}“. (Antwort zur Probe)`).waitFor();
  await person.check('shared agent');

  const values = { name: secrets.agent, role: secrets.role, visibility: 'private' };
  const { body: made } = await ask<{ agent: Agent; chat: Chat }>(person, 'POST', '/api/agents', values);
  await goToChat(person, secrets.agent);
  await person.sendMessage('Nimm bitte Opus');
  await page.getByText('du musst nur noch bestätigen.').waitFor();
  await person.check('private agent');

  const read = async (chat: string) =>
    (await ask<Message[]>(person, 'GET', `/api/chats/${chat}/messages`)).body;
  const [first] = await read(sharedChat);
  return {
    agent: made.agent.id,
    sharedChat,
    privateChat: made.chat.id,
    message: first?.id ?? 'none',
    attachment: first?.attachments?.[0]?.id ?? 'none',
    card: (await read(made.chat.id)).find(({ card }) => card)?.id ?? 'none',
  };
}

/** Lists over the whole workforce; not all of them have a screen yet. */
const OVERVIEWS = [
  'state',
  'needs-you',
  'users',
  'people',
  'devices',
  'approvals/log',
  'rules/overview',
  'runs/timings',
  'norv/history',
  'data/summary',
  'card-display',
  'ceo-approvals',
];

/** Requests that a person could send with another person's ids. */
const FOREIGN_REQUESTS: [method: string, path: string, id: keyof CreatedIds, body?: object][] = [
  ['GET', '/api/chats/:id/messages', 'sharedChat'],
  ['GET', '/api/chats/:id/messages', 'privateChat'],
  ['POST', '/api/chats/:id/messages', 'privateChat', { text: 'Hallo' }],
  ['DELETE', '/api/chats/:id', 'privateChat'],
  ['POST', '/api/messages/:id/reactions', 'message', { emoji: '👍' }],
  ['POST', '/api/messages/:id/setting', 'card', { decision: 'reject' }],
  ['GET', '/api/attachments/:id', 'attachment'],
  ['GET', '/api/attachments/:id/meta', 'attachment'],
  ['GET', '/api/agents/:id', 'agent'],
  ['GET', '/api/agents/:id/files', 'agent'],
  ['GET', '/api/agents/:id/history', 'agent'],
  ['PATCH', '/api/agents/:id', 'agent', { name: 'Meiner' }],
];

/**
 * Tries to reach the other person's data: through the search, at their addresses, and with requests to the daemon.
 */
async function tryToReach(person: TestPerson, secrets: Secrets, ids: CreatedIds): Promise<void> {
  const { page, setup } = person;
  const palette = await search(person, secrets.agent);
  await palette.getByText('Nichts gefunden.').waitFor();
  await page.keyboard.press('Escape');
  await palette.waitFor({ state: 'detached' });

  const nothing = page.getByText(
    setup.size === 'phone' ? 'Chat nicht gefunden' : 'woran arbeiten wir heute?',
  );
  await page.goto(new URL(`#/chats/${ids.sharedChat}`, page.url()).href);
  await nothing.waitFor();
  await page.goto(new URL(`#/chats/${ids.privateChat}`, page.url()).href);
  await page.reload();
  await nothing.waitFor();
  await person.check('address of the other');
  expect(await page.content()).not.toMatch(new RegExp(Object.values(secrets).join('|')));

  for (const path of OVERVIEWS)
    expect([200, 403]).toContain((await ask(person, 'GET', `/api/${path}`)).status);
  for (const [method, path, id, body] of FOREIGN_REQUESTS) {
    const answer = await ask(person, method, path.replace(':id', ids[id]), body);
    expect.soft(answer, `${method} ${path}`).toEqual({
      status: 404,
      body: { error: expect.stringMatching(/^(\w+ n|N)icht gefunden$/) },
    });
  }
}

/**
 * Expects that the recorded traffic contains the person's own words, which shows that recording works, and none of
 * the other person's.
 */
function expectOnly(proxy: RecordingProxy, own: string[], others: string[]): void {
  for (const heard of [proxy.responses(), proxy.frames()]) {
    const places = (mark: string) =>
      heard.flatMap((text) => {
        const at = text.toLowerCase().indexOf(mark.toLowerCase());
        return at < 0 ? [] : text.slice(Math.max(0, at - 200), at + 100);
      });
    expect.soft(own.filter((mark) => places(mark).length === 0)).toEqual([]);
    expect.soft(others.flatMap(places)).toEqual([]);
  }
}

/** Sends a request from the person's page, with their browser's login. */
function ask<T>({ page }: TestPerson, method: string, path: string, body?: object) {
  const init = { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) };
  return page.evaluate(
    async ({ path, init }) => {
      const answer = await fetch(path, init);
      return { status: answer.status, body: (await answer.json()) as T };
    },
    { path, init },
  );
}
