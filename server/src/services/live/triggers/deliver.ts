/** Wakes agents for a live artifact, also after changes that a person has made there. */

import { LIVE_TIMING } from '@norv/shared/live/limits';
import type { Artifact } from '@norv/shared/records/artifact';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { StorageError } from '#db/outage.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { pageAuthor } from '../members.ts';
import { STORE_RETRY_MS, startTimer } from '../timer.ts';
import { allPending, EDITS, LIMIT_DELAY_MS, removePending, storedPending, writePending } from './pending.ts';

type EditOrigin = 'user' | 'page';

export interface WakeOccasion {
  /** A trigger has fired, so more of the same may follow in a moment. */
  byTrigger?: boolean;
  /** The agents that asked for it. */
  chain?: readonly string[];
}

/**
 * Lets the agent work on the artifact as soon as it can begin. Call in the transaction of the cause. Returns false if the
 * agent has no chat for it.
 */
export function wakeFor(
  live: LiveArtifacts,
  artifact: Artifact,
  agentId: string,
  text: string,
  { byTrigger = false, chain }: WakeOccasion = {},
): boolean {
  const chatId = wakeChatId(live, artifact, agentId);
  if (chatId === null) return false;
  const cause = byTrigger ? 'trigger' : 'artifact';
  live.engine.waiting.add({ cause, ref: artifact.id, agentId, chatId, text, chain });
  return true;
}

/** Collects a person's changes of datasets marked with `wake`, and waits until the responsible agents are free. */
export class Edits {
  readonly #live: LiveArtifacts;
  readonly #timers = new Set<string>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  add(artifactId: string, name: string, origin: EditOrigin): void {
    const { store } = this.#live.engine;
    const edits = { ...Object.fromEntries(this.#read(artifactId)), [name]: origin };
    writePending(store, artifactId, EDITS, edits);
    store.afterCommit(() => {
      if (!this.#timers.has(artifactId)) this.#wait(artifactId, LIVE_TIMING.wakeDelayMs);
    });
  }

  /** Goes on with the changes that were stored before a restart. Call at each tick. */
  resume(): void {
    for (const { artifactId, name } of allPending(this.#live.engine.store)) {
      if (name === EDITS && !this.#timers.has(artifactId)) this.#wait(artifactId, LIVE_TIMING.wakeDelayMs);
    }
  }

  #read(artifactId: string): [name: string, origin: EditOrigin][] {
    const stored = storedPending(this.#live.engine.store, artifactId, EDITS);
    return Object.entries(stored ?? {}).map(([name, origin]) => [name, origin === 'page' ? 'page' : 'user']);
  }

  #wait(artifactId: string, ms: number): void {
    this.#timers.add(artifactId);
    startTimer(this.#live.engine.store, 'Live-Artefakte: Weckruf nach Änderung', ms, () => {
      this.#timers.delete(artifactId);
      try {
        const delayMs = this.#live.engine.store.transaction(() => this.#wake(artifactId));
        if (delayMs !== null) this.#wait(artifactId, delayMs);
      } catch (error) {
        if (error instanceof StorageError) this.#wait(artifactId, STORE_RETRY_MS);
        throw error;
      }
    });
  }

  /** Wakes the responsible agents. Returns after which time to try again if that is not possible now. */
  #wake(artifactId: string): number | null {
    const live = this.#live;
    const { engine } = live;
    const artifact = live.findLive(artifactId);
    const edits = this.#read(artifactId);
    const byAgent = new Map<string, [name: string, origin: EditOrigin][]>();
    for (const edit of artifact ? edits : []) {
      const agentId = artifact && live.effectiveOwner(artifact, edit[0]);
      if (agentId) byAgent.set(agentId, [...(byAgent.get(agentId) ?? []), edit]);
    }
    if ([...byAgent.keys()].some((agentId) => engine.agentBusy(agentId))) return LIVE_TIMING.wakeDelayMs;
    if (byAgent.size > 0 && live.starts.take(artifactId, 'user') !== null) return LIMIT_DELAY_MS;
    removePending(engine.store, artifactId, EDITS);
    for (const [agentId, own] of byAgent) {
      if (artifact) wakeFor(live, artifact, agentId, editLines(live, artifact, agentId, own));
    }
    return null;
  }
}

function editLines(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  agentId: string,
  edits: readonly [name: string, origin: EditOrigin][],
): string {
  const namesFrom = (origin: EditOrigin): string =>
    edits.flatMap(([name, from]) => (from === origin ? [`„${name}“`] : [])).join(', ');
  const [byUser, byPage] = [namesFrom('user'), namesFrom('page')];
  const author = pageAuthor(live.engine.store, artifact);
  const inPage =
    author === agentId
      ? `In der Seite wurde ${byPage} geändert.`
      : `In der Seite (Fassung von ${live.agentName(author)}) wurde ${byPage} geändert — prüf, ob das plausibel ist.`;
  return [byUser && `Der Nutzer hat ${byUser} im Viewer geändert.`, byPage && inPage]
    .filter(Boolean)
    .join('\n');
}

export function targetChatId(
  { engine }: LiveArtifacts,
  artifact: Artifact,
  agentId: string,
  userId: string,
): string | null {
  const { store } = engine;
  const { chatId, projectId } = artifact;
  if (store.isRound(chatId)) {
    const isMember = store.groupMembers(chatId).some((member) => member.agentId === agentId);
    return isMember && !store.chatDeleted(chatId) ? chatId : null;
  }
  const isOwnChat = store.chat(chatId)?.agentId === agentId && store.chatOwner(chatId) === userId;
  if (isOwnChat && !store.chatDeleted(chatId)) return chatId;
  if (projectId && !store.projectArchived(projectId)) {
    try {
      return engine.projectChat(projectId, agentId, userId).id;
    } catch (error) {
      // The person or the agent no longer has access to the project.
      if (!(error instanceof HttpError)) throw error;
    }
  }
  return store.chatForAgent(agentId, userId)?.id ?? null;
}

export function wakeChatId(live: LiveArtifacts, artifact: Artifact, agentId: string): string | null {
  const { store } = live.engine;
  const person = store.chatOwner(artifact.chatId) ?? OWNER_ID;
  const chatId = targetChatId(live, artifact, agentId, person);
  // An artifact of a round wakes only agents that are still in the round, and never in another chat.
  if (store.isRound(artifact.chatId)) return chatId === artifact.chatId ? chatId : null;
  return chatId ?? store.chatForAgent(agentId, person)?.id ?? null;
}
