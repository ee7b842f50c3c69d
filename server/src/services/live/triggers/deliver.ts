/**
 * Wakes agents. All reasons that arrive for the same agent and artifact within a short time lead to one run.
 *
 * `scheduleWake` collects a person's changes of datasets marked with `wake`, and waits until the responsible agents are
 * free.
 */

import { LIVE_TIMING } from '@norv/shared/live/limits';
import type { Artifact } from '@norv/shared/records/artifact';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { StorageError } from '#db/outage.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { pageAuthor } from '../members.ts';
import { STORE_RETRY_MS, startTimer } from '../timer.ts';

type EditOrigin = 'user' | 'page';

export class WakeUps {
  readonly #live: LiveArtifacts;
  /** The lines for the next wake-up, by artifact and agent. */
  readonly #lines = new Map<string, string[]>();
  /** The edited datasets by artifact, each with the origin of the last change. */
  readonly #edits = new Map<string, Map<string, EditOrigin>>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  deliver(artifactId: string, agentId: string, line: string): void {
    const key = `${artifactId}:${agentId}`;
    const waiting = this.#lines.get(key);
    if (waiting) {
      waiting.push(line);
      return;
    }
    const lines = [line];
    this.#lines.set(key, lines);
    const { engine } = this.#live;
    startTimer(engine.store, 'Live-Artefakte: Weckruf fehlgeschlagen', LIVE_TIMING.mergeMs, () => {
      this.#lines.delete(key);
      engine.wake(agentId, { kind: 'artifact', artifactId, trigger: lines.join('\n\n') });
    });
  }

  scheduleWake(artifactId: string, name: string, origin: EditOrigin): void {
    const waiting = this.#edits.get(artifactId);
    if (waiting) {
      waiting.set(name, origin);
      return;
    }
    this.#edits.set(artifactId, new Map([[name, origin]]));
    this.#wait(artifactId, LIVE_TIMING.wakeDelayMs);
  }

  #wait(artifactId: string, ms: number): void {
    startTimer(this.#live.engine.store, 'Live-Artefakte: Weckruf nach Änderung', ms, () => {
      try {
        this.#wake(artifactId);
      } catch (error) {
        if (error instanceof StorageError) this.#wait(artifactId, STORE_RETRY_MS);
        else this.#edits.delete(artifactId);
        throw error;
      }
    });
  }

  #wake(artifactId: string): void {
    const { engine } = this.#live;
    const artifact = this.#live.findLive(artifactId);
    const edits = this.#edits.get(artifactId);
    if (!artifact || !edits) {
      this.#edits.delete(artifactId);
      return;
    }
    const byAgent = new Map<string, [name: string, origin: EditOrigin][]>();
    for (const edit of edits) {
      const agentId = this.#live.effectiveOwner(artifact, edit[0]);
      byAgent.set(agentId, [...(byAgent.get(agentId) ?? []), edit]);
    }
    if ([...byAgent.keys()].some((agentId) => engine.agentBusy(agentId))) {
      this.#wait(artifactId, LIVE_TIMING.wakeDelayMs);
      return;
    }
    const refusal = this.#live.starts.take(artifactId, 'user');
    this.#edits.delete(artifactId);
    // If the limit is reached, drop the wake-up. The agent will read the changed data in its next run.
    if (refusal) return;
    for (const [agentId, own] of byAgent) {
      this.deliver(artifactId, agentId, editLines(this.#live, artifact, agentId, own));
    }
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
