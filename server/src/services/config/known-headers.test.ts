import { utimesSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { parseDocument } from 'yaml';
import { testFolders } from './testing.ts';

vi.mock('yaml', async (original) => {
  const yaml = await original<typeof import('yaml')>();
  return { ...yaml, parseDocument: vi.fn(yaml.parseDocument) };
});

test('a start parses only headers that it has not seen before, and notices every change', () => {
  const { store, agent, path, edit, restarted } = testFolders();
  const [ada] = ['Ada', 'Bob', 'Cem'].map((name) => agent(name).id);
  const start = () => {
    // All files get the same modification time, so only their text can show a change.
    for (const slug of ['ada', 'bob', 'cem']) utimesSync(path('agents', slug, 'AGENT.md'), 1e9, 1e9);
    vi.mocked(parseDocument).mockClear();
    restarted();
    const { level, configError } = store.agent(ada ?? '') ?? {};
    return { parsed: vi.mocked(parseDocument).mock.calls.length, level, configError };
  };
  start();
  expect(start()).toEqual({ parsed: 0, level: 'L1', configError: null });

  edit('agents/ada/AGENT.md', (text) => text.replace('level: L1', 'level: L0'));
  expect(start()).toEqual({ parsed: 1, level: 'L0', configError: null });
  expect(start()).toEqual({ parsed: 0, level: 'L0', configError: null });

  // Infinity becomes null in JSON, which this field allows. The cache must not hide the error.
  edit('agents/ada/AGENT.md', (text) => text.replace('chat_model: null', 'chat_model: .inf'));
  const faulty = { parsed: 1, level: 'L0', configError: expect.stringContaining('chat_model') };
  expect([start(), start()]).toEqual([faulty, faulty]);
});
