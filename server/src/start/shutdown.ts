import type { Server } from 'node:http';
import { attempt } from '#db/attempt.ts';
import { closeDb } from '#db/checkpoints.ts';
import type { Engine } from '#engine/index.ts';
import { closeAllWarm } from '#engine/warm/warm-close.ts';
import { endHostProcesses } from '#runtime/host-place.ts';
import { stopPackageChecks } from '#services/installation/package/upload.ts';
import { endSkillGits } from '#services/skills/git/run.ts';
import { removeCliToken } from './cli-token.ts';
import { shutDownComputers } from './computers.ts';
import { runSteps } from './steps.ts';

/**
 * Ends the daemon in order. It is synchronous, so that no request and no second signal can interfere, and all child
 * processes have received their signal when it returns.
 */
export function shutDown(cause: string, engine: Engine, server: Server): never {
  console.log(`[norvd] ${cause} — fahre herunter`);
  runSteps([
    // Stop this first: a card for which an agent waits must still be open after the next start.
    ['MCP-Endpunkt', () => engine.mcp.stop()],
    ['Anrufe', () => hangUpCalls(engine)],
    ['Herzschlag', () => engine.heartbeat.stop()],
    ['Öffentliche Links', () => engine.publicLinks.stop()],
    ['Relay-Brücke', () => engine.nostr?.stop()],
    ['Push', () => engine.push?.stop()],
    ['Computer', () => shutDownComputers(engine)],
    ['Mein Rechner', () => engine.localDevice?.close()],
    ['Agenten-Ordner', () => engine.config.stop()],
    ['Projektordner', () => engine.projects.stop()],
    ['Spiegel', () => engine.mirror.stop()],
    ['Gedächtnis', () => engine.memory.stop()],
    ['Lernschleife', () => engine.learning.stop()],
    ['Skill-Importe', () => endSkillGits()],
    ['Office-Dateien', () => engine.office.stopOffice()],
    ['Markdown-Seiten', () => engine.artifacts.stopMarkdown()],
    ['Vorschauen', () => engine.previews.stop()],
    ['Datenpakete', () => stopPackageChecks()],
    ['Warme Chat-Prozesse', () => closeAllWarm(engine)],
    ['Agenten-CLIs', () => endHostProcesses()],
    ['Apps', () => engine.apps.close()],
    ['Seitenprüfung', () => engine.daemonOptions.pageReviewer?.close?.()],
    ['Claude-Weiterleitung', () => engine.llm.stop()],
    ['HTTP-Server', () => server.close()],
    ['cli.token', () => removeCliToken(engine.daemonOptions.dataDir)],
    ['Datenbank', () => closeDb(engine.store.db)],
  ]);
  process.exit(0);
}

/** Ends the calls like a line that breaks, so that the people find in the chat which orders were cut off. */
function hangUpCalls({ runningCalls }: Engine): void {
  for (const call of [...runningCalls]) attempt('Anruf beenden', () => call.hangUp('lost'));
}
