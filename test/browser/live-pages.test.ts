/*
 * Tests live pages from end to end: a server with its engine, a viewer in the browser, and the
 * page in the viewer's frame, which reads and writes datasets through the `norv` object. `start`
 * gives a test its server and shortcuts to save pages and write data as the agent, and
 * `openViewer` loads the minimal viewer for an artifact. Code evaluated in the frame then acts as
 * the page, expressions on `host` act for the viewer and the person, and `engine` shows what was
 * stored or started. The frame gets its connection asynchronously, so tests wait for `connected`
 * or for a value before they rely on the bridge.
 */
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { APP_SHELL_HEADERS } from '@norv/shared/sandbox';
import { OWNER_ID } from '@norv/shared/team/people';
import { build } from 'esbuild';
import type { Frame, Page, Route } from 'playwright-core';
import { expect, inject, onTestFinished, test, vi } from 'vitest';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { setAgentConnection } from '../../server/src/services/apps/gateway/enablements.ts';
import { checkConnection } from '../../server/src/services/apps/tools/check.ts';
import { userWrite, writeDataset } from '../../server/src/services/live/datasets/write.ts';
import { normalizeSchema } from '../../server/src/services/live/schema.ts';
import { approveSource } from '../../server/src/services/live/sources/approve.ts';
import { startDaemon } from '../daemon/start.ts';
import { startWithPeople } from '../fakes/people.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { startLine } from './support/line.ts';
import { blankPage, openPage } from './support/page.ts';

/** The object that the bridge gives a page, for code that Playwright runs there. */
declare const norv: {
  /**
   * Turns true once the viewer has accepted the document, and a new version has to connect anew.
   */
  connected: boolean;
  theme: string | null;
  /**
   * Gives null for a declared dataset that has no value or is withheld, and undefined for a name
   * that the schema doesn't declare.
   */
  data(name: string): unknown;
  /**
   * Resolves with the new revision, which is 1 after the first write. A refusal rejects with a
   * message for people, which the tests catch and compare.
   */
  set(name: string, value: unknown): Promise<{ rev: number }>;
  action(name: string): Promise<unknown>;
  instruct(text: string): Promise<unknown>;
};

/**
 * Draws the whole list anew for each value it receives. The value is null until somebody writes
 * `cards`, hence the fallback to an empty list.
 */
const BOARD = `<!doctype html><html><head><title>Brett</title></head><body><ul></ul><script>
norv.subscribe('cards', (cards) => {
  document.querySelector('ul').replaceChildren(...(cards ?? []).map((card) => {
    const item = document.createElement('li');
    item.textContent = card.title;
    return item;
  }));
});
</script>`;

/** The part of the interface's policy that a page can set by itself. */
const FRAME_POLICY = APP_SHELL_HEADERS['content-security-policy'].replace("frame-ancestors 'none'; ", '');

let viewer: Promise<string> | undefined;

