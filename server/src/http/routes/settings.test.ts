/*
 * Tests which pages hear about a change of settings, and in which form. The first test changes
 * settings as the owner and compares the events on a second page of the owner with those on Mia's
 * page. The second one changes Mac folders in a temporary home and checks that the older event for
 * downloads is still sent where it is due.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerEvent } from '@norv/shared/events';
import { expect, onTestFinished, test } from 'vitest';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('a change is sent to all pages that it concerns, and to no others', async () => {
  const { engine, owner, mia, machine } = await startWithPeople();
  // Both sockets must be open before the first change, or they would miss its event.
  const [otherPage, miasPage] = [await machine.socket(), await mia.socket()];

  await owner.api('PUT', '/api/card-display', { default: 'compact' });
  await owner.api('PUT', '/api/owner', { name: 'Olga' });
  await owner.api('PUT', '/api/view-settings', { tasks: true });
  await owner.api('PUT', '/api/ceo-approvals', { effects: ['publish'] });
  // The amount is rounded to whole cents, so 25.004 becomes 25. The limit also counts as enabled,
  // although the request doesn't say so.
  const { body } = await owner.api('PUT', '/api/budget-settings', { monthlyEur: 25.004 });
  expect(body).toEqual({ enabled: true, monthlyEur: 25 });

  // Saving the budget sends costs.updated last, so once it is here, the events of the earlier
  // changes are here too. The hello event is left out because it belongs to connecting, not to a
  // change.
  const untilCosts = async (page: typeof otherPage) => {
    await page.next<ServerEvent>(({ type }) => type === 'costs.updated');
    return (page.messages as ServerEvent[]).filter(({ type }) => type !== 'hello');
  };
  // The new name causes two events, one with the owner's data and one for the list of people. The
  // view comes complete, with costs, although just tasks was sent.
  expect(await untilCosts(otherPage)).toMatchObject([
    { type: 'cardDisplay.updated', cardDisplay: { default: 'compact' } },
    { type: 'owner.updated', owner: { name: 'Olga' } },
    { type: 'users.updated' },
    { type: 'view.updated', view: { tasks: true, costs: true } },
    { type: 'ceoApprovals.updated', ceoApprovals: { effects: ['publish'] } },
    { type: 'budgets.updated', budgets: { monthlyEur: 25 } },
    { type: 'costs.updated' },
  ]);
  // Mia gets what concerns everybody. The owner's display, view, approvals and own data stay away
  // from her page.
  expect((await untilCosts(miasPage)).map(({ type }) => type)).toEqual([
    'users.updated',
    'budgets.updated',
    'costs.updated',
  ]);

  // Remembers the position in the stream of events, to prove that refused requests send nothing.
  const events = engine.events.current;
  // An amount of 0 is refused even when the limit is being switched off.
  const refused = { enabled: false, monthlyEur: 0 };
  expect((await owner.api('PUT', '/api/budget-settings', refused)).status).toBe(400);
  expect((await mia.api('PUT', '/api/budget-settings', { enabled: false })).status).toBe(403);
  expect((await mia.api('GET', '/api/budget-settings')).body).toEqual(body);
  expect(engine.events.current).toBe(events);
});

test('a change of a Mac folder is sent in the current and in the older format', async () => {
  const home = mkdtempSync(join(tmpdir(), 'norv-home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  for (const folder of ['Downloads', 'Documents']) mkdirSync(join(home, folder));
  const { engine, owner, mia, events } = await startWithPeople({
    with: { macFoldersEnv: { platform: 'darwin', mode: 'local', home } },
  });
  // Skip the probes of the folders, whose events would arrive later.
  engine.macFoldersStatus = async () => engine.macFoldersNow();
  engine.macDownloadsStatus = async () => engine.macDownloadsNow();
  const put = async (path: string, body: object) => {
    const before = events.length;
    const answer = await owner.api('PUT', path, body);
    // Collects the types sent since the request began. A set is enough, as neither order nor
    // repeats matter here.
    return { answer, told: new Set(events.slice(before).map(({ type }) => type)) };
  };

  const documents = await put('/api/mac-folders', { id: 'documents', enabled: false });
  expect(documents.answer.body).toMatchObject([
    { id: 'downloads', enabled: true },
    { id: 'documents', enabled: false },
  ]);
  // The older format knows nothing but downloads, so a change of documents must not send it.
  expect(documents.told).toEqual(new Set(['macFolders.updated']));
  const both = new Set(['macFolders.updated', 'macDownloads.updated']);
  expect((await put('/api/mac-folders', { id: 'downloads', enabled: false })).told).toEqual(both);
  // The older route works in the other direction too: it changes the same setting and tells both
  // kinds of pages.
  const downloads = await put('/api/mac-downloads', { enabled: true });
  expect(downloads).toMatchObject({ answer: { body: { enabled: true, available: true } }, told: both });

  expect((await put('/api/mac-folders', { id: 'music', enabled: true })).answer.status).toBe(400);
  expect((await mia.api('GET', '/api/mac-folders')).status).toBe(403);
});
