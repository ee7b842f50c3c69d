/**
 * Daemon and interface from source, both reloading on change, at the address that the daemon itself would have.
 * Vite answers there and passes on what belongs to the daemon, which runs behind it on a free port.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { createServer } from 'vite';
import { reservePort } from './port.mjs';
import { chooseRuntime } from './runtime.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const host = process.env.NORV_HOST || '127.0.0.1';
const port = Number(process.env.NORV_PORT || 4317);
const { port: daemonPort } = await reservePort();

const vite = await createServer({
  configFile: `${ROOT}web/vite.config.ts`,
  root: `${ROOT}web`,
  server: {
    host,
    port,
    strictPort: true,
    proxy: {
      // Everything the daemon answers itself; all other addresses are the interface's.
      '^/(api|ws|mcp|llm|hook|share|share-page|file|computer|node|oauth)(/|\\?|$)': {
        target: `http://127.0.0.1:${daemonPort}`,
        ws: true,
      },
    },
  },
});
await vite.listen();

process.env.NORV_DATA_DIR ??= `${ROOT}.data`;
await chooseRuntime();
// tsx watches better than `node --watch`, which on Node 20 loses a file after its first change.
const daemon = spawn(
  `${ROOT}node_modules/.bin/tsx`,
  ['watch', '--clear-screen=false', '--conditions=norv-source', 'server/src/main.ts'],
  {
    cwd: ROOT,
    stdio: ['ignore', 'inherit', 'inherit'],
    env: {
      ...process.env,
      NORV_DEV: '1',
      NORV_HOST: '127.0.0.1',
      NORV_PORT: String(daemonPort),
    },
  },
);
console.log(`Oberfläche und Daemon aus den Quellen: http://${host}:${port}`);

for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => daemon.kill('SIGTERM'));
const [code] = await once(daemon, 'exit');
await vite.close();
process.exit(code ?? 0);