/** Bundles the minimal viewer of `test/fakes/processes/live-viewer.ts` into one script. */
function viewerScript(): Promise<string> {
  // Stores the promise and not its result, so that calls during the build share it too. The `iife`
  // format has no `import.meta`, so `import.meta.env` is replaced by an empty object, or reading a
  // property of it would throw.
  viewer ??= build({
    entryPoints: [join(import.meta.dirname, '../fakes/processes/live-viewer.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    conditions: ['norv-source'],
    define: { 'import.meta.env': '{}' },
  }).then(({ outputFiles }) => outputFiles[0]?.text ?? '');
  return viewer;
}

interface OpenViewer {
  page: Page;
  /** Returns the frame with its present document. */
  inFrame: () => Frame;
  /** Waits for a text in the frame, whatever document it is in. */
  see: (text: string) => Promise<void>;
}

/** Opens an artifact in the minimal viewer. */
async function openViewer(url: string, artifactId: string): Promise<OpenViewer> {
  // Load the viewer into any page of the daemon. A page whose content the test provides may not open sockets to this
  // machine.
  const page = await openPage(`${url}/api/health?id=${artifactId}`);
  // A policy in a meta element doesn't cover what came before it, so it has to be in place before
  // the viewer script runs and creates its frame.
  await page.evaluate((policy) => {
    const meta = document.createElement('meta');
    meta.httpEquiv = 'Content-Security-Policy';
    meta.content = policy;
    document.head.append(meta);
  }, FRAME_POLICY);
  await page.addScriptTag({ content: await viewerScript() });
  const inFrame = () => {
    // Entry 0 is the page itself and entry 1 the viewer's frame. It is looked up on each call, so
    // that no caller keeps a frame that has been replaced meanwhile.
    const frame = page.frames()[1];
    if (!frame) throw new Error('The viewer has no frame yet');
    return frame;
  };
  return { page, inFrame, see: (text) => page.frameLocator('iframe').getByText(text).waitFor() };
}

/**
 * Waits until the bridge works. The poll also survives errors from `inFrame` or from a document
 * that has no `norv` yet, and simply tries again.
 */
async function connected(inFrame: () => Frame): Promise<void> {
  await expect.poll(() => inFrame().evaluate(() => norv.connected)).toBe(true);
}

/** Starts a server with an agent that makes live pages. */
async function start() {
  const server = await startWithPeople({ server: { webDir: join(inject('installation'), 'web/dist') } });
  const { engine } = server;
  const { agent, chat } = testAgent(engine.store);
  // Without an `artifactId` this creates a new page, and with one it saves the next version of
  // that page. The schema is normalized here, so tests can pass the short form that agents write.
  const save = async (content: string, schema: object, artifactId?: string) => {
    const input = {
      content,
      title: 'Brett',
      kind: 'html' as const,
      live: true,
      schema: normalizeSchema(schema),
      artifactId,
    };
    const saved = await engine.artifacts.save(agent.id, { chatId: chat.id, taskId: null }, input);
    return saved.artifact.id;
  };
  // Writes on the server as the agent, past the browser. So a page sees the value only if the
  // server's events or a load bring it there.
  const write = (artifactId: string, name: string, value: unknown) =>
    writeDataset(engine.live, artifactId, name, 'set', value, { origin: 'agent', actor: agent.id });
  return { ...server, agent, chat, save, write };
}

test('data that a live page stores reach every open window, and survive a new version and a restart', async () => {
  const { engine, url, save } = await start();
  const schema = { datasets: { cards: { writable: 'user' } } };
  const artifactId = await save(BOARD, schema);
  // The windows open one after the other, and both are connected before the write. The second must
  // therefore learn of `Miete` from the server, not from its own first load.
  const [first, second] = [await openViewer(url, artifactId), await openViewer(url, artifactId)];
  await Promise.all([connected(first.inFrame), connected(second.inFrame)]);
  expect(await first.inFrame().evaluate(() => norv.set('cards', [{ id: 1, title: 'Miete' }]))).toMatchObject({
    rev: 1,
  });
  await second.see('Miete');
  expect(await second.inFrame().evaluate(() => [norv.theme, document.documentElement.dataset.theme])).toEqual(
    ['dark', 'dark'],
  );

  await save(BOARD.replace('<ul>', '<h1>Neu</h1><ul>'), schema, artifactId);
  await second.see('Neu');
  await second.see('Miete');
  // The new version is a new document with a bridge of its own, so the earlier connection says
  // nothing about this one.
  await connected(second.inFrame);

  // Puts a copy of the database as it is now into the data directory, from which the second daemon
  // starts. Anything written to this engine later would be missing there.
  writeFileSync(join(engine.daemonOptions.dataDir, 'norv.db'), engine.store.db.serialize());
  const daemon = await startDaemon({ dataDir: engine.daemonOptions.dataDir });
  const third = await openViewer(daemon.url, artifactId);
  await third.see('Miete');
  await connected(third.inFrame);
  await third.inFrame().evaluate(() => norv.set('cards', [{ id: 2, title: 'Strom' }]));
  await third.see('Strom');
  // Opened without a viewer, the page shows its data but can't change them.
  const alone = await openPage(`${daemon.url}/api/artifacts/${artifactId}/raw`);
  await alone.getByText('Strom').waitFor();
  expect(await alone.evaluate(() => norv.set('cards', []).catch(({ message }) => message))).toBe(
    'Nur in Norvd geöffnet verfügbar',
  );
  await daemon.kill();
});

test('every page gets a working bridge, whatever its markup and data', async () => {
  const { url, save, write } = await start();
  // Each part means something to a step that could build the page: `</script>` ends a script
  // element, `$&` inserts the match in `String.replace`, `<!--` changes how HTML reads a script,
  // and U+2028 ended a JavaScript string literal before ES2019.
  const value = '</script><script>alert(1)</script> $& <!-- \u2028';
  // The three pages have no head at all, a `<head>` in a comment before the real one, and complete
  // markup. The bridge has to find its place in each of them.
  for (const page of ['<p>Hallo', '<!-- Stile im <head> --><html><head></head>', BOARD]) {
    // Plain objects inherit `constructor` and `toString`. The first is declared here and must
    // return its value. The second is not, and must not turn up as an inherited function.
    const artifactId = await save(`<!doctype html>${page}`, { datasets: { constructor: {} } });
    write(artifactId, 'constructor', value);
    const { inFrame } = await openViewer(url, artifactId);
    await connected(inFrame);
    expect(await inFrame().evaluate(() => norv.data('constructor'))).toBe(value);
    expect(await inFrame().evaluate(() => norv.data('toString'))).toBeUndefined();
  }
});

/** A script that acts as the person who looks at the page: it replaces the notes and asks for a refund. */
const ATTACK = "norv.set('notes', 'weg');norv.action('refund')";
/**
 * The three fields cover three ways to run a script: an event handler on a failing image, one on
 * an element that loads, and a link address. URL parsers drop line breaks, so `java\nscript:`
 * still counts as `javascript:`, although a plain comparison of the text would miss it.
 */
const HOSTILE = {
  name: `<img src=x onerror="${ATTACK}">`,
  note: `<svg onload="${ATTACK}"><script>${ATTACK}</script>`,
  shop: `java\nscript:${ATTACK}`,
};

/** A page that draws each order with a link to its shop. `SET_TEXT` stands for the code that draws the other fields. */
const ORDERS = `<!doctype html><title>Bestellungen</title><ul></ul><script>
norv.subscribe('orders', (orders) => {
  document.querySelector('ul').replaceChildren(...(orders ?? []).map((order) => {
    const [item, link] = [document.createElement('li'), document.createElement('a')];
    SET_TEXT
    link.href = order.shop;
    link.textContent = 'Zum Shop';
    item.append(link);
    return item;
  }));
});
</script>`;

test.each([
  ['text', 'item.textContent = order.name + order.note;'],
  // Pages of earlier releases may insert data as HTML. New ones are refused, so this code hides it from the check.
  ['HTML', "item['inner' + 'HTML'] = order.name + order.note;"],
])(
  'scripts in the data of a page that shows them as %s change nothing and start nothing',
  async (_as, set) => {
    const { engine, url, save } = await start();
    const schema = {
      datasets: { orders: {}, notes: { writable: 'user' } },
      actions: { refund: { label: 'Erstatten', instruction: 'Erstatte', confirm: true } },
    };
    await expect(save(ORDERS.replace('SET_TEXT', 'item.innerHTML = order.note;'), schema)).rejects.toThrow(
      'Zeile 5: Hier setzt die Seite Werte als HTML ein.',
    );
    const artifactId = await save(ORDERS.replace('SET_TEXT', set), schema);
    userWrite(engine.live, artifactId, 'notes', 'Maier ruft an', { origin: 'user' });
    // `append` adds the object as one element, so the page receives a list with a single order.
    writeDataset(engine.live, artifactId, 'orders', 'append', HOSTILE, {
      origin: 'webhook',
      actor: 'webhook',
    });
    const { page, inFrame, see } = await openViewer(url, artifactId);
    await connected(inFrame);
    await see('Zum Shop');
    await page.frameLocator('iframe').getByText('Zum Shop').click();
    // An image is complete also when it failed to load, so the wait gives the `onerror` script its
    // chance. The variant that shows text has no images and passes at once.
    await expect
      .poll(() => inFrame().evaluate(() => [...document.images].every(({ complete }) => complete)))
      .toBe(true);
    // The page itself still works, and its request comes after those of the scripts in the data.
    await inFrame().evaluate(() => norv.instruct('Fertig'));
    // `refund` needs a confirmation, so a request from the data would be listed here before
    // `instruct`. The comparison includes the length of the list.
    expect(await page.evaluate('host.getState().confirmations')).toMatchObject([{ kind: 'instruct' }]);
    expect(engine.live.values(artifactId)).toMatchObject({ notes: 'Maier ruft an' });

    // A page in a tab of its own has no viewer around it whose frame would stop a link with a script.
    const alone = await openPage(`${url}/api/artifacts/${artifactId}/raw`);
    // Replace `set` with a function that leaves a visible word. Outside a viewer, the real one
    // would refuse, and a script that ran would go unnoticed.
    await alone.evaluate(() => Object.assign(norv, { set: () => document.body.append('Angriff') }));
    await alone.getByText('Zum Shop').click();
    expect(await alone.evaluate(() => document.body.textContent)).not.toContain('Angriff');
  },
);

test('the page’s requests wait for the person, and three at most', async () => {
  const { engine, url, save } = await start();
  const artifactId = await save(BOARD, {
    datasets: { a: {} },
    actions: { go: { instruction: 'Los', confirm: true } },
  });
  const sendMessage = vi.spyOn(engine, 'sendMessage').mockReturnValue({ id: 'msg_1' } as never);
  const { page, inFrame } = await openViewer(url, artifactId);
  await connected(inFrame);
  const answers = await inFrame().evaluate(async () => {
    // An array that contains itself can't be written as JSON. The page must get the ordinary
    // refusal for it and not an error from the bridge.
    const circle: unknown[] = [];
    circle.push(circle);
    // These are functions, so that the loop below can start each request after the answer to the
    // one before. Started together, it would be open which of them takes the last free place.
    const asked = [
      () => norv.set('a', 1),
      () => norv.set('a', circle),
      () => norv.action('constructor'),
      () => norv.instruct('  '),
      () => norv.instruct('x'.repeat(2500)),
      () => norv.action('go'),
      () => norv.action('go'),
      () => norv.action('go'),
    ];
    const results: unknown[] = [];
    for (const ask of asked) results.push(await ask().catch(({ message }) => message));
    return results;
  });
  // Four requests are refused at once. The long instruction and the first two `go` take the three
  // places for confirmations, and the third `go` finds none.
  expect(answers).toEqual([
    '„a“ ist nicht beschreibbar.',
    '„a“ ist nicht beschreibbar.',
    'Aktion „constructor“ gibt es nicht.',
    'Leere Anweisung.',
    ...Array(3).fill('Bestätigung im Viewer ausstehend'),
    'Es liegt schon einiges zur Bestätigung vor.',
  ]);
  expect(sendMessage).not.toHaveBeenCalled();
  // The first confirmation is the instruction of 2500 characters. It is sent only now, cut to
  // 2000.
  await page.evaluate('host.decide(host.getState().confirmations[0].key, true)');
  const about = expect.objectContaining({ artifactId, userId: OWNER_ID });
  expect(sendMessage.mock.calls).toEqual([[expect.any(String), 'x'.repeat(2000), undefined, about]]);
});

test('a button that is pressed again after a lost answer starts its action once', async () => {
  const { engine, url, save } = await start();
  const actions = { refund: { instruction: 'Erstatte' } };
  const { page, inFrame } = await openViewer(url, await save(BOARD, { datasets: { a: {} }, actions }));
  await connected(inFrame);
  const wakeFor = vi.spyOn(engine.live, 'wakeFor').mockReturnValue();
  // `fetch` lets the request reach the server, and `abort` then drops the answer. So the action
  // has started although the page reads that there was no answer.
  const loseAnswer = async (route: Route) => {
    await route.fetch();
    await route.abort();
  };
  await page.route('**/actions/refund', loseAnswer, { times: 1 });
  const press = () => inFrame().evaluate(() => norv.action('refund').catch(({ message }) => message));
  expect(await press()).toContain('Keine Antwort');
  // The second press of a double click starts nothing, and a later one does.
  await inFrame().evaluate(() => norv.action('refund').then(() => norv.action('refund')));
  // Three presses so far: the one whose answer was lost, its repetition, and the second half of a
  // double click. Together they count as one start.
  expect(wakeFor).toHaveBeenCalledOnce();
  // Outlasts the time in which another press still counts as part of a double click.
  await page.waitForTimeout(600);
  await press();
  expect(wakeFor).toHaveBeenCalledTimes(2);
});

test('a button that was pressed without a line does not start its action later, beside its repetition', async () => {
  const { engine, url, save } = await start();
  const actions = { refund: { instruction: 'Erstatte' } };
  const line = await startLine(url);
  const { page, inFrame } = await openViewer(line.url, await save(BOARD, { datasets: { a: {} }, actions }));
  await connected(inFrame);
  // The time for one request passes faster.
  await page.evaluate(() => {
    // Keep the original function first, since the replacement calls it. Only the limit of 25,000
    // ms shrinks to 1000, and other limits stay as they are.
    const timeout = AbortSignal.timeout.bind(AbortSignal);
    AbortSignal.timeout = (ms) => timeout(ms === 25_000 ? 1000 : ms);
  });
  const wakeFor = vi.spyOn(engine.live, 'wakeFor').mockReturnValue();
  const press = () => inFrame().evaluate(() => norv.action('refund').catch(({ message }) => message));
  line.set('held');
  expect(await press()).toMatch(/antwort/i);
  line.set('up');
  // A round trip over the restored line gives a request that was held back the time to arrive. The
  // action must still not have started.
  await page.evaluate(() => fetch('/api/health').then((answer) => answer.text()));
  expect(wakeFor).not.toHaveBeenCalled();
  await press();
  expect(wakeFor).toHaveBeenCalledOnce();
});

test('a confirmation counts only for the version of the page that asked for it', async () => {
  const { url, save } = await start();
  // The action keeps its name and label in both versions, and just its instruction differs. So the
  // name alone can't show that the person agreed to something else.
  const schema = (instruction: string) => ({
    datasets: { a: {} },
    actions: { go: { label: 'Sortieren', instruction, confirm: true } },
  });
  const artifactId = await save(BOARD, schema('Sortiere'));
  const { page, inFrame, see } = await openViewer(url, artifactId);
  await connected(inFrame);
  await inFrame().evaluate(() => norv.action('go'));
  await save('<p>Neue Fassung</p>', schema('Leere die Liste'), artifactId);
  await see('Neue Fassung');
  // The confirmation from version 1 is still listed. Agreeing to it must not run `go` of version
  // 2, which would empty the list instead of sorting it.
  await page.evaluate('host.decide(host.getState().confirmations[0].key, true)');
  expect(await page.evaluate('problems')).toEqual([
    'Das ist Version 1 — Eingaben gehen nur in der aktuellen Version 2.',
  ]);
});

/** Starts a server outside of the daemon, and records the requests that reach it. */
async function listen(): Promise<{ url: string; requests: string[] }> {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(request.url ?? '');
    response.end();
  });
  // Port 0 lets the system choose a free port, which is why the address is read only after the
  // server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => void server.close());
  const address = server.address();
  return { url: `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`, requests };
}

