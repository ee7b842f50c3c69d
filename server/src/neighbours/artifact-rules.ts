import type { ArtifactScheduleRef } from '@norv/shared/records/artifact';
import type { LivePushRuleState, LiveTriggerState } from '@norv/shared/records/live';
import { notFound } from './missing.ts';

/** A person's own rules on a live artifact: when to wake an agent, and when to be told. */
export interface ArtifactRules {
  /** The values of a rule come as they were sent. */
  create(artifactId: string, rule: object, userId: string): LiveTriggerState[];
  update(artifactId: string, name: string, rule: object, userId: string): LiveTriggerState[];
  pushStatesFor(artifactId: string, userId: string): LivePushRuleState[];
  createPush(artifactId: string, rule: object, userId: string): void;
  updatePush(artifactId: string, name: string, rule: object, userId: string): void;
  removePush(artifactId: string, name: string, userId: string): void;
  /** Lets the daily caps of the push rules begin afresh, when a person switches live off. */
  resetPush(artifactId: string): void;
  /** The schedules that wake this agent, on artifacts that the person sees. */
  schedulesFor(agentId: string, userId: string): ArtifactScheduleRef[];
  /** The task came from the artifact's own wake-up, so its end doesn't wake the artifact again. */
  noteWakeTask(taskId: string, artifactId: string): void;
}

export const noArtifactRules = (): ArtifactRules => ({
  create: () => notFound(NO_ARTIFACT),
  update: () => notFound(NO_ARTIFACT),
  pushStatesFor: () => notFound(NO_ARTIFACT),
  createPush: () => notFound(NO_ARTIFACT),
  updatePush: () => notFound(NO_ARTIFACT),
  removePush: () => notFound(NO_ARTIFACT),
  resetPush: () => {},
  schedulesFor: () => [],
  noteWakeTask: () => {},
});

const NO_ARTIFACT = 'Artefakt nicht gefunden';
