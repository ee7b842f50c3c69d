import type { PairingCode } from '@norv/shared/records/pairing';
import type { User } from '@norv/shared/records/state';
import { newcomerText } from '@norv/shared/team/readers';
import { type ReactNode, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { EyeIcon, UserPlusIcon } from '../../ui/icons.ts';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { HintLine } from '../../widgets/card-parts.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { useMachineName } from '../../widgets/records/machine-name.ts';
import { usePeople } from '../../widgets/records/people.tsx';
import { usePairingHints } from '../devices/use-pairing-hints.ts';
import { NameDialog } from './name-dialog.tsx';
import { PersonCodePanel } from './person-code-panel.tsx';

/** Asks for the name of a new person, and then shows the code for their first device. */
export function InviteDialog({ onClose }: { onClose: () => void }) {
  const [invited, setInvited] = useState<{ user: User; code: PairingCode } | null>(null);
  const actions = useActions();
  if (!invited) {
    return (
      <NameDialog
        title="Mensch einladen"
        description="Er bekommt eigene Chats und CEO-Gespräche. Die Agenten teilt ihr euch."
        placeholder="Name, z. B. Jonas"
        submitLabel="Einladen"
        note={(name) => <NewcomerSees name={name} />}
        isBusy={actions.isBusy}
        onSubmit={(name) => void actions.run('invite', async () => setInvited(await api.inviteUser(name)))}
        onClose={onClose}
      />
    );
  }
  const { user, code } = invited;
  return (
    <CodeDialog title={`${user.name ?? 'Der Mensch'} ist eingeladen`} onClose={onClose}>
      <PersonCodePanel userId={user.id} firstCode={code} />
    </CodeDialog>
  );
}

/** Says what the new person will see of what is here already, and of the owner's chats on a shared computer. */
function NewcomerSees({ name }: { name: string }) {
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const machine = useMachineName();
  const isLocal = useLoaded('version', api.version).data?.mode === 'local';
  const isMember = usePeople().some((person) => person.name?.toLowerCase() === name.toLowerCase());
  return (
    <div className="mt-3 grid gap-2">
      {isMember && (
        <HintLine icon={<UserPlusIcon aria-hidden />} warn>
          {name} ist schon in deinem Team. Für ein neues Gerät nimm im Menü neben dem Namen „Weiteres Gerät
          koppeln“. Eine neue Einladung beginnt ohne die bisherigen Chats.
        </HintLine>
      )}
      <HintLine icon={<EyeIcon aria-hidden />}>{newcomerText(name, projects)}</HintLine>
      {isLocal && (
        <HintLine icon={<EyeIcon aria-hidden />}>
          Am {machine}, auf dem Norvd läuft, braucht niemand einen Code: Wer Norvd dort öffnet, ist als du
          angemeldet und sieht deine Chats.
        </HintLine>
      )}
    </div>
  );
}

export interface CodeDialogProps {
  title: string;
  onClose: () => void;
  children: ReactNode;
}

/** The dialog frame for a pairing code of another person. */
export function CodeDialog({ title, onClose, children }: CodeDialogProps) {
  return (
    <Dialog
      open
      onOpenChange={(open) => open || onClose()}
      title={title}
      description={usePairingHints().invitation}
      size="lg"
      footer={
        <Button variant="primary" onClick={onClose}>
          Fertig
        </Button>
      }
    >
      {children}
    </Dialog>
  );
}
