/** Changes who works on an artifact: one maintainer, and any number of contributors. `team.ts` finds them. */

import type { Artifact, ArtifactMember } from '@norv/shared/records/artifact';
import { OWNER_ID, type Principal } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import type { LiveArtifacts } from './index.ts';

const NO_ARTIFACT = 'Artefakt nicht gefunden';

/** The maximum number of artifacts that are transferred when their creator is archived. */
const HANDED_ON_MAX = 10_000;

export function resolveAgent(
  store: Store,
  reference: string,
  principal: Principal = OWNER_ID,
): string | null {
  return namedAgent(store.agentsFor(principal), reference)?.id ?? null;
}

export interface MemberChange {
  /** Names or ids of agents. */
  add: string[];
  remove: string[];
}

/**
 * Adds and removes members. Checks all entries before the first change. `by` is "human" or the id of the agent that
 * requested it.
 */
export function setMembers(
  live: LiveArtifacts,
  artifactId: string,
  change: MemberChange,
  by: string,
): ArtifactMember[] {
  const { store } = live.engine;
  const artifact = find(store, artifactId);
  const principal = live.artifactPrincipal(artifact);
  const maintainer = live.maintainer(artifact);
  const added = change.add.map((reference) => resolveOrRefuse(store, reference, principal));
  // An agent that the principal no longer sees can still be removed by its id.
  const removed = change.remove.map((reference) => resolveAgent(store, reference, principal) ?? reference);
  if (removed.includes(maintainer)) {
    throw new HttpError(400, 'Den Pfleger kannst du nicht herausnehmen — häng erst einen anderen ein.');
  }

  store.transaction(() => {
    for (const agentId of added) {
      if (agentId !== maintainer) store.addArtifactMember(artifactId, agentId, by);
    }
    for (const agentId of removed) store.removeArtifactMember(artifactId, agentId);
    store.audit(by, 'artifact.members', artifactId, change);
  });
  announceTeam(live, artifact);
  return live.members(artifact);
}

/** Changes the maintainer. The previous one remains a contributor. */
export function setMaintainer(
  live: LiveArtifacts,
  artifactId: string,
  reference: string,
  by: string,
): ArtifactMember[] {
  const { store } = live.engine;
  const artifact = find(store, artifactId);
  const to = resolveOrRefuse(store, reference, live.artifactPrincipal(artifact));
  const from = live.maintainer(artifact);
  if (to === from) return live.members(artifact);

  const changed = store.transaction(() => {
    // Triggers for the previous maintainer need an approval after this.
    live.closeFirings(artifactId);
    store.removeArtifactMember(artifactId, to);
    store.addArtifactMember(artifactId, from, by);
    store.audit(by, 'artifact.maintainer', artifactId, { from, to });
    return store.setArtifactMaintainer(artifactId, to);
  });
  announceTeam(live, changed ?? artifact);
  return live.members(changed ?? artifact);
}

function find(store: Store, artifactId: string): Artifact {
  const artifact = store.artifact(artifactId);
  if (!artifact) throw new HttpError(404, NO_ARTIFACT);
  return artifact;
}

function resolveOrRefuse(store: Store, reference: string, principal: Principal): string {
  const agentId = resolveAgent(store, reference, principal);
  if (!agentId) {
    const refusal = sameNameRefusal(store.agentsFor(principal), reference);
    throw new HttpError(400, refusal ?? `Einen Agenten „${reference}“ gibt es nicht.`);
  }
  return agentId;
}

/**
 * Informs the viewers after a change of members, which also determine who is woken and which triggers need an approval.
 */
export function announceTeam(live: LiveArtifacts, artifact: Artifact): void {
  live.engine.store.afterCommit(() => {
    live.engine.emit({ type: 'artifact.updated', artifact });
    // Clients have no summary of a page whose agents were all deleted.
    live.emitSummary(artifact.id);
    live.emitTriggers(artifact.id);
  });
}

/** Returns the agent that built the newest version of the page. */
export function pageAuthor(store: Store, artifact: Artifact): string {
  const author = valueStatement<string | null>(
    store.db,
    'SELECT agent_id FROM artifact_versions WHERE artifact_id = ? ORDER BY version DESC LIMIT 1',
  ).get(artifact.id);
  return author ?? artifact.agentId;
}

/**
 * The agent's work folder is moved to the archive afterwards, so the files of all its artifacts are saved first. This
 * includes artifacts without another agent, because people can still open them.
 */
export function agentArchived(
  live: LiveArtifacts,
  agentId: string,
  moveFiles: (artifactId: string) => void,
): void {
  const { store } = live.engine;
  for (const artifact of store.artifacts({ agentId }, HANDED_ON_MAX)) {
    try {
      moveFiles(artifact.id);
    } catch (error) {
      console.warn('[norvd] Artefakt-Dateien nicht umgezogen', artifact.id, error);
    }
    handOver(live, artifact, agentId);
  }
  store.removeAgentFromArtifacts(agentId);
}

function handOver(live: LiveArtifacts, artifact: Artifact, from: string): void {
  const { store } = live.engine;
  if (live.maintainer(artifact) !== from && (artifact.maintainerId ?? artifact.agentId) !== from) return;
  const { agentId: to, reason } = live.team(artifact, from).workerFor();
  if (reason !== null) return;
  store.transaction(() => {
    store.setArtifactMaintainer(artifact.id, to);
    store.removeArtifactMember(artifact.id, to);
    store.audit('human', 'artifact.maintainer', artifact.id, { from, to, reason: 'archived' });
  });
}
