/*
 * Shows one agent of a proposed team as a list row that unfolds into a form or the job
 * description. The row keeps no state: selection, unfolding and edits go to the card through
 * callbacks and return as props. Whether choice is set separates the two modes, with a checkbox
 * and a department select before the decision and plain text after it. Edits travel as partial
 * proposals, which the card merges into the row.
 */
import type { Agent, AgentProposal, DepartmentProposal } from '@norv/shared/records/agent';
import type { Department } from '@norv/shared/records/project';
import { departmentPath } from '@norv/shared/team/departments';
import type { ReactNode } from 'react';
import { byId } from '../../client/lookup.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { Checkbox } from '../../ui/controls/checkbox.tsx';
import { Field, Input, Textarea } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { ChevronDownIcon, MessageCircleIcon } from '../../ui/icons.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { useDepartments } from '../../widgets/departments/departments.tsx';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { ProposalDepartmentSelect } from './department-choice.tsx';
import { LevelSelect, levelText } from './level-select.tsx';
import { openDirectChat, ProposedAgentAvatar } from './parts.tsx';

export interface TeamMemberProps {
  proposal: AgentProposal;
  /**
   * The proposed departments, not the existing ones. A proposal's department can be the key of one
   * of these or the id of an existing department, so both lists are needed to resolve it.
   */
  departments: readonly DepartmentProposal[];
  expanded: boolean;
  /**
   * Asks for a toggle without saying which state is wanted; the card decides. Both the name button
   * and the chevron call it.
   */
  onExpand: () => void;
  /** The agent's checkbox. Undefined when the proposal is decided. */
  choice?: { selected: boolean; onSelect: (selected: boolean) => void } | undefined;
  /**
   * Receives only the changed fields. It is called only while choice is set, since the form and
   * the department select aren't rendered without it.
   */
  onChange: (part: Partial<AgentProposal>) => void;
  /** The agent that was created from the proposal. */
  agent: Agent | undefined;
}

/** One agent of a proposed team. */
export function TeamMember(props: TeamMemberProps) {
  const { proposal, departments, expanded, onExpand, choice, onChange, agent } = props;
  const { name, role, level, leads, firstMessage } = proposal;
  const existing = useDepartments();
  // Compares with false on purpose: a decided row has no choice, so the value is undefined and the
  // row isn't dimmed like a deselected one.
  const left = choice?.selected === false;
  // Unfolded content has three cases: the form for a selected agent, the description as Markdown
  // for a deselected or decided one, and a dash when that description is empty. Deselecting only
  // hides the form; the edits stay in the proposal and are there again after reselecting. The
  // badge for an immediate start ignores a first message made of spaces, matching the count in the
  // card. Once an agent is passed, the chat button replaces the chevron, so the name button
  // becomes focusable as the only way to unfold the row.
  return (
    <li className="grid gap-2 py-2.5 [ul:first-child>&]:first:pt-0 last:pb-0">
      <div className="flex items-center gap-2.5 max-xs:gap-1.5">
        {choice && (
          <Checkbox
            label={`${name} anlegen`}
            checked={choice.selected}
            onChange={choice.onSelect}
            className="flex-none"
          />
        )}
        {/* Not focusable while the chevron button is shown, which does the same. */}
        <button
          type="button"
          aria-expanded={expanded}
          tabIndex={agent ? undefined : -1}
          onClick={onExpand}
          className={cx(
            'flex min-w-0 flex-1 items-center gap-2.5 rounded-control text-left transition-opacity',
            left && 'opacity-55',
          )}
        >
          <span className="contents max-xs:hidden">
            <ProposedAgentAvatar name={name} agent={agent} />
          </span>
          <span className="grid min-w-0 flex-1">
            <span className="flex min-w-0 items-center gap-x-2 max-xs:flex-wrap">
              <span className="truncate text-head font-medium">{name || 'Ohne Namen'}</span>
              {firstMessage.trim() && <Badge>startet sofort</Badge>}
            </span>
            <span title={role} className="truncate text-text-3">
              {leads && 'Leitung · '}
              {role}
            </span>
          </span>
        </button>
        {agent ? (
          <IconButton size="sm" label={`Chat mit ${name}`} onClick={() => openDirectChat(agent.id)}>
            <MessageCircleIcon aria-hidden />
          </IconButton>
        ) : (
          <IconButton
            size="sm"
            label={expanded ? 'Zuklappen' : 'Details'}
            aria-expanded={expanded}
            onClick={onExpand}
          >
            <ChevronDownIcon aria-hidden className={cx('transition-transform', expanded && 'rotate-180')} />
          </IconButton>
        )}
      </div>
      <Under indented={choice !== undefined}>
        <p className={cx('flex flex-wrap items-center gap-x-3 gap-y-1.5 text-text-2', left && 'opacity-55')}>
          {choice ? (
            <ProposalDepartmentSelect
              value={proposal.department}
              onChange={(department) => onChange({ department })}
              proposed={departments}
              disabled={left}
              className="w-auto max-w-full"
            />
          ) : (
            <span>{decidedDepartment(proposal.department, departments, existing)}</span>
          )}
          <span>{levelText(level)}</span>
        </p>
      </Under>
      {expanded && (
        <Under indented={choice !== undefined}>
          {choice?.selected ? (
            <MemberForm proposal={proposal} onChange={onChange} />
          ) : proposal.description ? (
            <div
              ref={focusableWhileScrolling}
              className="max-h-72 overflow-auto rounded-control bg-quiet px-3 py-2.5"
            >
              <MarkdownView text={proposal.description} />
            </div>
          ) : (
            <p className="text-text-3">—</p>
          )}
        </Under>
      )}
    </li>
  );
}

