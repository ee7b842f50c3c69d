/*
 * Checks what becomes of live pages when the person in whose chats they lie is removed from the
 * team: pages in a project chat pass to the owner, pages in a direct chat end. The tests set up a
 * page for Tom, remove him and then read the store, the page's values and the messages to the
 * owner. Where losses are forecast, partingFromTeam runs before removeUser, because it works from
 * the chats that Tom still owns at that point.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { testProject } from '#db/store/testing.ts';
import { testFolders } from '#services/config/testing.ts';
import { writeDataset } from '#services/live/datasets/write.ts';
import { keptDatasets } from '#services/live/held/kept.ts';
import { normalizeSchema } from '#services/live/schema.ts';
import { configureHook, hookPath, receiveHookCall } from '#services/live/share/hook.ts';
import { createLink, listLinks } from '#services/live/share/links.ts';
import { lossesFor } from '../chats/losses.ts';
import { projectChat } from '../chats/project-chats.ts';
import { archiveAgent } from './archive-agent.ts';
import { partingFromTeam } from './leave-round.ts';
import { inviteUser, removeUser } from './people.ts';

/**
 * Entries from outside go into orders, which has no source, while tasks is filled from the app's
 * own tasks. One trigger runs on a schedule and the other on changed data, so a count of 2 paused
 * rules shows that both sorts are covered.
 */
const SCHEMA = normalizeSchema({
  datasets: {
    orders: { description: 'Bestellungen' },
    tasks: { source: { kind: 'norv', what: 'tasks' } },
  },
  triggers: {
    morgens: { when: { schedule: 'täglich 07:00' }, instruction: 'Fass zusammen' },
    neu: { when: { dataset: 'orders', changed: true }, instruction: 'Schreib die neuesten Mails dazu' },
  },
});

/** A page without data in Tom's chat about a project. */
function pageOfTom() {
  const { agent, engine, store } = testFolders();
  agent('Chef', { id: CEO_ID });
  const tom = inviteUser(engine, 'Tom');
  const ada = agent('Ada');
  const project = testProject(store, 'prj_shop', { name: 'Laden' });
  // The project chat matters here: projectPagesOf passes on only live pages that have a project
  // and lie in a chat that is the person's alone.
  const chatId = projectChat(engine, project, ada.id, tom).id;
  const values = { id: 'art_1', agentId: ada.id, chatId, title: 'Laden', path: '/1', bytes: 1 };
  store.createArtifact({ ...values, kind: 'html' });
  return { engine, store, tom, project };
}

