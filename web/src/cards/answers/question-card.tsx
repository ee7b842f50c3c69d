/*
 * Shows a question that an agent has put to the person, and takes the answer while the card is
 * open. QuestionCard picks between a collapsed row and a full frame from the card's status, the
 * display density and the text still in the draft. Answers, mounted only while the question is
 * open and othersTurn is null, sends either a given option or free text. Both components use the
 * draft under the same key, so what was typed in Answers can still be shown by QuestionCard after
 * the question has closed.
 */
import { ofAgent, theAgent } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { draftKey, useDraft } from '../../client/draft.ts';
import { selectAgent, useCardDisplay } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { cardKey, useIsSending } from '../../client/wishes/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { isEnter } from '../../ui/keys.ts';
import { InsteadNote } from '../../widgets/card-parts.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { toastError } from '../../widgets/toast-error.ts';
import { CardFrame, CollapsedCardRow, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { useOthersTurn } from '../others-turn.ts';
import { CardTitle, Remark, UnusedText } from '../parts.tsx';
import { useDecision } from '../use-decision.ts';
import { ScreenSnippet } from './screen-snippet.tsx';

/** A question of an agent that only the person can answer. */
export function QuestionCard({ message, card }: MessageCardProps<'question'>) {
  const agentName = useAppStore((state) => selectAgent(state, message.agentId)?.name) ?? 'Agent';
  const density = useCardDisplay(message.agentId);
  const wording = useTasksWording();
  const othersTurn = useOthersTurn();
  const [unfolded, setUnfolded] = useState(false);
  const [typed, setTyped] = useDraft(draftKey(message.id));
  const isSending = useIsSending(cardKey(message.id));

  const open = card.status === 'open';
  // Typed text counts as unused once the card is closed and the text is neither blank, nor the
  // answer, nor the message sent instead. With "Ja" in the draft and "Nein" as the answer it is
  // true. While the person's own answer is on its way it stays false, so that the text isn't
  // reported as left over too early.
  const isUnused = !open && !isSending && !['', card.answer, card.instead].includes(typed.trim());
  // Unused text keeps the card from folding, because the collapsed row has no place for it.
  const folds = !open && !isUnused && density !== 'detailed';
  const icon = <CardTypeIcon type="question" quiet={!open} />;
  const badge = !open && (
    <ToneBadge tone={card.status === 'answered' ? 'done' : 'neutral'}>
      {card.status === 'answered' ? 'beantwortet' : 'verfallen'}
    </ToneBadge>
  );

  if (folds && !unfolded) {
    return (
      <CollapsedCardRow icon={icon} trailing={badge} onExpand={() => setUnfolded(true)}>
        {theAgent(agentName, 'start')} fragte: {card.question}
        {card.answer && ` → „${card.answer}“`}
      </CollapsedCardRow>
    );
  }

  // The body depends on the state: an open question gets the answer controls, a closed one the
  // message written instead, or else the answer. An expired question with neither shows just its
  // text.
  return (
    <CardFrame
      icon={icon}
      header={`Rückfrage ${ofAgent(agentName)}`}
      tone={open ? 'waiting' : undefined}
      trailing={badge}
      onCollapse={folds ? () => setUnfolded(false) : undefined}
    >
      <CardTitle>{card.question}</CardTitle>
      {card.screenId && <ScreenSnippet id={card.screenId} />}
      {open ? (
        othersTurn === null && <Answers message={message} card={card} />
      ) : card.instead ? (
        <InsteadNote
          text={card.instead}
          label={wording('Als Nachricht im Auftrag beantwortet', 'Als Nachricht im Chat beantwortet')}
        />
      ) : (
        card.answer && <Remark label="Antwort:">{card.answer}</Remark>
      )}
      {isUnused && (
        <UnusedText reason="Die Rückfrage war schon erledigt." onDiscard={() => setTyped('')}>
          <p className="whitespace-pre-wrap wrap-anywhere">{typed}</p>
        </UnusedText>
      )}
    </CardFrame>
  );
}

function Answers({ message, card }: MessageCardProps<'question'>) {
  // The text stays in the field until it has arrived, because the answer may wait for the line and then be too old.
  const [own, setOwn] = useDraft(draftKey(message.id));
  const { busy, decide, reconsider } = useDecision(toastError);

  async function send(text: string): Promise<void> {
    // Options and free text both pass through here. Blank text is never sent, and the draft is
    // emptied only after the decision went through, so a failed attempt leaves the text in the
    // field.
    if (text.trim() && (await decide(() => api.answer(message.id, text)))) setOwn('');
  }

  return (
    <>
      {card.options.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {card.options.map((option) => (
            <Button
              key={option}
              disabled={busy}
              onClick={() => void send(option)}
              className="rounded-[1.25rem] py-2 text-left wrap-anywhere"
            >
              {option}
            </Button>
          ))}
        </div>
      )}
      {card.freeText && (
        <div className="flex gap-2">
          <Input
            aria-label="Eigene Antwort"
            placeholder="Eigene Antwort…"
            value={own}
            onChange={(event) => {
              // The field is controlled by the draft, so a keystroke that reconsider turns down
              // leaves the old text standing.
              if (reconsider()) setOwn(event.target.value);
            }}
            onKeyDown={(event) => {
              if (isEnter(event)) void send(own);
            }}
          />
          <Button disabled={busy || !own.trim()} onClick={() => void send(own)}>
            Senden
          </Button>
        </div>
      )}
    </>
  );
}
