/**
 * The agents that work on a page: who does a job there, in which chat, and why nobody can. Whatever wakes an agent for
 * a page asks here, and so do the page's own display and the question before somebody deletes an agent.
 */

import type { Artifact, ArtifactMember } from '@norv/shared/records/artifact';
import { isCeo, OWNER_ID } from '@norv/shared/team/people';
import { valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { LiveArtifacts } from './index.ts';

/** An agent that can be woken for the page. */
interface ReadyWorker {
  agentId: string;
  reason: null;
  /** Returns the chat in which the agent works on the page. Creates it if the project has none with this agent yet. */
  openChat(): string;
}

/** An agent that is responsible, but can't be woken. No other agent does its job. */
export interface MissingWorker {
  agentId: string;
  /** Why the agent can't be woken, in words for people. */
  reason: string;
  /** Advice for people, which continues the sentence of `reason` after a dash. */
  remedy: string;
}

export type Worker = ReadyWorker | MissingWorker;

export function isActive(store: Store, agentId: string | null | undefined): agentId is string {
  const sql = 'SELECT 1 FROM agents WHERE id = ? AND archived IS NULL';
  return valueStatement<number>(store.db, sql).get(agentId ?? null) === 1;
}

/** The agents of a page at this moment. Use one team for all of the page's rules, and don't keep it. */
export class Team {
  /** The agent that decides about schema and members, and does every job for which nobody else is named. */
  readonly maintainer: string;
  readonly #live: LiveArtifacts;
  readonly #artifact: Artifact;
  readonly #without: string | null;
  readonly #workers = new Map<string, Worker>();
  #members: ArtifactMember[] | undefined;

  constructor(live: LiveArtifacts, artifact: Artifact, without: string | null = null) {
    this.#live = live;
    this.#artifact = artifact;
    this.#without = without;
    this.maintainer = this.#findMaintainer();
  }

  /** The active agents that may write the page's data, beginning with the maintainer. */
  get members(): readonly ArtifactMember[] {
    this.#members ??= this.#findMembers();
    return this.#members;
  }

  has(agentId: string): boolean {
    return this.members.some((member) => member.agentId === agentId);
  }

  /** Returns the agent that does a job: the one that is named for it, or else the maintainer. */
  workerFor(named?: string | null): Worker {
    const worker = named ? this.only(named) : null;
    return worker?.reason === null ? worker : this.#worker(this.maintainer);
  }

  /** Returns this agent for a job that nobody else may do. */
  only(agentId: string): Worker {
    if (agentId === this.maintainer || this.has(agentId)) return this.#worker(agentId);
    return this.#missing(agentId, `${this.#live.agentName(agentId)} wirkt nicht mehr mit`);
  }

  /**
   * Tries the stored maintainer, then the creator, then the other agents that may work on the page. Agents that can't
   * be woken for it are skipped, so another agent takes over without a stored change.
   */
  #findMaintainer(): string {
    const { agentId, maintainerId } = this.#artifact;
    const first = maintainerId ?? agentId;
    if (this.#worker(first).reason === null) return first;
    const all = [first, agentId, ...this.#invited(), ...this.#projectAgents()];
    return (
      all.find((id) => this.#worker(id).reason === null) ?? all.find((id) => this.#isActive(id)) ?? first
    );
  }

  #findMembers(): ArtifactMember[] {
    const { maintainer } = this;
    const { agentId: creator } = this.#artifact;
    const contributor = (agentId: string, via: ArtifactMember['via']): ArtifactMember => {
      return { agentId, role: 'contributor', via };
    };
    const candidates: ArtifactMember[] = [
      { agentId: maintainer, role: 'maintainer', via: maintainer === creator ? 'creator' : 'assigned' },
      contributor(creator, 'creator'),
      ...this.#invited().map((agentId) => contributor(agentId, 'invited')),
      ...this.#projectAgents().map((agentId) => contributor(agentId, 'project')),
    ];
    const seen = new Set<string>();
    return candidates.filter(({ agentId }) => {
      if (seen.has(agentId)) return false;
      seen.add(agentId);
      return this.#isActive(agentId);
    });
  }

  #invited(): string[] {
    return this.#live.engine.store.artifactInvited(this.#artifact.id);
  }

  #projectAgents(): string[] {
    const { projectId } = this.#artifact;
    return projectId ? this.#live.engine.store.projectAgentIds(projectId) : [];
  }

  #isActive(agentId: string): boolean {
    return agentId !== this.#without && isActive(this.#live.engine.store, agentId);
  }

  #worker(agentId: string): Worker {
    const worker = this.#workers.get(agentId) ?? this.#findWorker(agentId);
    this.#workers.set(agentId, worker);
    return worker;
  }

  /**
   * An agent works in the page's own chat, or else where the page's person talks to it. The page of a round wakes only
   * agents of the round, and never in another chat.
   */
  #findWorker(agentId: string): Worker {
    const { engine } = this.#live;
    const { store } = engine;
    const { chatId, projectId, title } = this.#artifact;
    const name = this.#live.agentName(agentId);
    const ready = (openChat: () => string): Worker => ({ agentId, reason: null, openChat });
    if (!this.#isActive(agentId)) return this.#missing(agentId, `${name} wurde gelöscht`);

    const isDeleted = store.chatDeleted(chatId);
    if (store.isRound(chatId)) {
      if (isDeleted) {
        const remedy = 'ohne sie arbeitet dort kein Agent mehr';
        return { agentId, reason: `Die Runde von „${title}“ ist gelöscht`, remedy };
      }
      const isThere = store.groupMembers(chatId).some((member) => member.agentId === agentId);
      return isThere ? ready(() => chatId) : this.#missing(agentId, `${name} ist nicht in der Runde`);
    }
    if (!isDeleted && store.chat(chatId)?.agentId === agentId) return ready(() => chatId);

    const person = store.chatOwner(chatId) ?? OWNER_ID;
    // The CEO has no chats in projects.
    if (projectId && !store.projectArchived(projectId) && !isCeo(agentId)) {
      const isReachable = store.seesProject(projectId, person) && store.seesAgent(agentId, person);
      if (isReachable) return ready(() => engine.projectChat(projectId, agentId, person).id);
    }
    const chat = store.chatForAgent(agentId, person);
    return chat ? ready(() => chat.id) : this.#missing(agentId, `Kein Chat mit ${name} gefunden`);
  }

  #missing(agentId: string, reason: string): MissingWorker {
    const { chatId, title } = this.#artifact;
    const whom = this.#live.engine.store.isRound(chatId) ? 'jemanden aus der Runde' : 'jemand anderen';
    return { agentId, reason, remedy: `hol für „${title}“ unter „Mitwirkende…“ ${whom} dazu` };
  }
}