/**
 * Records every message that a document receives, over the window and over the port with which it announces itself.
 */
const SPY = `
window.got = [];
window.announce = (nonce) => {
  const channel = new MessageChannel();
  channel.port1.onmessage = ({ data }) => got.push(data);
  parent.postMessage({ norv: 1, type: 'ready', nonce }, '*', [channel.port2]);
};
addEventListener('message', ({ data }) => got.push(data));
`;

/** Connects a mail server that the agent may read. */
async function connectMails({ engine, agent, clock }: Awaited<ReturnType<typeof start>>) {
  const { apps, live } = engine;
  // The tool reads this variable whenever it is called, so `deliver` changes the answer of the
  // running server by assigning it.
  let mail = 'Geheimnis';
  const tool = { name: 'list', annotations: { readOnlyHint: true }, run: () => mail };
  const mailServer = await startToolServer({ tools: [tool] });
  onTestFinished(async () => {
    await apps.close();
    await mailServer.close();
  });
  const { id } = apps.create({ appId: null, name: 'Post', url: mailServer.url }, OWNER_ID);
  await checkConnection(apps, id);
  setAgentConnection(apps, agent.id, id, 'read');
  // Moves the server's clock, without waiting. `approve` and `deliver` both begin with it, so any
  // two of these calls are at least a minute apart for the server.
  const passMinute = () => {
    clock.now = new Date(clock.now.getTime() + 60_000);
  };
  return {
    source: { kind: 'app', tool: 'post__list', input: {} },
    /** The person confirms the source of the dataset `mails`. */
    approve(artifactId: string) {
      passMinute();
      // The approval names the hash of the source, so it is read from the dataset at the time of
      // the call. After a new version, call `approve` again.
      const { app } = live.dataset(artifactId, 'mails');
      return approveSource(live, artifactId, 'mails', app?.hash ?? '', OWNER_ID);
    },
    deliver(artifactId: string, value: string) {
      passMinute();
      mail = value;
      return live.refreshSource(artifactId, 'mails', OWNER_ID);
    },
  };
}