it('the shop goes on when the person leaves who had its page built, and the owner gets the page', async () => {
  const test = testFolders();
  const { engine, store, share } = { ...test, share: test.engine.share };
  test.agent('Chef', { id: CEO_ID });
  const tom = inviteUser(engine, 'Tom');
  const ada = test.agent('Ada');
  const project = testProject(store, 'prj_shop', { name: 'Laden' });
  // This chat has no project, so a page built in it has nobody to go to and ends with Tom.
  const direct = store.chatForAgent(ada.id, tom)!.id;
  const build = async (chatId: string, title: string) => {
    const input = { title, content: "<script>norv.subscribe('orders', draw)</script>", schema: SCHEMA };
    const page = { ...input, kind: 'html', live: true } as const;
    const { artifact } = await engine.artifacts.save(ada.id, { chatId, taskId: null }, page);
    // The webhook and the read-only link are both set up in Tom's name on each page. Their fate
    // after his removal therefore depends on the page alone.
    configureHook(share, artifact.id, { dataset: 'orders', mode: 'append' }, tom);
    createLink(share, artifact.id, 'Lager', tom);
    // Calls from outside need only the last segment of the address. Token and link are read once,
    // before the removal, so later calls use the addresses that Tom may still know.
    const token = hookPath(share, artifact.id)?.split('/').at(-1) ?? '';
    const link = listLinks(share, artifact.id, '')[0]?.url?.split('/').at(-1) ?? '';
    return {
      id: artifact.id,
      order: (body: string) =>
        receiveHookCall(share, artifact.id, token, { headers: {}, body, size: body.length }).status,
      screen: () => share.data(artifact.id, link, 'v', null),
    };
  };
  const shop = await build(projectChat(engine, project, ada.id, tom).id, 'Bestellungen');
  const own = await build(direct, 'Merkzettel');
  store.createTask({
    ...{ workspaceId: engine.workspaceId, agentId: ada.id, chatId: direct, title: 'Privat', description: '' },
  });
  // Copies Tom's private task into the tasks dataset of the shop page. Without the check that it
  // is there now, its absence after the removal would prove nothing.
  engine.live.syncSources(shop.id, SCHEMA);
  store.setArtifactInstructions(shop.id, 'Preise netto');
  expect(JSON.stringify(engine.live.values(shop.id))).toContain('Privat');
  expect(shop.order('Tisch')).toBe(202);
  const { chatId } = engine.live.artifact(shop.id);
  const order = { cause: 'artifact', ref: shop.id, agentId: ada.id, chatId, text: 'Bestell Holz' } as const;
  // An order that still waits ends even though its page lives on: partingFromTeam takes only the
  // passed-on pages out of what ends, not the waiting turns of their chats.
  engine.waiting.add(order, { isNeeded: false });

  const { ends, pauses } = lossesFor(engine, partingFromTeam(engine, tom), OWNER_ID);
  // Two pages exist, but the count is 1, because the shop page is filtered out as passed on and
  // only the one from the direct chat ends.
  expect(ends).toContainEqual({ kind: 'used-page', count: 1, names: [] });
  expect(ends).toContainEqual({ kind: 'order', count: 2, names: [] });
  expect(pauses).toEqual([{ kind: 'page-rule', count: 2, names: [] }]);

  removeUser(engine, tom);
  expect(store.waitingTurns({ ref: shop.id })).toEqual([]);
  // The same old token still gets 202 on the shop page, and this second entry must then stand
  // behind the first one in orders.
  expect([shop.order('Stuhl'), own.order('Stuhl')]).toEqual([202, 404]);
  expect([shop.screen().status, own.screen().status]).toEqual([200, 404]);
  expect(store.artifactsFor(OWNER_ID).map(({ title }) => title)).toEqual(['Bestellungen']);
  const values = engine.live.values(shop.id);
  expect(values.orders).toEqual(['Tisch', 'Stuhl']);
  expect(JSON.stringify(values)).not.toContain('Privat');
  expect(engine.live.triggerStates(engine.live.artifact(shop.id))).toMatchObject([
    ...[{ paused: true }, { paused: true }],
  ]);
  // Part of the removal goes on after removeUser has returned. Wait until its keys are gone before
  // reading the page's file and its new chat.
  await expect.poll(() => store.heartbeatKeys('person-removal:')).toEqual([]);
  expect(engine.artifacts.read(shop.id).content).toContain('orders');
  // Read the chat again, since the one from before the removal was Tom's.
  const chat = engine.live.artifact(shop.id).chatId;
  expect(store.chatOwner(chat)).toBe(OWNER_ID);
  expect(store.messages(chat).map(({ text }) => text)).toEqual([
    'Die Live-Seite „Bestellungen“ von Tom gehört jetzt dir. Sie behält ihren Webhook und ihre Nur-lesen-Links. Tom kann die Adressen noch kennen: Neue legst du auf der Seite unter „Live“ an. Ihre Trigger pausieren, bis du sie dort einschaltest: Die Agenten arbeiten dann mit deinen Apps. Was vorher kommt, steht nur auf der Seite. Ihre dauerhaften Anweisungen gelten jetzt als deine: „Preise netto“',
  ]);
});

