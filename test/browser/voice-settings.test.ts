/** Voices in the interface: connecting a speech server, the card with proposals, and the voice of a proposed agent. */

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { AgentVoice, VoiceConfigInfo } from '@norv/shared/team/voice';
import { expect, onTestFinished, test } from 'vitest';
import { hire, ok } from '../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { startSpeech } from '../fakes/services/speech.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { holdRequest, recordRequests } from './support/held-requests.ts';
import { openPage, startWithPage } from './support/page.ts';
import { openSettings } from './support/settings.ts';

test('a speech server is added, and its voices reach the agents', async () => {
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  // Gives v0 to v7, even numbers female and odd ones male, so v3 is male. All speak German, which
  // is why the main language shows 8 native voices below.
  speech.voices = Array.from({ length: 8 }, (_, i) => ({
    id: `v${i}`,
    name: `Stimme ${i}`,
    language: 'de',
    gender: i % 2 ? 'male' : 'female',
  }));
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const ask = async <T>(method: string, path: string, body?: unknown) =>
    (await daemon.api<T>(method, path, body)).body;
  for (const name of ['Ada', 'Ben']) await ask('POST', '/api/agents', { name, role: 'Rechnet' });
  const page = await openPage(daemon.url);

  const dialog = await openSettings(page, 'Stimmen');
  await dialog.getByRole('button', { name: 'OpenAI-kompatibel' }).click();
  await dialog.getByRole('textbox', { name: 'Name' }).fill('eigen');
  await dialog.getByRole('textbox', { name: 'Basis-URL' }).fill(speech.url);
  // Several buttons in the settings can carry this name, and the last of them belongs to the form
  // just filled.
  await dialog.getByRole('button', { name: 'Speichern' }).last().click();
  await dialog.getByText('verbunden', { exact: true }).waitFor();
  await dialog.getByRole('combobox', { name: 'Hauptsprache' }).getByText('8 muttersprachl.').waitFor();
  await page.keyboard.press('Escape');

  const { agents, chats } = await ask<{ agents: Agent[]; chats: Chat[] }>('GET', '/api/state');
  // The card with the proposals appears in the chat of this type, which the daemon has without the
  // test creating it.
  const mainChat = chats.find(({ type }) => type === 'norv');
  await page.goto(`${daemon.url}/#/chats/${mainChat?.id}`);
  const card = page.locator('[data-card]').filter({ hasText: 'Stimmen für deine Agenten' });
  const rows = card.getByRole('listitem');
  await rows.first().waitFor();
  // Ada and Ben account for two rows. The third belongs to none of the agents created here.
  expect(await rows.count()).toBe(3);
  // Voice samples cost money, so none is requested before its button is pressed.
  const samples = () => speech.requests.filter(({ service }) => service === 'speech').length;
  expect(samples()).toBe(0);
  // Each press must cause exactly one request. Waiting for the count before the next press ties
  // every request to its row: 1 after the first, 2 after the second, 3 after the third.
  for (const [index, row] of (await rows.all()).entries()) {
    await row.getByRole('button', { name: 'Vorhören' }).click();
    await expect.poll(samples).toBe(index + 1);
  }

  // Reads the agent's file from the daemon's data folder, so the expectations test what was
  // written to disk and not what the page claims. The slug comes from the state fetched above, so
  // this works for agents that existed then.
  const file = (name: string) => {
    const slug = agents.find((agent) => agent.name === name)?.slug ?? '';
    return readFileSync(join(daemon.dataDir, 'agents', slug, 'AGENT.md'), 'utf8');
  };
  await rows.filter({ hasText: 'Ada' }).getByRole('button', { name: 'Nehmen' }).click();
  await rows.filter({ hasText: 'Ada' }).getByText('übernommen').waitFor();
  // The m flag lets the dollar sign match at the end of any line, as the voice is one line among
  // others in the file.
  expect(file('Ada')).toMatch(/voice: v\d$/m);
  // Taking one proposal must leave the others open.
  expect(file('Ben')).not.toMatch(/voice: v\d$/m);
  await card.getByRole('button', { name: 'Alle übernehmen' }).click();
  // Nothing on the page is awaited after the click, so the file is polled until the voice has been
  // written.
  await expect.poll(() => file('Ben')).toMatch(/voice: v\d$/m);
  await card.getByRole('button', { name: 'Alle übernehmen' }).waitFor({ state: 'detached' });

  // The voice that a proposal shows is the one that the new agent gets.
  const proposal = { name: 'Clara', role: 'Schreibt Angebote', description: 'Schreibt.', level: 'L1' };
  const text = ownToolStep('propose_agents', { agents: [proposal] });
  const ceoChat = await ask<Chat>('POST', '/api/ceo/chats');
  await ask('POST', `/api/chats/${ceoChat.id}/messages`, { text });
  await page.goto(`${daemon.url}/#/chats/${ceoChat.id}`);
  const offer = page.locator('[data-card]').filter({ hasText: 'Einstellungsvorschlag' });
  await offer.getByText(/Stimme \d · eigen/).waitFor();
  // The wait is set up before the click and awaited after it, because a quick answer could
  // otherwise pass unnoticed.
  const asked = page.waitForResponse(/for-proposal$/);
  await offer.getByRole('button', { name: 'Mann' }).click();
  // This answer names the voice for the changed gender. The same name has to appear in the offer,
  // and the same id has to end up with the new agent.
  const { voice } = (await (await asked).json()) as { voice: { id: string; name: string } };
  await offer.getByText(`${voice.name} · eigen`).waitFor();
  await offer.getByRole('button', { name: 'Anlegen' }).click();
  // Fetches the state anew on each call, because the list read earlier dates from before Clara was
  // created.
  const clara = async () =>
    (await ask<{ agents: Agent[] }>('GET', '/api/state')).agents.find(({ name }) => name === 'Clara');
  await expect.poll(clara).toBeTruthy();
  const id = (await clara())?.id;
  // Polled apart from the agent itself, since the agent may be listed before its voice is stored.
  await expect
    .poll(async () => (await ask<AgentVoice>('GET', `/api/agents/${id}/voice`)).config?.voice)
    .toBe(voice.id);
});