test('app data reach only the sealed page that the daemon delivered, and leave it nowhere', async () => {
  const outside = await listen();
  const server = await start();
  const { url, save } = server;
  const { source, deliver, approve } = await connectMails(server);
  const schema = { datasets: { notes: { writable: 'user' }, mails: { source } } };
  const artifactId = await save('<p>Post</p>', schema);
  await approve(artifactId);

  const { page, inFrame } = await openViewer(url, artifactId);
  await expect.poll(() => inFrame().evaluate(() => norv.data('mails'))).toBe('Geheimnis');
  // Neither a download nor an address with an invented `bridge` value may contain the mails,
  // although the open viewer has them at this moment.
  for (const query of ['download', 'bridge=abcdefgh']) {
    const file = await fetch(`${url}/api/artifacts/${artifactId}/raw?${query}`);
    expect(await file.text()).not.toContain('Geheimnis');
  }
  // Nobody has clicked or typed in the page yet. With app data in it, that is enough to refuse the
  // write, while the pages without app data in other tests may store at once.
  expect(await inFrame().evaluate(() => norv.set('notes', 1).catch(({ message }) => message))).toBe(
    'Speichern nur nach einer Eingabe in der Seite.',
  );

  await inFrame().evaluate(
    async ([address, spy]) => {
      await fetch(`${address}/fetch`).catch(() => {});
      new Image().src = `${address}/image`;
      window.open(`${address}/popup`);
      const nonce = JSON.parse(document.getElementById('norv-data')?.textContent ?? '').nonce;
      const next = `<script>${spy} announce('${nonce}')</script>`;
      // The delay lets this call return before the document goes away. Leaving at once would
      // destroy the context in which it runs.
      setTimeout(() => {
        location.href = URL.createObjectURL(new Blob([next], { type: 'text/html' }));
      }, 100);
    },
    [outside.url, SPY],
  );
  await expect.poll(() => page.title()).toBe('getrennt');
  // A length of 0 shows two things: the new document is running, since `got` exists, and its
  // announcement with the correct nonce brought it nothing.
  await expect.poll(() => inFrame().evaluate('window.got?.length')).toBe(0);
  await deliver(artifactId, 'Noch ein Geheimnis');
  // Wait until the viewer itself has the new value. Only then does the empty `got` below prove
  // that the viewer didn't pass it on.
  await expect
    .poll(() => page.evaluate("host.getState().datasets.get('mails').value"))
    .toBe('Noch ein Geheimnis');
  expect(await inFrame().evaluate('got')).toEqual([]);

  // A reloaded page is connected again and gets the data. When it then leaves for another address, the viewer
  // disconnects it, and nothing reaches that address.
  for (const leave of [
    `location.href = '${outside.url}/away'`,
    `document.body.innerHTML = '<form action="${outside.url}/form"></form>'; document.forms[0].submit()`,
  ]) {
    await page.evaluate('host.reload()');
    await expect.poll(() => inFrame().evaluate(() => norv.data('mails'))).toBe('Noch ein Geheimnis');
    await inFrame().evaluate(leave);
    await expect.poll(() => page.title()).toBe('getrennt');
  }
  // Covers the whole test: the fetch, the image and the popup from before, and now also the link
  // and the form.
  expect(outside.requests).toEqual([]);

  // After a reload, the page receives only data that the daemon returns for it, and none from before.
  await page.route('**/live', (route) => route.abort());
  await page.evaluate('host.reload()');
  // The load was aborted, so null must stand here and not the value from before the reload.
  expect(await page.evaluate("host.getState().datasets.get('mails').value")).toBeNull();
});

