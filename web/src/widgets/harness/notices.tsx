/*
 * Turns the status of a harness into a short badge, and tells when an agent runs on another
 * harness than the chosen one. The badge depends on the status it is given and on whether the
 * daemon simulates its agents. The notice gets its text from `useHarnessFallbackText` and renders
 * nothing without one.
 */
import type { HarnessStatus } from '@norv/shared/harness';
import type { Agent } from '@norv/shared/records/agent';
import { useIsOwner } from '../../client/selectors.ts';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { TriangleAlertIcon } from '../../ui/icons.ts';
import { Alert } from '../../ui/layout/card.tsx';
import { type StatusInfo, ToneBadge } from '../records/status.tsx';
import { useIsMock } from './mock.ts';
import { useHarnessFallbackText } from './state.ts';

/** Shows in one or two words whether a harness is ready. */
export function HarnessStateBadge({ st: status }: { st: HarnessStatus | null | undefined }) {
  const isMock = useIsMock();
  if (!status) return <Skeleton className="h-5 w-20" />;
  // Simulation replaces only the ready state. A harness that is not ready still shows why.
  if (isMock && status.ready) return <ToneBadge tone="neutral">nur zur Probe</ToneBadge>;
  const { label, tone } = harnessStateInfo(status);
  return <ToneBadge tone={tone}>{label}</ToneBadge>;
}

/**
 * The order decides, because several conditions can hold at once. A ready harness that has reached
 * its limit shows "im Limit", not "angemeldet". Checking comes late, so a harness that is ready
 * keeps its label during a new check.
 */
function harnessStateInfo(status: HarnessStatus): StatusInfo {
  // Compares with false, so a status without this field does not count as switched off.
  if (status.enabled === false) return { label: 'abgeschaltet', tone: 'neutral' };
  if (status.exhaustedUntil) return { label: 'im Limit', tone: 'waiting' };
  if (status.id === 'claude' && status.ready) return { label: 'bereit', tone: 'done' };
  if (status.ready)
    return { label: status.login === 'subscription' ? 'angemeldet' : 'API-Key', tone: 'done' };
  if (status.installed && !status.login) return { label: 'nicht angemeldet', tone: 'waiting' };
  if (status.isChecking) return { label: 'wird geprüft', tone: 'neutral' };
  return { label: 'nicht verfügbar', tone: 'blocked' };
}

export interface HarnessFallbackNoticeProps {
  agent: Pick<Agent, 'harness'>;
  className?: string;
}

/** Explains that an agent runs on another harness than the chosen one, and who can change that. */
export function HarnessFallbackNotice({ agent, className }: HarnessFallbackNoticeProps) {
  const text = useHarnessFallbackText(agent);
  const isOwner = useIsOwner();
  if (!text) return null;
  return (
    <Alert
      tone="waiting"
      icon={<TriangleAlertIcon aria-hidden />}
      title="Läuft gerade nicht wie gewählt"
      className={className}
    >
      {text}.{' '}
      {isOwner
        ? 'Die Reihenfolge stellst du unter Einstellungen › Modelle & Anmeldung ein.'
        : 'Die Reihenfolge stellt der Besitzer ein.'}
    </Alert>
  );
}
