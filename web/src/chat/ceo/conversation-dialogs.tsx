/*
 * Provides the dialogs for renaming and deleting a conversation, both opened and closed by the
 * parent through open and setOpen. Renaming closes its dialog first and then sends the request, so
 * a failure shows up only as a toast. Deleting asks for confirmation, with a text put together
 * from the chat's state and a part that is loaded through the API. Neither dialog changes the chat
 * object itself.
 */
import type { Chat } from '@norv/shared/records/chat';
import { useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { chatTopic } from '../../client/rules/chats.ts';
import { useTasksView } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { WhatEnds } from '../../widgets/what-ends.tsx';
import { workStays } from '../list/what-stays.ts';

interface DialogProps {
  chat: Chat;
  open: boolean;
  setOpen: (open: boolean) => void;
}

/** Renames a conversation with the CEO. */
export function RenameDialog({ chat, open, setOpen }: DialogProps) {
  // Shared by the dialog, which focuses the field on opening, and the input, whose onFocus then
  // selects the old name so that typing replaces it.
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState('');
  const [wasOpen, setWasOpen] = useState(false);
  // Compares with the previous render to notice the moment of opening. Setting state during render
  // makes React render again before anything is painted, so text left over from a cancelled edit
  // does not appear.
  if (open !== wasOpen) {
    setWasOpen(open);
    // Filled only on opening, so a topic that changes meanwhile does not overwrite what is being
    // typed. Without a topic the field is empty and the placeholder shows the derived one.
    if (open) setText(chat.topic ?? '');
  }
  const topic = text.trim();

  function save(): void {
    // Same condition as for the disabled button, so a name made only of spaces is not sent however
    // the form is submitted.
    if (!topic) return;
    setOpen(false);
    api.updateCeoChat(chat.id, { topic }).catch(toastError);
  }

  // The submit button stands in the footer, outside the form, and is tied to it by the form id.
  // The chat id keeps that id distinct between conversations.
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
          // Without this the browser would submit the form itself and reload the page.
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
  const topic = chatTopic(chat);

  // Nothing to close here: the daemon's event about the deletion closes the conversation in every window.
  async function remove(): Promise<void> {
    try {
      await api.deleteChat(chat.id);
      toast.success(`Gespräch „${topic}“ gelöscht`);
    } catch (error) {
      toastError(error);
    }
  }

  // remove handles its own errors, so its promise can be ignored here.
  return (
    <AlertDialog
      open={open}
      onOpenChange={setOpen}
      title={`Gespräch „${topic}“ löschen?`}
      text={whatStays(chat, tasksView)}
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void remove()}
    >
      <WhatEnds load={() => api.chatLosses(chat.id)} />
    </AlertDialog>
  );
}

/**
 * Joins the sentences that apply; filter drops the false that an archived chat yields in the last
 * place. A weekly conversation gets the note about the next check instead, archived or not.
 */
function whatStays(chat: Chat, tasksView: boolean): string {
  return [
    'Der Verlauf verschwindet, auch aus der Suche. Gemerkte Fakten bleiben.',
    workStays(chat),
    tasksView
      ? 'Aufträge, die der CEO sonst an Agenten vergeben hat, laufen dort weiter — nur ihre Rückmeldung in dieses Gespräch entfällt.'
      : 'Was der CEO sonst an Agenten gegeben hat, läuft dort weiter — nur die Rückmeldung in dieses Gespräch entfällt.',
    chat.purpose === 'weekly'
      ? 'Der nächste Wochencheck legt das Gespräch neu an.'
      : !chat.archived && 'Lieber aufheben? Archivieren geht auch.',
  ]
    .filter(Boolean)
    .join(' ');
}
