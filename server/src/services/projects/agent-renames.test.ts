/*
 * Checks that projects keep their lead and members when an agent is renamed, shares a name with
 * another one, or is deleted and comes back. The scene has two agents and two projects that refer
 * to them by name. Teams are compared by agent id, because the names are what changes.
 */
import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { archiveAgent } from '#engine/agents/archive-agent.ts';
import { Engine } from '#engine/index.ts';
import { commits, testProjects } from './testing.ts';

function withNora() {
  const test = testProjects();
  const { engine, store } = test;
  const { config } = engine;
  const agent = (name: string) =>
    config.create({ name, role: 'Hilft', description: '', level: 'L1', model: 'sonnet' }, 'human', null).agent
      .id;
  const [nora, ada] = [agent('Nora'), agent('Ada')];
  // No agent is called `niemand`. It is missing from the teams, but a rewrite of the file must
  // keep it.
  test.add('a', { lead: 'nora', members: ['ada', 'niemand'] });
  test.add('b', { lead: 'ada', members: ['Nora'] });
  const teams = () => store.projects().map(({ lead, members }) => [lead, ...members]);
  const moveFolder = () => renameSync(join(config.root, 'agents/nora'), join(config.root, 'agents/nina'));
  return { ...test, config, agent, nora, ada, teams, moveFolder };
}

test.each<[string, (scene: ReturnType<typeof withNora>) => void]>([
  ['in the interface', ({ config, nora }) => void config.change(nora, { name: 'Nina' }, 'human')],
  [
    'by hand',
    ({ config, moveFolder }) => {
      moveFolder();
      config.sync();
    },
  ],
  [
    'by hand while the daemon was stopped',
    ({ engine, store, moveFolder }) => {
      // No `config.sync()` follows the move, so the new engine has to notice it while starting on
      // the same store.
      moveFolder();
      new Engine(store, engine.runtime, engine.daemonOptions, engine.workspaceId, engine.now);
    },
  ],
])('an agent that was renamed %s keeps its projects', async (_, rename) => {
  const scene = withNora();
  const { nora, ada, agent, projects, read, path, idle, teams } = scene;
  rename(scene);
  // A new agent takes the free name before the projects sync. Without the stored former name,
  // `nora` in the files would now mean this one.
  agent('Nora');
  projects.sync({ commitAs: null });
  expect(teams()).toEqual([
    [nora, ada],
    [ada, nora],
  ]);
  expect(read('a/PROJECT.md')).toMatch(/^lead: nina .*\n(.*\n)*members: \[ *ada, niemand *\]/m);
  // The commit is made in the background, so it may come after the sync has returned.
  await vi.waitFor(() => expect(commits(path('a'))[0]).toContain('umbenannte Agenten eingetragen'));
  await idle();
});

test('an agent keeps its projects when an older one gets the same name', async () => {
  const { config, projects, nora, ada, teams, idle } = withNora();
  // Two agents are now called Ada, and `ada` in the files must still mean the one that already had
  // the name.
  config.change(nora, { name: 'Ada' }, 'human');
  projects.sync({ commitAs: null });
  expect(teams()).toEqual([
    [nora, ada],
    [ada, nora],
  ]);
  await idle();
});

test('a deleted agent leaves its projects at once, and is back in them when its folder is', async () => {
  const { engine, config, nora, ada, teams } = withNora();
  const { archive } = await archiveAgent(engine, nora);
  expect(teams()).toEqual([[null, ada], [ada]]);
  // Moving the folder back and syncing the agents is enough. The test calls no sync of the
  // projects.
  renameSync(join(archive, 'agent'), join(config.root, 'agents/nora'));
  config.sync();
  expect(teams()).toEqual([
    [nora, ada],
    [ada, nora],
  ]);
});
