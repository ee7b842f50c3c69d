/** The catalogue's rules against the tools of the pinned packages, without a network and with made-up keys. */
import { describe, expect, onTestFinished, test } from 'vitest';
import { catalogApp, loadCatalog } from '../../server/src/services/apps/catalog/index.ts';
import { type ClientTarget, McpClient } from '../../server/src/services/apps/client/index.ts';
import { catalogEffect } from '../../server/src/services/apps/tools/classification.ts';
import { APP_SERVER_CACHE, appServersInstalled, canRunAppServers } from '../../tools/app-servers.mjs';
import { hasPrograms, met } from '../programs.ts';
import { scratchFolder } from '../scratch-folder.ts';

const REASON = 'the packages of local apps need root on Linux, and `node tools/prepare.mjs test`';
const LOCAL_APPS = loadCatalog().filter(({ transport }) => transport.type === 'stdio');

/** The app's own command in a network namespace. MongoDB checks its address before it starts. */
function offlineTarget(appId: string): ClientTarget {
  const app = catalogApp(appId);
  if (app?.transport.type !== 'stdio') throw new Error(`${appId} is no local app`);
  const { command, args } = app.transport;
  const keys = app.secrets.map(({ name }) => [
    name,
    appId === 'mongodb' ? 'mongodb://127.0.0.1:1' : 'erfunden',
  ]);
  return {
    transport: 'stdio',
    command: 'unshare',
    args: ['--net', command, ...args],
    env: { HOME: scratchFolder('norv-app-'), ...Object.fromEntries(keys) },
    cwd: APP_SERVER_CACHE,
  };
}

describe.runIf(met(canRunAppServers() && appServersInstalled(), REASON) && hasPrograms('unshare'))(
  'the pinned server of',
  () => {
    test.each(LOCAL_APPS.map(({ id }) => id))(
      '%s has exactly the tools that the catalogue names',
      async (id) => {
        const client = new McpClient(offlineTarget(id), 200_000);
        onTestFinished(() => client.close());
        const names = (await client.tools()).map(({ name }) => name);
        const rules = Object.keys(catalogApp(id)?.effects ?? {});
        const ruleOf = (name: string) =>
          rules.find((rule) => catalogEffect({ name: id, effects: { [rule]: 'read' } }, name));

        expect(names.length).toBeGreaterThan(0);
        expect(names.filter((name) => !ruleOf(name))).toEqual([]);
        expect(rules.filter((rule) => !names.some((name) => ruleOf(name) === rule))).toEqual([]);
        // The rule `*` would also cover the tools that a later version adds.
        expect(rules).not.toContain('*');
      },
    );
  },
);
