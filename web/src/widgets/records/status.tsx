import type { Agent, AgentStatus } from '@norv/shared/records/agent';
import type { MissionStatus, MissionStepStatus } from '@norv/shared/records/mission';
import type { CommitmentStatus } from '@norv/shared/records/routine';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import { goesOnByItself } from '@norv/shared/tasks';
import type { ReactNode } from 'react';
import { useAgentStatus } from '../../client/selectors.ts';
import { cx } from '../../ui/cx.ts';
import { Badge, StatusDot, type Tone } from '../../ui/display/badge.tsx';
import { HatGlassesIcon, LockIcon } from '../../ui/icons.ts';

export interface StatusInfo {
  label: string;
  tone: Tone;
}

/** The labels of agents' states. "done" is never stored; it only shows that an agent has just finished its work. */
export const agentStatusLabels: Record<AgentStatus | 'done', string> = {
  working: 'arbeitet',
  waiting: 'wartet auf dich',
  blocked: 'blockiert',
  sleeping: 'schläft',
  done: 'fertig',
};

export const taskStatusInfo: Record<TaskStatus, StatusInfo> = {
  new: { label: 'neu', tone: 'neutral' },
  running: { label: 'läuft', tone: 'working' },
  waiting: { label: 'wartet auf dich', tone: 'waiting' },
  paused: { label: 'angehalten', tone: 'neutral' },
  blocked: { label: 'blockiert', tone: 'blocked' },
  done: { label: 'fertig', tone: 'done' },
  cancelled: { label: 'abgebrochen', tone: 'neutral' },
};

/** The status of a task. A waiting task that goes on by itself does not ask for attention. */
export function taskState(task: Pick<Task, 'status' | 'waitsFor'>): StatusInfo {
  return goesOnByItself(task) ? { label: 'wartet', tone: 'neutral' } : taskStatusInfo[task.status];
}

export const MISSION_STATUS_INFO: Record<MissionStatus, StatusInfo> = {
  proposed: { label: 'wartet auf dich', tone: 'waiting' },
  running: { label: 'läuft', tone: 'working' },
  waiting: { label: 'wartet auf dich', tone: 'waiting' },
  done: { label: 'erreicht', tone: 'done' },
  stopped: { label: 'beendet', tone: 'neutral' },
  rejected: { label: 'abgelehnt', tone: 'neutral' },
  superseded: { label: 'ersetzt', tone: 'neutral' },
};

export const MISSION_STEP_STATUS: Record<MissionStepStatus, StatusInfo> = {
  pending: { label: 'offen', tone: 'neutral' },
  running: { label: 'läuft', tone: 'working' },
  checking: { label: 'wird geprüft', tone: 'working' },
  checkpoint: { label: 'wartet auf dich', tone: 'waiting' },
  done: { label: 'fertig', tone: 'done' },
  failed: { label: 'gescheitert', tone: 'blocked' },
  dropped: { label: 'ersetzt', tone: 'neutral' },
};

/** Open commitments have no badge. */
export const COMMITMENT_STATUS_INFO: Record<Exclude<CommitmentStatus, 'open'>, StatusInfo> = {
  fulfilled: { label: 'eingelöst', tone: 'done' },
  cancelled: { label: 'abgesagt', tone: 'neutral' },
  expired: { label: 'verfallen', tone: 'blocked' },
};

export interface ToneBadgeProps {
  tone?: Tone;
  title?: string;
  /** Shows a dot in the tone's colour before the text; `neutral` never has one. */
  showDot?: boolean;
  className?: string;
  children: ReactNode;
}

export function ToneBadge({ tone = 'neutral', title, showDot = true, className, children }: ToneBadgeProps) {
  // Running and finished work needs no attention, so only its dot is coloured.
  const outline = tone === 'working' || tone === 'done';
  return (
    <Badge tone={outline ? 'neutral' : tone} outline={outline} title={title} className={className}>
      {showDot && tone !== 'neutral' && <StatusDot tone={tone} pulse={tone === 'working'} size="sm" />}
      {children}
    </Badge>
  );
}

interface AgentStatusDotProps {
  agent: Pick<Agent, 'id' | 'status'>;
  className?: string;
}

/** The agent's state as a dot. */
export function AgentStatusDot({ agent, className }: AgentStatusDotProps) {
  const status = useAgentStatus(agent);
  return (
    <StatusDot
      tone={status}
      pulse={status === 'working'}
      title={agentStatusLabels[status]}
      className={className}
    />
  );
}

/** The agent's state in words, as a text without an element. */
export function AgentStatusText({ agent }: { agent: Agent }) {
  return agentStatusLabels[useAgentStatus(agent)];
}

export interface PrivacyMarksProps {
  agent: Pick<Agent, 'visibility' | 'incognito'>;
  className?: string;
}

/** Marks an agent that only its own person can use, or whose chats are not remembered. */
export function PrivacyMarks({ agent, className }: PrivacyMarksProps) {
  const isPrivate = agent.visibility === 'private';
  if (!isPrivate && !agent.incognito) return null;
  return (
    <span className={cx('inline-flex flex-none items-center gap-1 text-text-3', className)}>
      {isPrivate && (
        <span role="img" aria-label="Privat" title="Privat">
          <LockIcon aria-hidden className="size-3" />
        </span>
      )}
      {agent.incognito && (
        <span role="img" aria-label="Inkognito" title="Inkognito">
          <HatGlassesIcon aria-hidden className="size-3" />
        </span>
      )}
    </span>
  );
}
