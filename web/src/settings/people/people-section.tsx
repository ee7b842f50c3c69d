import type { User } from '@norv/shared/records/state';
import { useEffect, useState } from 'react';
import { loadAppState } from '../../client/loading/loaders.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { UserPlusIcon } from '../../ui/icons.ts';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';
import { DashedNote } from '../../widgets/records/tools.tsx';
import { InviteDialog } from './invite-dialog.tsx';
import { PersonRow } from './person-row.tsx';

/** The owner's page about the people who share the agents. */
export function PeopleSection() {
  const users = useAppStore(({ app }) => app?.users);
  const [isInviting, setIsInviting] = useState(false);
  useFreshFigures();
  const people = [...(users ?? [])].sort(ownerFirst);
  return (
    <SettingsGroup
      title="In deinem Team"
      description="Jeder koppelt seine eigenen Geräte. Einladen und entfernen kannst nur du."
      action={
        <Button variant="primary" disabled={!users} onClick={() => setIsInviting(true)}>
          <UserPlusIcon aria-hidden />
          Mensch einladen
        </Button>
      }
    >
      {people.length === 0 ? (
        <DashedNote>
          Dein norvd kennt noch keine weiteren Menschen — nach einem Update lädst du hier andere ein.
        </DashedNote>
      ) : (
        <SettingsList>
          {people.map((user) => (
            <PersonRow key={user.id} user={user} />
          ))}
        </SettingsList>
      )}
      {isInviting && <InviteDialog onClose={() => setIsInviting(false)} />}
    </SettingsGroup>
  );
}

/**
 * Loads the state again on opening and when a device changes: it contains each person's devices and costs, for which
 * there are no events.
 */
function useFreshFigures(): void {
  const version = useAppStore((state) => state.devicesVersion);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version only says that there may be other figures
  useEffect(() => {
    void loadAppState();
  }, [version]);
}

function ownerFirst(a: User, b: User): number {
  if (a.role !== b.role) return a.role === 'owner' ? -1 : 1;
  return a.created < b.created ? -1 : 1;
}
