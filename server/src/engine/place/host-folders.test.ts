/*
 * Checks when the Mac's folders are mounted for an agent and what the settings report about them.
 * The first group runs the real `HostFolders` on a temporary home with a scripted read check, a
 * fake container probe and a clock the test moves. A call for the mounts starts a background pass,
 * and the test waits for its event before looking again. The second group has no local folders, so
 * state comes from fake connected Macs, and events are counted to show that unchanged state is not
 * published twice.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { testDevice } from '#db/store/testing.ts';
import { updateMacFolder } from '#services/computers/mac-folders.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { testEngine } from '../testing.ts';
import { HostFolders } from './host-folders.ts';

const KEY = 'agt_1';

/** Simulates a Mac with two folders. `answers` says whether the daemon can read one; null while macOS is asking. */
function mac(answers: (folder: string) => boolean | null = () => true) {
  const home = mkdtempSync(join(tmpdir(), 'norv-home-'));
  // Registers cleanup with the running test, so `mac()` has to be called inside a test body.
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  for (const folder of ['Downloads', 'Documents']) mkdirSync(join(home, folder));
  const computer = new FakeComputers();
  const test = testEngine({
    with: { computer, macFoldersEnv: { platform: 'darwin', mode: 'local', home } },
  });
  const { engine } = test;
  const looked: string[] = [];
  // A restart loses the probes held in memory but keeps the store, where the path of each folder
  // last read successfully is saved.
  const start = () => {
    const hostFolders = new HostFolders(engine, async (folder) => {
      looked.push(folder.slice(home.length + 1));
      return answers(folder);
    });
    Object.assign(engine, { hostFolders });
  };
  start();
  /** Resolves when a pass has ended and its results have been emitted. */
  const published = () =>
    new Promise<void>((resolve) => {
      const off = engine.bus.on('event', ({ type }) => {
        if (type !== 'macFolders.updated') return;
        off();
        // The event is emitted from inside the pass. Waiting one more turn lets the pass finish
        // and clear its running promise, otherwise the next call would join the old pass instead
        // of starting one.
        setImmediate(resolve);
      });
    });
  // Asking also starts a pass when a probe is absent or outdated, so tests call this for its side
  // effect too.
  const mounted = () => engine.macFoldersFor(KEY).map(({ id }) => id);
  return { ...test, computer, home, looked, published, mounted, restart: start };
}

describe('the folders of this Mac', () => {
  it('are mounted once they have been read, and immediately after a restart', async () => {
    const { engine, looked, published, mounted, restart, clock, eventsOf } = mac();
    const pass = published();
    expect(mounted()).toEqual([]);
    // The second call joins the running pass, which is why `looked` holds two entries below and
    // not four.
    expect(mounted()).toEqual([]);
    await pass;
    expect(mounted()).toEqual(['downloads', 'documents']);
    expect(looked).toEqual(['Downloads', 'Documents']);
    expect(engine.macFoldersNow()).toMatchObject([
      { id: 'downloads', readable: true },
      { id: 'documents', readable: true },
    ]);
    expect(eventsOf('macDownloads.updated')).toHaveLength(1);

    restart();
    expect(mounted()).toEqual(['downloads', 'documents']);
    await published();
    // One millisecond past the five minutes a probe stays valid. Three passes over two folders
    // make the six reads.
    clock.now = new Date(clock.now.getTime() + 300_001);
    mounted();
    await published();
    expect(looked).toHaveLength(6);
  });

  it('stay mounted while macOS asks again, and are unmounted if a container cannot read them', async () => {
    let answer: boolean | null = true;
    const { engine, computer, published, mounted } = mac(() => answer);
    mounted();
    await published();

    answer = null;
    // The probes are still fresh, so `mounted()` would start no pass. `published()` comes first so
    // that it is listening before the new pass can emit.
    await Promise.all([published(), engine.macFoldersStatus(true)]);
    // A waiting probe is not conclusive, so the path stored by the first pass still decides.
    expect(mounted()).toEqual(['downloads', 'documents']);
    expect(engine.macFoldersNow()[0]).toMatchObject({ readable: false, waiting: true });
    expect(engine.macDownloadsNow()).toMatchObject({ readable: false, hint: expect.stringMatching('macOS') });

    answer = true;
    computer.probe = { readable: false, detail: 'Docker darf nicht' };
    await Promise.all([published(), engine.macFoldersStatus(true)]);
    expect(mounted()).toEqual([]);
    expect(engine.macFoldersNow()[0]).toMatchObject({ readable: false, hint: 'Docker darf nicht' });
  });

  it('stay mounted if a new probe gives no result', async () => {
    const { computer, published, mounted, restart, events, looked } = mac();
    mounted();
    await published();
    restart();
    computer.probe = null;
    const before = events.length;
    expect(mounted()).toEqual(['downloads', 'documents']);
    // A pass without results emits no event, and `published()` would never resolve. The reads are
    // polled instead: two before the restart, two after.
    await expect.poll(() => looked.length).toBe(4);
    expect(mounted()).toEqual(['downloads', 'documents']);
    expect(events).toHaveLength(before);
  });

  it("are available only to the owner's own agents, and only if they are enabled", async () => {
    const { engine, published, mounted, looked } = mac();
    for (const key of ['agt_1.usr_2', 'agt_1.round:chat_1', 'agt_1.outside']) {
      expect(engine.macFoldersOffered(key)).toEqual([]);
    }
    // Disabled before the first pass, so Downloads is never read and macOS has no reason to ask
    // about it.
    updateMacFolder(engine.store, { id: 'downloads', enabled: false });
    mounted();
    await published();
    expect(mounted()).toEqual(['documents']);
    expect(looked).toEqual(['Documents']);
    engine.macFoldersEnv = { ...engine.macFoldersEnv, mode: 'server' };
    expect(engine.macFoldersOffered(KEY)).toEqual([]);
    expect(engine.macFoldersNow()).toEqual([]);
    expect(engine.macDownloadsNow()).toMatchObject({ available: false });
  });
});

