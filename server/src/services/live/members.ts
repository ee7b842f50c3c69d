/** Who works on an artifact: one maintainer, and any number of contributors. */

import { OWNER_ID, type Principal } from '@norv/shared/people';
import type { Artifact, ArtifactMember } from '@norv/shared/records/artifact';
import { HttpError } from '#base/http-error.ts';
import { valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { LiveArtifacts } from './index.ts';

const NO_ARTIFACT = 'Artefakt nicht gefunden';

/** The most artifacts that are handed on when their creator is archived. */
const HANDED_ON_MAX = 10_000;

export function isActive(store: Store, agentId: string | null | undefined): agentId is string {
  const sql = 'SELECT 1 FROM agents WHERE id = ? AND archived IS NULL';
  return valueStatement<number>(store.db, sql).get(agentId ?? null) === 1;
}

/**
 * The stored maintainer, else the creator, else the first other agent that may work on the artifact. Archived agents
 * are passed over, so another one takes over without any stored change.
 */
export function maintainerOf(store: Store, artifact: Artifact): string {
  const { maintainerId, agentId } = artifact;
  if (isActive(store, maintainerId)) return maintainerId;
  if (isActive(store, agentId)) return agentId;
  const others = [...store.artifactInvited(artifact.id), ...projectAgents(store, artifact)];
  return others.find((other) => isActive(store, other)) ?? maintainerId ?? agentId;
}

export function membersOf(store: Store, artifact: Artifact): ArtifactMember[] {
  const maintainer = maintainerOf(store, artifact);
  const candidates: ArtifactMember[] = [
    {
      agentId: maintainer,
      role: 'maintainer',
      via: maintainer === artifact.agentId ? 'creator' : 'assigned',
    },
    { agentId: artifact.agentId, role: 'contributor', via: 'creator' },
    ...store
      .artifactInvited(artifact.id)
      .map((agentId): ArtifactMember => ({ agentId, role: 'contributor', via: 'invited' })),
    ...projectAgents(store, artifact).map(
      (agentId): ArtifactMember => ({ agentId, role: 'contributor', via: 'project' }),
    ),
  ];
  const seen = new Set<string>();
  return candidates.filter(({ agentId }) => {
    if (seen.has(agentId)) return false;
    seen.add(agentId);
    return isActive(store, agentId);
  });
}

function projectAgents(store: Store, { projectId }: Artifact): string[] {
  return projectId ? store.projectAgentIds(projectId) : [];
}

/** An id counts as written. A name counts in any case, and may begin with "@". */
export function resolveAgent(
  store: Store,
  reference: string,
  principal: Principal = OWNER_ID,
): string | null {
  const id = reference.trim();
  const name = id.replace(/^@/, '').toLowerCase();
  const agent = store
    .agentsFor(principal)
    .find((candidate) => candidate.id === id || candidate.name.toLowerCase() === name);
  return agent?.id ?? null;
}

export interface MemberChange {
  /** Names or ids. */
  add: string[];
  remove: string[];
}

/** Checks every entry before it changes anything. `by` is "human" or the id of the agent that asked. */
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
  // Whom the principal no longer sees can still be taken out by id.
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
  announce(live, artifact);
  return live.members(artifact);
}

/** The previous maintainer stays as a contributor. */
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
    store.removeArtifactMember(artifactId, to);
    store.addArtifactMember(artifactId, from, by);
    store.audit(by, 'artifact.maintainer', artifactId, { from, to });
    return store.setArtifactMaintainer(artifactId, to);
  });
  announce(live, changed ?? artifact);
  return live.members(changed ?? artifact);
}

function find(store: Store, artifactId: string): Artifact {
  const artifact = store.artifact(artifactId);
  if (!artifact) throw new HttpError(404, NO_ARTIFACT);
  return artifact;
}

function resolveOrRefuse(store: Store, reference: string, principal: Principal): string {
  const agentId = resolveAgent(store, reference, principal);
  if (!agentId) throw new HttpError(400, `Einen Agenten „${reference}“ gibt es nicht.`);
  return agentId;
}

/** Who is woken, and which triggers need an approval, depends on the members. */
function announce(live: LiveArtifacts, artifact: Artifact): void {
  live.engine.store.afterCommit(() => {
    live.engine.emit({ type: 'artifact.updated', artifact });
    live.emitTriggers(artifact.id);
  });
}

/** The agent that the newest version of the page is from. */
export function pageAuthor(store: Store, artifact: Artifact): string {
  const author = valueStatement<string | null>(
    store.db,
    'SELECT agent_id FROM artifact_versions WHERE artifact_id = ? ORDER BY version DESC LIMIT 1',
  ).get(artifact.id);
  return author ?? artifact.agentId;
}

/**
 * Hands on what an agent made. Its work folder goes into the archive, so the files of all its artifacts move out first,
 * also of those that nobody else works on: people still open them.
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
  const maintainer = live.maintainer(artifact);
  if (maintainer !== from && (artifact.maintainerId ?? artifact.agentId) !== from) return;
  const others = live.members(artifact).filter(({ agentId }) => agentId !== from);
  const successor = others.find(({ role }) => role === 'maintainer') ?? others[0];
  if (!successor) return;
  const to = successor.agentId;
  store.transaction(() => {
    store.setArtifactMaintainer(artifact.id, to);
    store.removeArtifactMember(artifact.id, to);
    store.audit('human', 'artifact.maintainer', artifact.id, { from, to, reason: 'archived' });
  });
}
