/*
 * Shows a question that a mission asks about how to continue, and sends the person's answer
 * through the API. The outer component owns the decision state and hands it down, so the error
 * text in the card body and the buttons in the footer belong to the same request. The footer
 * exists while the status is `open`; after that a badge with the result and the stored answer take
 * its place. The footer has three layouts: the one for a budget question, a text form, and a plain
 * choice between continuing, changing and stopping.
 */
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { draftKey, useDraft } from '../../client/draft.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { openSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { CHECKPOINT_ICONS, CHECKPOINT_RESULT_LABELS } from '../../widgets/records/missions.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardError, Remark } from '../parts.tsx';
import { useDecision } from '../use-decision.ts';
import { ChangeRequestForm } from './change-request-form.tsx';

/** A question of a running mission about how to continue. */
export function MissionCheckCard({ message, card }: MessageCardProps<'mission-check'>) {
  const decision = useDecision();
  const { kind, status } = card;
  const open = status === 'open';
  const KindIcon = CHECKPOINT_ICONS[kind];
  return (
    <CardFrame
      icon={<KindIcon aria-hidden className={cx(open && 'text-waiting')} />}
      header={card.title}
      tone={open ? 'waiting' : undefined}
      trailing={
        !open && (
          <ToneBadge tone={status === 'stopped' ? 'neutral' : 'done'}>
            {CHECKPOINT_RESULT_LABELS[status]}
          </ToneBadge>
        )
      }
      footer={open && <Answers message={message} card={card} decision={decision} />}
    >
      <p className="text-label text-pretty text-text-3">Vorhaben: {card.goal}</p>
      <p className="text-head whitespace-pre-wrap wrap-anywhere">{card.text}</p>
      {card.summary && (
        <p className="rounded-control bg-quiet px-3 py-2 text-pretty wrap-anywhere">{card.summary}</p>
      )}
      {!open && card.answer && <Remark label="Antwort:">{card.answer}</Remark>}
      <CardError text={decision.error} />
    </CardFrame>
  );
}

/**
 * These values are sent as the `decision` of the request and are also compared with `choice`, so
 * that the pressed button can be told from the others.
 */
type Answer = 'continue' | 'change' | 'retry' | 'stop';

interface AnswersProps extends MessageCardProps<'mission-check'> {
  decision: ReturnType<typeof useDecision>;
}

function Answers({ message, card: { kind, stepId }, decision }: AnswersProps) {
  const isOwner = useIsOwner();
  const stuck = kind === 'stuck';
  const [text, setText] = useDraft(draftKey(message.id));
  // A stuck mission starts with the form, and so does a card with a saved draft, because the text
  // would otherwise be hidden behind the plain buttons. This is just the starting value: emptying
  // the field later does not close the form.
  const [form, setForm] = useState(stuck || text !== '');
  const { busy, choice, decide } = decision;

  /** Returns the common props of the button for an answer. */
  const giving = (answer: Answer) => ({
    busy: choice === answer,
    disabled: busy && choice !== answer,
    // The text goes along with 'change' alone, so a draft left in the field is not sent when the
    // person picks 'retry' or 'stop'.
    onClick: () =>
      void decide(
        () => api.decideMission(message.id, { decision: answer, ...(answer === 'change' && { text }) }),
        answer,
      ),
  });

  const stop = (
    <Button variant="ghost" className="ml-auto" {...giving('stop')}>
      Beenden
    </Button>
  );
  // This has to come before the test of `form`, which a leftover draft can set to true: a budget
  // question has no text form.
  if (kind === 'budget') {
    return (
      <>
        {isOwner && (
          <Button disabled={busy} onClick={() => openSettings('costs')}>
            Kostengrenze erhöhen
          </Button>
        )}
        <Button variant="primary" {...giving('continue')}>
          Weiter
        </Button>
        {stop}
      </>
    );
  }
  // The field takes the cursor when the person has just opened it empty. A form that was open from
  // the start, for a stuck mission or a draft, leaves the focus where it is.
  if (form) {
    return (
      <ChangeRequestForm
        autoFocus={!stuck && text === ''}
        placeholder={stuck ? 'Hinweis, wie es weitergehen soll …' : 'Was soll anders werden?'}
        text={text}
        onText={setText}
        decision={decision}
        send={stuck ? 'Neu planen' : 'So ändern'}
        onSend={giving('change').onClick}
      >
        {stuck && stepId && <Button {...giving('retry')}>Nochmal versuchen</Button>}
        {!stuck && (
          <Button
            variant="ghost"
            disabled={busy}
            onClick={() => {
              // If `reconsider` returns false, the form and its text stay. Otherwise both steps
              // belong together: a draft that was kept would open the form again the next time the
              // card is mounted.
              if (!decision.reconsider()) return;
              setForm(false);
              setText('');
            }}
          >
            Abbrechen
          </Button>
        )}
        {stop}
      </ChangeRequestForm>
    );
  }
  return (
    <>
      <Button variant="primary" {...giving('continue')}>
        {kind === 'checkpoint' ? 'Weiter so' : 'Weiter'}
      </Button>
      <Button
        disabled={busy}
        onClick={() => {
          decision.reconsider();
          setForm(true);
        }}
      >
        Ändern
      </Button>
      {stop}
    </>
  );
}
