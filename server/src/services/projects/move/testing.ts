import { type Dirent, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { CardOf } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { sha256Hex } from '#base/sha256.ts';
import { testAgent } from '#db/store/testing.ts';
import { testProjects } from '../testing.ts';

/** Projects with finished tasks of one agent. */
export function testMoves() {
  const test = testProjects();
  const { store, engine, projects } = test;
  const { agent, chat } = testAgent(store);
  return {
    ...test,
    agent,
    chat,
    /**
     * Creates a finished task, with one result card for each list of files. A text stands for a file whose name and
     * path are this text.
     */
    task(projectId: string, title: string, ...cards: unknown[][]): string {
      const { id } = store.createTask({
        workspaceId: engine.workspaceId,
        agentId: agent.id,
        chatId: chat.id,
        title,
        description: '',
        projectId,
      });
      store.updateTask(id, { status: 'done' });
      for (const files of cards) {
        const card = {
          type: 'result',
          taskId: id,
          title,
          content: '',
          files: files.map((file) => (typeof file === 'string' ? { name: file, path: file } : file)),
          links: [],
          status: 'new',
        } as CardOf<'result'>;
        store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, taskId: id, card });
      }
      return id;
    },
    /** The paths that a task's result cards name now. */
    paths: (taskId: string) =>
      store.messages(chat.id).flatMap(({ card }) => {
        return card?.type === 'result' && card.taskId === taskId ? card.files.map(({ path }) => path) : [];
      }),
    hashes: () => hashesOf(projects.root),
    stranded: () => namesIn(join(projects.dataDir, 'move-stranded')),
    staged: () => namesIn(join(projects.dataDir, '.tmp-sync')),
    owner: OWNER_ID,
  };
}

/** The hash of each file below a folder, by path. Repositories are left out, and folders are listed with a slash. */
export function hashesOf(folder: string): Record<string, string> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const hashes = entries.map((entry) => {
    const path = join(entry.parentPath, entry.name);
    return [
      `${path.slice(folder.length + 1)}${entry.isDirectory() ? '/' : ''}`,
      hashOf(entry, path),
    ] as const;
  });
  return Object.fromEntries(hashes.filter(([path]) => !/(^|\/)\.git\//.test(path)).sort());
}

function hashOf(entry: Dirent, path: string): string {
  if (entry.isSymbolicLink()) return `-> ${readlinkSync(path)}`;
  return entry.isFile() ? sha256Hex(readFileSync(path)) : '';
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
