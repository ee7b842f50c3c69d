import type { Message } from '@norv/shared/records/message';
import type { Mission, MissionView } from '@norv/shared/records/mission';
import { notFound } from './missing.ts';

/** Larger undertakings that the CEO plans and has carried out step by step. */
export interface Missions {
  /** Once, when the server listens: goes on where a stop of the daemon interrupted. */
  resume(): void;
  /** Whether reviews or plans are under way. */
  busy(): boolean;
  idle(): Promise<void>;
  /** A task ended, which may be a step. */
  taskEnded(taskId: string): void;
  stepOfTask(taskId: string): { missionId: string; stepId: string } | null;
  /**
   * Call before each run of a task. If the task is a step of a mission that is held at the cost limit, keeps the
   * prompt for later and returns the hint for the paused task; otherwise returns null.
   */
  holdStart(taskId: string, prompt: string): string | null;
  stopInChat(chatId: string, reason: string): void;

  list(userId: string, limit?: number): MissionView[];
  mission(missionId: string): Mission | null;
  decidePlan(
    messageId: string,
    decision: { decision: 'apply' | 'change' | 'reject'; text?: string },
    userId: string,
  ): Message;
  decideCheck(
    messageId: string,
    decision: { decision: 'continue' | 'change' | 'retry' | 'stop'; text?: string },
    userId: string,
  ): Message;
  stopMission(missionId: string, userId: string): Mission;
}

/** A mission as clients see it: without what the agents are told. */
export function missionView(mission: Mission): MissionView {
  return { ...mission, steps: mission.steps.map(({ brief: _brief, ...step }) => step) };
}

export const noMissions = (): Missions => ({
  resume: () => {},
  busy: () => false,
  idle: async () => {},
  taskEnded: () => {},
  stepOfTask: () => null,
  holdStart: () => null,
  stopInChat: () => {},

  list: () => [],
  mission: () => null,
  decidePlan: () => notFound('Kein Plan gefunden'),
  decideCheck: () => notFound('Keine Entscheidung gefunden'),
  stopMission: () => notFound('Vorhaben nicht gefunden'),
});
