/*
 * Shows a proposed team, collects the person's edits and creates the agents and departments. While
 * the card is open, the rows and departments from useCardEdits feed the child components, whose
 * callbacks write back to them. Accepting turns these edits into one request through teamRequest.
 * After the decision the card shows its own stored proposals and departments instead, and the rows
 * lose their checkboxes.
 */
import type { AgentProposal } from '@norv/shared/records/agent';
import { counted } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { byId } from '../../client/lookup.ts';
import { useIsOwner, useMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CheckIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { ReadersLine } from '../../widgets/records/readers.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { CardError } from '../parts.tsx';
import { useCardEdits } from '../use-card-edits.ts';
import { useDecision } from '../use-decision.ts';
import { DismissButton, ProposalOutcome } from './parts.tsx';
import { proposedVisibility, type TeamRow, teamRequest, withoutDepartment } from './proposal-rules.ts';
import { ProposedDepartmentChip, TeamDepartments } from './team-departments.tsx';
import { TeamMember } from './team-member.tsx';

/** A proposed team of several agents with their departments. */
export function TeamProposalCard({ message, card }: MessageCardProps<'team-proposal'>) {
  const agents = useAppStore(({ app }) => app?.agents);
  const isOwner = useIsOwner();
  const me = useMyUserId();
  const { busy, error, decide } = useDecision();
  // After a restart during "Anlegen", the card holds the sent edits with the ids of the agents. Begin again from these.
  const isBegun = card.proposals.some(({ id }) => id !== undefined);
  // All agents start selected, in the order of card.proposals. Deselecting only flips a flag and
  // never removes a row, so an index keeps pointing at the same agent while the card is open.
  const [{ rows, departments }, setEdits] = useCardEdits(isBegun ? `${message.id}/begun` : message.id, {
    rows: card.proposals.map((proposal): TeamRow => ({ proposal, selected: true })),
    departments: card.departments,
  });
  // Holds a single row, so unfolding one folds the previous one.
  const [unfolded, setUnfolded] = useState<{ index: number; open: boolean }>();

  const open = card.status === 'open';
  // Deciding removes unselected agents and so changes the indexes. An unfolded row counts only for the same state.
  const isUnfolded = (index: number) => unfolded?.index === index && unfolded.open === open;
  const selected = rows.filter((row) => row.selected);
  // Counts only selected agents, and a first message of nothing but spaces doesn't count.
  const starting = selected.filter(({ proposal }) => proposal.firstMessage.trim()).length;
  // An agent without a set visibility counts as private for a person who isn't the owner, but not
  // for the owner. With no selected agent this is true, which has no effect because the readers
  // line is then hidden.
  const areAllPrivate = selected.every(({ proposal }) => proposedVisibility(proposal, isOwner) === 'private');
  // Allows creating departments without any agent. The name is trimmed as in teamRequest, so a
  // department of only spaces doesn't enable the button and isn't sent either.
  const hasDepartment = departments.some(({ name }) => name.trim());
  // Merges at the level of the row, not of the proposal. A caller that changes proposal fields
  // must pass a complete proposal, as the list below does by spreading the old one first.
  const change = (index: number, part: Partial<TeamRow>) =>
    setEdits({ rows: rows.map((row, at) => (at === index ? { ...row, ...part } : row)) });

  async function create(): Promise<void> {
    await decide(async () => {
      // Deselected agents and unnamed departments are left out here, and agents of an unnamed new
      // department are sent without one. If the request throws, the lines below don't run, so the
      // toast appears only after a successful answer.
      const made = await api.acceptTeam(message.id, teamRequest(rows, departments));
      // Counts what the server returned, not what was selected here.
      const parts = [`${counted(made.agents.length, 'Agent', 'Agenten')} angelegt`];
      // Leaves the departments out of the toast when none were created, instead of reporting zero.
      if (made.departments.length > 0) {
        parts.push(counted(made.departments.length, 'Abteilung', 'Abteilungen'));
      }
      toast.success(parts.join(', '));
    });
  }

  // The decided form carries no selected field. The list below reads that as undefined and passes
  // no choice, which switches the rows to read-only.
  const shown: readonly { proposal: AgentProposal; selected?: boolean }[] = open
    ? rows
    : card.proposals.map((proposal) => ({ proposal }));
  // Removing a department updates the departments and the rows in one setEdits call, so no render
  // sees an agent with the key of a department that is gone. For a decided card, the agent of a
  // row is found through card.agentIds at the same index, so that list must stay in the order of
  // card.proposals.
  return (
    <CardFrame
      icon={<CardTypeIcon type="team-proposal" />}
      header={`Einstellungsvorschlag · Neues Team (${counted(card.proposals.length, 'Agent', 'Agenten')})`}
      tone={open ? 'highlight' : undefined}
      width="wide"
      trailing={<ProposalOutcome status={card.status} />}
      footer={
        open && (
          <>
            <Button
              variant="primary"
              busy={busy}
              disabled={selected.length === 0 && !hasDepartment}
              onClick={() => void create()}
            >
              <CheckIcon aria-hidden />
              {busy ? 'Lege an…' : selected.length > 0 ? `${selected.length} anlegen` : 'Abteilungen anlegen'}
            </Button>
            <DismissButton messageId={message.id} disabled={busy} />
          </>
        )
      }
    >
      {open ? (
        <TeamDepartments
          departments={departments}
          onChange={(next) => setEdits({ departments: next })}
          onRemove={(key) =>
            setEdits({
              departments: departments.filter((department) => department.key !== key),
              rows: withoutDepartment(rows, key),
            })
          }
          isUsed={(key) => selected.some(({ proposal }) => proposal.department === key)}
        />
      ) : (
        card.departments.length > 0 && (
          <section className="grid gap-2">
            <h4 className="font-medium">Abteilungen</h4>
            <div className="flex flex-wrap gap-1.5">
              {card.departments.map((department) => (
                <ProposedDepartmentChip key={department.key} department={department} />
              ))}
            </div>
          </section>
        )
      )}
      {shown.length > 0 && (
        <ul className="divide-y divide-line border-line not-first:border-t">
          {shown.map(({ proposal, selected: isSelected }, index) => (
            <TeamMember
              // biome-ignore lint/suspicious/noArrayIndexKey: a row's place never changes, and not every proposal has an id
              key={index}
              proposal={proposal}
              departments={open ? departments : card.departments}
              expanded={isUnfolded(index)}
              onExpand={() => setUnfolded(isUnfolded(index) ? undefined : { index, open })}
              choice={
                isSelected === undefined
                  ? undefined
                  : { selected: isSelected, onSelect: (next) => change(index, { selected: next }) }
              }
              onChange={(part) => change(index, { proposal: { ...proposal, ...part } })}
              agent={open ? undefined : byId(agents, card.agentIds?.[index])}
            />
          ))}
        </ul>
      )}
      {open && (
        <p className="text-text-3">
          {selected.length} von {rows.length} ausgewählt
          {starting > 0 &&
            ` · ${starting === 1 ? '1 startet' : `${starting} starten`} sofort mit einem Auftrag`}
        </p>
      )}
      {open && selected.length > 0 && (
        <ReadersLine of={{ type: 'agent', privateTo: areAllPrivate ? me : null }} />
      )}
      <CardError text={error} />
    </CardFrame>
  );
}
