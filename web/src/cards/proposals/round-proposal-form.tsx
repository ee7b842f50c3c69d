/*
 * Form for the title, members, lead and first message of a proposed round. It keeps no state: each
 * input reports its change through `onChange`, and the new values come back as `edits`. Members
 * and lead depend on each other, because the lead is picked from the chosen members.
 */
import { GROUP_MAX_MEMBERS } from '@norv/shared/records/round';
import { isCeo } from '@norv/shared/team/people';
import { useMemo } from 'react';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Field, Input, Textarea } from '../../ui/controls/field.tsx';
import { AgentPicker } from '../../widgets/pickers/agent-picker.tsx';
import { ChoiceChips } from '../../widgets/pickers/choice-chips.tsx';

interface RoundEdits {
  title: string;
  members: string[];
  /** The leading agent's id, or an empty string. */
  leadId: string;
  /**
   * May stay empty; then the round waits until the person writes.
   */
  kickoff: string;
}

export interface RoundProposalFormProps {
  edits: RoundEdits;
  /**
   * Gets only the fields that changed, so the owner must merge them into the rest and not replace
   * the whole object.
   */
  onChange: (part: Partial<RoundEdits>) => void;
}

export function RoundProposalForm({ edits, onChange }: RoundProposalFormProps) {
  const { members, leadId } = edits;
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  // Leaves the CEO out of the choice. The memo keeps the chips and their avatar elements while the
  // person types, as long as the store returns the same `agents` array.
  const chips = useMemo(
    () =>
      agents
        .filter(({ id }) => !isCeo(id))
        .map((agent) => ({
          id: agent.id,
          name: agent.name,
          icon: <AgentAvatar agent={agent} size="xs" status={false} />,
        })),
    [agents],
  );
  // Deselecting the lead must clear `leadId` in the same change, or the lead would be somebody
  // outside the round: with members a, b and lead b, a new selection of a alone gives a lead of
  // ''. The minimum of two is only stated in the label here; the card checks it before accepting.
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-3">
      <Field label="Titel">
        <Input
          maxLength={80}
          value={edits.title}
          onChange={(event) => onChange({ title: event.target.value })}
        />
      </Field>
      <div className="ui-field">
        <span className="ui-field-label">
          Agenten <span className="font-normal text-text-3">(mind. 2, max. {GROUP_MAX_MEMBERS})</span>
        </span>
        <ChoiceChips
          label="Agenten"
          chips={chips}
          selection={members}
          max={GROUP_MAX_MEMBERS}
          onChange={(next) => onChange({ members: next, leadId: next.includes(leadId) ? leadId : '' })}
        />
      </div>
      <Field label="Leitung">
        <AgentPicker
          value={leadId}
          onChange={(next) => onChange({ leadId: next })}
          only={members}
          emptyText="Keine — der Moderator entscheidet"
        />
      </Field>
      <Field label="Erster Beitrag (leer = die Runde wartet, bis du schreibst)">
        <Textarea value={edits.kickoff} onChange={(event) => onChange({ kickoff: event.target.value })} />
      </Field>
    </div>
  );
}