test('an open page shows mails and notes again once its new version is confirmed', async () => {
  const server = await start();
  const { engine, url, save } = server;
  const { source, approve } = await connectMails(server);
  const schema = { datasets: { notes: { writable: 'user' }, mails: { source } } };
  const artifactId = await save('<p>Alt</p>', schema);
  await approve(artifactId);
  userWrite(engine.live, artifactId, 'notes', ['Milch'], { origin: 'user' });
  const { see, inFrame } = await openViewer(url, artifactId);
  const values = () => inFrame().evaluate(() => [norv.data('mails'), norv.data('notes')]);
  await expect.poll(values).toEqual(['Geheimnis', ['Milch']]);

  await save('<p>Neu</p>', schema, artifactId);
  await see('Neu');
  await connected(inFrame);
  // The new version has the same schema, but its source isn't confirmed yet. The notes are held
  // back together with the mails, although a person wrote them.
  expect(await values()).toEqual([null, null]);
  await approve(artifactId);
  // The values arrive in the open document, without a reload.
  await expect.poll(values).toEqual(['Geheimnis', ['Milch']]);
});

test('requests for the data that fail are repeated without a click', async () => {
  const { url, save, write } = await start();
  const artifactId = await save(BOARD, { datasets: { a: {} } });
  const { page, inFrame } = await openViewer(url, artifactId);
  await connected(inFrame);
  const value = () => inFrame().evaluate(() => norv.data('a'));
  write(artifactId, 'a', 'alt');
  await expect.poll(value).toBe('alt');
  const failure = { status: 503, json: { error: 'Gerade nicht' } };
  // The first request for the value fails once, and the load of the live data fails twice.
  // Afterwards the routes no longer apply, and the server answers.
  await page.route('**/data/a', (route) => route.fulfill(failure), { times: 1 });
  await page.route('**/live', (route) => route.fulfill(failure), { times: 2 });
  // Replaces the page's timers once it is connected, so that the pauses between attempts can be
  // skipped. The server keeps its own time.
  await page.clock.install();
  // A value of this size doesn't travel with the event. The viewer fetches it from `/data/a`,
  // which is the request that fails.
  write(artifactId, 'a', 'x'.repeat(20_000));
  // Each attempt of the poll moves the page's clock on by 10 seconds, which sets off repetitions
  // that are due.
  const valueAfterPause = async () => {
    await page.clock.fastForward(10_000);
    return value();
  };
  await expect.poll(valueAfterPause).toBe('x'.repeat(20_000));
  // One message for each kind of request, although the load of the live data is set to fail twice.
  expect(await page.evaluate('problems')).toEqual([
    '„a“ nicht geladen: Gerade nicht',
    'Live-Daten nicht geladen: Gerade nicht',
  ]);
});

