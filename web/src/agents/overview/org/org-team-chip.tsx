/*
 * Shows a department as a pill with its name and size, and lets the person choose or remove its
 * lead in a menu. A choice is only sent to the API; the chip keeps no copy, so it shows a new lead
 * once its parent passes a changed `unit`.
 */
import { api } from '../../../client/api/index.ts';
import type { TeamUnit } from '../../../client/rules/team.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { ChevronDownIcon, CrownIcon } from '../../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSeparator } from '../../../ui/layers/menu.tsx';
import { DepartmentIcon } from '../../../widgets/departments/departments.tsx';
import { MonoNumber } from '../../../widgets/page.tsx';
import { toastError } from '../../../widgets/toast-error.ts';

export interface OrgTeamChipProps {
  /**
   * Its `agents` don't include the lead. The menu offers just these people, so `count` can be
   * larger: a lead, three agents and a subdepartment of two give a count of 6 but four candidates.
   */
  unit: TeamUnit;
  /** Number of agents in the department and its subdepartments. */
  count: number;
}

/** A department in the chart, with a menu to choose its lead. */
export function OrgTeamChip({ unit: { dept, lead, agents }, count }: OrgTeamChipProps) {
  // The lead comes first and is the same object as `lead`, which the check mark relies on when it
  // compares by identity. If the list is empty, the menu isn't rendered.
  const candidates = lead ? [lead, ...agents] : agents;
  // Null removes the lead. Nobody awaits the request, so a failure is caught here and shown as a
  // toast.
  const setLead = (leadId: string | null) => void api.updateDepartment(dept.id, { leadId }).catch(toastError);

  return (
    <div className="flex items-center gap-2 rounded-full border border-line bg-raised py-0.5 pr-1 pl-3 text-ui">
      <DepartmentIcon department={dept} className="size-3.5 flex-none text-text-3" />
      <span className="max-w-48 truncate font-medium">{dept.name}</span>
      <MonoNumber>{count}</MonoNumber>
      {candidates.length > 0 && (
        <DropdownMenu
          trigger={
            <Button size="xs" variant="ghost" title={`Leitung von ${dept.name}`} className="rounded-full">
              {lead ? <CrownIcon aria-label="Leitung" /> : 'Leitung festlegen'}
              <ChevronDownIcon aria-hidden />
            </Button>
          }
        >
          <MenuHeading>Steht im Organigramm über dem Team von {dept.name}</MenuHeading>
          {candidates.map((agent) => (
            <MenuItem
              key={agent.id}
              icon={<AgentAvatar agent={agent} size="sm" status={false} />}
              checked={agent === lead}
              onSelect={() => setLead(agent.id)}
            >
              {agent.name}
            </MenuItem>
          ))}
          {lead && (
            <>
              <MenuSeparator />
              <MenuItem onSelect={() => setLead(null)}>Keine Leitung</MenuItem>
            </>
          )}
        </DropdownMenu>
      )}
    </div>
  );
}
