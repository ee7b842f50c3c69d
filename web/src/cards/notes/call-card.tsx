/*
 * Shows a finished call as a compact row that opens to the transcript. The whole row is a button
 * that toggles local state, so the transcript is closed again after a remount. Cards that arrived
 * during the call are listed between the row and the transcript, whether or not it is open. Costs
 * appear if the person may see them, as one sum of the model's cost and the estimated cost of
 * speech.
 */
import { durationText } from '@norv/shared/format';
import type { TranscriptLine } from '@norv/shared/team/voice';
import { useState } from 'react';
import { formatEuro } from '../../client/format.ts';
import { selectAgent, useCostsVisible } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { cx } from '../../ui/cx.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { ChevronDownIcon, PhoneIcon, ZapIcon } from '../../ui/icons.ts';
import { Card } from '../../ui/layout/card.tsx';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import type { MessageCardProps } from '../card-frame.tsx';
import { CallDuringList } from './call-during-list.tsx';

/** The record of a call, with its duration, results and, on request, the transcript. */
export function CallCard({ message, card }: MessageCardProps<'call'>) {
  // The fallback covers an agent that the store does not have, so that the lines of the transcript
  // still have a speaker.
  const agentName = useAppStore((state) => selectAgent(state, message.agentId)?.name) ?? 'Agent';
  const [expanded, setExpanded] = useState(false);
  const { transcript, interruptions, quickCall, during } = card;
  const CallIcon = quickCall ? ZapIcon : PhoneIcon;
  // Counts the lines of the person, not pairs of question and answer: the roles human, agent,
  // agent, human give 2. With 0 the row says that the person just listened.
  const exchanges = transcript.filter(({ role }) => role === 'human').length;
  return (
    <Card data-card="" tabIndex={-1} className="w-full max-w-lg overflow-hidden">
      <button
        type="button"
        aria-expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className="flex w-full items-center gap-3 px-3.5 py-2.5 text-left -outline-offset-2 transition-colors hover:bg-quiet"
      >
        <span className="grid size-8 flex-none place-items-center rounded-full bg-quiet text-text-2">
          <CallIcon aria-hidden />
        </span>
        <span className="min-w-0 flex-1">
          <span className="block text-head font-medium">
            {quickCall ? 'Zuruf' : 'Anruf'} ·{' '}
            <span className="tabular-nums">{durationText(card.durationMs)}</span>
          </span>
          <span className="block text-label text-text-3">
            {exchanges > 0 ? `${exchanges} Wortwechsel` : 'nur zugehört'}
            {interruptions > 0 && ` · ${interruptions}× unterbrochen`}
            <Cost model={message.costEur ?? card.costEur} speech={card.estimatedCostEur} />
          </span>
        </span>
        <ChevronDownIcon
          aria-hidden
          className={cx('size-4 text-text-3 transition-transform', expanded && 'rotate-180')}
        />
      </button>
      {during && during.length > 0 && <CallDuringList chatId={message.chatId} messageIds={during} />}
      {expanded && (
        <div
          ref={focusableWhileScrolling}
          className="grid max-h-96 gap-2 overflow-auto border-t border-line px-3.5 py-3 empty:hidden"
        >
          {transcript.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: what was said never changes
            <Spoken key={index} line={line} agentName={agentName} />
          ))}
        </div>
      )}
    </Card>
  );
}

/**
 * Lines whose role is not 'human' get the agent's name. `unheard` follows the text in a paler
 * colour. A line with neither text nor `unheard` shows '…' so that it does not look broken off
 * after the name; if there is `unheard`, that stands alone.
 */
function Spoken({
  line: { role, text, interrupted, unheard },
  agentName,
}: {
  line: TranscriptLine;
  agentName: string;
}) {
  return (
    <p className={cx('text-pretty wrap-anywhere', role === 'human' && 'text-text-3')}>
      <span className="font-medium">{role === 'human' ? 'Du' : agentName}:</span> {text || (!unheard && '…')}
      {interrupted && (
        <Badge className="ml-1.5 h-4 px-1.5 align-middle text-[0.625rem] tracking-wide uppercase">
          unterbrochen
        </Badge>
      )}
      {unheard && <span className="text-text-3"> {unheard}</span>}
    </p>
  );
}

/**
 * The hook decides whether anything is rendered, including the separating dot, which is therefore
 * part of this component and not of the row. `model` is the message's cost, or the card's if the
 * message has none; a message cost of 0 counts as a value. With a model cost of 0.12 and a speech
 * cost of 0.30 the row shows the sum, 0.42, marked as partly estimated, and the tooltip splits it.
 * Without speech costs the mark is left out.
 */
function Cost({ model, speech }: { model: number; speech: number }) {
  if (!useCostsVisible()) return null;
  return (
    <>
      {` · ${formatEuro(model + speech)}`}
      {speech > 0 && (
        <span
          title={`Modell ${formatEuro(model)}, Sprache geschätzt ${formatEuro(speech)} (rechnet der Anbieter ab)`}
        >
          {' '}
          (Sprache geschätzt)
        </span>
      )}
    </>
  );
}
