/**
 * The pinned packages of the catalogue's local apps, which `test/peers` starts to compare their tools with the
 * catalogue's rules. They take 1 GB, so they are cached outside the checkout, in an installation of their own.
 */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const CATALOG = fileURLToPath(new URL('../server/catalog/apps', import.meta.url));

/** With their exact versions. Every local app is started as `npx -y <package>`. */
export const APP_SERVER_PACKAGES = readdirSync(CATALOG)
  .map((file) => JSON.parse(readFileSync(join(CATALOG, file), 'utf8')).transport)
  .flatMap(({ type, args }) => (type === 'stdio' ? [String(args[1])] : []));

const digest = createHash('sha256').update(APP_SERVER_PACKAGES.join()).digest('hex').slice(0, 12);

/** In this folder `npx` finds the packages without asking a registry. */
export const APP_SERVER_CACHE = `/var/cache/norv-tests/apps-${digest}`;

/** The tests cut the servers off from the network, which needs root on Linux. */
export function canRunAppServers() {
  return process.platform === 'linux' && process.getuid?.() === 0;
}

/** npm writes its hidden lock file last, so an interrupted installation does not count. */
export function appServersInstalled() {
  return existsSync(join(APP_SERVER_CACHE, 'node_modules/.package-lock.json'));
}
