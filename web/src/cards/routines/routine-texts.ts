import type { CardOf } from '@norv/shared/records/cards';
import { GROUP_LIMITS, GROUP_WORK_MAX_POSTS } from '@norv/shared/records/round';
import type { RoutineEvent, RoutineStatus } from '@norv/shared/records/routine';
import { theAgent } from '@norv/shared/text';
import { formatRate } from '../../widgets/format.ts';
import type { StatusInfo } from '../../widgets/records/status.tsx';
import { differsFromGermanClock } from '../german-clock.ts';

type RoutineCardRecord = CardOf<'routine'>;

/** Above this number of runs per day, the card warns about the costs of an agent routine. */
const OFTEN = 48;

const whole = new Intl.NumberFormat('de-DE', { useGrouping: 'always' });

/** The badge with the proposal's outcome, or with the routine's current state if it was paused or ended. */
export function routineBadge(
  { status, changed }: RoutineCardRecord,
  live: RoutineStatus | undefined,
): StatusInfo | undefined {
  if (live === 'ended') return { label: 'beendet', tone: 'neutral' };
  if (live === 'paused') return { label: 'pausiert', tone: 'neutral' };
  switch (status) {
    case 'open':
      return undefined;
    case 'applied':
      return { label: changed ? 'mit Änderung eingerichtet' : 'eingerichtet', tone: 'done' };
    case 'rejected':
      return { label: 'abgelehnt', tone: 'neutral' };
    case 'outdated':
      return { label: 'veraltet', tone: 'blocked' };
  }
}

/** Says what happens each time the routine runs. */
export function routineText({ kind, trigger }: RoutineCardRecord, agentName: string): string {
  if (kind === 'agent') {
    const content = trigger === 'webhook' ? ' und bekommt den Inhalt des Aufrufs mit' : '';
    return `${theAgent(agentName, 'start')} wird jedes Mal mit dieser Aufgabe geweckt${content}`;
  }
  return trigger === 'webhook'
    ? `${theAgent(agentName, 'start')} schickt jedes Mal diesen Text ({{…}} wird aus dem Aufruf gefüllt)`
    : `${theAgent(agentName, 'start')} schickt jedes Mal genau diesen Text`;
}

/** Adds to a schedule in words that its times are German, for people whose own clock shows another one. */
export function scheduleHere(scheduleText: string): string {
  const hasOtherTime = /\d:\d/.test(scheduleText) && differsFromGermanClock(new Date());
  return hasOtherTime ? `${scheduleText} (deutsche Zeit)` : scheduleText;
}

/**
 * Whether the routine pauses between 22 and 7 o'clock. Only intervals do; schedules with a fixed time such as "08:00"
 * always run.
 */
export function restsAtNight({
  trigger,
  alsoAtNight,
  runsPerDay,
  scheduleText,
}: Pick<RoutineCardRecord, 'trigger' | 'alsoAtNight' | 'runsPerDay' | 'scheduleText'>): boolean {
  return trigger !== 'webhook' && !alsoAtNight && runsPerDay >= 1 && !/\d:\d/.test(scheduleText);
}

export interface RoutineCosts {
  text: string;
  /** Whether the routine would run very often. */
  warn: boolean;
}

/** Describes how often the routine runs, and what that means for the costs. */
export function routineCosts(
  { kind, trigger, runsPerDay }: RoutineCardRecord,
  agentName: string,
): RoutineCosts {
  const silent = `Sagt ${theAgent(agentName)} nichts, siehst du nichts.`;
  if (trigger === 'webhook') {
    const most = `Höchstens ${whole.format(runsPerDay)} Aufrufe am Tag`;
    const text =
      kind === 'agent'
        ? `${most} · jeder kann einen Lauf und einen Auftrag starten, in einer Runde standardmäßig bis zu ${GROUP_LIMITS.maxPosts} Beiträge (Arbeitsrunde ${GROUP_WORK_MAX_POSTS}); die Kosten zählen zur Kostengrenze. ${silent}`
        : `${most} · ohne Modell, kostet nichts.`;
    return { text, warn: false };
  }
  const rate = formatRate(runsPerDay);
  return kind === 'agent'
    ? { text: `${rate}. Kosten zählen zur Kostengrenze. ${silent}`, warn: runsPerDay > OFTEN }
    : { text: `${rate} · ohne Modell, kostet nichts.`, warn: false };
}

/** Hides the secret end of a webhook's address. */
export function maskedUrl(url: string): string {
  const end = url.slice(-8);
  return end.includes('/') ? url : `${url.slice(0, -8)}••••••••`;
}

/** The kind of a received call, from its headers or else its content type or method. */
export function eventKind({ headers, contentType, method }: RoutineEvent): string {
  return (
    headers['x-github-event'] || headers['x-gitlab-event'] || contentType?.split(';')[0]?.trim() || method
  );
}
