import { Fragment, type ReactNode } from 'react';
import { MenuItem, MenuKindProvider, MenuSeparator } from '../ui/layers/menu.tsx';
import type { MenuKind } from '../ui/layers/menu-context.ts';

/** An action on a record, independent of the menu that shows it. */
export interface Action {
  key: string;
  label: string;
  icon?: ReactNode;
  onSelect: () => void;
  destructive?: boolean;
  disabled?: boolean;
  /** Starts a new group of entries. */
  group?: boolean;
}

/** A part of the menu that isn't a single action, such as a submenu. */
export interface MenuPart {
  key: string;
  part: ReactNode;
}

export interface ActionListProps {
  actions: readonly (Action | MenuPart)[];
  /** The kind of the surrounding menu. Only needed if that menu isn't a control of `web/src/ui`. */
  kind?: MenuKind;
}

/** Renders actions as entries of the surrounding dropdown or context menu. */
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
