/*
 * Checks what happens to files when runs work on a simulated laptop: what lies in the folders of
 * both sides afterwards, and what the chat and its agent are told. `scene` builds an engine with
 * one agent, chat and device and hands its `runFilesOn` functions to `nodeScene`, so that reports
 * from the connection end up in that engine's store. Tests write on the laptop's side in
 * `node.run`, step in at single messages with `before`, and start runs with `runOn`.
 */
import { readdirSync, renameSync, rmSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testAgent, testDevice } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { fetchLeftFiles, runFilesOn, unreadNotes } from './run-files.ts';
import { nodeScene, read, runOn, write } from './testing.ts';

/** An agent whose runs work in a folder that is synced with a laptop. */
async function scene() {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { engine } = testEngine();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  testDevice(store, 'dev_1');
  const newRun = () => store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  const lines = () => store.messages(chat.id).map(({ text }) => text);
  return { engine, chat, newRun, lines, ...(await nodeScene({ runFiles: runFilesOn(engine, 'dev_1') })) };
}

test('what a run wrote before its laptop was closed comes back, and a chat names the older versions', async () => {
  const { engine, chat, newRun, lines, folder, connect } = await scene();
  write(join(folder, 'steuer.txt'), 'Januar');

  const { node, connection } = await connect();
  node.run = () => {
    write(node.path(folder, 'steuer.txt'), 'Januar und Februar');
    write(node.path(folder, 'neu.txt'), 'neu');
    // Cuts the connection before the end of the process is reported, so no folder is synced back
    // and the run's entry stays in the store for `fetchLeftFiles`.
    node.socket.terminate();
    return 0;
  };
  expect(await runOn(connection, [folder], newRun())).toMatchObject({ error: 'Mac-Verbindung getrennt' });
  expect(read(join(folder, 'neu.txt'))).toBeNull();
  // With this edit both sides have changed the file since the last sync, which makes it a conflict
  // instead of a plain update.
  write(join(folder, 'steuer.txt'), 'Januar, am Handy ergänzt');

  for (let attempt = 0; attempt < 2; attempt++) {
    const { node: reopened, connection: again } = await connect();
    const settled: boolean[] = [];
    const askInAMinute = () => {
      // The new spy still calls the real clock here, so the result is the real time plus 60 s. It
      // is restored at once, because notes are stored and compared by time.
      const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000);
      settled.push(again.isSettled);
      clock.mockRestore();
    };
    // The manifest is asked for while the fetch is still under way. On the second pass the run's
    // entry is gone, so no folder is synced and this hook adds no value.
    reopened.before = ({ t }) => t === 'manifest' && askInAMinute();
    await fetchLeftFiles(engine, again);
    askInAMinute();
    // The machine counts as settled only after its files were fetched, so that a new run's agent can read of conflicts.
    expect(settled).toEqual(attempt === 0 ? [false, true] : [true]);
    expect(read(join(folder, 'neu.txt'))).toBe('neu');
    expect(read(join(folder, 'steuer.txt'))).toBe('Januar, am Handy ergänzt');
    expect(read(join(folder, 'steuer.txt.conflict-mac'))).toBe('Januar und Februar');
  }
  const told =
    'Eine Datei wurde auf MacBook und hier geändert. Es gilt die Fassung von hier, die andere liegt daneben: „steuer.txt.conflict-mac“.';
  expect(lines()).toEqual([told]);
  expect(unreadNotes(engine.store, chat.id, null)).toEqual([
    expect.stringContaining('steuer.txt.conflict-mac'),
  ]);
  // Notes count as unread only if their time is later than `since`, and one millisecond from now
  // is later than any note written so far.
  expect(unreadNotes(engine.store, chat.id, new Date(Date.now() + 1).toISOString())).toEqual([]);

  // A file that the person has removed since does not come back.
  rmSync(join(folder, 'neu.txt'));
  await fetchLeftFiles(engine, (await connect()).connection);
  expect(read(join(folder, 'neu.txt'))).toBeNull();
});

test('a file that a lost run has renamed keeps only its new name, also if the next run begins at once', async () => {
  const { newRun, folder, connect } = await scene();
  for (const name of ['entwurf.txt', 'liste.txt']) write(join(folder, name), name);
  const { node, connection } = await connect();
  node.run = () => {
    renameSync(node.path(folder, 'entwurf.txt'), node.path(folder, 'angebot.txt'));
    node.socket.terminate();
    return 0;
  };
  await runOn(connection, [folder], newRun());
  const { node: reopened, connection: again } = await connect();
  // Nothing has fetched the lost run's files yet, so the sync before this run must bring the
  // rename over. If the hub's files were simply copied first, "entwurf.txt" would return on the
  // laptop.
  await runOn(again, [folder], newRun());
  for (const place of [folder, reopened.path(folder)]) {
    expect(readdirSync(place).sort()).toEqual(['angebot.txt', 'liste.txt']);
  }
});

test('a chat names a file that is too large to travel once, whichever side has it', async () => {
  const { engine, chat, newRun, lines, folder, connect } = await scene();
  const writeLarge = (path: string) => {
    write(path, '');
    // Extends the empty file to 257 MB, just above the limit of 256 MB, without writing any
    // contents.
    truncateSync(path, 257 * 1024 ** 2);
  };
  const { node, connection } = await connect();
  writeLarge(join(folder, 'messe/film.mov'));
  node.run = () => {
    writeLarge(node.path(folder, 'schnitt.mp4'));
    return 0;
  };
  // The second run meets both files again, but their paths are already in the device's stored
  // list, so no line is added.
  for (let run = 0; run < 2; run++) await runOn(connection, [folder], newRun());
  expect(lines()).toEqual([
    'Über 256 MB groß und deshalb nicht auf MacBook kopiert: „messe/film.mov“. Agenten kommen dort nicht daran.',
    'Über 256 MB groß und deshalb nicht von MacBook hierher kopiert: „schnitt.mp4“. Dort liegt es in Norvds Ordner „mirror“.',
  ]);
  expect(unreadNotes(engine.store, chat.id, null)).toHaveLength(2);
});

test('a chat says why its agent does not begin while many files are copied to the laptop', async () => {
  const { engine, newRun, lines } = await scene();
  const files = runFilesOn(engine, 'dev_1');
  // Counts each byte as a gigabyte: the 5 bytes of "fotos.zip" are reported as 5 GB, far above the
  // half gigabyte from which people are told.
  const sending: typeof files.sending = (runId, bytes) => files.sending(runId, bytes * 1024 ** 3);
  const { connect, folder } = await nodeScene({ runFiles: { ...files, sending } });
  write(join(folder, 'fotos.zip'), '12345');
  const { connection } = await connect();
  for (let run = 0; run < 2; run++) await runOn(connection, [folder], newRun());
  expect(lines()).toEqual([expect.stringMatching(/^Zuerst werden 5,0 GB auf MacBook kopiert\./)]);
});

test('a run whose files do not fit on the laptop says so', async () => {
  const { newRun, folder, connect } = await scene();
  write(join(folder, 'plan.pdf'), 'Plan');
  const { node, connection } = await connect();
  node.before = ({ t }) => {
    // A sync that fails before the start ends the process with an `error` event, so the command
    // never runs.
    if (t === 'unpack') throw new Error('tar: ./plan.pdf: Cannot write: No space left on device');
  };
  expect(await runOn(connection, [folder], newRun())).toMatchObject({
    error: 'Auf MacBook ist kein Platz mehr.',
  });
});