/** Aligns content with the name. Phones use a smaller indentation. */
function Under({ indented, children }: { indented: boolean; children: ReactNode }) {
  // The paddings mirror the widths in the row's first line. With Tailwind's default step of
  // 0.25rem, 10.5 is 2.625rem, and the checkbox adds 1.75rem, which gives the 4.375rem of the
  // indented case. Changing the checkbox, avatar or gaps there means changing these values too.
  return <div className={indented ? 'xs:pl-7 sm:pl-[4.375rem]' : 'xs:pl-10.5'}>{children}</div>;
}

interface MemberFormProps {
  proposal: AgentProposal;
  onChange: (part: Partial<AgentProposal>) => void;
}

/**
 * Inputs are fully controlled, so each keystroke goes through onChange to the card and comes back
 * in proposal. Text is passed on untrimmed. The department is missing here because the row already
 * offers it without unfolding.
 */
function MemberForm({ proposal, onChange }: MemberFormProps) {
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-3 pt-1">
      <div className="grid gap-3 sm:grid-cols-2">
        <Field label="Name">
          <Input value={proposal.name} onChange={(event) => onChange({ name: event.target.value })} />
        </Field>
        <Field label="Stufe">
          <LevelSelect value={proposal.level} onChange={(level) => onChange({ level })} />
        </Field>
      </div>
      <Field label="Rolle">
        <Input value={proposal.role} onChange={(event) => onChange({ role: event.target.value })} />
      </Field>
      <Field label="Stellenbeschreibung">
        <Textarea
          code
          rows={5}
          value={proposal.description}
          onChange={(event) => onChange({ description: event.target.value })}
        />
      </Field>
      <Field label="Erster Auftrag (optional — startet sofort)">
        <Input
          value={proposal.firstMessage}
          onChange={(event) => onChange({ firstMessage: event.target.value })}
        />
      </Field>
    </div>
  );
}

/**
 * Turns the stored department value of a decided proposal into text. The proposed departments are
 * searched first, then the existing ones.
 */
function decidedDepartment(
  value: string | null | undefined,
  proposed: readonly DepartmentProposal[],
  existing: readonly Department[],
): string {
  // Keys are strings, so a null or undefined value matches nothing here and falls through to the
  // existing departments.
  const department = proposed.find(({ key }) => key === value);
  // Gives the name from the proposal without a path, and a general label if that name is empty. A
  // value of new:1 whose department is named Vertrieb gives Vertrieb.
  if (department) return department.name || 'Neue Abteilung';
  // An existing department is shown with its path. If none is found, departmentPath gets undefined
  // as the id and supplies the text for that case.
  return departmentPath(byId(existing, value)?.id, existing);
}
