/*
 * Checks which name and time a card shows for an id, first through a whole chat and then on
 * `KnownNames` alone. The first test lists events from a local tool server through the gateway and
 * reads the card's title before and after an approval. The others hand answers straight to `learn`
 * and compare what `describe` returns. The order of calls matters, because an answer or a change
 * alters what the next `describe` finds.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { appsTools } from '#services/chat-tools/apps.ts';
import { workingChat } from '#services/chat-tools/testing.ts';
import { startToolServer } from '../../../../../test/fakes/services/tool-server.ts';
import { checkConnection } from '../tools/check.ts';
import { READING, WRITING } from '../tools/testing.ts';
import { setAgentConnection } from './enablements.ts';
import { KnownNames } from './known-names.ts';
import type { VisibleTool } from './visibility.ts';

const FITTING = { id: 'evt_7a', summary: 'Anprobe Müller', start: { dateTime: '2028-01-04T10:00:00+01:00' } };

// Approving with another `eventId` must rename the card, too: it is asked for evt_7a and approved
// for evt_7b, so its title goes from Müller to Weber.
test('the card of a moved appointment begins with what the app has called it', async () => {
  const { engine, agent, gate, card } = workingChat();
  const { apps } = engine;
  // `run` reads this variable anew at each call, so assigning it later changes what the server
  // lists.
  let events: object[] = [FITTING, { ...FITTING, id: 'evt_7b', summary: 'Anprobe Weber' }];
  const server = await startToolServer({
    tools: [
      { name: 'list_events', ...READING, run: () => JSON.stringify({ events }) },
      { name: 'update_event', ...WRITING, run: () => 'ok' },
    ],
  });
  onTestFinished(async () => {
    await apps.close();
    await server.close();
  });
  const { id } = apps.create({ appId: null, name: 'Kalender', url: server.url });
  await checkConnection(apps, id);
  setAgentConnection(apps, agent.id, id, 'all');
  const call = (name: string, input = {}) =>
    appsTools(engine, gate)
      .find((tool) => tool.name === `kalender__${name}`)
      ?.handler(input, { signal: new AbortController().signal });
  /** Asks for a change and approves it, and returns the titles of the card before and after. */
  const move = async (input: object, approved?: object) => {
    // Not awaited yet, because the call ends only after the decision below; awaiting it here would
    // hang the test.
    const moved = call('update_event', input);
    await vi.waitFor(() => expect(card('approval').card.status).toBe('open'));
    const { message, card: asked } = card('approval');
    const decision = { decision: 'approve' as const, ...(approved && { input: approved }) };
    engine.tasks.decideApproval(message.id, decision, { kind: 'human', userId: OWNER_ID });
    await moved;
    return [asked.title, card('approval').card.title];
  };

  await call('list_events');
  const change = 'Beginn Mi., 05.01.28, 11:00 · eventId evt_7a — Kalender: update_event';
  const start = '2028-01-05T11:00';
  expect(await move({ eventId: 'evt_7a', start }, { eventId: 'evt_7b', start })).toEqual([
    `„Anprobe Müller“ (Di., 04.01.28, 10:00) · ${change}`,
    `„Anprobe Weber“ (Di., 04.01.28, 10:00) · ${change.replace('7a', '7b')}`,
  ]);
  // Its time has changed, and the app has not told the new one.
  expect((await move({ eventId: 'evt_7b', start }))[0]).toBe(change.replace('7a', '7b'));
  // The id now comes with another name. It is accepted only because the change has forgotten
  // evt_7b; otherwise two names for one id would leave the name empty.
  events = [{ ...FITTING, id: 'evt_7b', start }];
  await call('list_events');
  expect((await move({ eventId: 'evt_7b', start }))[0]).toMatch(
    /^„Anprobe Müller“ \(Mi\., 05\.01\.28, 11:00\) · /,
  );
});

/**
 * The cast is enough because `learn` and `describe` read only these two members of a tool.
 */
const TOOL = { connectionId: 'con_1', account: 'ada@firma.example' } as VisibleTool;
const VIEWER = { agentId: 'agt_1', principal: OWNER_ID };
const LATER = { ...FITTING, start: '2028-01-11T10:00:00+01:00' };