test('two quick changes of the voice wish are both sent, in their order', async () => {
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  const daemon = await startWithPage();
  const server = { kind: 'openai-compatible', name: 'eigen', baseUrl: speech.url, model: 'm', format: 'pcm' };
  await ok(daemon, 'POST', '/api/voices/custom', server);
  const { agent } = await hire(daemon, 'Ada');
  const path = `/api/agents/${agent.id}/voice`;
  // The starting wish has no age and one trait, so each of the two clicks below changes a
  // different part of it.
  await ok(daemon, 'PUT', path, { wish: { gender: 'female', character: ['warm'] } });

  const page = await openPage(`${daemon.url}/#/agents/${agent.id}`);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('reif').waitFor();
  // Recording starts once the page is ready. Reading the voice uses the same address, so the list
  // below keeps the PUT requests alone.
  const requests = recordRequests(page, /\/voice$/);
  const wishes = () =>
    requests
      .filter((one) => one.method() === 'PUT')
      .map((one) => (one.postDataJSON() as VoiceConfigInfo).wish);
  // Keeps the first change under way, so that the second click falls into the time before its
  // answer.
  const first = await holdRequest(page, /\/voice$/);
  await button('reif').click();
  await first.arrived;
  await button('tief').click();
  // The button shows the new state at once, although the change behind it has not been sent: one
  // request is out, and the second waits for its answer.
  expect(await button('tief').getAttribute('aria-pressed')).toBe('true');
  expect(wishes()).toHaveLength(1);
  first.release();
  const last = { gender: 'female', age: 'mature', character: ['warm', 'deep'] };
  // Each request carries the whole wish. The first adds the age to the starting wish and still has
  // only "warm", the second adds "deep" as well. In the wrong order the older wish would overwrite
  // the newer one.
  await expect.poll(wishes).toEqual([{ ...last, character: ['warm'] }, last]);
  await expect.poll(async () => (await ok<AgentVoice>(daemon, 'GET', path)).config?.wish).toEqual(last);
});
