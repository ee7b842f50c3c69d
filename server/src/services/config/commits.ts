import { errorLine, errorText } from '@norv/shared/errors';
import { Git } from '#base/git/index.ts';
import type { Configuration } from './index.ts';

/*
 * Commits changes of the data folder to git. Versioning is optional: if a commit fails, for example because the disk
 * is full or a lock file was left behind, the change itself stays and becomes part of the next commit.
 */

/**
 * Call this at the end of every change. Updates the database from the files, commits, writes the audit entry and
 * emits the events. Returns null without git and when there was nothing to commit.
 */
export function commitChange(
  config: Configuration,
  author: string,
  message: string,
  agentId: string | null = null,
): string | null {
  const { changed } = config.sync({ commitAs: null });
  const hash = commitAll(config, author, message);
  config.engine.store.audit(author, 'config.changed', agentId, { message, commit: hash });
  if (!agentId) announceMemory(config);
  else if (!changed.includes(agentId)) announce(config, agentId);
  return hash;
}

/** Returns null if git is not installed or cannot open the repository. */
export function openRepository(root: string): Git | null {
  try {
    const git = Git.open(root);
    if (!git) console.warn('[norvd] git nicht gefunden — Agent-Dateien werden nicht versioniert');
    return git;
  } catch (error) {
    console.warn(`[norvd] Ohne Versionen: ${errorText(error)}`);
    return null;
  }
}

/** The commit message for changes that no person or agent made through the daemon. */
export const DAEMON_MESSAGE = 'Norvd-Konfiguration';

/** Commits all versioned files of the data folder, or only `paths`. */
export function commitAll(
  { git }: Configuration,
  author: string,
  message: string,
  paths?: readonly string[],
): string | null {
  try {
    // Author and message may contain an agent's text, and a process argument cannot contain a NUL.
    return git?.commit(author.replaceAll('\0', ' '), message.replaceAll('\0', ' '), paths) ?? null;
  } catch (error) {
    console.warn(`[norvd] Nicht versioniert („${message}“): ${errorLine(error)}`);
    return null;
  }
}

/** The versioned files that have uncommitted changes. */
export function uncommitted({ git }: Configuration): string[] {
  try {
    return git?.changed() ?? [];
  } catch (error) {
    console.warn(`[norvd] Versionen des Datenordners nicht lesbar: ${errorLine(error)}`);
    return [];
  }
}

export const EDITOR_MESSAGE_PREFIX = 'Im Editor geändert: ';

/** The commit message for files that were changed with another program. */
export function editorMessage(files: readonly string[]): string {
  return `${EDITOR_MESSAGE_PREFIX}${files.slice(0, 4).join(', ')}${files.length > 4 ? ' …' : ''}`;
}

/** Emits events for an agent and for its direct chats, which show its name. */
export function announce({ engine }: Configuration, agentId: string, appeared = false): void {
  const agent = engine.store.agent(agentId);
  if (!agent) return;
  engine.emit({ type: 'agent.updated', agent, ...(appeared && { appeared }) });
  for (const chat of engine.store.directChats(agentId)) engine.emit({ type: 'chat.updated', chat });
}

/** Tells the clients to reload the shared instructions and memory files. */
export function announceMemory({ engine }: Configuration): void {
  engine.emit({ type: 'memory.updated' });
}
