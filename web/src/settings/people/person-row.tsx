/*
 * Shows one person as a row with avatar, name, role badge, device count and, where costs are
 * visible, this month's amount. Rows of people who are not the owner also get a menu for pairing a
 * further device, renaming and removing. The menu keeps one dialog state and one `useActions`
 * object, and the rename dialog borrows that same object instead of creating its own. Each request
 * goes to the API and is confirmed by a dialog or a toast. Nothing here edits the `user` record,
 * so a new name reaches the row only through a new `user` prop.
 */
import type { PairingCode } from '@norv/shared/records/pairing';
import type { User } from '@norv/shared/records/state';
import { counted } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatEuro } from '../../client/format.ts';
import { useCostsVisible, useMyUserId, useOwnerName } from '../../client/selectors.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { EllipsisIcon, EyeIcon, PencilIcon, SmartphoneIcon, Trash2Icon } from '../../ui/icons.ts';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';
import { DropdownMenu, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { HintLine } from '../../widgets/card-parts.tsx';
import { type Actions, useActions } from '../../widgets/forms/use-actions.ts';
import { InitialsAvatar } from '../../widgets/records/people.tsx';
import { WhatEnds } from '../../widgets/what-ends.tsx';
import { CodeDialog } from './invite-dialog.tsx';
import { NameDialog } from './name-dialog.tsx';
import { PersonCodePanel } from './person-code-panel.tsx';

/** A person of the workforce. The owner's own row has no menu. */
export function PersonRow({ user }: { user: User }) {
  // Says whether the row shows the viewer, which is a separate question from the role: a member
  // sees "(du)" on a row with the badge "Mitglied".
  const isMe = useMyUserId() === user.id;
  const myName = useOwnerName();
  const costsVisible = useCostsVisible();
  // Refers to the person shown and not to the viewer, so the owner's row has no menu for members
  // either.
  const isOwner = user.role === 'owner';
  const name = isMe ? myName : user.name;
  // `||` also replaces an empty name, not just a missing one. `name` is kept apart from `label`
  // because the avatar gets the real name, and because "(du)" is added only to a real name;
  // otherwise an owner without a name would read "Du (du)".
  const label = name || (isOwner ? 'Du' : 'Ohne Namen');
  // Is `false` when costs are hidden or no amount is known, and React renders nothing for `false`.
  // The comparison with `undefined` matters: an amount of 0 is still shown.
  const cost = costsVisible && user.monthEur !== undefined && ` · ${formatEuro(user.monthEur)} diesen Monat`;
  return (
    <div className="ui-row items-center gap-x-3 gap-y-1 py-2.5 pr-2 pl-4">
      <InitialsAvatar name={name} />
      <div className="ui-row-text">
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <span className="font-medium wrap-anywhere">
            {label}
            {isMe && name && <span className="font-normal text-text-3"> (du)</span>}
          </span>
          <Badge>{isOwner ? 'Besitzer' : 'Mitglied'}</Badge>
        </p>
        <p className="text-label text-text-3">
          {counted(user.devices, 'Gerät', 'Geräte')}
          {cost}
        </p>
      </div>
      {!isOwner && <PersonMenu user={user} label={label} />}
    </div>
  );
}

/**
 * The open dialog. The pairing code is requested by the click and not by the dialog, so that each opening creates
 * exactly one code.
 */
type OpenDialog = { kind: 'pair'; code: PairingCode } | { kind: 'rename' } | { kind: 'remove' } | null;

/**
 * Holds the menu and its three dialogs. `label` is passed in already resolved, so the titles and
 * toasts name the person just as the row does, including the fallback for people without a name.
 */
function PersonMenu({ user, label }: { user: User; label: string }) {
  // A single value for all three dialogs means that two can't be open together. The code exists
  // only in the `pair` variant, so the pairing dialog can't be rendered without one.
  const [dialog, setDialog] = useState<OpenDialog>(null);
  const actions = useActions();
  const close = () => setDialog(null);

  // The dialog opens only after the code has arrived; if the request fails, `setDialog` is never
  // reached and no dialog appears. The menu's trigger button uses the same key `pair`, which ties
  // it to this request while no dialog is there to show progress.
  const pair = () =>
    void actions.run('pair', async () =>
      setDialog({ kind: 'pair', code: await api.userPairingCode(user.id) }),
    );

  return (
    <>
      <DropdownMenu
        align="end"
        trigger={
          <IconButton size="sm" label={`${label}: Menü`} {...actions.button('pair')} className="ml-auto">
            <EllipsisIcon aria-hidden />
          </IconButton>
        }
      >
        <MenuItem icon={<SmartphoneIcon aria-hidden />} onSelect={pair}>
          Weiteres Gerät koppeln
        </MenuItem>
        <MenuItem icon={<PencilIcon aria-hidden />} onSelect={() => setDialog({ kind: 'rename' })}>
          Umbenennen
        </MenuItem>
        <MenuSeparator />
        <MenuItem
          icon={<Trash2Icon aria-hidden />}
          destructive
          onSelect={() => setDialog({ kind: 'remove' })}
        >
          Entfernen…
        </MenuItem>
      </DropdownMenu>
      {dialog?.kind === 'pair' && (
        <CodeDialog title={`Weiteres Gerät für ${label}`} onClose={close}>
          <PersonCodePanel userId={user.id} firstCode={dialog.code} />
          <div className="mt-3">
            <HintLine icon={<EyeIcon aria-hidden />}>
              Wer diesen Code eingibt, sieht alle bisherigen Chats von {label}. Ist es jemand anderes, nimm
              „Mensch einladen“.
            </HintLine>
          </div>
        </CodeDialog>
      )}
      {dialog?.kind === 'rename' && <RenamePersonDialog user={user} actions={actions} onClose={close} />}
      <AlertDialog
        open={dialog?.kind === 'remove'}
        onOpenChange={(open) => open || close()}
        title={`${label} entfernen?`}
        text="Seine Geräte werden abgemeldet. Haben Agenten auf seinem Laptop gearbeitet, löscht der die Kopien eurer Projektordner erst, wenn dort die Norvd-App wieder läuft. Seine eigenen Chats, die Artefakte daraus und was sich Norvd nur für ihn gemerkt hat, sieht niemand mehr. Nur seine Live-Seiten in Projekten gehören danach dir, mit allen Einträgen. Die Dateien aus seinen Chats, seine Web-Logins und Verbindungen werden gelöscht. Das geht nicht rückgängig. Private Agenten kommen mit ihrer Arbeit, ihrem Gedächtnis und den Dateien aus ihren Chats ins Archiv, und Runden mit anderen laufen ohne ihn weiter."
        confirmLabel="Entfernen"
        destructive
        onConfirm={() =>
          void actions.run('remove', async () => {
            // The toast comes after the awaited request, so a failed removal is never reported as
            // done.
            await api.removeUser(user.id);
            toast.success(`${label} entfernt`);
          })
        }
      >
        <WhatEnds
          load={() => api.userLosses(user.id)}
          aboutPages="Live-Seiten, die enden, kann danach niemand mehr öffnen."
        />
      </AlertDialog>
    </>
  );
}

/**
 * Asks for a new name and sends it. It uses the menu's `actions`, so `isBusy` reflects the same
 * object through which the pairing and removal requests run.
 */
function RenamePersonDialog({
  user,
  actions,
  onClose,
}: {
  user: User;
  actions: Actions;
  onClose: () => void;
}) {
  // Closes at once when the name is unchanged, without a request or a toast. Otherwise it closes
  // only when `run` reports success, so after a failure the dialog stays open for another try.
  async function rename(name: string): Promise<void> {
    if (name === user.name) return onClose();
    const done = await actions.run('rename', async () => {
      const renamed = await api.renameUser(user.id, name);
      // Names what the server stored, which may differ from the typed text, and falls back to the
      // typed name if the answer has none.
      toast.success(`Heißt jetzt ${renamed.name ?? name}`);
    });
    if (done) onClose();
  }
  return (
    <NameDialog
      title="Umbenennen"
      description="So sprechen die Agenten diesen Menschen in seinen Chats an. Kommt jemand Neues, lade ihn ein, statt umzubenennen: Sonst sieht er alle bisherigen Chats, und frühere Änderungen stehen unter seinem Namen."
      initialName={user.name ?? ''}
      submitLabel="Speichern"
      isBusy={actions.isBusy}
      onSubmit={(name) => void rename(name)}
      onClose={onClose}
    />
  );
}