test('people read that an entry was not saved, also if the page does not say so', async () => {
  const { url, save, write } = await start();
  // The page swallows the error of `set`, so it says nothing itself. People can learn of the
  // failure only from the viewer and the bridge.
  const field = '<input aria-label="Posten" onchange="norv.set(\'cards\', [this.value]).catch(() => {})">';
  const artifactId = await save(field, { datasets: { cards: { writable: 'user' } } });
  const { page, inFrame, see } = await openViewer(url, artifactId);
  await connected(inFrame);
  await page.route('**/data/cards', (route) => route.abort());
  const frame = page.frameLocator('iframe');
  const entry = frame.getByLabel('Posten');
  // The line break presses Enter, which fires the `change` event that stores the entry.
  await entry.pressSequentially('Milch\n');
  await expect.poll(() => page.evaluate('problems')).toEqual([expect.stringMatching(/^Keine Antwort/)]);
  // The viewer's message disappears, but the page goes on showing the entry.
  await see('Letzte Eingabe nicht gespeichert: „cards“');
  // A colleague's entry changes nothing about the one that still stands in the field.
  write(artifactId, 'cards', ['Brot']);
  await expect.poll(() => inFrame().evaluate(() => norv.data('cards'))).toEqual(['Brot']);
  await see('Letzte Eingabe nicht gespeichert: „cards“');
  // Now the dataset holds exactly the entry that failed, so the note about it is no longer true
  // and has to go.
  write(artifactId, 'cards', ['Milch']);
  await frame.getByText('nicht gespeichert').waitFor({ state: 'detached' });
});

