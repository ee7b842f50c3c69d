import { basename, dirname, join, relative } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { ATTACHMENT_MAX } from '#base/files/stored-file.ts';
import { readInside, statusOf } from '#base/safe-fs/index.ts';
import { lines } from '#prompts/text.ts';
import type { TasksEngine } from '../state.ts';
import type { WorkRun } from './record.ts';

/** The name of the copies' folder in the run folder. */
const EARLIER_STEPS = 'schritte-davor';

/**
 * Copies the colleagues' files that the order names into the run folder of a run on a person's machine, where their own
 * folders don't travel. Returns the note that tells the agent where the copies are; empty without any.
 */
export async function copyColleaguesFiles(engine: TasksEngine, run: WorkRun): Promise<string> {
  const { config, missions } = engine;
  const { agentId, taskId, context } = run;
  if (!context.machine || run.external) return '';
  const notes: string[] = [];
  for (const path of missions.filesInBrief(taskId)) {
    const work = config.workAnchor(path);
    if (!work || work.agentId === agentId) continue;
    // Two colleagues may have files of the same name.
    const copy = join(context.runDir, EARLIER_STEPS, work.agentId, relative(work.folder, path));
    // The agent may have changed its copy in an earlier run.
    const isThere = statusOf(copy) !== undefined || copyFile(engine, agentId, path, work.folder, copy);
    notes.push(`- ${path}: ${isThere ? copy : 'fehlt hier, sag das im Ergebnis'}`);
    await setImmediate();
  }
  if (notes.length === 0) return '';
  return lines('Dateien aus Schritten davor liegen auf diesem Rechner nur als Kopie:', ...notes);
}

function copyFile(
  { tasks }: Pick<TasksEngine, 'tasks'>,
  agentId: string,
  path: string,
  anchor: string,
  copy: string,
): boolean {
  const data = readInside(path, dirname(path), anchor, ATTACHMENT_MAX);
  return (
    data !== null && tasks.writeIn(agentId, dirname(copy), basename(copy), data, 'Datei vom Schritt davor')
  );
}