describe('the folders of a connected Mac', () => {
  it("are shown with the Mac's latest answers until it disconnects", () => {
    const computer = new FakeComputers();
    const node = { deviceId: 'local', hello: { name: 'MacBook' }, closed: false };
    const { engine, eventsOf } = testEngine({ with: { computer } });
    const nodes = () => engine.emit({ type: 'nodes.updated', nodes: [] });
    const published = () => eventsOf('macFolders.updated').map(({ macFolders }) => macFolders);
    nodes();
    // The empty list equals the initial published state, so no event goes out.
    expect(published()).toEqual([]);

    computer.nodes.push(node as unknown as FakeComputers['nodes'][number]);
    updateMacFolder(engine.store, { id: 'desktop', enabled: false });
    nodes();
    nodes();
    expect(published()).toHaveLength(1);
    expect(engine.macFilesNodes(KEY)).toMatchObject({
      nodes: [{ deviceId: 'local' }],
      folders: [{ id: 'downloads' }, { id: 'documents' }],
      off: ['Schreibtisch'],
    });
    expect(engine.macFilesNodes('agt_1.usr_2')).toBeNull();

    engine.macNodeSeen('local', 'downloads', 'ok');
    engine.macNodeSeen('local', 'documents', 'denied');
    engine.macNodeSeen('local', 'documents', 'denied');
    // One event for the connection and one for each new answer; the repeated `denied` adds none.
    expect(published()).toHaveLength(3);
    expect(engine.macFoldersNow()).toMatchObject([
      { readable: true, via: 'node', device: 'MacBook', mount: '' },
      { readable: false, hint: expect.stringContaining('Norv (Dokumente)') },
      { readable: null, enabled: false },
    ]);

    // Another Mac stays connected.
    const iMac = { ...node, deviceId: testDevice(engine.store, 'dev_imac') };
    computer.nodes.splice(0, 1, iMac as unknown as FakeComputers['nodes'][number]);
    nodes();
    computer.nodes.push(node as unknown as FakeComputers['nodes'][number]);
    nodes();
    // The MacBook's answers were dropped while only the iMac was connected. Had its `denied`
    // survived, Documents would be false here.
    expect(engine.macFoldersNow().map(({ readable }) => readable)).toEqual([null, null, null]);
    computer.nodes.length = 0;
    nodes();
    expect(published().at(-1)).toEqual([]);
  });
});
