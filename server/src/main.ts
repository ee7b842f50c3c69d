/*
 * Starts the daemon: it reads the settings, opens the data, builds the engine, sets its background
 * work going and finally listens for requests. The order matters, because each stage uses what the
 * one before has produced, and the engine is the object that nearly all later steps share. The
 * import on this line stands first because modules are evaluated in the order of their imports, so
 * it takes effect before the others load.
 */
import '#start/legacy-env.ts';

import { existsSync } from 'node:fs';
import { VERSION } from '@norv/shared/version';
import { isServer, mode, visibility } from '#base/mode.ts';
import { rootPath } from '#base/root.ts';
import { attempt } from '#db/attempt.ts';
import { setStartingUp } from '#db/outage.ts';
import { createNorvServer } from '#http/server.ts';
import { endLeftovers } from '#runtime/leftovers.ts';
import { appCatalog } from '#services/apps/catalog/index.ts';
import { restoreCalls } from '#services/call/draft.ts';
import { tellOfRestore } from '#services/installation/restore-notice.ts';
import { norvdViaServe, tailscaleSelf } from '#services/installation/tailscale.ts';
import {
  cleanUpAttachments,
  cleanUpPreviews,
  commitOfflineEditsSoon,
  copyOwnFoldersRegularly,
  emptyOldClonesRegularly,
  maintainDatabaseLog,
  proposeVoicesSoon,
  setUpCeo,
  warnOfBrowserWrites,
  watchNightlyJobs,
} from '#start/background-jobs.ts';
import { newCliToken } from '#start/cli-token.ts';
import { addComputers } from '#start/computers.ts';
import { importData, lockData, openStore } from '#start/data.ts';
import { createEngine } from '#start/engine.ts';
import { readSettings } from '#start/env.ts';
import { keepHeapSmall } from '#start/heap.ts';
import { listen } from '#start/listening.ts';
import { ignoreLogErrors, maskLog } from '#start/log.ts';
import { addOwnMac } from '#start/own-mac.ts';
import { addMoreRuntimes, watchRuntime } from '#start/runtime.ts';
import { loadSetup } from '#start/setup-code.ts';
import { shutDown } from '#start/shutdown.ts';

// The built daemon is a CommonJS script and cannot use top-level await.
void start();

async function start(): Promise<void> {
  ignoreLogErrors();
  const settings = readSettings();
  const { dataDir } = settings;
  // Throws if a definition is broken. The data is still untouched then.
  appCatalog();
  // Stays set until the store is open and the engine exists.
  setStartingUp(true);
  // The lock comes before the steps that work on the data directory. The import in turn has to
  // finish before the store is opened, so that the store sees the imported data.
  lockData(dataDir);
  await endLeftovers(dataDir);
  await importData(settings);
  const { store, workspaceId } = await openStore(dataDir);

  const engine = createEngine(store, settings, workspaceId);
  setStartingUp(false);
  // Can't come earlier, because the redactor belongs to the engine.
  maskLog((text) => engine.redactor.text(text, null));
  addMoreRuntimes(engine, settings);
  engine.config.watch();
  commitOfflineEditsSoon(engine);
  restoreCalls(engine);
  setUpCeo(engine);
  proposeVoicesSoon(engine);
  engine.projects.watch();
  addComputers(engine, settings);
  addOwnMac(engine, settings);
  cleanUpAttachments(engine);
  cleanUpPreviews(engine);
  attempt('Wiederherstellung melden', () => tellOfRestore(engine));
  watchNightlyJobs(engine);
  emptyOldClonesRegularly(engine);
  copyOwnFoldersRegularly(engine);
  maintainDatabaseLog(engine);
  warnOfBrowserWrites();

  const runtimeStatus = watchRuntime(engine);
  // The server and `listen` must get the same token.
  const cliToken = newCliToken();
  loadSetup(engine.devices, dataDir, settings.setupCode);
  const webDir = rootPath('web', 'dist');
  const server = createNorvServer(engine, {
    webDir: existsSync(webDir) ? webDir : undefined,
    runtimeStatus,
    cliToken,
    mesh: { tailscaleSelf, norvdViaServe },
    // The shutdown begins 300 ms after the call and not within it, so the caller can finish first.
    onImportReady: () => setTimeout(() => shutDown('Datenimport', engine, server), 300),
  });

  console.log(`[norvd] ${VERSION} · Modus ${mode()}${isServer() ? ` · Sichtbarkeit ${visibility()}` : ''}`);
  listen(server, engine, settings, cliToken);
  server.once('listening', keepHeapSmall);
  // With a handler of its own, a signal no longer ends the process by itself. That is left to
  // `shutDown`.
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.on(signal, () => shutDown(signal, engine, server));
  process.on('SIGHUP', () => {
    // The terminal was closed. Node would crash at its end, because it can't reset that terminal.
    process.once('exit', () => process.kill(process.pid, 'SIGKILL'));
    // Comes after the exit handler is registered, so that the handler is in place however quickly
    // the process ends.
    shutDown('SIGHUP', engine, server);
  });
}
