import type { ArtifactScheduleRef } from '@norv/shared/records/artifact';
import type { ArtifactRules } from './index.ts';

/**
 * Returns the schedules that wake this agent, on artifacts that the person can see. Reads the rule states only of
 * artifacts with a schedule.
 */
export function artifactSchedulesFor(
  rules: ArtifactRules,
  agentId: string,
  userId: string,
): ArtifactScheduleRef[] {
  const { live, store } = rules.engine;
  const ofPeople = rules.allTriggerRules();
  return store.liveArtifacts().flatMap((artifact) => {
    const { id, title, schema } = artifact;
    const specs = [
      ...Object.values(schema?.triggers ?? {}),
      ...(ofPeople.get(id) ?? []).map(([, spec]) => spec),
    ];
    if (!specs.some(({ when }) => 'schedule' in when) || !store.seesArtifact(id, userId)) return [];
    return live
      .triggerStates(artifact)
      .filter((trigger) => trigger.kind === 'schedule' && trigger.agentId === agentId)
      .map(({ name, label, whenText, origin, paused, needsApproval, lastFired }) => ({
        ...{ artifactId: id, title, name, label, whenText, origin },
        ...{ paused: paused || needsApproval, lastFired },
      }));
  });
}
