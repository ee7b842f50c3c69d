import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { type ReactElement, type ReactNode, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { chatUserId, isDirectMessage } from '../../client/chats.ts';
import { navigate } from '../../client/router.ts';
import { useMyUserId, useTasksView } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AlertDialog } from '../../ui/alert-dialog.tsx';
import { LogOutIcon, MessageSquarePlusIcon, Trash2Icon } from '../../ui/icons.ts';
import { DropdownMenu, MenuItem, MenuSeparator } from '../../ui/menu.tsx';
import { toast } from '../../ui/toast.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { startProjectChat } from './start-project-chat.ts';

export interface ChatMenuProps {
  chat: Chat;
  agent?: Agent | undefined;
  trigger: ReactElement;
  /** Entries of the place where it stands, before its own. */
  children?: ReactNode;
}

/** What can be done with a chat as a whole. A conversation between two people has no such menu. */
export function ChatMenu({ chat, agent, trigger, children }: ChatMenuProps) {
  const [asking, setAsking] = useState(false);
  const isOwner = chatUserId(chat) === useMyUserId();
  if (isDirectMessage(chat)) return null;

  const { projectId } = chat;
  const name = agent?.name ?? chat.title;
  const leaves = chat.type === 'group' && !isOwner;
  return (
    <>
      <DropdownMenu trigger={trigger} align="end">
        {children}
        {projectId && agent && (
          <>
            <MenuItem
              icon={<MessageSquarePlusIcon aria-hidden />}
              onSelect={() => void startProjectChat(projectId, agent.id)}
            >
              Neuer Chat mit {name}
            </MenuItem>
            <MenuSeparator />
          </>
        )}
        <MenuItem
          destructive
          icon={leaves ? <LogOutIcon aria-hidden /> : <Trash2Icon aria-hidden />}
          onSelect={() => setAsking(true)}
        >
          {leaves ? 'Runde verlassen…' : 'Chat löschen…'}
        </MenuItem>
      </DropdownMenu>
      {leaves ? (
        <LeaveDialog chat={chat} open={asking} setOpen={setAsking} />
      ) : (
        <DeleteDialog chat={chat} name={name} open={asking} setOpen={setAsking} />
      )}
    </>
  );
}

interface DialogProps {
  chat: Chat;
  open: boolean;
  setOpen: (open: boolean) => void;
}

function DeleteDialog({ chat, name, open, setOpen }: DialogProps & { name: string }) {
  const tasksView = useTasksView();
  const tasks = useAppStore<readonly Task[]>(({ app }) => app?.tasks ?? emptyList);

  // Whoever has the chat open is led away by the event.
  async function remove(): Promise<void> {
    try {
      await api.deleteChat(chat.id);
      const renewed = !chat.projectId && chat.type !== 'group';
      toast.success(renewed ? `Chat gelöscht — ${name} fängt frisch an` : 'Chat gelöscht');
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <AlertDialog
      open={open}
      onOpenChange={setOpen}
      title={`Chat ${chat.topic ? `„${chat.topic}“` : `mit ${name}`} löschen?`}
      text={open && deletionText(chat, name, tasks, tasksView)}
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void remove()}
    />
  );
}

/** What goes with a chat, and what stays. */
export function deletionText(chat: Chat, name: string, tasks: readonly Task[], tasksView: boolean): string {
  const open = tasks.filter((task) => task.chatId === chat.id && isUnfinished(task)).length;
  const one = tasksView ? 'Ein laufender Auftrag' : 'Eine laufende Hintergrundarbeit';
  const more = `${open} laufende ${tasksView ? 'Aufträge' : 'Hintergrundarbeiten'}`;
  return [
    whatStays(chat, name),
    open > 0 && `${open === 1 ? one : more} aus diesem Chat ${open === 1 ? 'wird' : 'werden'} abgebrochen.`,
    'Routinen und Zusagen aus diesem Chat enden.',
  ]
    .filter(Boolean)
    .join(' ');
}

function whatStays({ projectId, type }: Chat, name: string): string {
  if (projectId) {
    return 'Der Verlauf verschwindet aus dem Projekt. Dateien, Briefing und Gedächtnis des Projekts bleiben.';
  }
  // Nothing takes the place of a round.
  if (type === 'group') {
    return 'Die Runde verschwindet bei allen, die dabei sind. Gedächtnis und Einstellungen der Agenten bleiben.';
  }
  return `Der Verlauf verschwindet aus der Liste, ${name} startet mit einem frischen Chat und neuer Session. Gedächtnis und Einstellungen bleiben.`;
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
    />
  );
}