it('what people and the shop enter outlasts an app that only the removed person had', () => {
  const { engine, store, tom } = pageOfTom();
  const source = { kind: 'app', tool: 'lager__list', input: {} };
  engine.live.enable(
    'art_1',
    normalizeSchema({ datasets: { stock: { source }, orders: { writable: 'user' } } }),
  );
  // The entry comes in by webhook, so it has a different origin than stock, which only an app can
  // fill.
  writeDataset(engine.live, 'art_1', 'orders', 'append', 'Tisch', { origin: 'webhook', actor: 'webhook' });

  removeUser(engine, tom);
  // Only orders is listed as kept. The app's dataset is missing here, and the message to the owner
  // names it instead.
  expect(keptDatasets(engine.live, engine.live.artifact('art_1'), { undecided: true })).toMatchObject([
    { name: 'orders', value: ['Tisch'] },
  ]);
  const texts = store.messages(engine.live.artifact('art_1').chatId).map(({ text }) => text);
  expect(texts.join()).toContain(
    'Aus einer App, die du nicht hast, kam bisher: „stock“. Das bleibt jetzt leer.',
  );
  expect(texts.join()).not.toContain('wartet auf deine Bestätigung');
});

it('a page goes on when first its agent and then its person leaves', async () => {
  const { agent, engine, store } = testFolders();
  agent('Chef', { id: CEO_ID });
  const tom = inviteUser(engine, 'Tom');
  const ada = agent('Ada');
  const project = testProject(store, 'prj_shop', { location: 'external' });
  const build = async (chatId: string, title: string) => {
    const page = { title, content: '<p>Neu</p>', kind: 'html', live: true, schema: SCHEMA } as const;
    const { artifact } = await engine.artifacts.save(ada.id, { chatId, taskId: null }, page);
    return artifact.id;
  };
  const shop = await build(projectChat(engine, project, ada.id, tom).id, 'Bestellungen');
  await build(store.chatForAgent(ada.id, tom)!.id, 'Merkzettel');
  // Archiving comes first so that the chat belongs to a deleted agent. chatsOnlyOf then still
  // finds it through the chats of the live pages.
  await archiveAgent(engine, ada.id);

  const { ends } = lossesFor(engine, partingFromTeam(engine, tom), OWNER_ID);
  // Only the page from the direct chat counts as lost, as in the first test, although the agent of
  // both is gone.
  expect(ends).toEqual([{ kind: 'page', count: 1, names: [] }]);
  removeUser(engine, tom);
  expect(store.liveArtifacts().map(({ id }) => id)).toEqual([shop]);
  expect(store.artifactsFor(OWNER_ID).map(({ title }) => title)).toEqual(['Bestellungen']);
});

it("the owner gets a colleague's page with its entries, also when its project was archived before", () => {
  const { engine, store, tom, project } = pageOfTom();
  engine.live.enable('art_1', normalizeSchema({ datasets: { orders: {} } }));
  writeDataset(engine.live, 'art_1', 'orders', 'append', 'Tisch', { origin: 'webhook', actor: 'webhook' });
  // An archived project changes nothing for projectPagesOf, which looks at the page's own
  // projectId and not at the list of projects.
  store.archiveProject(project);

  // Tom's only page is passed on and nothing else is open in his chats, so the forecast is empty.
  expect(lossesFor(engine, partingFromTeam(engine, tom), OWNER_ID).ends).toEqual([]);
  removeUser(engine, tom);
  expect(store.artifactsFor(OWNER_ID).map(({ id }) => id)).toEqual(['art_1']);
  expect(engine.live.values('art_1')).toEqual({ orders: ['Tisch'] });
  const conversation = store.norvChat(null, OWNER_ID)?.id ?? '';
  // The message is a single sentence, because this page has no webhook, links, triggers or lasting
  // instructions to report.
  expect(store.messages(conversation).map(({ text }) => text)).toEqual([
    'Die Live-Seite „Laden“ von Tom gehört jetzt dir.',
  ]);
});
