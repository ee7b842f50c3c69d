import type { Server } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { missingChildEntries } from '#base/child-run/index.ts';
import { closeDb } from '#db/checkpoints.ts';
import { endOrdersLeftBehind } from '#engine/agents/leave-round.ts';
import { finishRemovals } from '#engine/agents/people.ts';
import { backfillTopics } from '#engine/chats/topics.ts';
import type { Engine } from '#engine/index.ts';
import { ringForCutOff } from '#engine/turn/turn-end.ts';
import { MARKDOWN_ENTRY } from '#services/artifacts/markdown/index.ts';
import { PushService } from '#services/devices/push/index.ts';
import { PACKAGE_ENTRY } from '#services/installation/package/upload.ts';
import { OFFICE_ENTRY } from '#services/office/index.ts';
import { PREVIEW_ENTRY } from '#services/preview/index.ts';
import { reportInterruptedActions } from '#services/tasks/cards/outcome.ts';
import { resumeInterruptedTasks } from '#services/tasks/control.ts';
import { endRoundTakeovers } from '#services/tasks/shared-round.ts';
import { writeCliToken } from './cli-token.ts';
import type { Settings } from './env.ts';
import { startNostr } from './relay.ts';
import { runSteps } from './steps.ts';

/** The entry files of child processes. */
const CHILD_ENTRIES = [MARKDOWN_ENTRY, OFFICE_ENTRY, PACKAGE_ENTRY, PREVIEW_ENTRY];

/** Opens the port and then resumes the work of the previous process. Ends the process if the port can't be opened. */
export function listen(server: Server, engine: Engine, settings: Settings, cliToken: string): void {
  const { host, port, url, dataDir } = settings;
  const refused = (error: NodeJS.ErrnoException) => {
    console.error(
      `[norvd] ${url} lässt sich nicht öffnen. ${causeOf(error)} Ein anderer Port: NORV_PORT=4400`,
    );
    closeDb(engine.store.db);
    process.exit(1);
  };
  server.once('error', refused);
  server.listen(port, host, () => {
    server.off('error', refused);
    writeCliToken(dataDir, cliToken);
    console.log(`[norvd] läuft auf ${url}  ·  Daten: ${dataDir}`);
    takeUp(engine, server, settings);
  });
}

function takeUp(engine: Engine, server: Server, settings: Settings): void {
  const { heartbeatMs, push } = settings;
  const { computer } = engine;
  // Resume work only when the computers are ready. Before that, a run would choose the wrong place or harness.
  const whenReady = (resume: () => unknown) => () => (computer ? computer.ready.then(resume) : resume());
  // The first answer needs neither the names of chats nor the memory, so it does not wait for these long queries.
  const later = (ms: number, work: () => unknown) => () => wait(ms, undefined, { ref: false }).then(work);
  runSteps([
    ['Kindprozess-Einstiege', warnOfMissingEntries],
    ['Relay-Brücke', () => startNostr(engine, server, settings)],
    ['Computer', () => computer?.init()],
    // Start push notifications before other work is resumed, so that phones are notified of it.
    ['Push', () => startPush(engine, push)],
    ['Abgebrochene Antworten', () => ringForCutOff(engine)],
    ['Unterbrochene Runden', () => engine.groups.init()],
    // The next runs have to know the actions whose outcome is unknown.
    ['Unterbrochene Aktionen', () => reportInterruptedActions(engine)],
    ['Verlassene Runden', () => endOrdersLeftBehind(engine)],
    ['Aufträge fortsetzen', () => resumeInterruptedTasks(engine)],
    ['Übernahmen in Runden', () => endRoundTakeovers(engine)],
    ['Wartende Arbeit', () => engine.waiting.offer()],
    ['Live-Seiten', () => engine.live.resume()],
    ['Ausgabeordner', () => engine.media.recoverOutputs()],
    ['Löschungen abschließen', whenReady(() => finishRemovals(engine))],
    ['Lernschleife', whenReady(() => engine.learning.resume())],
    ['Vorhaben fortsetzen', whenReady(() => engine.missions.resume())],
    ['Chat-Themen', later(1000, () => backfillTopics(engine))],
    ['Gedächtnis laden', later(100, () => engine.memory.loaded())],
    ['Herzschlag', () => heartbeatMs !== null && engine.heartbeat.start(heartbeatMs)],
    ['Öffentliche Links', () => engine.publicLinks.start()],
  ]);
}

function startPush(engine: Engine, settings: Settings['push']): void {
  if (settings) engine.push = new PushService(engine, settings);
}

function warnOfMissingEntries(): void {
  for (const path of missingChildEntries(CHILD_ENTRIES)) {
    console.warn(
      `[norvd] Kindprozess-Einstieg fehlt: ${path} — Vorschauen, Office-Dateien bzw. Markdown-Seiten scheitern, bis das Paket vollständig ist`,
    );
  }
}

function causeOf(error: NodeJS.ErrnoException): string {
  switch (error.code) {
    case 'EADDRINUSE':
      return 'Der Port ist schon belegt.';
    case 'EACCES':
      return 'Für diesen Port fehlt die Berechtigung.';
    case 'EADDRNOTAVAIL':
    case 'ENOTFOUND':
      return 'Diese Adresse hat der Rechner nicht.';
    default:
      return `${error.message}.`;
  }
}
