/*
 * Lets the person create a proposed round, with or without changes, or reject it. The edits start
 * from the card's values and are kept by `useCardEdits` under the message's id, together with the
 * flag that says whether the form is open. That flag and the card's status decide which of form
 * and view is drawn and whether the edits are sent. Both decisions run through the same
 * `useDecision`, which also supplies the state of the buttons and the error text. Once created,
 * the card offers a button to the round's chat instead.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { EXTERNAL_PROPOSAL_NOTE } from '@norv/shared/records/settings';
import { api } from '../../client/api/index.ts';
import { byId } from '../../client/lookup.ts';
import { openChat } from '../../client/open-chat.ts';
import { navigate, watchPage } from '../../client/router.ts';
import { selectProject } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { ArrowRightIcon, CrownIcon, FolderIcon } from '../../ui/icons.ts';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { CardError } from '../parts.tsx';
import { useCardEdits } from '../use-card-edits.ts';
import { useDecision } from '../use-decision.ts';
import { CreatedBadge } from './created-badge.tsx';
import { Kickoff } from './kickoff.tsx';
import { ProposalActions } from './proposal-actions.tsx';
import { RoundProposalForm } from './round-proposal-form.tsx';

/** A round proposed by an agent. As for projects, edits apply only while the form is open. */
export function RoundProposalCard({ message, card }: MessageCardProps<'round-proposal'>) {
  const decision = useDecision();
  // `form` is split off so that `edits` holds exactly the fields that are spread into the request.
  // A missing lead becomes an empty string here, as the form expects, and is turned back into null
  // in `create`.
  const [{ form, ...edits }, change] = useCardEdits(message.id, {
    form: false,
    title: card.title,
    members: card.members,
    leadId: card.leadId ?? '',
    kickoff: card.kickoff,
  });
  // Changes only the flag, so closing the form doesn't itself reset what was typed.
  const setForm = (isOpen: boolean) => change({ form: isOpen });

  const { status, targetChatId } = card;
  const open = status === 'open';
  // The flag alone is not enough, because it can still be true when the card gets decided
  // elsewhere. With `open` in the condition, the form gives way to the view as soon as the status
  // changes.
  const editing = open && form;

  // With the form closed, the request holds only the decision, because spreading `false` adds no
  // fields. With it open, all four edited fields go along: a title " Start " and a lead of '' are
  // sent as "Start" and null.
  async function create(): Promise<void> {
    // Has to be taken before the request starts, since it is the page at this moment that
    // `stayed()` is later compared with. Without it, a slow answer could pull a person who has
    // moved on into the new chat.
    const stayed = watchPage();
    await decision.decide(async () => {
      const { card: created } = await api.decideRoundProposal(message.id, {
        decision: 'create',
        ...(editing && { ...edits, title: edits.title.trim(), leadId: edits.leadId || null }),
      });
      // Reached only when the request succeeded. If it throws, the form stays open with its edits,
      // and the person can try again.
      setForm(false);
      // The answer may come without a card or without a chat id, and its type must be checked
      // before `targetChatId` can be read. In these cases the person simply stays where they are.
      if (created?.type === 'round-proposal' && created.targetChatId && stayed()) {
        openChat(created.targetChatId);
      }
    }, 'accept');
  }

  // Accepting is blocked for incomplete input only while the form is open: a title of spaces trims
  // to an empty string and counts as missing, and one member is too few. With the form closed, the
  // edits are not sent, so they are not checked either. The button to the round needs both the
  // status "created" and a chat id.
  return (
    <CardFrame
      icon={<CardTypeIcon type="round-proposal" />}
      header={`Runde · ${open ? 'Vorschlag' : card.title}`}
      tone={open ? 'highlight' : undefined}
      trailing={<CreatedBadge status={status} changed={card.changed} />}
      footer={
        open ? (
          <ProposalActions
            decision={decision}
            accept="Anlegen"
            incomplete={editing && (!edits.title.trim() || edits.members.length < 2)}
            onAccept={() => void create()}
            editing={form}
            onEditing={setForm}
            onReject={() =>
              void decision.decide(
                () => api.decideRoundProposal(message.id, { decision: 'reject' }),
                'reject',
              )
            }
          />
        ) : (
          status === 'created' &&
          targetChatId && (
            <Button size="sm" onClick={() => openChat(targetChatId)}>
              Zur Runde
              <ArrowRightIcon aria-hidden />
            </Button>
          )
        )
      }
    >
      {editing ? <RoundProposalForm edits={edits} onChange={change} /> : <RoundView card={card} />}
      {open && !form && (
        <p className="text-pretty text-text-3">
          Legt eine Runde an, die dir gehört —{' '}
          {card.kickoff ? 'der Auftakt geht gleich los.' : 'sie wartet, bis du schreibst.'}
        </p>
      )}
      {card.external && <p className="text-pretty text-waiting">{EXTERNAL_PROPOSAL_NOTE}</p>}
      <CardError text={decision.error} />
    </CardFrame>
  );
}

/**
 * Reads the card and not the edits, so with the form closed the person sees the proposal that
 * accepting would confirm. Members, lead and project are each left out if the store has no record
 * for them.
 */
function RoundView({ card }: { card: CardOf<'round-proposal'> }) {
  const agents = useAppStore(({ app }) => app?.agents);
  const project = useAppStore((state) => selectProject(state, card.projectId));
  // Ids without a matching agent vanish from both the avatars and the names, so the two always
  // list the same people in the same order.
  const members = card.members.flatMap((id) => byId(agents, id) ?? []);
  const lead = byId(agents, card.leadId);
  return (
    <>
      <div>
        <p className="text-read/5 font-semibold wrap-anywhere">{card.title}</p>
        <p className="mt-0.5 text-pretty wrap-anywhere text-text-2">{card.reason}</p>
      </div>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-1.5 text-text-2">
        {members.length > 0 && (
          <span className="flex min-w-0 items-center gap-2">
            <span className="flex flex-none -space-x-1.5">
              {members.map((member) => (
                <AgentAvatar key={member.id} agent={member} size="md" status={false} />
              ))}
            </span>
            <span className="font-medium text-text">{members.map(({ name }) => name).join(', ')}</span>
          </span>
        )}
        {lead && (
          <span className="flex items-center gap-1.5">
            <CrownIcon aria-hidden className="size-3.5 text-text-3" />
            {lead.name} leitet
          </span>
        )}
        {project && (
          <span className="flex min-w-0 items-center gap-1.5">
            <FolderIcon aria-hidden className="size-3.5 text-text-3" />
            <button
              type="button"
              onClick={() => navigate({ section: 'projects', id: project.id })}
              className="truncate rounded-small hover:text-text hover:underline"
            >
              im Projekt {project.name}
            </button>
          </span>
        )}
      </div>
      <Kickoff status={card.status} place="in der Runde" text={card.kickoff} />
    </>
  );
}
