/*
 * Plays one month in which a member's run uses up the shared limit, then compares what the member
 * and the owner get to read through the API, the socket and their chats. The later steps build on
 * the costs booked earlier. The last part calls the text functions directly, with a fixed date
 * where the month's name matters.
 */
import type { Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import { expect, test } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { scripted } from '#engine/turn/testing.ts';
import { updateUserProfile } from '#services/people/profile.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { updateBudgetSettings } from './settings.ts';
import { endInOurWords, SIGN_IN_TO_CLAUDE, taskLimitText, warningText } from './texts.ts';

test('only the owner learns what everybody spent together, and how to sign in to Claude', async () => {
  // The harness stops Mia's run at its cap. Its error names the amount that was left this month.
  const usage = { tokensIn: 1, tokensOut: 1, usd: 450, model: null };
  // The amounts fit together: 1000 − 654.32 leaves 345.68 euros. At the rate that turns 450
  // dollars into 387 euros, that is 401.95 dollars, so this message would let Mia work out the
  // total.
  const runtime = scripted([{ type: 'error', message: 'Reached maximum budget ($401.95)', usage }]);
  const { engine, owner, mia } = await startWithPeople({ runtime });
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  store.ensureDirectChats(agent.id);
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  // Booked on a run outside Mia's chat, so it counts towards the limit but not towards her own
  // costs.
  store.bookCosts({ runId, agentId: agent.id, model: null, tokensIn: 1, tokensOut: 1, usd: 1, eur: 654.32 });
  updateBudgetSettings(store, { monthlyEur: 1000 });
  const socket = await mia.socket();

  const messages = `/api/chats/${store.chatForAgent(agent.id, mia.id)?.id}/messages`;
  for (const text of ['Hallo', 'Geht es weiter?']) {
    await mia.api('POST', messages, { text });
    // The first run must have ended and booked its costs before the second message is sent. Only
    // then is the limit reached and the message held back.
    await whenIdle(engine);
  }
  // Waits until the socket has delivered a system message, so that the search for amounts below
  // also covers what was pushed live.
  await socket.next<{ type: string; message: Message }>(
    ({ type, message }) => type === 'message.new' && message.author === 'system',
  );
  const { body: chatOfMia } = await mia.api<Message[]>('GET', messages);
  expect(chatOfMia.map(({ text }) => text)).toEqual([
    'Hallo',
    'Fehler: Rest der Kostengrenze erreicht',
    'Geht es weiter?',
    'Die Kostengrenze ist erreicht. Der Besitzer kann sie unter Einstellungen › Kosten erhöhen. Deine Nachricht wartet so lange, höchstens einen Tag. „/stopp“ nimmt sie zurück.',
  ]);
  const { body: state } = await mia.api<AppState>('GET', '/api/state');
  expect(state.costs).toEqual({ monthEur: 387, perAgent: { [agent.id]: 387 } });
  expect(JSON.stringify([chatOfMia, state, socket.messages])).not.toMatch(/654[.,]3|1041[.,]3|401\.9/);

  const { body: own } = await owner.api<AppState>('GET', '/api/state');
  // 654.32 + 387, the sum that Mia must not see.
  expect(own.costs.norvMonthEur).toBeCloseTo(1041.32);
  // The spending jumps from 65 to 104 percent, so there is a single warning, for level 100.
  expect(store.messages(store.norvChat(null, owner.id)?.id ?? '').map(({ text }) => text)).toEqual([
    warningText({ level: 100, spentEur: 1041.32, limitEur: 1000 }),
  ]);

  // With a name set, the texts for members say "Olga" instead of "Der Besitzer".
  updateUserProfile(store, owner.id, { name: 'Olga' });
  const refused = { type: 'error', message: 'Not logged in', fault: 'login' } as const;
  const chats = [owner.id, mia.id].map((person) => store.chatForAgent(agent.id, person)?.id ?? '');
  expect(chats.map((id) => endInOurWords(store, id, refused).message)).toEqual([
    SIGN_IN_TO_CLAUDE,
    'Claude ist nicht angemeldet. Olga kann das unter Einstellungen › Modelle & Anmeldung mit einem neuen Token ändern, auch wenn dort „bereit“ steht.',
  ]);
  // In Berlin it is still December at this time. The following month is then number 13 and has to
  // come out as January.
  const newYearsEve = new Date('2026-12-31T20:00:00Z');
  expect(warningText({ level: 100, spentEur: 10.5, limitEur: 10 }, newYearsEve)).toBe(
    'Die Kostengrenze ist erreicht: 10,50 € von 10,00 € im Dezember. Neue Läufe starten erst wieder, wenn du sie unter Einstellungen › Kosten erhöhst (oder ab Januar).',
  );
  expect([true, false].map((forOwner) => taskLimitText(store, forOwner, newYearsEve))).toEqual([
    'Die Kostengrenze für Dezember ist erreicht. Erhöhe sie. Danach oder ab Januar geht es mit „Fortsetzen“ weiter.',
    'Die Kostengrenze für Dezember ist erreicht. Olga kann sie erhöhen. Danach oder ab Januar geht es mit „Fortsetzen“ weiter.',
  ]);
});
