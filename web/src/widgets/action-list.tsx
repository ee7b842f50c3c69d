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

/** Stands among actions for what is more than one entry, such as a submenu. */
export interface MenuPart {
  key: string;
  part: ReactNode;
}

export interface ActionListProps {
  actions: readonly (Action | MenuPart)[];
  /** Only needed where the menu around it isn't one of the kit's. */
  kind?: MenuKind;
}

/** The same actions as entries of a dropdown or of a context menu. */
export function ActionList({ actions, kind }: ActionListProps) {
  return (
    <MenuKindProvider kind={kind}>
      {actions.map((action, index) =>
        'part' in action ? (
          <Fragment key={action.key}>{action.part}</Fragment>
        ) : (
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
        ),
      )}
    </MenuKindProvider>
  );
}
