import { errorText } from '@norv/shared/errors';
import type { Configuration } from './index.ts';

/*
 * Versions are a help, never a condition: with a full disk or a lock that somebody left behind, a change holds all
 * the same and is part of the next commit.
 */

/**
 * Ends every change: the index follows the files, everything is committed, noted and announced. Null without git
 * and when there was nothing to commit.
 */
export function commit(
  config: Configuration,
  author: string,
  message: string,
  agentId: string | null,
): string | null {
  const { changed } = config.sync({ commitAs: null });
  const hash = commitAll(config, author, message);
  config.engine.store.audit(author, 'config.changed', agentId, { message, commit: hash });
  if (!agentId) announceMemory(config);
  else if (!changed.includes(agentId)) announce(config, agentId);
  return hash;
}

/** Commits all that is versioned of the data folder, or only `paths`. */
export function commitAll(
  { git }: Configuration,
  author: string,
  message: string,
  paths?: readonly string[],
): string | null {
  try {
    // Both may hold an agent's words, and no program can be given a NUL.
    return git?.commit(author.replaceAll('\0', ' '), message.replaceAll('\0', ' '), paths) ?? null;
  } catch (error) {
    console.warn(`[norvd] Nicht versioniert („${message}“): ${firstLine(error)}`);
    return null;
  }
}

/** The versioned files with changes that no commit has. */
export function uncommitted({ git }: Configuration): string[] {
  try {
    return git?.changed() ?? [];
  } catch (error) {
    console.warn(`[norvd] Versionen des Datenordners nicht lesbar: ${firstLine(error)}`);
    return [];
  }
}

export const EDITOR_MESSAGE_PREFIX = 'Im Editor geändert: ';

/** The commit message for files that were changed with another program. */
export function editorMessage(files: readonly string[]): string {
  return `${EDITOR_MESSAGE_PREFIX}${files.slice(0, 4).join(', ')}${files.length > 4 ? ' …' : ''}`;
}

/** Tells the pages about an agent, and about its chats, which carry its name. */
export function announce({ engine }: Configuration, agentId: string): void {
  const agent = engine.store.agent(agentId);
  if (!agent) return;
  engine.emit({ type: 'agent.updated', agent });
  for (const chat of engine.store.directChats(agentId)) engine.emit({ type: 'chat.updated', chat });
}

/** Lets the pages read anew what isn't one agent's alone. */
export function announceMemory({ engine }: Configuration): void {
  engine.emit({ type: 'memory.updated' });
}

/** Git explains at length. */
function firstLine(error: unknown): string {
  return errorText(error).split('\n', 1).join();
}