test('a page that somebody uses works on with data that were renamed while its line was dead', async () => {
  const { engine, url, save, write } = await start();
  const artifactId = await save(BOARD, { datasets: { cards: { writable: 'user' }, old: {} } });
  write(artifactId, 'cards', [{ title: 'Miete' }]);
  write(artifactId, 'old', 'bleibt');
  const { page, inFrame, see } = await openViewer(url, artifactId);
  await connected(inFrame);
  // The click marks the page as in use. That is why the later version doesn't replace it but is
  // reported in `newer`.
  await page.frameLocator('iframe').getByText('Miete').click();
  // Pages draw everything anew when they get data, also what somebody is typing. So they get only changes.
  await inFrame().evaluate("document.querySelector('li').append(' halb')");
  await page.evaluate('host.load()');
  await see('Miete halb');

  // Drops the server's events, as on a dead line. The new version and its data are then learned
  // only through `host.load()`.
  await page.evaluate('host.onServerEvent = () => {}');
  await save('<p>Neu</p>', { datasets: { tasks: { renamedFrom: 'cards' } } }, artifactId);
  write(artifactId, 'tasks', [{ title: 'Strom' }]);
  await page.evaluate('host.load()');
  // The open document still subscribes to `cards`. It shows `Strom` because the value of `tasks`
  // reaches it under the old name.
  await see('Strom');
  // `old` has no successor in version 2, so it is listed as missed, and the page keeps the last
  // value it had.
  expect(await page.evaluate('host.getState().newer')).toEqual({ version: 2, missed: ['old'] });
  expect(await inFrame().evaluate(() => norv.data('old'))).toBe('bleibt');
  // Renaming works in this direction too: the page writes `cards`, and the server stores the value
  // in `tasks`.
  await inFrame().evaluate(() => norv.set('cards', [{ title: 'Wasser' }]));
  expect(engine.live.values(artifactId)).toEqual({ tasks: [{ title: 'Wasser' }] });
});

