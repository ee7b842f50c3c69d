import type {
  Artifact,
  ArtifactHookInfo,
  ArtifactMember,
  ArtifactShareInfo,
} from '@norv/shared/records/artifact';
import type {
  LiveActivity,
  LiveDataset,
  LivePushRuleSpec,
  LivePushRuleState,
  LiveRuleSpec,
  LiveSummary,
  LiveTriggerState,
} from '@norv/shared/records/live';
import type { Message } from '@norv/shared/records/message';
import { type Done, get, patch, post, put, remove } from './untyped-requests.ts';

/** The data that is shown beside the page of a live artifact. */
export interface LiveDetails {
  datasets: LiveDataset[];
  activities: LiveActivity[];
  members: ArtifactMember[];
  triggers: LiveTriggerState[];
}

export type NewTrigger = Pick<LiveRuleSpec, 'label' | 'when' | 'agent' | 'instruction'>;
export type NewPushRule = Pick<LivePushRuleSpec, 'label' | 'when'>;

/**
 * A value written by the person or by the artifact's page. `rev` and `version` are the ones on which the change is
 * based.
 */
export interface DatasetWrite {
  value: unknown;
  origin?: 'user' | 'page';
  rev?: number;
  version?: number;
  /** Whether the change follows a real click or key press in the page. */
  gesture?: boolean;
}

const at = (artifactId: string, what: string, name: string) =>
  `/api/artifacts/${artifactId}/${what}/${encodeURIComponent(name)}`;

export const liveArtifacts = {
  liveArtifacts: () => get<LiveSummary[]>('/api/live-artifacts'),
  setArtifactLive: (artifactId: string, live: boolean) =>
    put<Artifact>(`/api/artifacts/${artifactId}/live`, { live }),
  pinArtifact: (artifactId: string, pinned: boolean) =>
    put<Artifact>(`/api/artifacts/${artifactId}/pin`, { pinned }),
  live: (artifactId: string) => get<LiveDetails>(`/api/artifacts/${artifactId}/live`),
  /** Whether the daemon served the page that has this nonce. */
  bridgeSealed: async (artifactId: string, nonce: string) => {
    const path = `/api/artifacts/${artifactId}/bridge?nonce=${encodeURIComponent(nonce)}`;
    return (await get<{ sealed?: unknown }>(path)).sealed === true;
  },
  createTrigger: (artifactId: string, trigger: NewTrigger) =>
    post<LiveTriggerState[]>(`/api/artifacts/${artifactId}/triggers`, trigger),
  updateTrigger: (artifactId: string, name: string, trigger: Partial<NewTrigger>) =>
    patch<LiveTriggerState[]>(at(artifactId, 'triggers', name), trigger),
  /** Pauses or resumes a trigger. Resuming approves exactly the version with the fingerprint `rule`. */
  pauseTrigger: (artifactId: string, name: string, paused: boolean, rule?: string) =>
    put<LiveTriggerState[]>(at(artifactId, 'triggers', name), { paused, rule }),
  deleteTrigger: (artifactId: string, name: string) =>
    remove<LiveTriggerState[]>(at(artifactId, 'triggers', name)),
  artifactHook: (artifactId: string) => get<ArtifactHookInfo | null>(`/api/artifacts/${artifactId}/hook`),
  setArtifactHook: (artifactId: string, hook: Pick<ArtifactHookInfo, 'dataset' | 'mode'>) =>
    put<ArtifactHookInfo>(`/api/artifacts/${artifactId}/hook`, hook),
  rotateArtifactHook: (artifactId: string) =>
    post<ArtifactHookInfo>(`/api/artifacts/${artifactId}/hook/rotate`),
  deleteArtifactHook: (artifactId: string) => remove<Done>(`/api/artifacts/${artifactId}/hook`),
  pushRules: (artifactId: string) => get<LivePushRuleState[]>(`/api/artifacts/${artifactId}/push-rules`),
  createPushRule: (artifactId: string, rule: NewPushRule) =>
    post<LivePushRuleState[]>(`/api/artifacts/${artifactId}/push-rules`, rule),
  updatePushRule: (artifactId: string, name: string, rule: Partial<NewPushRule>) =>
    patch<LivePushRuleState[]>(at(artifactId, 'push-rules', name), rule),
  deletePushRule: (artifactId: string, name: string) =>
    remove<LivePushRuleState[]>(at(artifactId, 'push-rules', name)),
  artifactLinks: (artifactId: string) => get<ArtifactShareInfo>(`/api/artifacts/${artifactId}/links`),
  createArtifactLink: (artifactId: string, name: string) =>
    post<ArtifactShareInfo>(`/api/artifacts/${artifactId}/links`, { name }),
  revokeArtifactLink: (artifactId: string, linkId: string) =>
    remove<ArtifactShareInfo>(at(artifactId, 'links', linkId)),
  shareArtifactLinkDatasets: (artifactId: string, linkId: string, addDatasets: string[]) =>
    patch<ArtifactShareInfo>(at(artifactId, 'links', linkId), { addDatasets }),
  dataset: (artifactId: string, name: string) => get<LiveDataset>(at(artifactId, 'data', name)),
  writeDataset: (artifactId: string, name: string, write: DatasetWrite) =>
    put<LiveDataset>(at(artifactId, 'data', name), write),
  refreshSource: (artifactId: string, name: string) =>
    post<LiveDataset | null>(`${at(artifactId, 'sources', name)}/refresh`, {}),
  /** Approves a source, but only the version with the fingerprint `hash`. */
  approveSource: (artifactId: string, name: string, hash: string) =>
    post<LiveDataset | null>(`${at(artifactId, 'sources', name)}/approve`, { hash }),
  instructArtifact: (artifactId: string, text: string, agentId?: string) =>
    post<Message>(`/api/artifacts/${artifactId}/instruct`, { text, agentId }),
  /** Runs an action of the artifact. The answer contains `confirm` if the person has to confirm the action first. */
  artifactAction: (artifactId: string, action: string, args: unknown, version: number, confirmed = false) =>
    post<{ ok: true } | { ok: false; confirm: { agentId: string; label: string } }>(
      at(artifactId, 'actions', action),
      {
        args,
        version,
        confirmed,
      },
    ),
  setArtifactInstructions: (artifactId: string, text: string) =>
    put<Artifact>(`/api/artifacts/${artifactId}/instructions`, { text }),
};
