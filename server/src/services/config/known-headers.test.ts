import { utimesSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { parseDocument } from 'yaml';
import { testFolders } from './testing.ts';

vi.mock('yaml', async (original) => {
  const yaml = await original<typeof import('yaml')>();
  return { ...yaml, parseDocument: vi.fn(yaml.parseDocument) };
});

test('a start reads only the YAML that is new to it, and follows every change', () => {
  const { store, agent, path, edit, restarted } = testFolders();
  const [ada] = ['Ada', 'Bob', 'Cem'].map((name) => agent(name).id);
  const start = () => {
    // Always the same time: nothing but the text tells of a change.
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

  // As JSON this would be null, which is allowed there.
  edit('agents/ada/AGENT.md', (text) => text.replace('chat_model: null', 'chat_model: .inf'));
  const faulty = { parsed: 1, level: 'L0', configError: expect.stringContaining('chat_model') };
  expect([start(), start()]).toEqual([faulty, faulty]);
});
