import type { Artifact, ArtifactMember } from '@norv/shared/records/artifact';
import type {
  LiveActivity,
  LiveDataset,
  LiveSchema,
  LiveSummary,
  LiveTriggerState,
} from '@norv/shared/records/live';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { AppSourceChanges } from '#services/live/index.ts';
import { missing, notFound } from './missing.ts';

/** Pages whose data change without a new version, and on which several agents can work. */
export interface LiveArtifacts {
  /** Runs what is due by the clock. */
  tick(now: Date): void;
  /** The artifact with its schema; 404 when it isn't there and 409 when it isn't live. */
  artifact(artifactId: string): Artifact & { schema: LiveSchema };
  summaries(): LiveSummary[];

  /** The block `<live_artifacts>` for the agent's prompt; empty without any. */
  promptText(agentId: string, principal: string): string;
  /** What a run about this artifact reads first. */
  contextText(artifactId: string, agentId: string): string;
  /** What the agent reads when the artifact wakes it; null when it is no longer live. */
  wakeText(artifactId: string, trigger: string, agentId: string): string | null;
  /** What the agent looks after, for its heartbeat; empty without any. */
  heartbeatText(agentId: string): string;
  /** The chat in which the agent works on the artifact. */
  targetChatId(artifact: Artifact, agentId: string, userId: string): string | null;
  /** The tools `artifact_data`, `artifact_team` and `artifact_ask`. */
  tool(agentId: string, chatId: string): McpToolDef[];
  teamTool(agentId: string, chatId: string, external: boolean): McpToolDef[];
  askTool(agentId: string, chatId: string, external: boolean): McpToolDef[];

  /** The agent that decides about schema and members. */
  maintainer(artifact: Artifact): string;
  isMember(artifact: Artifact, agentId: string): boolean;
  /** Makes a page live, or replaces its schema. */
  enable(artifactId: string, schema: LiveSchema): Artifact;
  disable(artifactId: string): Artifact;
  /** The difference between the stored app sources and those of a schema. */
  appSourceChanges(artifactId: string | null, schema: LiveSchema | null): AppSourceChanges;

  /** Shows what an agent is doing on the artifact; "idle" ends it and may carry a short answer. */
  activity(activity: {
    artifactId: string;
    agentId: string;
    state: 'working' | 'idle';
    label?: string;
    reply?: string | null;
  }): void;
  currentActivity(artifactId: string): LiveActivity[];
  /** Hands the agent's artifacts on; `moveFiles` is called for each that others work on. */
  agentArchived(agentId: string, moveFiles: (artifactId: string) => void): void;

  setLive(artifactId: string, on: boolean): Artifact;
  setPinned(artifactId: string, pinned: boolean): Artifact;
  setInstructions(artifactId: string, text: string): Artifact;
  members(artifact: Artifact): ArtifactMember[];
  setMembers(artifactId: string, change: { add: string[]; remove: string[] }, by: string): ArtifactMember[];
  setMaintainer(artifactId: string, agent: string, by: string): ArtifactMember[];

  datasets(artifactId: string): LiveDataset[];
  userWrite(
    artifactId: string,
    name: string,
    value: unknown,
    options: { origin: 'user' | 'page'; rev?: number; version?: number; gesture?: boolean },
  ): LiveDataset;
  refreshSource(artifactId: string, name: string, userId: string): Promise<LiveDataset | null>;
  /** `hash` stands for what the person saw. */
  approveSource(artifactId: string, name: string, hash: string, userId: string): Promise<LiveDataset | null>;
  /** The person asks an agent for something from the page. */
  instruct(artifactId: string, text: string, agent: string | null, userId: string): Promise<Message>;
  action(
    artifactId: string,
    name: string,
    args: unknown,
    options: { version?: number; confirmed?: boolean },
  ): { ok: true } | { ok: false; confirm: { agentId: string; label: string } };

  triggerStates(artifact: Artifact): LiveTriggerState[];
  setTriggerPaused(artifactId: string, name: string, paused: boolean, rule?: string): LiveTriggerState[];
  removeTrigger(artifactId: string, name: string): LiveTriggerState[];

  /** Remembers for the viewer how a page went out. */
  noteDelivery(nonce: string, artifactId: string, sealed: boolean): void;
  deliveredSealed(artifactId: string, nonce: string): boolean;
}

/** Whether the page shows data from connected apps, which must never leave it. */
export function hasAppSource(schema: LiveSchema | null | undefined): boolean {
  return Object.values(schema?.datasets ?? {}).some((dataset) => dataset.source?.kind === 'app');
}

/** What a live page starts with. Refused, and the page with it: without its bridge it isn't closed off. */
export function bridgeBoot(
  _artifactId: string,
  _schema: LiveSchema,
  _datasets: LiveDataset[],
  _nonce: string | null,
): object {
  return missing('Live-Artefakte');
}

/** Puts the bridge to the viewer into a live page. */
export function injectBridge(_page: string, _boot: object, _options?: { sealed?: boolean }): string {
  return missing('Live-Artefakte');
}

export const noLiveArtifacts = (): LiveArtifacts => ({
  tick: () => {},
  artifact: () => notFound(NO_ARTIFACT),
  summaries: () => [],

  promptText: () => '',
  contextText: () => '',
  wakeText: () => null,
  heartbeatText: () => '',
  targetChatId: () => null,
  tool: () => [],
  teamTool: () => [],
  askTool: () => [],

  maintainer: (artifact) => artifact.agentId,
  isMember: (artifact, agentId) => artifact.agentId === agentId,
  enable: () => missing('Live-Artefakte'),
  disable: () => missing('Live-Artefakte'),
  // Asked before a save writes anything, so that nothing of a refused save remains.
  appSourceChanges: (_artifactId, schema) =>
    schema ? missing('Live-Artefakte') : { added: [], changed: [], removed: [] },

  activity: () => {},
  currentActivity: () => [],
  agentArchived: () => {},

  setLive: () => missing('Live-Artefakte'),
  setPinned: () => notFound(NO_ARTIFACT),
  setInstructions: () => notFound(NO_ARTIFACT),
  members: () => [],
  setMembers: () => notFound(NO_ARTIFACT),
  setMaintainer: () => notFound(NO_ARTIFACT),

  datasets: () => [],
  userWrite: () => notFound(NO_ARTIFACT),
  refreshSource: async () => notFound(NO_ARTIFACT),
  approveSource: async () => notFound(NO_ARTIFACT),
  instruct: async () => notFound(NO_ARTIFACT),
  action: () => notFound(NO_ARTIFACT),

  triggerStates: () => [],
  setTriggerPaused: () => notFound(NO_ARTIFACT),
  removeTrigger: () => notFound(NO_ARTIFACT),

  noteDelivery: () => {},
  deliveredSealed: () => false,
});

const NO_ARTIFACT = 'Artefakt nicht gefunden';
