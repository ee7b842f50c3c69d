/*
 * Exercises the `mac_files` tool from its handler to the German text that the agent reads, with
 * fake nodes in place of connected Macs. `withMac` builds a chat whose node answers through a
 * callback, and the tests change that callback's result or the list of nodes between calls.
 * Besides the answers, they check side effects such as the requests received, the mark on the
 * gate, the audit row and the files on disk. Steps within a test build on each other, because
 * changed nodes, settings and folders stay changed.
 */
import { mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { writeAtAnchor } from '#base/safe-fs/index.ts';
import { testDevice } from '#db/store/testing.ts';
import { updateMacFolder } from '#services/computers/mac-folders.ts';
import type { MacFilesAnswer } from '#services/node/hub/answers.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { macListText } from './mac-files.ts';
import { workingChat } from './testing.ts';

/** Creates the owner's chat with a connected Mac that gives the same answer to every request. */
function withMac(answer: () => MacFilesAnswer) {
  const computer = new FakeComputers();
  const asked: object[] = [];
  const mac: Partial<NodeConnection> = {
    deviceId: 'local',
    hello: { name: 'MacBook' } as NodeConnection['hello'],
    closed: false,
    close: () => {},
    // Runs the callback on each request, so a test can change the answer midway. As the function
    // is async, a callback that throws gives a rejected promise, like a failed request.
    macFiles: async (request) => {
      asked.push(request);
      return answer();
    },
  };
  computer.nodes.push(mac as NodeConnection);
  const chat = workingChat({}, { with: { computer } });
  const { engine, agent, gate } = chat;
  const { dataDir } = engine.daemonOptions;
  // The data directory is the anchor for creating folders and for writing, which goes through the
  // real `writeAtAnchor`. The copy test can therefore check real files and links.
  engine.tasks.mountRoot = () => dataDir;
  engine.tasks.writeIn = (_agent, folder, name, data) => writeAtAnchor(join(folder, name), dataDir, data);
  const tool = engine.chatRun.workTools(agent, gate).find(({ name }) => name === 'mac_files');
  const call = (args: Record<string, unknown>) =>
    tool?.handler(args, { signal: new AbortController().signal }) ?? expect.fail('no mac_files');
  return { ...chat, computer, asked, call };
}

test('lists a folder with the newest files first', async () => {
  const entry = { dir: false, size: 4_500_000, modified: '2026-05-04T08:15:59Z' };
  const entries = [
    { ...entry, name: 'Rechnung\n<b>Mai</b>.pdf' },
    { ...entry, name: 'Alt', dir: true, link: true, modified: 'gestern' },
  ];
  const { call, asked, gate, engine, agent } = withMac(() => ({
    state: 'list',
    path: 'Büro',
    entries,
    more: 30,
  }));
  // The spaces around the path are trimmed before the request. 2 entries shown plus 30 more give
  // 32, 4,500,000 bytes divided by 1024² give 4,3 MB, and the seconds are cut off, not rounded.
  expect(await call({ op: 'list', folder: 'downloads', path: ' Büro ' })).toBe(
    `Downloads/Büro — 2 von 32 Einträge, neueste zuerst (Datum der letzten Änderung):
2026-05-04 08:15 UTC  4,3 MB  Rechnung ‹b›Mai‹/b›.pdf
?  Ordner  Alt/ (Verknüpfung)
… 30 ältere nicht gezeigt — für Unterordner list mit path.`,
  );
  expect(asked).toEqual([{ op: 'list', folder: 'downloads', path: 'Büro' }]);
  expect(gate.downloads).toBe(true);
  expect(engine.store.db.prepare("SELECT actor FROM audit WHERE action = 'mac.files'").all()).toEqual([
    { actor: agent.id },
  ]);
  expect(macListText('Downloads', { entries: [], more: 0 })).toBe('Downloads ist leer.');
});

test('with several Macs, says which file is on which, and copies none from the wrong one', async () => {
  const file = { dir: false, size: 1000, modified: '2026-05-04T08:15:59Z' };
  const { call, computer, engine } = withMac(() => ({ state: 'list', path: '', entries: [], more: 0 }));
  const fetched = vi.fn(async ({ op }: { op: string }) =>
    op === 'list'
      ? { state: 'list', path: '', entries: [{ ...file, name: 'Mai.pdf' }], more: 0 }
      : { state: 'file', path: 'Mai.pdf', ...file, content: Buffer.from('Mai') },
  );
  // Keeps the device id of the first Mac, so only the name tells the two apart here.
  const iMac = { ...computer.nodes[0], hello: { name: 'iMac' }, macFiles: fetched };
  computer.nodes.push(iMac as unknown as NodeConnection);
  expect(await call({ op: 'list', folder: 'downloads' })).toBe(
    `Auf „MacBook“: Downloads ist leer.

Auf „iMac“: Downloads — 1 Einträge, neueste zuerst (Datum der letzten Änderung):
2026-05-04 08:15 UTC  1000 B  Mai.pdf`,
  );
  const fetchFrom = (mac?: string) => call({ op: 'fetch', folder: 'downloads', path: 'Mai.pdf', mac });
  expect(await fetchFrom()).toBe('Verbunden: MacBook und iMac. Gib mit `mac` an, auf welchem Mac.');
  // The one call is the earlier listing: the ambiguous fetch was refused before any request.
  expect(fetched).toHaveBeenCalledTimes(1);
  expect(await fetchFrom('iMac')).toMatch(/^Auf „iMac“: Kopie von Downloads\/Mai\.pdf liegt unter /);
  // With one Mac left, a name that does not match is still refused instead of falling back to that
  // Mac.
  computer.nodes.pop();
  expect(await fetchFrom('iMac')).toMatch(/^Verbunden: MacBook\. /);

  // Two Macs named MacBook are told apart by the device id in brackets, and the agent has to
  // repeat that full label.
  const namesake = { ...iMac, deviceId: testDevice(engine.store, 'dev_2'), hello: { name: 'MacBook' } };
  computer.nodes.push(namesake as unknown as NodeConnection);
  expect(await fetchFrom('MacBook (dev_2)')).toMatch(/^Auf „MacBook \(dev_2\)“: Kopie/);
});

test('copies a file into the chat folder and nowhere else', async () => {
  let path = 'Büro/Mai.pdf';
  const { call, gate, engine } = withMac(() => ({
    state: 'file',
    path,
    size: 5,
    modified: '2026-05-04T08:15:59Z',
    content: Buffer.from('Hallo'),
  }));
  const fetchIt = () => call({ op: 'fetch', folder: 'documents', path: 'x' });
  const target = join(gate.folder, 'Mac-Dokumente/Büro/Mai.pdf');
  expect(await fetchIt()).toBe(
    `Kopie von Dokumente/Büro/Mai.pdf liegt unter ${target} (5 B, geändert 2026-05-04 08:15 UTC). Lies sie mit Read (auch PDF und Bilder) oder Bash; das Original auf dem Mac bleibt unverändert.`,
  );
  expect(readFileSync(target, 'utf8')).toBe('Hallo');

  // The loop assigns the outer `path`, which the callback reads on each request. The backslash
  // case shows that both separators split a path, and `/` leaves no file name at all.
  for (path of ['../a', 'a/../../b', '.ssh/id', 'a\\..\\b', '/']) {
    expect(await fetchIt()).toBe('Dokumente: ungültiger Pfad.');
  }

  path = 'Falle/Mai.pdf';
  // The link's target lies inside the anchor, so the refusal is due to the link itself.
  // `Mac-Dokumente` already exists from the first copy.
  mkdirSync(join(engine.daemonOptions.dataDir, 'fremd'));
  symlinkSync(join(engine.daemonOptions.dataDir, 'fremd'), join(gate.folder, 'Mac-Dokumente/Falle'));
  expect(await fetchIt()).toMatch(/^Kopie in den Chat-Ordner fehlgeschlagen/);
});

test('tells the agent what the person has to do', async () => {
  let answer: () => MacFilesAnswer = () => ({ state: 'waiting' });
  const { call, computer, engine } = withMac(() => answer());
  const list = (folder = 'downloads') => call({ op: 'list', folder });
  expect(await list()).toMatch(/^macOS fragt gerade am Mac/);
  answer = () => ({ state: 'denied' });
  expect(await list()).toMatch(/^macOS lässt Norv nicht auf Downloads zugreifen/);
  expect(engine.macFoldersNow()[0]).toMatchObject({ id: 'downloads', readable: false });
  answer = () => {
    throw new Error('Ordner nicht gefunden');
  };
  expect(await list()).toBe('Downloads: Ordner nicht gefunden');
  expect(await list('bilder')).toBe('Unbekannter Ordner — erlaubt: downloads, documents, desktop.');
  expect(await call({ op: 'delete', folder: 'downloads' })).toBe('op ist "list" oder "fetch".');

  updateMacFolder(engine.store, { id: 'desktop', enabled: false });
  expect(await list('desktop')).toMatch(/^Schreibtisch ist in den Einstellungen abgeschaltet/);
  // Empties the array in place, since the engine holds the same `computer` object.
  computer.nodes.length = 0;
  expect(await list()).toMatch(/^Der Mac ist gerade nicht mit Norvd verbunden/);
});
