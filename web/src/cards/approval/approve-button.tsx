/*
 * Offers the first scope of a grant as the main button and, if there are several, puts all of them
 * in a menu beside it. Both ways report the chosen scope through onScope and leave the approval
 * itself to the caller.
 */
import type { GrantScope } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import { theAgent } from '@norv/shared/text';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { CheckIcon, ChevronDownIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';

export interface ApproveButtonProps {
  busy: boolean;
  /** The action can't be approved as the person has edited it. */
  disabled?: boolean;
  /** The button's label for a single approval. */
  label: string;
  /** The wider permissions that the person can give, and how long they last. */
  grant: CardOf<'approval'>['grant'];
  agentName: string;
  onScope: (scope: GrantScope) => void;
}

/** A button for the most suitable scope of approval, with a menu for the other scopes. */
export function ApproveButton({ busy, disabled, label, grant, agentName, onScope }: ApproveButtonProps) {
  const wording = useTasksWording();
  const names: Record<GrantScope, string> = {
    once: 'Einmal erlauben',
    task: wording('Für diesen Auftrag erlauben', 'Für diese Hintergrundarbeit erlauben'),
    always: 'Immer erlauben',
  };
  const scopes = grant?.scopes ?? [];
  // The order of the scopes decides: ["task", "always"] makes "task" the main one, with its own
  // name on the button. Without a grant or with an empty list it is "once", the one case in which
  // the caller's label is used.
  const main = scopes[0] ?? 'once';
  const button = (
    <Button
      variant="primary"
      busy={busy}
      disabled={disabled}
      onClick={() => onScope(main)}
      className={scopes.length > 1 ? 'min-w-0 shrink rounded-r-none max-xs:px-2' : undefined}
    >
      <CheckIcon aria-hidden />
      {main === 'once' ? label : names[main]}
    </Button>
  );
  // A single scope needs no menu. The limit has to match the class above, which removes the right
  // corners for more than one scope so that the two buttons join. The check also ensures that
  // grant is defined below.
  if (!grant || scopes.length < 2) return button;
  return (
    <span className="flex min-w-0">
      {button}
      <DropdownMenu
        className="w-72"
        trigger={
          <IconButton
            variant="primary"
            label="Weitere Möglichkeiten zum Erlauben"
            tooltip={false}
            disabled={busy}
            className="rounded-l-none border-l-on-strong/30"
          >
            <ChevronDownIcon aria-hidden />
          </IconButton>
        }
      >
        <MenuHeading>{grant.label}</MenuHeading>
        <MenuSeparator />
        {scopes.map((scope) => (
          <MenuItem
            key={scope}
            onSelect={() => onScope(scope)}
            text={
              scope === 'always' &&
              `${theAgent(agentName, 'start')} fragt dafür nicht mehr — im Profil zurücknehmbar`
            }
          >
            {names[scope]}
          </MenuItem>
        ))}
      </DropdownMenu>
    </span>
  );
}
