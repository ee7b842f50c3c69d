import { Fragment, type ReactNode } from 'react';
import { MenuItem, type MenuKind, MenuKindProvider, MenuSeparator } from '../ui/menu.tsx';

/** Something that can be done with a thing, wherever its menu is. */
export interface Action {
  key: string;
  label: string;
  icon?: ReactNode;
  onSelect: () => void;
  destructive?: boolean;
  disabled?: boolean;
  /** Begins a new group. */
  group?: boolean;
}

export interface ActionListProps {
  actions: readonly Action[];
  /** Only needed where the menu around it isn't one of the kit's. */
  kind?: MenuKind;
}

/** The same actions as entries of a dropdown or of a context menu. */
export function ActionList({ actions, kind }: ActionListProps) {
  return (
    <MenuKindProvider kind={kind}>
      {actions.map((action, index) => (
        <Fragment key={action.key}>
          {action.group && index > 0 && <MenuSeparator />}
          <MenuItem
            icon={action.icon}
            destructive={action.destructive}
            disabled={action.disabled}
            onSelect={action.onSelect}
          >
            {action.label}
          </MenuItem>
        </Fragment>
      ))}
    </MenuKindProvider>
  );
}
