import type { ContextMenu as Context, DropdownMenu as Dropdown } from 'radix-ui';
import { createContext } from 'react';

export type MenuKind = 'dropdown' | 'context';

export interface MenuSurroundings {
  kind: MenuKind;
  pieces: { dropdown: typeof Dropdown; context: typeof Context };
}

/** Tells the entries of an open menu what to render. Null outside a menu. */
export const MenuContext = createContext<MenuSurroundings | null>(null);
