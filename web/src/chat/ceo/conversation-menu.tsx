/*
 * Shows a dropdown menu for one conversation and keeps its two dialogs beside it. Pinning and
 * archiving send their request at once through update, while renaming and deleting only set a flag
 * that opens the dialog. The dialogs are siblings of the menu, so they do not depend on its
 * content staying open. Labels and icons follow the chat prop, so they change when the parent
 * passes an updated chat.
 */
import type { Chat } from '@norv/shared/records/chat';
import { type ReactElement, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OpenedOnce } from '../../shell/opened-once.tsx';
import {
  ArchiveIcon,
  ArchiveRestoreIcon,
  PencilIcon,
  PinIcon,
  PinOffIcon,
  Trash2Icon,
} from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { toastError } from '../../widgets/toast-error.ts';

/**
 * The import stands inside a function, so it runs only when called. Both views name the same
 * module, which is loaded once.
 */
const RenameDialog = lazyView(async () => (await import('./conversation-dialogs.tsx')).RenameDialog);
const DeleteDialog = lazyView(async () => (await import('./conversation-dialogs.tsx')).DeleteDialog);

export interface ConversationMenuProps {
  /** A conversation with the CEO. */
  chat: Chat;
  trigger: ReactElement;
  align?: 'start' | 'center' | 'end';
}

/** Rename, pin, archive and delete a conversation with the CEO. */
export function ConversationMenu({ chat, trigger, align = 'end' }: ConversationMenuProps) {
  // The dialog gets the setter too, so it can close itself through the same flag that the menu
  // item sets.
  const [renaming, setRenaming] = useState(false);
  const [deleting, setDeleting] = useState(false);

  // Sends only the field that changes. The success text is chosen at the click, from the state
  // before the change: an unpinned chat sends pinned as true and reports 'Angeheftet'. Errors end
  // in a toast, so callers need not wait for the promise.
  async function update(changes: { pinned?: boolean; archived?: boolean }, done: string): Promise<void> {
    try {
      await api.updateCeoChat(chat.id, changes);
      toast.success(done);
    } catch (error) {
      toastError(error);
    }
  }

  // A weekly conversation has no archive item, in keeping with the delete dialog, which does not
  // suggest archiving for it either.
  return (
    <>
      <DropdownMenu trigger={trigger} align={align}>
        <MenuHeading>Gespräch</MenuHeading>
        <MenuItem icon={<PencilIcon aria-hidden />} onSelect={() => setRenaming(true)}>
          Umbenennen
        </MenuItem>
        <MenuItem
          icon={chat.pinned ? <PinOffIcon aria-hidden /> : <PinIcon aria-hidden />}
          onSelect={() => void update({ pinned: !chat.pinned }, chat.pinned ? 'Gelöst' : 'Angeheftet')}
        >
          {chat.pinned ? 'Lösen' : 'Anheften'}
        </MenuItem>
        {chat.purpose !== 'weekly' && (
          <MenuItem
            icon={chat.archived ? <ArchiveRestoreIcon aria-hidden /> : <ArchiveIcon aria-hidden />}
            onSelect={() =>
              void update(
                { archived: !chat.archived },
                chat.archived ? 'Wiederhergestellt' : 'Archiviert — unter „Alle Gespräche“ wiederherstellbar',
              )
            }
          >
            {chat.archived ? 'Wiederherstellen' : 'Archivieren'}
          </MenuItem>
        )}
        <MenuSeparator />
        <MenuItem destructive icon={<Trash2Icon aria-hidden />} onSelect={() => setDeleting(true)}>
          Löschen…
        </MenuItem>
      </DropdownMenu>
      <OpenedOnce open={renaming}>
        <RenameDialog chat={chat} open={renaming} setOpen={setRenaming} />
      </OpenedOnce>
      <OpenedOnce open={deleting}>
        <DeleteDialog chat={chat} open={deleting} setOpen={setDeleting} />
      </OpenedOnce>
    </>
  );
}
