import type { Chat } from '@norv/shared/records/chat';
import type { MissionView } from '@norv/shared/records/mission';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { chatTopic } from '../../client/rules/chats.ts';
import { isMissionOpen } from '../../client/rules/decisions.ts';
import { useTasksView } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { endingPromisesText, FILES_STAY, livePagesText } from '../list/what-ends.ts';

interface DialogProps {
  chat: Chat;
  open: boolean;
  setOpen: (open: boolean) => void;
}

/** Renames a conversation with the CEO. */
export function RenameDialog({ chat, open, setOpen }: DialogProps) {
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState('');
  const [wasOpen, setWasOpen] = useState(false);
  if (open !== wasOpen) {
    setWasOpen(open);
    if (open) setText(chat.topic ?? '');
  }
  const topic = text.trim();

  function save(): void {
    if (!topic) return;
    setOpen(false);
    api.updateCeoChat(chat.id, { topic }).catch(toastError);
  }

  return (
    <Dialog
      open={open}
      onOpenChange={setOpen}
      size="sm"
      title="Gespräch umbenennen"
      description="Ein eigener Name bleibt — der CEO benennt es danach nicht mehr selbst um."
      initialFocus={field}
      footer={
        <>
          <Button onClick={() => setOpen(false)}>Abbrechen</Button>
          <Button variant="primary" type="submit" form={`rename-${chat.id}`} disabled={!topic}>
            Speichern
          </Button>
        </>
      }
    >
      <form
        id={`rename-${chat.id}`}
        onSubmit={(event) => {
          event.preventDefault();
          save();
        }}
      >
        <Input
          ref={field}
          aria-label="Name des Gesprächs"
          maxLength={80}
          placeholder={chatTopic(chat)}
          value={text}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => setText(event.target.value)}
        />
      </form>
    </Dialog>
  );
}

export function DeleteDialog({ chat, open, setOpen }: DialogProps) {
  const tasksView = useTasksView();
  const tasks = useAppStore<readonly Task[]>(({ app }) => app?.tasks ?? emptyList);
  const liveArtifacts = useAppStore((state) => state.liveArtifacts);
  const topic = chatTopic(chat);
  const missions = useLoaded(open ? chat.id : null, api.missions);
  const losses = useLoaded(open ? `losses ${chat.id}` : null, () => api.chatLosses(chat.id));
  const ended =
    missions.data?.filter((mission) => mission.chatId === chat.id && isMissionOpen(mission)) ?? [];

  // Nothing to close here: the daemon's event about the deletion closes the conversation in every window.
  async function remove(): Promise<void> {
    try {
      await api.deleteChat(chat.id);
      toast.success(`Gespräch „${topic}“ gelöscht`);
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <AlertDialog
      open={open}
      onOpenChange={setOpen}
      title={`Gespräch „${topic}“ löschen?`}
      text={
        open &&
        deletionText(chat, tasks, ended, tasksView, [
          endingPromisesText(losses.data),
          livePagesText(chat, liveArtifacts),
        ])
      }
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void remove()}
    />
  );
}

/** The confirmation text: what is deleted with the conversation and what is kept. */
function deletionText(
  chat: Chat,
  tasks: readonly Task[],
  missions: readonly MissionView[],
  tasksView: boolean,
  elsewhere: readonly string[],
): string {
  const open = tasks.filter((task) => task.chatId === chat.id && isUnfinished(task)).length;
  const one = tasksView ? 'Ein eigener Auftrag' : 'Eine eigene Hintergrundarbeit';
  const others = missions.length > 0 ? ' sonst' : '';
  const more = `${open} eigene ${tasksView ? 'Aufträge' : 'Hintergrundarbeiten'}`;
  return [
    'Der Verlauf verschwindet. Was der CEO dabei ins gemeinsame Gedächtnis gelegt hat, bleibt.',
    FILES_STAY,
    open > 0 &&
      `${open === 1 ? one : more} aus diesem Gespräch ${open === 1 ? 'wird' : 'werden'} abgebrochen.`,
    ...missions.map(
      ({ goal }) => `Das Vorhaben „${goal}“ endet, und was dafür gerade läuft, wird abgebrochen.`,
    ),
    tasksView
      ? `Aufträge, die der CEO${others} an Agenten vergeben hat, laufen dort weiter — nur ihre Rückmeldung in dieses Gespräch entfällt.`
      : `Was der CEO${others} an Agenten gegeben hat, läuft dort weiter — nur die Rückmeldung in dieses Gespräch entfällt.`,
    ...elsewhere,
    chat.purpose === 'weekly'
      ? 'Der nächste Wochencheck legt das Gespräch neu an.'
      : !chat.archived && 'Lieber aufheben? Archivieren geht auch.',
  ]
    .filter(Boolean)
    .join(' ');
}
