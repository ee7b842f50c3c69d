import { mkdirSync, renameSync, watch, writeFileSync } from 'node:fs';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, onTestFinished, vi } from 'vitest';
import { testFolders } from './testing.ts';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return { ...fs, watch: vi.fn(fs.watch) };
});

/** Starts a watcher on test folders. `next` resolves with the agent of the next update event. */
function watched(intervalMs?: number) {
  const folders = testFolders();
  folders.agent('Ada');
  folders.config.watch(intervalMs);
  onTestFinished(() => folders.config.stop());
  const next = () =>
    new Promise<{ name: string; role: string }>((resolve) => {
      const off = folders.engine.bus.on('event', (event) => {
        if (event.type !== 'agent.updated') return;
        off();
        resolve(event.agent);
      });
    });
  return { ...folders, next };
}

it('an edited file reaches the clients, whichever way the editor saves it', async () => {
  const { edit, path, read, next } = watched();
  const inPlace = next();
  edit('agents/ada/AGENT.md', (text) => text.replace('Rechnet', 'Zählt'));
  expect(await inPlace).toMatchObject({ role: 'Zählt' });

  const replaced = next();
  writeFileSync(path('agents/ada/AGENT.md~'), read('agents/ada/AGENT.md').replace('Zählt', 'Rät'));
  renameSync(path('agents/ada/AGENT.md~'), path('agents/ada/AGENT.md'));
  expect(await replaced).toMatchObject({ role: 'Rät' });

  const added = next();
  mkdirSync(path('agents/ben'));
  writeFileSync(path('agents/ben/AGENT.md'), '---\nname: Ben\nrole: Hilft\nmodel: opus\n---\n');
  expect(await added).toMatchObject({ name: 'Ben' });
});

it('changes that the system does not report are found by polling', async () => {
  vi.mocked(watch).mockImplementation(() => {
    throw new Error('ENOSPC: no more watchers');
  });
  const { edit, next } = watched(20);
  const changed = next();
  edit('agents/ada/AGENT.md', (text) => text.replace('Rechnet', 'Zählt'));
  expect(await changed).toMatchObject({ role: 'Zählt' });
});

it('a fact that leaves a memory file is found by polling', async () => {
  const { config, store, edit } = watched(10);
  config.writePersonMemory(OWNER_ID, '- Mag Tee\n- Mag Kaffee');
  await vi.waitFor(() => expect(store.readSetting(`memory-file:${OWNER_ID}`)).not.toBeNull());
  const edited = new Promise((resolve) => {
    config.onMemoryEdited = (_place, { removed }) => resolve(removed);
  });
  edit(`people/${OWNER_ID}/MEMORY.md`, (text) => text.replace('- Mag Tee\n', ''));
  expect(await edited).toEqual(['Mag Tee']);
});
