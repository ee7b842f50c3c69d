/*
 * Checks that drafts outlive a reload, by loading `draft.ts` twice over the same stubbed session
 * storage.
 */
import { expect, test, vi } from 'vitest';

test('unsent text survives a reload of the page, and one that was sent does not come back', async () => {
  const stored: Record<string, string> = { other: 'x' };
  const storage = {
    setItem: (name: string, text: string) => void Object.assign(stored, { [name]: text }),
    removeItem: (name: string) => void delete stored[name],
  };
  vi.stubGlobal(
    'sessionStorage',
    new Proxy(stored, { get: (_, name) => Reflect.get({ ...storage, ...stored }, name) }),
  );
  // Resetting the modules makes the import run `draft.ts` again, so its map starts empty and is
  // filled from storage.
  const load = async () => {
    vi.resetModules();
    return import('./draft.ts');
  };
  const { setDraft, queueKey } = await load();
  // The empty text set last for 'chat_2' stands for a sent message.
  setDraft('chat_1', 'Hallo Server');
  setDraft(queueKey('chat_1', 'msg_1'), 'Im Thread');
  setDraft('chat_2', 'Gesendet');
  setDraft('chat_2', '');
  const { draftOf } = await load();
  expect(['chat_1', 'chat_1#msg_1', 'chat_2', 'other'].map(draftOf)).toEqual([
    'Hallo Server',
    'Im Thread',
    '',
    '',
  ]);
});
