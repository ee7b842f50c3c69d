/*
 * Offers the people from `usePeople` as menu rows and passes the chosen id to `openDirectMessage`.
 * Opening the menu starts `loadPeople`, whose result isn't used here: the rows come from the hook
 * alone, so the menu can already be open while the list is still empty.
 */
import type { ReactElement } from 'react';
import { DropdownMenu, MenuHeading, MenuItem } from '../../ui/layers/menu.tsx';
import { InitialsAvatar, loadPeople, openDirectMessage, usePeople } from '../../widgets/records/people.tsx';

export interface DirectMessageMenuProps {
  trigger: ReactElement;
  align?: 'start' | 'center' | 'end';
}

/** A menu of people to write to. Choosing one opens the direct message with them, or creates it. */
export function DirectMessageMenu({ trigger, align = 'end' }: DirectMessageMenuProps) {
  const people = usePeople();
  // `onOpenChange` reports closing too, so `open &&` limits the loading to the opening.
  return (
    <DropdownMenu trigger={trigger} align={align} onOpenChange={(open) => open && void loadPeople()}>
      <MenuHeading>Direktnachricht an</MenuHeading>
      {people.map(({ id, name }) => (
        <MenuItem
          key={id}
          icon={<InitialsAvatar name={name} size="sm" className="rounded-full" />}
          onSelect={() => void openDirectMessage(id)}
        >
          {name || 'Ohne Namen'}
        </MenuItem>
      ))}
      {people.length === 0 && <MenuItem disabled>Noch niemand sonst im Team.</MenuItem>}
    </DropdownMenu>
  );
}
