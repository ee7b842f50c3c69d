import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';
import { build, type Rolldown } from 'vite';
import { expect, test, vi } from 'vitest';

const MOST_KB = 214;
/** The sizes of the largest scripts when the limit was last changed. */
const BEFORE_KB: Record<string, number> = { app: 130, 'chat-view': 33, markdown: 31, composer: 13 };

test('the scripts that the first chat needs stay small in total', async () => {
  // Build for production. The test's own NODE_ENV would include React's development version.
  vi.stubEnv('NODE_ENV', 'production');
  const root = fileURLToPath(new URL('../../web', import.meta.url));
  const built = await build({ root, logLevel: 'error', build: { write: false } });
  vi.unstubAllEnvs();
  const chunks = (built as Rolldown.RolldownOutput).output.filter((file) => file.type === 'chunk');

  // Measure the chat view. The start screen and the list of chats, on which a visit may also begin, need far less.
  const first = new Set(chunks.filter(({ name, isEntry }) => isEntry || name === 'chat-view'));
  expect(first.size).toBe(2);
  // Add the imports of each script. The set grows during the loop until it contains all of them.
  for (const { imports } of first) {
    for (const chunk of chunks) if (imports.includes(chunk.fileName)) first.add(chunk);
  }
  const sizes = Array.from(first, ({ name, code }) => ({ name, kb: gzipSync(code).length / 1000 }));
  const total = sizes.reduce((sum, { kb }) => sum + kb, 0);
  const list = sizes.map(({ name, kb }) => `${name} ${kb.toFixed(1)} (${BEFORE_KB[name] ?? 'below 3'})`);
  expect(total, `KB now (and before): ${list.join(', ')}`).toBeLessThan(MOST_KB);
});
