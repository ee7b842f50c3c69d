/*
 * Lets a person look at, change and accept a proposed agent. Edits collect in a copy beside the
 * card's own proposal, and both the form and the read-only view write to that copy through
 * `change`. Accepting sends the difference between the two, then leads to the new agent's chat.
 * Once the card is decided, the copy is ignored and the card's proposal and the created agent are
 * shown instead.
 */
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { openChat } from '../../client/open-chat.ts';
import { watchPage } from '../../client/router.ts';
import { skipNewMarker } from '../../client/seen.ts';
import { selectAgent, useIsMultiUser, useIsOwner, useMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CheckIcon } from '../../ui/icons.ts';
import { ReadersLine } from '../../widgets/records/readers.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { CardError, EditButton } from '../parts.tsx';
import { useCardEdits } from '../use-card-edits.ts';
import { useDecision } from '../use-decision.ts';
import { AgentProposalForm } from './agent-proposal-form.tsx';
import { AgentProposalView } from './agent-proposal-view.tsx';
import { DismissButton, openDirectChat, ProposalOutcome } from './parts.tsx';
import { PrivacyRows } from './privacy-rows.tsx';
import { acceptedAs, proposalChanges, proposedVisibility } from './proposal-rules.ts';

/** A proposed agent, which one click creates. Edits of the person apply even when the form is closed again. */
export function AgentProposalCard({ message, card }: MessageCardProps<'agent-proposal'>) {
  // Undefined until the store holds the agent with the card's id, so the button to its chat can
  // appear later than the outcome badge.
  const agent = useAppStore((state) => selectAgent(state, card.agentId));
  const isOwner = useIsOwner();
  const isMultiUser = useIsMultiUser();
  const me = useMyUserId();
  const decision = useDecision();
  const { busy, error, decide } = decision;
  const [copy, change] = useCardEdits(message.id, card.proposal);
  const [form, setForm] = useState(false);

  const open = card.status === 'open';
  // `form` stays true when the card is decided while the form is open, for example on another
  // device. Tying it to `open` closes the form in that case.
  const editing = open && form;
  const shown = open ? copy : card.proposal;
  // Taken from the copy, so the switch and the line about the readers follow an edit at once. The
  // role matters because a proposal may leave the visibility open, and its default then depends on
  // who accepts.
  const staysPrivate = proposedVisibility(copy, isOwner) === 'private';

  function accept(): void {
    // With the form closed, an unedited copy yields undefined, so the request carries no changes.
    // With the form open, the copy is taken as it stands there, without a comparison with the
    // card's proposal.
    const changes = editing ? acceptedAs(copy, isOwner) : proposalChanges(card.proposal, copy, isOwner);
    // Has to be called before the request, since `stayed` tells afterwards whether the person is
    // still on the page where they clicked. Someone who has moved on in the meantime is not pulled
    // into the new chat.
    const stayed = watchPage();
    // If the request fails, the steps after it are skipped, and the error from `useDecision` shows
    // at the bottom of the card.
    void decide(async () => {
      const { chat } = await api.accept(message.id, changes);
      skipNewMarker(chat.id);
      if (stayed()) openChat(chat);
    });
  }

  return (
    <CardFrame
      icon={<CardTypeIcon type="agent-proposal" />}
      header="Einstellungsvorschlag · Neuer Agent"
      tone={open ? 'highlight' : undefined}
      width="narrow"
      trailing={<ProposalOutcome status={card.status} />}
      footer={
        open ? (
          <>
            <Button variant="primary" busy={busy} disabled={!copy.name.trim()} onClick={accept}>
              <CheckIcon aria-hidden />
              {busy ? 'Lege an…' : 'Anlegen'}
            </Button>
            <EditButton decision={decision} editing={form} onEditing={setForm} />
            <DismissButton messageId={message.id} />
          </>
        ) : (
          agent && (
            <Button size="sm" onClick={() => openDirectChat(agent.id)}>
              Chat mit {agent.name}
            </Button>
          )
        )
      }
    >
      {editing ? (
        <AgentProposalForm proposal={copy} onChange={change} />
      ) : (
        <>
          <AgentProposalView proposal={shown} agent={agent} open={open} onChange={change} />
          <PrivacyRows
            isPrivate={open ? staysPrivate : (agent ?? card.proposal).visibility === 'private'}
            incognito={(open ? copy : (agent ?? card.proposal)).incognito ?? false}
            withPrivate={isMultiUser}
            onChange={
              open
                ? (next) =>
                    change('isPrivate' in next ? { visibility: next.isPrivate ? 'private' : 'norv' } : next)
                : undefined
            }
          />
        </>
      )}
      {open && <ReadersLine of={{ type: 'agent', privateTo: staysPrivate ? me : null }} />}
      <CardError text={error} />
    </CardFrame>
  );
}
