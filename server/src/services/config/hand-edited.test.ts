/*
 * Puts files in the data folder as a person or another program could leave them, then checks what
 * the configuration makes of them. A test edits the disk, calls `config.sync()` and compares the
 * file with the agent's record in the store. The same texts also go through the configuration's
 * own writing methods, which refuse with an HTTP status where `sync` has to carry on.
 */
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it, onTestFinished, vi } from 'vitest';
import { HEADER_MAX } from '#base/files/front-matter.ts';
import { parseAgentMd } from './agent-file.ts';
import { agentFiles } from './editing.ts';
import { testFolders } from './testing.ts';

/**
 * Mutes `console.warn` until the running test ends, so it must be called inside a test.
 */
function quietFolders() {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  return testFolders();
}

// In YAML, `...` ends the document. A field added below it would not belong to the header, so the
// id has to go above that line.
it('a header that ends in "..." stays valid when its id or another field is added', () => {
  const { config, agent, edit, read } = testFolders();
  const ada = agent('Ada');
  const text = '---\nname: Ada\nrole: Rechnet\nmodel: opus\n... # Ende\n---\n';
  const withId = text.replace('...', `id: ${ada.id}\n...`);
  config.writeFile(ada.id, 'AGENT.md', text, 'human');
  expect(read('agents/ada/AGENT.md')).toBe(withId);
  // The same text without an id now arrives through the disk, so `sync` has to add the id, not
  // `writeFile`.
  edit('agents/ada/AGENT.md', () => text);
  config.sync();
  expect(read('agents/ada/AGENT.md')).toBe(withId);
  expect(config.change(ada.id, { level: 'L3' }, 'human').agent).toMatchObject({
    level: 'L3',
    configError: null,
  });
});

it('a header that has no room for the id is left as it is', () => {
  const { config, store, agent, edit, read } = quietFolders();
  const ada = agent('Ada');
  // The other lines take 34 characters, so the header has HEADER_MAX - 6 without its last line
  // break: still valid, but too full for an id line.
  const text = `---\nname: Ada\nrole: Rät\nmodel: opus\n# ${'x'.repeat(HEADER_MAX - 40)}\n---\n`;
  expect(parseAgentMd(text).ok).toBe(true);
  expect(() => config.writeFile(ada.id, 'AGENT.md', text, 'human')).toThrow(
    expect.objectContaining({ status: 400 }),
  );
  edit('agents/ada/AGENT.md', () => text);
  config.sync();
  expect(read('agents/ada/AGENT.md')).toBe(text);
  expect(store.agent(ada.id)).toMatchObject({ role: 'Rät', configError: null });
});

it('files in Windows-1252 are never rewritten', () => {
  const { config, store, agent, path } = quietFolders();
  const ada = agent('Ada');
  // In latin1 the "ö" is a single byte, which is not valid UTF-8.
  const memory = Buffer.from('- Mag Tee\n- Wohnt in Köln\n', 'latin1');
  const files = new Map([
    // The file has no id, which the sync would otherwise add.
    ['agents/ada/AGENT.md', Buffer.from('---\nname: Ada\nrole: Prüft\nmodel: opus\n---\n', 'latin1')],
    ['agents/ada/MEMORY.md', memory],
    [`people/${OWNER_ID}/MEMORY.md`, memory],
    ['NORV.md', memory],
  ]);
  mkdirSync(path('people', OWNER_ID), { recursive: true });
  for (const [name, bytes] of files) writeFileSync(path(name), bytes);
  config.sync();
  // The record keeps its old role, although the file says "Prüft".
  expect(store.agent(ada.id)).toMatchObject({
    role: 'Rechnet',
    configError: expect.stringContaining('UTF-8'),
  });
  for (const change of [
    () => config.change(ada.id, { level: 'L2' }, 'human'),
    () => config.writeFile(ada.id, 'AGENT.md', agentFiles(config, ada.id, OWNER_ID).agentMd, 'human'),
    () => config.writeNorvFile('NORV.md', 'Neu', 'human'),
    () => config.forget('agent', ada, 'Mag Tee', 'human', 'Vergessen'),
    () => config.remember('agent', ada, 'Neu', 'human', 'Gemerkt'),
    () => config.remember('person', null, 'Neu', 'human', 'Gemerkt', OWNER_ID),
    () => config.writePersonMemory(OWNER_ID, config.memory('person', null, OWNER_ID)),
  ]) {
    expect(change).toThrow(
      expect.objectContaining({ status: 409, message: expect.stringContaining('UTF-8') }),
    );
  }
  // Compares bytes, because decoded text could hide a rewrite.
  for (const [name, bytes] of files) expect(readFileSync(path(name))).toEqual(bytes);
});

it('a deleted agent takes the copies of its folder into the archive', () => {
  const { config, store, agent, path } = quietFolders();
  const ada = agent('Ada');
  agent('Ben');
  // The copy has Ada's id in its `AGENT.md`, so it must not turn up as another agent.
  cpSync(path('agents/ada'), path('agents/ada Kopie'), { recursive: true });
  store.archiveAgent(ada.id);
  const archive = config.archiveFolder(ada);
  config.sync();
  expect(store.agents().map(({ name }) => name)).toEqual(['Ben']);
  expect(readFileSync(join(archive, 'copies/ada Kopie/AGENT.md'), 'utf8')).toContain(ada.id);
  expect(readFileSync(join(archive, 'README.md'), 'utf8')).toContain('copies/');
});
