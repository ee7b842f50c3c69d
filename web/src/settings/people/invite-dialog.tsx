import type { PairingCode } from '@norv/shared/records/pairing';
import type { User } from '@norv/shared/records/state';
import { type ReactNode, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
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
