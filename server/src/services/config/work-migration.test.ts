/*
 * Runs the move of work folders on a test engine and compares the folders on disk with the paths
 * that the store returns. `stock` creates an agent, Mia and four chats, and hands out helpers that
 * put tasks and attachments into the owner's area. The first two tests lay out their folders, call
 * `move`, and call it again to see what a second start would do. The last test passes single
 * folders straight to `moveWorkFolder`, with links in the way.
 */
import { existsSync, mkdirSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { testRound, testTask } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { moveMemberWork, moveWorkFolder } from './work-migration.ts';

/** Creates one agent's files for several people in the owner's area, as older versions stored them. */
function stock() {
  const { engine } = testEngine();
  const { store, config } = engine;
  const values = { name: 'Ada', role: 'Rechnet', description: '', level: 'L1', model: 'sonnet' } as const;
  const { agent } = config.create(values);
  const mia = store.addUser('Mia');
  store.ensureDirectChats(agent.id);
  // The round with Mia counts as work for others. The round without further people still belongs
  // to the owner, so its folders have to stay.
  const chats = {
    own: store.chatForAgent(agent.id, OWNER_ID)?.id ?? '',
    mia: store.chatForAgent(agent.id, mia)?.id ?? '',
    round: testRound(store, OWNER_ID, [mia], [agent.id]),
    alone: testRound(store, OWNER_ID, [], [agent.id]),
  };
  const legacy = (...names: string[]) => join(config.workDir(agent.id), ...names);
  const folder = (...names: string[]) => {
    mkdirSync(legacy(...names), { recursive: true });
    return legacy(...names);
  };
  // The folder is named after the task's id, because the move lists the folder names first and
  // then asks the store about those tasks.
  const task = (chat: string) => {
    const id = testTask(store, agent.id, chat);
    folder('tasks', id);
    return id;
  };
  // Creates the folder but no file in it, since whole folders are moved. The returned function
  // reads the path from the store at each call, so one handle shows it before and after a move.
  const attach = (chatId: string, id: string, rest: string) => {
    const path = join(folder('attachments', id), rest);
    const file = { name: rest, mime: 'text/plain', size: 1, kind: 'file', path } as const;
    store.addAttachment({ id: `att_${rest}`, chatId, ...file });
    return () => store.attachmentsUnder(config.root).find((found) => found.id === `att_${rest}`)?.path;
  };
  const logged: string[] = [];
  const move = () => moveMemberWork(engine, (message) => logged.push(message));
  return { engine, store, config, agent, mia, chats, legacy, folder, task, attach, move, logged };
}

it('the work of members and rounds moves to their own areas once', () => {
  const { store, config, agent, mia, chats, task, attach, legacy, folder, move, logged } = stock();
  const tasks = {
    own: task(chats.own),
    alone: task(chats.alone),
    mia: task(chats.mia),
    round: task(chats.round),
  };
  const files = [
    attach(chats.mia, 'a1', 'x.txt'),
    attach(chats.mia, 'a1', 'y.txt'),
    attach(chats.own, 'a2', 'z.txt'),
  ];
  const page = join(folder('artifacts', 'art_1'), 'v1.html');
  const artifact = {
    id: 'art_1',
    agentId: agent.id,
    title: 'Seite',
    kind: 'html',
    path: page,
    bytes: 1,
  } as const;
  store.createArtifact({ ...artifact, chatId: chats.round });

  // Four folders: Mia's task, the round's task, `a1` and `art_1`. The two files in `a1` share one
  // move: the second finds the folder already at its target, so just its stored path changes.
  expect(move()).toHaveLength(4);
  const members = join(config.root, 'members', mia, agent.id);
  const rounds = join(config.root, 'rounds', chats.round, agent.id);
  expect(existsSync(join(members, 'tasks', tasks.mia))).toBe(true);
  expect(existsSync(join(rounds, 'tasks', tasks.round))).toBe(true);
  expect([tasks.own, tasks.alone].every((id) => existsSync(legacy('tasks', id)))).toBe(true);
  expect(files.map((path) => path())).toEqual([
    join(members, 'attachments/a1/x.txt'),
    join(members, 'attachments/a1/y.txt'),
    legacy('attachments/a2/z.txt'),
  ]);
  expect(store.artifactVersionsBeyondOwner(rounds)).toMatchObject([
    { path: join(rounds, 'artifacts/art_1/v1.html') },
  ]);
  expect(logged).toEqual([
    'Läufe je Mensch: 4 Ordner von Mitgliedern und Runden in ihren eigenen Bereich umgezogen',
  ]);
  // A repeated run finds neither folders nor stored paths of others below `work`, and without
  // moves there is no summary to log.
  expect(move()).toEqual([]);
  expect(logged).toHaveLength(1);
});

it('a folder that exists in both places stays, and the stored paths follow one that was moved before', () => {
  const { config, agent, mia, chats, attach, legacy, move, logged } = stock();
  const target = join(config.root, 'members', mia, agent.id, 'attachments');
  const path = attach(chats.mia, 'a1', 'x.txt');
  mkdirSync(join(target, 'a1'), { recursive: true });
  move();
  expect(path()).toBe(legacy('attachments/a1/x.txt'));
  expect(logged).toEqual([expect.stringMatching(/^Läufe je Mensch: .*a1 gibt es beide — .*zusammenführen$/)]);
  // With the old folder out of the way, just the target exists. That counts as moved before: the
  // stored path follows, but no move is returned or logged.
  renameSync(legacy('attachments/a1'), `${legacy('attachments')}-weg`);
  expect(move()).toEqual([]);
  expect(path()).toBe(join(target, 'a1/x.txt'));
  expect(logged).toHaveLength(1);
});

it('nothing is moved through links, and a folder that was swapped during the move is reported', () => {
  const { engine, store, config, agent, mia, legacy, folder } = stock();
  const to = join(config.root, 'members', mia, agent.id, 'tasks/t1');
  symlinkSync(folder('tasks/t0'), legacy('tasks/t1'));
  expect(moveWorkFolder(engine, legacy('tasks/t1'), to)).toBe(false);
  // The source is a real folder this time, so the refusal is due to the target, which lies outside
  // the work folders.
  expect(moveWorkFolder(engine, legacy('tasks/t0'), join(config.root, 'agents/t0'))).toBe(false);

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const audit = vi.spyOn(store, 'audit');
  const from = folder('tasks/t2');
  // Runs after `moveWorkFolder` has seen a real folder at `from`, so the swap can be noticed only
  // by the move itself.
  const beforeMove = () => {
    renameSync(from, `${from}-weg`);
    symlinkSync('/etc', from);
  };
  expect(moveWorkFolder(engine, from, to, { beforeMove })).toBe(false);
  expect(existsSync(to)).toBe(false);
  expect(audit).toHaveBeenCalledWith('norv', 'work.move_swapped', from, {
    to,
    kept: expect.stringContaining('keep-'),
  });
  expect(warn).toHaveBeenCalledOnce();
});
