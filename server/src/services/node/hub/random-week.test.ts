/*
 * Plays random edits and runs against one shared project folder and checks at the end that no
 * written line was lost. Each step either writes straight into the hub's folder or starts a run on
 * one of two fake nodes, whose connection may break midway. Both nodes, the hub folder and the
 * checks share one list of lines and one clock, and a seed decides every choice.
 */
import { mkdirSync, readdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { testAgent, testDevice } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { FakeNode } from '../../../../../test/fakes/node.ts';
import { testHub } from '../service/testing.ts';
import type { NodeConnection } from './connection.ts';
import { fetchLeftFiles, runFilesOn } from './run-files.ts';
import { read, runOn, write } from './testing.ts';

/** The whole suite plays only a short week. */
const STEPS = Number(process.env.STAMINA_STEPS ?? 15);

test('in a random week with two laptops and a phone, every line is in its file or in a copy that a chat names', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const seed = Number(process.env.STAMINA_SEED ?? 1);
  let state = seed;
  const random = (below: number) => {
    // The product stays below 2^53, so the arithmetic is exact and a seed replays the same week.
    // Seed 0 would stay at 0 forever.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  const { engine } = testEngine();
  const { store, daemonOptions, projects } = engine;
  const { agent, chat } = testAgent(store);
  const folder = projects.root;
  mkdirSync(folder, { recursive: true });
  const hub = await testHub();
  const lines: string[] = [];
  let seconds = 1_700_000_000;
  /** Adds a line to a file, as an agent or a person does, which takes some seconds. */
  const add = (path: string) => {
    const line = `Zeile ${lines.length}`;
    lines.push(line);
    write(path, `${read(path) ?? ''}${line}\n`);
    seconds += 2;
    // Steps run within milliseconds, so the shared clock gives each write its own later
    // modification time: 1700000002, then 1700000004.
    utimesSync(path, seconds, seconds);
  };
  const name = () => `Kunde ${random(3)}.txt`;

  const laptops = ['dev_a', 'dev_b'].map((deviceId) => {
    testDevice(store, deviceId);
    const runFiles = runFilesOn(engine, deviceId);
    let open: { node: FakeNode; connection: NodeConnection } | null = null;
    return {
      async opens() {
        if (open?.node.socket.readyState === WebSocket.OPEN) return open;
        const accepted = hub.accept(daemonOptions.dataDir, { deviceId, runFiles });
        const node = new FakeNode(hub.url, join(daemonOptions.dataDir, deviceId));
        open = { node, connection: await accepted };
        if (random(2) === 0) await fetchLeftFiles(engine, open.connection);
        return open;
      },
    };
  });
  for (let step = 0; step < STEPS; step++) {
    // An index of 2 finds no laptop and stands for the phone.
    const laptop = laptops[random(3)];
    if (!laptop) {
      add(join(folder, name()));
      continue;
    }
    const { node, connection } = await laptop.opens();
    const cut = random(4);
    node.run = () => {
      // The limit is drawn again on each check, so a run adds one or two lines.
      for (let count = 0; count <= random(2); count++) add(node.path(folder, name()));
      if (random(3) === 0) add(join(folder, name()));
      if (cut === 0) node.socket.terminate();
      return 0;
    };
    node.before = ({ t }) => {
      if ((cut === 1 && t === 'pack') || (cut === 2 && t === 'unpack' && random(2) === 0))
        node.socket.terminate();
    };
    const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
    await runOn(connection, [folder], runId);
    // An open node is reused, so the old hook could otherwise cut a later fetch.
    node.before = null;
  }
  for (const laptop of laptops) await fetchLeftFiles(engine, (await laptop.opens()).connection);

  const told = store
    .messages(chat.id, 500)
    .map(({ text }) => text)
    .join('\n');
  const files = readdirSync(folder).map((file) => ({ file, text: read(join(folder, file)) ?? '' }));
  // The line break keeps "Zeile 1" from matching inside "Zeile 10". A conflict copy counts only if
  // a chat message quotes its name.
  const lost = lines.filter(
    (line) =>
      !files.some(
        ({ file, text }) =>
          text.includes(`${line}\n`) && (!file.endsWith('.conflict-mac') || told.includes(`„${file}“`)),
      ),
  );
  expect(lost).toEqual([]);
});
