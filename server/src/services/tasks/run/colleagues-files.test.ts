/*
 * Takes one task through two runs on a person's machine and reads the copies that each run's
 * prompt lists. The machine is registered first, then files are written for two agents, and the
 * order names them by their full paths. The second run shows that a corrected file is copied anew
 * while an unchanged one is still listed.
 */
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testAgent, testDevice } from '#db/store/testing.ts';
import { DONE } from '#engine/turn/testing.ts';
import { noteDocker } from '#services/node/lent-machines.ts';
import { type DrivenHarness, taskScene } from './testing.ts';

test("a run on a person's laptop gets copies of the colleagues' files that its order names", async () => {
  const { agent, chat, computers, engine, harness, store } = taskScene({ location: 'mac' });
  const hello = { name: 'MacBook', docker: true, modelCalls: true };
  noteDocker(store, testDevice(store, 'dev_mac'), true);
  computers.nodes.push({ deviceId: 'dev_mac', closed: false, isSettled: true, hello } as never);
  computers.onNodes.set(agent.id, 'MacBook');
  const ben = testAgent(store, { name: 'Ben' }).agent;
  // The content is the file's own name, so a copy tells which file it came from.
  const fileOf = (agentId: string, name: string, area = 'work') => {
    const path = join(engine.config.root, area, agentId, 'tasks/tsk_1', name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, name);
    return path;
  };
  const offer = fileOf(ben.id, 'outputs/Angebot Müller, neu.txt');
  const prices = fileOf(ben.id, 'Preise.csv');
  // None of these may add a line. The last is no file, and its longest prefix that is one is
  // `prices`, which counts once.
  const others = [
    fileOf(agent.id, 'eigen.txt'),
    fileOf(ben.id, '.geheim/notiz.txt'),
    fileOf(ben.id, 'fremd.txt', 'members/usr_mia'),
    join(engine.config.root, 'work/../members/usr_mia', ben.id, 'tasks/tsk_1/fremd.txt'),
    `${prices}.${'x'.repeat(400)}`,
  ];
  const description = `Schick ${offer}, ${prices}. Dazu: ${others.join(' ')}`;
  const { id } = engine.tasks.create(
    agent,
    chat.id,
    { title: 'Angebot', description },
    null,
    'Nutzer: los',
    null,
  );
  const copiesOf = ({ input }: DrivenHarness) =>
    [...input.prompt.matchAll(/^- (.+): (\/.+)$/gm)].map(([, original, copy = '']) => [
      original,
      readFileSync(copy, 'utf8'),
      copy.startsWith(input.cwd),
    ]);
  const first = await harness(0);
  const copied = [offer, 'outputs/Angebot Müller, neu.txt', true];
  expect(copiesOf(first)).toEqual([copied, [prices, 'Preise.csv', true]]);

  writeFileSync(prices, 'berichtigt');
  // The copy's folder carries the modification time, so a time far from the first makes the change
  // certain to show.
  utimesSync(prices, 2e9, 2e9);
  first.end(DONE);
  engine.tasks.start(id, 'Nimm die neuen Preise.');
  expect(copiesOf(await harness(1))).toEqual([copied, [prices, 'berichtigt', true]]);
});
