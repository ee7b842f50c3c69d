/*
 * Asks the person to apply or reject a set of skills and later shows the outcome. Both answers
 * cover the whole card and run through one `useDecision`: its `choice` marks the pressed button as
 * busy and disables the other. The card itself remembers only the team switch and which item has
 * its instructions unfolded. What the items show about the team follows from the switch while the
 * card is open, and from the card's record afterwards.
 */
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Switch } from '../../ui/controls/switch.tsx';
import { CheckIcon } from '../../ui/icons.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { CardError } from '../parts.tsx';
import { useDecision } from '../use-decision.ts';
import { SkillItem } from './skill-item.tsx';
import { isInstallable, skillsHeading, skillsNote } from './skill-texts.ts';

/** A proposal to install new skills or to change installed ones. */
export function SkillProposalCard({ message, card }: MessageCardProps<'skill-proposal'>) {
  const isOwner = useIsOwner();
  const { choice, busy, error, decide } = useDecision();
  // Only the position of the switch. It takes effect through `forAll`, which also checks that the
  // offer still stands.
  const [teamWanted, setTeamWanted] = useState(false);
  // Index of the item whose instructions are unfolded, or null. One number for the whole list
  // means that opening item 2 folds item 0 again.
  const [instructionsOf, setInstructionsOf] = useState<number | null>(null);

  const { items, rationale, hint, status } = card;
  const open = status === 'open';
  const change = card.change === true;
  // The switch needs an open card, an owner and at least one skill that would really be installed.
  // A card with only drafts or installed skills never offers it.
  const offersTeam = open && isOwner && items.some(isInstallable);
  // Combines the wish with the offer, so a switch left on has no effect if the offer disappears,
  // for example when the person is no longer an owner. After the decision, the recorded
  // `card.shared` counts and the switch no longer matters.
  const forAll = open ? offersTeam && teamWanted : card.shared === true;
  const doneWord = change ? 'geändert' : 'eingerichtet';

  // `shared` is put into the request only when it is true; otherwise the field is absent, not
  // false. The status badges form a chain of `||` that ends in false for an open card, which React
  // draws as nothing. The switch comes after the first button in the markup, but `order-first`
  // with the full width puts it in a row above the buttons.
  return (
    <CardFrame
      icon={<CardTypeIcon type="skill-proposal" />}
      header={skillsHeading(card)}
      tone={open ? 'highlight' : undefined}
      trailing={
        (status === 'applied' && (
          <ToneBadge tone="done">{card.shared ? 'eingerichtet · fürs Team' : doneWord}</ToneBadge>
        )) ||
        (status === 'rejected' && <ToneBadge>abgelehnt</ToneBadge>) ||
        (status === 'outdated' && <ToneBadge tone="blocked">veraltet</ToneBadge>)
      }
      footer={
        open && (
          <>
            <Button
              variant="primary"
              busy={choice === 'apply'}
              disabled={choice === 'reject'}
              onClick={() =>
                void decide(
                  () => api.decideSkills(message.id, { decision: 'apply', ...(forAll && { shared: true }) }),
                  'apply',
                )
              }
            >
              <CheckIcon aria-hidden />
              {choice === 'apply' ? (change ? 'Wird geändert …' : 'Wird eingerichtet …') : 'Übernehmen'}
            </Button>
            {offersTeam && (
              // biome-ignore lint/a11y/noLabelWithoutControl: the switch is the control
              <label className="order-first flex basis-full items-center gap-2.5 py-1 text-text-2">
                <Switch checked={teamWanted} onChange={setTeamWanted} disabled={busy} />
                Für das ganze Team installieren
              </label>
            )}
            <Button
              variant="ghost"
              className="ml-auto"
              busy={choice === 'reject'}
              disabled={choice === 'apply'}
              onClick={() =>
                void decide(() => api.decideSkills(message.id, { decision: 'reject' }), 'reject')
              }
            >
              Nein
            </Button>
          </>
        )
      }
    >
      {rationale && <p className="text-pretty wrap-anywhere">{rationale}</p>}
      <ul className="divide-y divide-line">
        {items.map((item, index) => (
          <SkillItem
            // biome-ignore lint/suspicious/noArrayIndexKey: an item has no id, and its place never changes
            key={index}
            item={item}
            change={change}
            forAll={forAll}
            doneWord={doneWord}
            instructionsShown={instructionsOf === index}
            onInstructions={(shown) => setInstructionsOf(shown ? index : null)}
          />
        ))}
      </ul>
      {hint && <p className="text-pretty text-waiting">{hint}</p>}
      <CardError text={error} />
      <p className="text-label text-pretty text-text-3">{skillsNote(card)}</p>
    </CardFrame>
  );
}
