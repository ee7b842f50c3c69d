import { join } from 'node:path';
import { type Box, until } from './box.ts';

const ROOT = join(import.meta.dirname, '../..');

/**
 * Starts a relay inside the box, with the settings that the box's daemon writes. The relay ends with the box or when
 * its input closes.
 */
export async function startBoxRelay(box: Box) {
  const child = box.start([
    process.execPath,
    '--conditions=norv-source',
    '--import',
    join(ROOT, 'node_modules/tsx/dist/loader.mjs'),
    '--input-type=module',
    '-e',
    `const { startRelay } = await import('${ROOT}/test/fakes/services/relay.ts');
    console.log((await startRelay({ settings: '/var/lib/norv/relay/settings.yaml' })).url);
    process.stdin.resume().on('end', () => process.exit());`,
  ]);
  let url = '';
  child.stdout?.on('data', (text) => {
    url += text;
  });
  await until(() => url.includes('\n'));
  return { url: url.trim(), stop: () => child.stdin?.end() };
}
