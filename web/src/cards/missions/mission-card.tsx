/*
 * Shows a mission's card in a chat, from the proposed plan to its end. The card's own `status`
 * decides between the two faces: while it is `open`, the footer offers to accept, change or reject
 * the plan, and afterwards the header counts finished steps and a running mission can be ended.
 * Markers of pending decisions are derived first, since the shown steps are built from them. One
 * `useDecision` serves the footer's buttons and the error line at the bottom.
 */
import type { CardOf, RunningMission } from '@norv/shared/records/cards';
import { truncate } from '@norv/shared/text';
import { Fragment, useMemo, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { draftKey, useDraft } from '../../client/draft.ts';
import { formatEuro } from '../../client/format.ts';
import { type MissionMarker, missionMarkers } from '../../client/rules/decisions.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ArrowRightIcon, CalendarIcon, CheckIcon, EuroIcon } from '../../ui/icons.ts';
import { formatLongDate } from '../../widgets/format.ts';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { openMissionMarker } from '../../widgets/records/missions.ts';
import { MISSION_STATUS_INFO, ToneBadge } from '../../widgets/records/status.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { showMessage } from '../../widgets/show-message.ts';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { CardError, CardTitle } from '../parts.tsx';
import { type Decision, useDecision } from '../use-decision.ts';
import { ChangeRequestForm } from './change-request-form.tsx';
import { MissionSteps } from './mission-steps.tsx';
import { missionCost, type ShownStep, shownSteps } from './mission-texts.ts';

/** The maximum length of another mission's goal in a sentence. */
const GOAL_MAX = 80;

/** A mission. The card first shows the plan for approval, and later the progress. */
export function MissionCard({ message, card }: MessageCardProps<'mission'>) {
  const { mission, status, hint } = card;
  // The shared `emptyList` stands in until the app data has loaded. A fresh array would differ on
  // each call and defeat the memos below.
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const tasks = useAppStore(({ app }) => app?.tasks ?? emptyList);
  const needsYou = useAppStore((state) => state.needsYou);
  // Shared by the plan's buttons and the button that ends the mission, so a failure of either
  // appears in the same `CardError`.
  const decision = useDecision();
  // Pending decisions matter only once the plan has been applied. For other statuses the list is
  // empty, which also hides the waiting line.
  const markers = useMemo(
    () => (status === 'applied' ? missionMarkers(mission, needsYou) : []),
    [status, mission, needsYou],
  );
  // Must follow `markers`, which it takes as input. A change in what needs the person therefore
  // also redraws the steps.
  const steps = useMemo(
    () => shownSteps(mission, { agents, tasks }, markers),
    [mission, agents, tasks, markers],
  );

  const open = status === 'open';
  // Undefined when nothing is pending, and then `Waiting` isn't rendered.
  const [marker] = markers;
  // An outdated card shows the superseded badge whatever status the mission itself has.
  const state = MISSION_STATUS_INFO[status === 'outdated' ? 'superseded' : mission.status];
  const running = mission.status === 'running' || mission.status === 'waiting';
  // Steps of the mission that `shownSteps` left out. With 7 steps of which 5 are shown, the card
  // says that 2 were replaced.
  const dropped = mission.steps.length - steps.length;
  // Counts among the shown steps, so that the header's two numbers refer to the same list. Three
  // finished of five shown gives "3 von 5 fertig", whatever was dropped.
  const done = steps.filter(({ step }) => step.status === 'done').length;

  // The footer has three cases: the plan's buttons while the card is open, the button to end the
  // mission while it runs or waits, and otherwise `false`, for which `CardFrame` draws no footer.
  return (
    <CardFrame
      icon={<CardTypeIcon type="mission" />}
      header={open ? 'Plan' : `Vorhaben · ${done} von ${steps.length} fertig`}
      tone={open || mission.status === 'waiting' ? 'highlight' : undefined}
      trailing={<ToneBadge tone={state.tone}>{state.label}</ToneBadge>}
      footer={
        open ? (
          <PlanActions messageId={message.id} decision={decision} />
        ) : (
          running && (
            <div className="-mr-2.5 ml-auto">
              <ConfirmButton
                title="Vorhaben beenden?"
                text="Laufende Schritte werden abgebrochen."
                confirmLabel="Beenden"
                destructive
                onConfirm={() => void decision.decide(() => api.stopMission(mission.id, message.id))}
              >
                <Button variant="ghost" busy={decision.busy}>
                  Beenden
                </Button>
              </ConfirmButton>
            </div>
          )
        )
      }
    >
      <div>
        <CardTitle>{mission.goal}</CardTitle>
        {mission.rationale && <p className="mt-0.5 text-pretty text-text-2">{mission.rationale}</p>}
      </div>
      {marker && <Waiting chatId={message.chatId} first={marker} markers={markers} />}
      {mission.criteria.length > 0 && (
        <div>
          <p className="text-text-3">Fertig, wenn</p>
          <ul className="mt-0.5 list-disc pl-4 marker:text-text-3">
            {mission.criteria.map((criterion, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the criteria are drawn anew as a whole
              <li key={index} className="text-pretty wrap-anywhere">
                {criterion}
              </li>
            ))}
          </ul>
        </div>
      )}
      <div className="border-t border-line pt-3">
        <MissionSteps steps={steps} planned={open} />
      </div>
      {dropped > 0 && (
        <p className="text-text-3">
          {dropped === 1 ? 'Ein Schritt wurde' : `${dropped} Schritte wurden`} beim Neuplanen ersetzt.
        </p>
      )}
      {mission.assumptions.length > 0 && (
        <p className="text-pretty wrap-anywhere text-text-2">
          <span className="text-text-3">Angenommen:</span> {mission.assumptions.join(' · ')}
        </p>
      )}
      <CostAndDeadline card={card} steps={steps} />
      {hint && <p className="text-pretty text-waiting">{hint}</p>}
      {open && card.running && card.running.length > 0 && (
        <StillRunning chatId={message.chatId} missions={card.running} />
      )}
      <CardError text={decision.error} />
    </CardFrame>
  );
}

/**
 * Switches between the three buttons and the form for changes. Both send their answer through
 * `send`, and `choice` tells which answer is under way, so that its button shows the progress.
 */
function PlanActions({ messageId, decision }: { messageId: string; decision: Decision }) {
  const { choice, decide } = decision;
  const [text, setText] = useDraft(draftKey(messageId));
  // Read once on mounting: a draft kept for this message opens the form again, so the person finds
  // the text where it was left.
  const [changing, setChanging] = useState(text !== '');

  async function send(answer: 'apply' | 'change' | 'reject'): Promise<void> {
    // Spreading `false` adds nothing, so `text` goes along only with `change`. Accepting a plan
    // sends just `{ decision: 'apply' }`.
    const body = { decision: answer, ...(answer === 'change' && { text }) };
    // Closes only after `decide` reports success. Otherwise the form stays open with its text, and
    // the person can send it again.
    if (await decide(() => api.decidePlan(messageId, body), answer)) close();
  }

  // Clears the draft along with the form, because a remaining text would open the form again on
  // the next mounting.
  function close(): void {
    setChanging(false);
    setText('');
  }

  if (changing) {
    // The field takes the focus when it opens empty, after a click on "Ändern". With a kept draft
    // it doesn't, since nobody has asked for the form just now.
    return (
      <ChangeRequestForm
        autoFocus={text === ''}
        placeholder="Was soll anders werden? Der CEO legt dann einen neuen Plan vor."
        text={text}
        onText={setText}
        decision={decision}
        send="Senden"
        onSend={() => void send('change')}
      >
        <Button
          variant="ghost"
          disabled={decision.busy}
          onClick={() => {
            // Discards the text only if `reconsider` agrees, the same condition under which the
            // form accepts typing.
            if (decision.reconsider()) close();
          }}
        >
          Abbrechen
        </Button>
      </ChangeRequestForm>
    );
  }
  return (
    <>
      <Button
        variant="primary"
        busy={choice === 'apply'}
        disabled={choice === 'reject'}
        onClick={() => void send('apply')}
      >
        <CheckIcon aria-hidden />
        {choice === 'apply' ? 'Startet …' : 'Übernehmen'}
      </Button>
      <Button
        disabled={decision.busy}
        onClick={() => {
          decision.reconsider();
          // The draft isn't touched here. It is normally empty at this point, as a kept text would
          // have opened the form on mounting.
          setChanging(true);
        }}
      >
        Ändern
      </Button>
      <Button
        variant="ghost"
        className="ml-auto"
        busy={choice === 'reject'}
        disabled={choice === 'apply'}
        onClick={() => void send('reject')}
      >
        Nein
      </Button>
    </>
  );
}

/**
 * `first` is passed separately although it is also the first of `markers`, because the caller has
 * already checked that it exists. The component thus needs no case for an empty list.
 */
interface WaitingProps {
  chatId: string;
  first: MissionMarker;
  markers: readonly MissionMarker[];
}

/** The decisions that the mission waits for, with a link to the first one. */
function Waiting({ chatId, first, markers }: WaitingProps) {
  const wording = useTasksWording();
  // The set removes repeated words and keeps the order of their first appearance: markers with the
  // words A, B, A give "A · B".
  const words = [...new Set(markers.map(({ word }) => word))].join(' · ');
  return (
    <button
      type="button"
      onClick={() => openMissionMarker(chatId, first)}
      className="flex w-full flex-wrap items-center justify-between gap-x-3 gap-y-0.5 rounded-control bg-waiting-ground px-3 py-2 text-left font-medium text-waiting transition-opacity hover:opacity-80"
    >
      <span>Wartet auf dich: {words}</span>
      <span className="flex items-center gap-1">
        {first.taskId ? wording('Zum Auftrag', 'Zur Hintergrundarbeit') : 'Zur Frage'}
        <ArrowRightIcon aria-hidden className="size-3.5" />
      </span>
    </button>
  );
}

/** Names the missions that go on beside an accepted plan, each with a link to its card. */
function StillRunning({ chatId, missions }: { chatId: string; missions: readonly RunningMission[] }) {
  // Chooses between the singular and plural sentence. The caller leaves the component out for an
  // empty list, which would otherwise get the plural without any names.
  const one = missions.length === 1;
  // Separators depend on the position. With three missions, the second follows a comma and the
  // third follows "und"; with two, "und" stands alone. A mission without `messageId` uses its goal
  // as the key, and a click on it does nothing.
  return (
    <p className="text-pretty wrap-anywhere text-waiting">
      {missions.map(({ goal, messageId }, index) => (
        <Fragment key={messageId ?? goal}>
          {index > 0 && (index === missions.length - 1 ? ' und ' : ', ')}
          <button
            type="button"
            onClick={() => messageId && showMessage({ id: messageId, chatId })}
            className="rounded-small text-left underline underline-offset-2 hover:no-underline"
          >
            „{truncate(goal, GOAL_MAX)}“
          </button>
        </Fragment>
      ))}{' '}
      {one
        ? 'läuft weiter. Willst du es nicht mehr, beende es auf seiner Karte.'
        : 'laufen weiter. Willst du sie nicht mehr, beende sie auf ihren Karten.'}
    </p>
  );
}

/** The mission's costs so far and its deadline. */
function CostAndDeadline({
  card: { mission, status },
  steps,
}: {
  /**
   * The whole card is passed, because its `status` decides whether costs appear, while the
   * deadline comes from the mission.
   */
  card: CardOf<'mission'>;
  steps: readonly ShownStep[];
}) {
  // An open plan shows no costs, so without a deadline the paragraph would be empty. In any other
  // status the costs are shown, with or without a deadline.
  if (status === 'open' && !mission.deadline) return null;
  return (
    <p className="flex flex-wrap gap-x-4 gap-y-1 text-label text-text-3">
      {status !== 'open' && (
        <span className="flex items-center gap-1.5 tabular-nums">
          <EuroIcon aria-hidden className="size-3.5" />
          {formatEuro(missionCost(mission, steps))} bisher
        </span>
      )}
      {mission.deadline && (
        <span className="flex items-center gap-1.5">
          <CalendarIcon aria-hidden className="size-3.5" />
          bis {formatLongDate(mission.deadline)}
        </span>
      )}
    </p>
  );
}
