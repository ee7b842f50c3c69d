import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { theAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { navigate } from '../../client/router.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { WhatEnds } from '../../widgets/what-ends.tsx';
import { colleaguesText, workStays } from './what-stays.ts';

export interface EndChatDialogProps extends DialogProps {
  /** The name of the agent or round. */
  name: string;
  /** True for another person's round, which can only be left. */
  leaves: boolean;
}

/** Asks for confirmation before a chat is deleted or a round is left. */
export function EndChatDialog({ leaves, name, ...dialog }: EndChatDialogProps) {
  return leaves ? <LeaveDialog {...dialog} /> : <DeleteDialog {...dialog} name={name} />;
}

interface DialogProps {
  chat: Chat;
  open: boolean;
  setOpen: (open: boolean) => void;
}

function DeleteDialog({ chat, name, open, setOpen }: DialogProps & { name: string }) {
  const tasks = useAppStore<readonly Task[]>(({ app }) => app?.tasks ?? emptyList);

  // Nothing to close here: the daemon's event about the deletion leaves the chat in every window.
  async function remove(): Promise<void> {
    try {
      await api.deleteChat(chat.id);
      const renewed = !chat.projectId && chat.type !== 'group';
      toast.success(renewed ? `Chat gelöscht — ${theAgent(name)} fängt frisch an` : 'Chat gelöscht');
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <AlertDialog
      open={open}
      onOpenChange={setOpen}
      title={`${whichChat(chat, name)} löschen?`}
      text={[whatStays(chat, name), workStays(chat), colleaguesText(chat, tasks)].filter(Boolean).join(' ')}
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void remove()}
    >
      <WhatEnds load={() => api.chatLosses(chat.id)} />
    </AlertDialog>
  );
}

/** Names the chat as the list does. There, a round never shows the topic that its first message gave it. */
function whichChat({ type, title, topic }: Chat, name: string): string {
  if (type === 'group') return `Runde „${title}“`;
  return topic ? `Chat „${topic}“` : `Chat mit ${theAgent(name, 'dative')}`;
}

function whatStays({ projectId, type }: Chat, name: string): string {
  if (projectId) {
    return 'Der Verlauf verschwindet aus dem Projekt und aus der Suche. Dateien, Briefing und Gedächtnis des Projekts bleiben.';
  }
  // Unlike a direct chat, a deleted round is not replaced by an empty one.
  if (type === 'group') {
    return 'Die Runde verschwindet bei allen, die dabei sind, auch aus der Suche. Gemerkte Fakten und die Einstellungen der Agenten bleiben.';
  }
  return `Der Verlauf verschwindet aus der Liste und aus der Suche, ${theAgent(name)} startet mit einem frischen Chat und neuer Session. Gemerkte Fakten und Einstellungen bleiben.`;
}

function LeaveDialog({ chat, open, setOpen }: DialogProps) {
  const myId = useMyUserId();

  async function leave(): Promise<void> {
    try {
      await api.removeGroupPerson(chat.id, myId);
      navigate({ section: 'chats' });
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <AlertDialog
      open={open}
      onOpenChange={setOpen}
      title={`Runde „${chat.title}“ verlassen?`}
      text="Du siehst die Runde danach nicht mehr. Zurück kommst du nur, wenn sie dich wieder dazuholt, wer sie angelegt hat."
      confirmLabel="Verlassen"
      destructive
      onConfirm={() => void leave()}
    >
      <WhatEnds load={() => api.groupPersonLosses(chat.id, myId)} />
    </AlertDialog>
  );
}