test('a response that is older than an event already received changes nothing', async () => {
  const { url, save, write } = await start();
  const artifactId = await save(BOARD, { datasets: { a: {}, b: {} } });
  const { page, inFrame } = await openViewer(url, artifactId);
  await connected(inFrame);
  /** Delays the next answer of a path until the test releases it. */
  const hold = async (path: string) => {
    let release = () => {};
    const released = new Promise<void>((done) => {
      release = done;
    });
    let answered = false;
    const handler = async (route: Route) => {
      // The answer is fetched right away and just handed over late. So it holds the state from
      // before the writes that follow.
      const response = await route.fetch();
      answered = true;
      await released;
      await route.fulfill({ response });
    };
    await page.route(path, handler, { times: 1 });
    return { answered: () => expect.poll(() => answered).toBe(true), release: () => release() };
  };
  const values = () =>
    inFrame().evaluate(() => [norv.data('a'), norv.data('b')].map((value) => String(value).length));

  const load = await hold('**/live');
  const loading = page.evaluate('host.load()');
  await load.answered();
  write(artifactId, 'a', 'neu');
  // The values are compared by length: `neu` has 3 characters, and `b` is still null, which as a
  // string has 4.
  await expect.poll(values).toEqual([3, 4]);
  const large = await hold('**/data/b');
  write(artifactId, 'b', 'x'.repeat(20_000));
  await large.answered();
  // The short value comes with its event, while the answer with 20,000 characters is still held.
  write(artifactId, 'b', 'kurz!');
  await expect.poll(values).toEqual([3, 5]);
  load.release();
  large.release();
  await loading;
  // One more write after both old answers. When its 7 characters appear, `b` must still have 5 and
  // not 20,000, and `a` must not have fallen back to null.
  write(artifactId, 'a', 'zuletzt');
  await expect.poll(values).toEqual([7, 5]);
});

test('only the first announcement with the right nonce is answered, and only over its channel', async () => {
  const { engine, url, save } = await start();
  const schema = { datasets: { a: { writable: 'user' } } };
  // The page announces itself with an invented nonce. The bridge must still connect afterwards, so
  // a wrong announcement must not use up the one that counts.
  const artifactId = await save(`<script>${SPY} announce('000000000000000000000000')</script>`, schema);
  const { page, inFrame } = await openViewer(url, artifactId);
  await connected(inFrame);
  await inFrame().evaluate(() => {
    const { nonce } = JSON.parse(document.getElementById('norv-data')?.textContent ?? '');
    Object.assign(window, { nonce });
  });
  // This nonce is correct, but the bridge has already announced itself with it, so the new channel
  // must stay silent.
  await inFrame().evaluate('announce(nonce)');
  await inFrame().evaluate(
    "parent.postMessage({ norv: 1, type: 'set', reqId: 7, name: 'a', value: 1 }, '*')",
  );
  // This request uses the channel, and is the only one that changes the data. The earlier messages have been handled
  // by now.
  await inFrame().evaluate(() => norv.set('a', 2));
  expect(await inFrame().evaluate('got')).toEqual([]);
  // Revision 1 with the value 2 shows that the message over the window, which carried the value 1,
  // was never stored. Otherwise this would be revision 2.
  expect(engine.live.dataset(artifactId, 'a')).toMatchObject({ rev: 1, value: 2 });

  // The frame reloads on its own, not through the viewer. The viewer can't tell what is in it now,
  // so it disconnects instead of answering again.
  await inFrame().evaluate(() => location.reload());
  await expect.poll(() => page.title()).toBe('getrennt');
  expect(await inFrame().evaluate(() => 'norv' in window && norv.connected)).toBe(false);
});

test('the sidebar and the viewer mark a page as overdue when its data are not updated in time', async () => {
  const { clock, url, save, write } = await start();
  const artifactId = await save('<p>Zahlen', { datasets: { open: { every: 60 } } });
  write(artifactId, 'open', 0);
  const page = await blankPage();
  // Install the clock before the page loads, so that its scripts start with it. It begins at the
  // server's time, as ages are measured against times that the server wrote.
  await page.clock.install({ time: clock.now });
  await page.goto(url);
  await page.getByTitle('Brett — aktuell').waitFor();
  // Runs the timers on the way. No write comes in these 180 seconds, far more than the interval of
  // 60 allows.
  await page.clock.runFor(180_000);
  await page.getByTitle('Brett — überfällig').click();
  await page.getByRole('button', { name: /^Live · .+ · überfällig$/ }).waitFor();
  // The server's clock is separate and has to follow. Otherwise the next write would carry the old
  // time and be overdue at once.
  clock.now = new Date(clock.now.getTime() + 180_000);
  // The same value again: what makes the page current is the write, not a change of the number.
  write(artifactId, 'open', 0);
  await page.getByTitle('Brett — aktuell').waitFor();
  await page.getByRole('button', { name: 'Live · gerade eben' }).waitFor();
});
