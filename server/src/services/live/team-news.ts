import type { ServerEvent } from '@norv/shared/events';
import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveArtifacts } from './index.ts';
import { announceTeam } from './members.ts';

/**
 * Informs open pages when a round, a project or a deleted agent has changed who works on them. The rules of a page then
 * wake other agents, or nobody.
 */
export class TeamNews {
  readonly #live: LiveArtifacts;
  /** The last known team of each page, because most events about rounds and projects change no team. */
  readonly #teams = new Map<string, string>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  /** Handles every event, including each streamed word. */
  onEvent(event: ServerEvent): void {
    for (const page of this.#pagesOf(event)) {
      const team = this.#teamOf(page);
      if (this.#teams.get(page.id) === team) continue;
      this.#teams.set(page.id, team);
      announceTeam(this.#live, page);
    }
  }

  /** Returns who works on a page and for which rules, as text. */
  #teamOf(page: Artifact): string {
    const workers = this.#live
      .triggerStates(page)
      .map(({ name, agentId, needsApproval, problem }) => [name, agentId, needsApproval, problem]);
    return JSON.stringify([this.#live.members(page), workers]);
  }

  #pagesOf(event: ServerEvent): Artifact[] {
    const { store } = this.#live.engine;
    switch (event.type) {
      case 'chat.updated':
        return event.chat.group ? store.artifacts({ chatId: event.chat.id }).filter(({ live }) => live) : [];
      case 'project.updated':
        return store.liveArtifacts().filter(({ projectId }) => projectId === event.project.id);
      case 'project.removed':
        return store.liveArtifacts().filter(({ projectId }) => event.projectIds.includes(projectId ?? ''));
      case 'agent.removed':
        return store.liveArtifacts();
      default:
        return [];
    }
  }
}
