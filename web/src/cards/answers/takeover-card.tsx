/*
 * Shows an agent's request that the person take over its computer, with a button for it while the
 * card is open. The button opens the screen and sends the takeover request through useDecision,
 * whose error appears at the foot of the card. Once the card is closed, a badge from outcome tells
 * how it ended, and the footer with the button disappears.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { theAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { navigate, openBesideCall, type Route } from '../../client/router.ts';
import { selectAgent, selectComputer, selectTask } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { MousePointerClickIcon } from '../../ui/icons.ts';
import { InsteadNote } from '../../widgets/card-parts.tsx';
import { type StatusInfo, ToneBadge } from '../../widgets/records/status.tsx';
import { CardFrame } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { CardError, CardTitle, Remark } from '../parts.tsx';
import { useDecision } from '../use-decision.ts';

/** Asks the person to take over the agent's computer, for example for a login, a second factor or a captcha. */
export function TakeoverCard({ card }: { card: CardOf<'takeover'> }) {
  const { agentId, taskId } = card;
  const agentName = useAppStore((state) => selectAgent(state, agentId)?.name);
  // A paused task changes the hint: giving the screen back isn't enough then, the person must also
  // continue the task. A card without a task never counts as paused.
  const isStopped = useAppStore((state) => !!taskId && selectTask(state, taskId)?.status === 'paused');
  // This changes only the button's label. A click runs the same steps even if a human already has
  // control.
  const hasScreen = useAppStore((state) => selectComputer(state, agentId)?.control === 'human');
  const { busy, error, decide } = useDecision();

  const open = card.status === 'open';
  const badge = outcome(card);

  async function takeOver(): Promise<void> {
    const screen: Route = { section: 'computer', id: agentId };
    // After the request, the browser could refuse the new window.
    const isOpen = openBesideCall(screen);
    // This page goes to the screen only if the request succeeded and the screen was not already
    // opened beside it. After a failure the person stays here and sees the error.
    if ((await decide(() => api.takeover(agentId))) && !isOpen) navigate(screen);
  }

  return (
    <CardFrame
      icon={<CardTypeIcon type="takeover" quiet={!open} />}
      header={`${theAgent(agentName ?? 'Agent', 'start')} braucht dich am Bildschirm`}
      tone={open ? 'waiting' : undefined}
      trailing={badge && <ToneBadge tone={badge.tone}>{badge.label}</ToneBadge>}
      footer={
        open && (
          <>
            <Button variant="primary" busy={busy} onClick={() => void takeOver()}>
              <MousePointerClickIcon aria-hidden />
              {hasScreen ? 'Bildschirm öffnen' : 'Bildschirm übernehmen'}
            </Button>
            <span className="min-w-0 flex-1 basis-48 text-label text-pretty text-text-3">
              {isStopped
                ? 'Der Auftrag ist angehalten. Nach „Zurückgeben“ geht er mit „Fortsetzen“ weiter.'
                : `Danach „Zurückgeben“ — ${theAgent(agentName ?? 'der Agent')} macht weiter.`}
            </span>
          </>
        )
      }
    >
      <CardTitle>{card.reason}</CardTitle>
      {card.note && <Remark label="Deine Notiz:">{card.note}</Remark>}
      {card.instead && <InsteadNote text={card.instead} />}
      <CardError text={error} />
    </CardFrame>
  );
}

/**
 * Null means no badge, which is the case while the card is open. Expiry is checked before the
 * message written instead, so an expired card reads "verfallen" even if it has one. Without such a
 * message, any other status reads "zurückgegeben".
 */
function outcome({ status, instead }: CardOf<'takeover'>): StatusInfo | null {
  if (status === 'open') return null;
  if (status === 'expired') return { label: 'verfallen', tone: 'neutral' };
  return instead
    ? { label: 'stattdessen geschrieben', tone: 'neutral' }
    : { label: 'zurückgegeben', tone: 'done' };
}
