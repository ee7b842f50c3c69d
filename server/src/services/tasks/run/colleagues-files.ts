import { basename, dirname, join, relative } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { readInside, statInside, statusOf } from '#base/safe-fs/index.ts';
import { lines } from '#prompts/text.ts';
import type { TasksEngine } from '../state.ts';

/** The name of the copies' folder in the folder where the run works. */
const COPIES = 'von-kollegen';
/** The most characters of a file's path below the folder with all agents' work. */
const PATH_MAX = 500;

/**
 * Copies the colleagues' files that the text names into `folder`, where a run on a person's machine is about to work.
 * The colleagues' own folders don't travel there. Returns the note that tells the agent where the copies are; empty
 * without any.
 */
export async function copyColleaguesFiles(
  engine: Pick<TasksEngine, 'config' | 'tasks'>,
  { agentId, computerKey, folder }: { agentId: string; computerKey: string; folder: string },
  text: string,
): Promise<string> {
  const { config } = engine;
  const notes: string[] = [];
  for (const path of namedFiles(text, config.keyReadRoot(computerKey))) {
    const work = config.workAnchor(path);
    if (!work || work.agentId === agentId) continue;
    // Two colleagues may have files of the same name, and one may have corrected its file since an earlier run.
    const version = `${work.agentId}-${statusOf(path)?.mtimeMs}`;
    const copy = join(folder, COPIES, version, relative(work.folder, path));
    // The agent may have changed its copy in an earlier run.
    const isThere = statusOf(copy) !== undefined || copyFile(engine, agentId, path, work.folder, copy);
    notes.push(`- ${path}: ${isThere ? copy : 'fehlt hier, sag das'}`);
    await setImmediate();
  }
  if (notes.length === 0) return '';
  return lines('Dateien von Kollegen liegen auf diesem Rechner nur als Kopie:', ...notes);
}

/** The files below the folder that the text names by their full path. Other agents can't read hidden ones. */
function namedFiles(text: string, root: string): Set<string> {
  const files = text
    .split(`${root}/`)
    .slice(1)
    .flatMap((rest) => {
      const [line = ''] = rest.slice(0, PATH_MAX).split('\n');
      // Names may contain spaces and commas, so the longest path that is a file counts.
      const ends = [...line.matchAll(/[^\p{L}\p{N}]|$/gu)].map(({ index }) => index).reverse();
      const paths = ends.map((end) => line.slice(0, end)).filter((path) => !/(?:^|\/)\./.test(path));
      return (
        paths.map((path) => join(root, path)).find((path) => statInside(path, root, root)?.isFile()) ?? []
      );
    });
  return new Set(files);
}

function copyFile(
  { tasks }: Pick<TasksEngine, 'tasks'>,
  agentId: string,
  path: string,
  anchor: string,
  copy: string,
): boolean {
  const data = readInside(path, dirname(path), anchor, ATTACHMENT_MAX);
  return data !== null && tasks.writeIn(agentId, dirname(copy), basename(copy), data, 'Datei eines Kollegen');
}