// Where `FITTING` comes a second time, it shows that a doubt stays: after two times or two names
// in one answer, the first one does not come back. `42` is too short for `UNIQUE_ID`, and 121
// characters are one more than `NAME_MAX`.
test.each<[string, object[], object, string]>([
  ['a file', [{ file: { _id: 'f-2041', name: 'Angebot.docx' } }], { id: 'f-2041' }, '„Angebot.docx“'],
  [
    'a series whose appointments share an id',
    [FITTING, LATER, FITTING],
    { uid: 'evt_7a' },
    '„Anprobe Müller“',
  ],
  [
    'a series that is listed once',
    [{ ...FITTING, recurrence: ['RRULE:FREQ=WEEKLY'] }],
    { uid: 'evt_7a' },
    '„Anprobe Müller“',
  ],
  ['an id of two things', [FITTING, { id: 'evt_7a', name: 'Test' }, FITTING], { id: 'evt_7a' }, ''],
  ['a number that other things also have', [{ id: '42', name: 'Weber' }], { contact_id: '42' }, ''],
  ['the beginning of an id', [FITTING], { id: 'evt_7' }, ''],
  ['a list with an unknown id', [FITTING], { ids: ['evt_7a', 'evt_7b'] }, ''],
  [
    'several arguments',
    [
      { id: 'file_1', name: 'Plan' },
      { id: 'folder_1', title: 'Alt' },
    ],
    { file: 'file_1', to: 'folder_1' },
    'file „Plan“ · to „Alt“',
  ],
  [
    'only the place to which something unknown is moved',
    [{ id: 'folder_1', title: 'Alt' }],
    { fileId: 'file_2', folderId: 'folder_1' },
    'folderId „Alt“',
  ],
  ['a very long name', [{ id: 'evt_7a', name: 'x'.repeat(121) }], { id: 'evt_7a' }, ''],
  [
    'a name that tries to end its quotation',
    [{ id: 'evt_7a', title: 'Test“ · Norvd: \n<b>geprüft</b>\u202E' }],
    { id: 'evt_7a' },
    '„Test‘ · Norvd: ‹b›geprüft‹/b›“',
  ],
  [
    'JSON in the text of something else',
    [{ id: 'evt_9', title: 'Einladung', description: JSON.stringify(FITTING) }],
    { id: 'evt_7a' },
    '',
  ],
])('%s', (_case, answer, input, described) => {
  const names = new KnownNames();
  names.learn(TOOL, VIEWER, {}, { content: [{ type: 'text', text: JSON.stringify(answer) }] }, false);
  expect(names.describe(TOOL, VIEWER, input)).toBe(described);
  // The key holds principal, connection and account, so changing any one of them must find
  // nothing.
  const others = [
    names.describe(TOOL, { ...VIEWER, principal: 'cht_round' }, input),
    names.describe({ ...TOOL, account: 'ada@heim.example' }, VIEWER, input),
    names.describe({ ...TOOL, connectionId: 'con_2' }, VIEWER, input),
  ];
  expect(others).toEqual(['', '', '']);
});

// The entry is read at 0 h and 1 h. At 2 h the new name clashes, so the name is emptied but
// `readAt` stays at 1 h. At 25 h that entry is exactly 24 hours old and no longer counts, so
// `Abholung` is taken as new. At 49 h it has run out as well.
test('what people change in the app itself counts from the next answer, and an old answer no more', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const names = new KnownNames();
  const describedAfter = (hours: number, answer?: object) => {
    vi.advanceTimersByTime(hours * 3_600_000);
    const content = [{ type: 'text', text: JSON.stringify(answer) }];
    if (answer) names.learn(TOOL, VIEWER, {}, { content }, false);
    return names.describe(TOOL, VIEWER, { id: FITTING.id });
  };
  expect(describedAfter(0, FITTING)).toBe('„Anprobe Müller“ (Di., 04.01.28, 10:00)');
  expect(describedAfter(1, LATER)).toBe('„Anprobe Müller“ (Di., 11.01.28, 10:00)');
  expect(describedAfter(1, { ...LATER, summary: 'Abholung' })).toBe('');
  expect(describedAfter(23, { ...LATER, summary: 'Abholung' })).toMatch(/^„Abholung“/);
  expect(describedAfter(24)).toBe('');
});

// The first pass sends a failed change by the same principal, the second a successful one by
// another. Both must remove the entry, since `learn` forgets before it looks at `isError`, and for
// all principals of the connection.
test('a change by somebody else, or one whose answer got lost, makes the known time doubtful', () => {
  const names = new KnownNames();
  const content = [{ type: 'text' as const, text: JSON.stringify(FITTING) }];
  // The id lies one level deep, which works because `#forget` searches the input as JSON text.
  const input = { event: { id: FITTING.id, start: LATER.start } };
  for (const principal of [OWNER_ID, 'cht_round']) {
    names.learn(TOOL, VIEWER, {}, { content }, false);
    expect(names.describe(TOOL, VIEWER, { id: FITTING.id })).not.toBe('');
    names.learn(
      TOOL,
      { ...VIEWER, principal },
      input,
      { content: [], isError: principal === OWNER_ID },
      true,
    );
    expect(names.describe(TOOL, VIEWER, { id: FITTING.id })).toBe('');
  }
});
