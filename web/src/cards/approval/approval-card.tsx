/*
 * Renders the card on which a person approves, rejects or edits an action, and what remains of
 * that card once it is decided. What may be shown follows from the card's status together with the
 * local mode, while the status itself arrives through the card prop and isn't set here. The editor
 * reports each checked input through onEdit, and approve() reads it from there. Both decisions run
 * through decide(), which clears the drafts after success. Changes that make the card grow go
 * through unfold(), so that the buttons stay in view.
 */
import { asksForAccess, detailsOpenByDefault } from '@norv/shared/approvals/risk';
import { containsMask } from '@norv/shared/mask';
import type { GrantScope } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import { theAgent } from '@norv/shared/text';
import { type ReactNode, Suspense, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { api } from '../../client/api/index.ts';
import { draftKey, reasonKey, useDraft } from '../../client/draft.ts';
import { isMultiPersonChat } from '../../client/rules/chats.ts';
import { speakerLabel } from '../../client/rules/rounds.ts';
import { selectAgent, selectChat, selectMyUserId, useCardDisplay } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { ChevronDownIcon } from '../../ui/icons.ts';
import { BrandLogo } from '../../widgets/brand-logo.tsx';
import { InsteadNote } from '../../widgets/card-parts.tsx';
import { CARD_CLAMP_HEIGHTS, effectInfo } from '../../widgets/records/approvals.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { CardFrame, CollapsedCardRow, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { ClampedContent } from '../clamped-content.tsx';
import { CardError, CardTitle, RejectForm, Remark } from '../parts.tsx';
import { useDecision } from '../use-decision.ts';
import { approvalBadge, foldedDetails, outcomeText } from './approval-texts.ts';
import { ApproveButton } from './approve-button.tsx';
import type { CheckedInput } from './use-action-edit.ts';

/**
 * These views come from dynamic imports, so each use below has to stand inside a Suspense
 * boundary. The editor and the notice about an unused edit share one module.
 */
const ActionPreview = lazyView(async () => (await import('./action-preview.tsx')).ActionPreview);
const ActionInputEditor = lazyView(async () => (await import('./action-input-editor.tsx')).ActionInputEditor);
const UnusedEdit = lazyView(async () => (await import('./action-input-editor.tsx')).UnusedEdit);

/** Asks the person to approve an action that the agent may not do by itself. */
export function ApprovalCard({ message, card }: MessageCardProps<'approval'>) {
  const agentName = useAppStore((state) => selectAgent(state, message.agentId)?.name);
  const density = useCardDisplay(message.agentId);
  const decider = useDeciderName(message.chatId, card);
  const wording = useTasksWording();
  // There are two separate states, so that asking for an explanation neither marks a button of the
  // decision as busy nor mixes its error with that of the decision.
  const decision = useDecision();
  const explanation = useDecision();
  // Both drafts have the message's id in their key, so each card keeps its own text. A draft that
  // isn't empty makes the card start in change mode, but only on the first render, because
  // useState ignores its argument afterwards.
  const [typed, setTyped] = useDraft(draftKey(message.id));
  const [reason, setReason] = useDraft(reasonKey(message.id));
  const [mode, setMode] = useState<'view' | 'change' | 'reject'>(typed ? 'change' : 'view');
  // Null until the editor has reported an input. The approve button stays disabled that long while
  // the person is changing the action.
  const [edited, setEdited] = useState<CheckedInput | null>(null);
  // The text about unchanged parts that the person was last shown. It is compared with the text of
  // the current edit, so an edit that alters this text has to be confirmed again.
  const [seen, setSeen] = useState('');
  // The function runs on the first render alone, so a later change of the density doesn't open or
  // close details that the person has toggled.
  const [details, setDetails] = useState(() => detailsOpenByDefault(card) || density === 'detailed');
  const [unfolded, setUnfolded] = useState(false);
  // Kept between renders, because typing a reason or an edit renders the card again while the
  // input stays the same.
  const hasMask = useMemo(() => containsMask(card.input), [card.input]);
  const frame = useRef<HTMLElement>(null);

  /**
   * Applies a change that makes the card taller, and scrolls it into view: the card is usually the last one in the
   * chat, and would grow behind the composer.
   */
  function unfold(change: () => void): void {
    // React has to write the change to the DOM before the next line measures it. With a normal
    // batched update, the card would be scrolled at its old height. When a folded card is
    // expanded, this is also what mounts the frame and fills the ref.
    flushSync(change);
    // Without animation: the message list corrects its position while content grows, which would stop a smooth
    // scroll.
    frame.current?.scrollIntoView({ block: 'nearest', behavior: 'instant' });
  }

  const open = card.status === 'open';
  // A card with an unknown outcome stays open, because it says where the person can check what happened.
  const isUncertain = card.outcome === 'unknown';
  // The card was decided elsewhere while an edit was still in the draft. The check of the choice
  // keeps the notice away while a decision made here is under way, because the card can close
  // before decide() has cleared the draft.
  const hasUnusedEdit = !open && typed !== '' && decision.choice === null;
  // Folding is for closed cards that need no more attention. For example, an approved card with
  // the outcome "done" folds unless the density is "detailed", but the same card with a leftover
  // edit stays open.
  const folds = !open && !isUncertain && !hasUnusedEdit && density !== 'detailed';
  const badge = approvalBadge(card, { name: decider, wording });
  const statusBadge = badge && <ToneBadge tone={badge.tone}>{badge.label}</ToneBadge>;
  const icon = <CardTypeIcon type="approval" quiet={!open} />;

  // This return has to stay below all hooks, because React needs the same hooks in the same order
  // whether the card is folded or not.
  if (folds && !unfolded) {
    return (
      <CollapsedCardRow icon={icon} trailing={statusBadge} onExpand={() => unfold(() => setUnfolded(true))}>
        <span className="line-clamp-3 whitespace-normal wrap-anywhere">
          <span className="max-sm:sr-only">{agentName ?? 'Agent'} · </span>
          <span className="font-medium text-text">{card.title}</span>
          {foldedDetails(card)}
        </span>
      </CollapsedCardRow>
    );
  }

  // The mode alone isn't enough: it can still be "change" when the card gets closed from
  // elsewhere, and the editor must disappear then.
  const changing = open && mode === 'change';
  // Holds the confirmed text itself, or a falsy value. If seen and edited.unchanged are both
  // "Betreff", the result is "Betreff", so the note appears and the button says "So freigeben". If
  // both are empty, the result is the empty string and nothing is shown.
  const unchanged = changing && edited?.unchanged === seen && seen;
  const changeLabel = unchanged ? 'So freigeben' : 'Geändert freigeben';
  // False or empty once the card is closed. The effect badge then moves from the line with the
  // risk to the header, and the reason takes the place of the risk text.
  const risk = open && card.risk;
  const outcome = outcomeText(card);
  // The toggle counts only for an open card with a risk in view mode. In the other cases the
  // content is needed: to edit it, to see what is being rejected, or because no risk text stands
  // in for it.
  const detailsShown = !open || !card.risk || details || mode !== 'view';
  const clamp = CARD_CLAMP_HEIGHTS[density];
  const isAccess = asksForAccess(card);

  // The drafts are cleared only if the decision went through. After a failure the edit and the
  // reason are still there for another attempt.
  async function decide(choice: 'approve' | 'reject', call: () => Promise<unknown>): Promise<void> {
    if (!(await decision.decide(call, choice))) return;
    setTyped('');
    setReason('');
  }

  // With an edit this can take two clicks. If edited.unchanged is "Betreff" and seen is empty, the
  // first click only stores "Betreff" and shows the note; the second finds both equal and sends
  // the edited input. Outside change mode the input is passed as undefined.
  function approve(scope: GrantScope): void {
    // The person has to see what stays as it was, because only they know whether that still fits.
    if (changing && edited?.unchanged && edited.unchanged !== seen) unfold(() => setSeen(edited.unchanged));
    else void decide('approve', () => api.approve(message, changing ? edited?.input : undefined, scope));
  }

  // Serves both "Ändern" and "Verwerfen", so it starts or ends an edit with nothing left of an
  // earlier one. Clearing the seen text makes the next edit ask for confirmation anew. The caller
  // wraps it in unfold(), so these updates are applied together.
  function switchChanging(): void {
    decision.reconsider();
    setTyped('');
    setEdited(null);
    setSeen('');
    setMode(changing ? 'view' : 'change');
  }

  // Unlike switchChanging(), this keeps the draft of the edit, so that going back from the form
  // can return to change mode.
  function startRejecting(): void {
    decision.reconsider();
    unfold(() => setMode('reject'));
  }

  // The explanation isn't taken from the call's result: it arrives as card.why, which removes this
  // button and shows the remark instead.
  const why = open && !card.why && (
    <TextButton
      disabled={explanation.busy}
      onClick={() => void explanation.decide(() => api.explainApproval(message.id))}
    >
      {explanation.busy ? 'Erkläre …' : 'Warum?'}
    </TextButton>
  );

  // An edited action gets no grant, so ApproveButton falls back to a single approval and an edit
  // can't become a lasting permission. A mail receives the clamp height itself, because its
  // preview folds each section separately; other previews are folded as a whole here.
  return (
    <CardFrame
      ref={frame}
      icon={icon}
      header={`Freigabe · ${theAgent(agentName ?? 'Agent', 'start')} möchte`}
      tone={open ? 'waiting' : undefined}
      trailing={
        (!risk || statusBadge) && (
          <>
            {!risk && <EffectBadge effect={card.effect} />}
            {statusBadge}
          </>
        )
      }
      onCollapse={folds ? () => setUnfolded(false) : undefined}
      footer={
        open &&
        (mode === 'reject' ? (
          <RejectForm
            placeholder="Warum? (bekommt der Agent als Begründung)"
            reason={reason}
            onReason={setReason}
            busy={decision.choice === 'reject'}
            decision={decision}
            onReject={() => void decide('reject', () => api.reject(message.id, reason))}
            onBack={() => setMode(typed ? 'change' : 'view')}
          />
        ) : (
          <>
            <ApproveButton
              busy={decision.choice === 'approve'}
              disabled={changing && (!edited || Object.keys(edited.problems).length > 0)}
              label={changing ? changeLabel : (card.confirmLabel ?? 'Erlauben')}
              grant={changing ? undefined : card.grant}
              agentName={agentName ?? 'Der Agent'}
              onScope={approve}
            />
            {!isAccess && (
              <Button disabled={decision.isUnderWay} onClick={() => unfold(switchChanging)}>
                {changing ? 'Verwerfen' : 'Ändern'}
              </Button>
            )}
            <Button
              variant="ghost"
              className="ml-auto"
              disabled={decision.isUnderWay}
              onClick={startRejecting}
            >
              Ablehnen
            </Button>
          </>
        ))
      }
    >
      {card.app ? (
        <div className="grid grid-cols-[auto_minmax(0,1fr)] items-center gap-3">
          <BrandLogo name={card.app.name} logo={card.app.logo} className="self-start" />
          <CardTitle>{card.title}</CardTitle>
        </div>
      ) : (
        <CardTitle>{card.title}</CardTitle>
      )}
      {risk ? (
        <div className="flex flex-wrap items-start gap-x-3 gap-y-1.5">
          <p className="flex min-w-[min(17rem,100%)] flex-1 items-start gap-2 text-text-2 max-xs:flex-col">
            <EffectBadge effect={card.effect} />
            <span className="min-w-0 wrap-anywhere">{risk}</span>
          </p>
          <span className="ml-auto flex gap-3">
            {why}
            <TextButton expanded={detailsShown} onClick={() => unfold(() => setDetails(!details))}>
              Details
              <ChevronDownIcon
                aria-hidden
                className={cx('size-3.5 transition-transform', detailsShown && 'rotate-180')}
              />
            </TextButton>
          </span>
        </div>
      ) : (
        <div className="flex items-baseline gap-3 text-text-3">
          <p className="min-w-0 flex-1 text-pretty">{card.reason}</p>
          {why}
        </div>
      )}
      <CardError text={explanation.error} />
      {card.why && <Remark label="Der CEO erklärt:">{card.why}</Remark>}
      {detailsShown && (
        <Suspense fallback={<Skeleton className="h-40" />}>
          {risk && <p className="text-label text-text-3">{card.reason}</p>}
          {changing ? (
            <ActionInputEditor messageId={message.id} card={card} onEdit={setEdited} />
          ) : isAccess && card.preview.kind === 'text' ? (
            <p className="text-pretty whitespace-pre-line wrap-anywhere text-text-2">{card.preview.text}</p>
          ) : card.preview.kind === 'mail' ? (
            <ActionPreview preview={card.preview} messageId={message.id} maxHeight={clamp} />
          ) : (
            <ClampedContent maxHeight={clamp}>
              <ActionPreview preview={card.preview} messageId={message.id} />
            </ClampedContent>
          )}
        </Suspense>
      )}
      {open && hasMask && (
        <p className="text-label text-pretty text-text-3">
          {card.preview.kind === 'file'
            ? '„•••“ verdeckt hier einen Wert aus dem Tresor. In der Datei steht der echte.'
            : '„•••“ geht genau so hinaus, denn Werte aus dem Tresor gibt Norvd nicht weiter.'}
        </p>
      )}
      <DecisionReason card={card} />
      {hasUnusedEdit && (
        <Suspense fallback={null}>
          <UnusedEdit messageId={message.id} card={card} />
        </Suspense>
      )}
      {outcome && <p className={cx('text-pretty', isUncertain ? 'text-text' : 'text-text-2')}>{outcome}</p>}
      {open && detailsShown && card.ceoNote && (
        <p className="rounded-control bg-quiet px-3 py-2 text-pretty text-text-2">{card.ceoNote}</p>
      )}
      {unchanged && (
        <div role="status" className="rounded-control bg-waiting-ground px-3 py-2 text-pretty wrap-anywhere">
          <p className="font-medium">Noch nicht freigegeben. Passt der Rest noch?</p>
          <p>Unverändert: {unchanged}</p>
        </div>
      )}
      <CardError text={decision.error} />
    </CardFrame>
  );
}

/** The reason that was given with the decision. */
function DecisionReason({ card }: { card: CardOf<'approval'> }) {
  // The order matters: a text written instead of a decision wins over the CEO's reason, which wins
  // over the rationale.
  if (card.instead) return <InsteadNote text={card.instead} />;
  if (card.decidedBy?.kind === 'ceo') {
    const label = card.status === 'rejected' ? 'Vom CEO abgelehnt:' : 'Vom CEO freigegeben:';
    return <Remark label={label}>{card.decidedBy.reason}</Remark>;
  }
  return card.rationale ? <Remark label="Begründung:">{card.rationale}</Remark> : null;
}

/**
 * Object.hasOwn also keeps out inherited names: "toString" would otherwise find a function on the
 * prototype. An effect without an entry is shown as its raw name in the neutral tone.
 */
function EffectBadge({ effect }: { effect: CardOf<'approval'>['effect'] }) {
  // The daemon may be newer than this page and use an effect that the page doesn't know.
  const info = Object.hasOwn(effectInfo, effect) ? effectInfo[effect] : undefined;
  return (
    <ToneBadge title="Effektklasse" showDot={false} tone={info?.hard ? 'blocked' : 'neutral'}>
      {info?.label ?? effect}
    </ToneBadge>
  );
}

interface TextButtonProps {
  disabled?: boolean;
  /**
   * Leave it undefined for a button that unfolds nothing, such as "Warum?"; React then omits the
   * aria-expanded attribute.
   */
  expanded?: boolean;
  onClick: () => void;
  children: ReactNode;
}

function TextButton({ expanded, children, ...rest }: TextButtonProps) {
  // The other props are spread first, so they can't replace the variant or the class.
  return (
    <Button {...rest} variant="link" aria-expanded={expanded} className="gap-1 font-normal">
      {children}
    </Button>
  );
}

/** The name of the person who decided. Undefined in a chat where only the viewer can decide. */
function useDeciderName(chatId: string, { decidedBy }: CardOf<'approval'>): string | undefined {
  return useAppStore((state) => {
    const chat = selectChat(state, chatId);
    if (decidedBy?.kind !== 'human' || chat?.type !== 'group') return undefined;
    // In a group with one person, the viewer's own decision needs no name. If the decision has
    // another user's id, the name is still shown.
    const isOnlyPerson = !isMultiPersonChat(chat) && decidedBy.userId === selectMyUserId(state);
    return isOnlyPerson ? undefined : speakerLabel(chat, decidedBy.userId);
  });
}
