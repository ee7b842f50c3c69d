/*
 * Renders the input for sending a message to one task. The text lives in a composer draft rather
 * than in local state, and the draft's key also selects the note above the field. Both the Enter
 * key and the button end in send(), which empties the draft and hands the trimmed text to the API.
 */
import { MESSAGE_MAX } from '@norv/shared/limits';
import type { Task } from '@norv/shared/records/task';
import { WishNote } from '../../cards/wish-note.tsx';
import { api } from '../../client/api/index.ts';
import { useComposerDraft } from '../../client/draft.ts';
import { insteadPlaceholder } from '../../client/rules/decisions.ts';
import { useAppStore } from '../../client/store.ts';
import { taskMessageKey } from '../../client/wishes/index.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { Textarea } from '../../ui/controls/field.tsx';
import { SendIcon } from '../../ui/icons.ts';
import { isEnter } from '../../ui/keys.ts';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';

export interface TaskFollowUpProps {
  task: Task;
  agentName: string | undefined;
}

/** A text field for messages to a task: a hint, an answer to an open card, or a follow-up to the result. */
export function TaskFollowUp({ task, agentName }: TaskFollowUpProps) {
  const draftKey = taskMessageKey(task.id);
  const [text, setText] = useComposerDraft(draftKey);
  const wording = useTasksWording();
  // A value found here takes precedence over both texts that depend on the status. Without one, a
  // task with status 'done' and no agent name gives "Nachschärfen? Der Agent arbeitet weiter …".
  const instead = useAppStore(({ needsYou }) => insteadPlaceholder(needsYou, task.id));
  const placeholder =
    instead ??
    (task.status === 'done'
      ? `Nachschärfen? ${agentName ?? 'Der Agent'} arbeitet weiter …`
      : `Hinweis an ${agentName ?? 'den Agenten'} zu ${wording('diesem Auftrag', 'dieser Hintergrundarbeit')} …`);

  function send(): void {
    const message = text.trim();
    // The Enter key reaches this function even while the button is disabled, so text of spaces
    // alone has to be stopped here too.
    if (!message) return;
    // Clears the field without waiting for the request. The request isn't affected, because
    // message already holds the trimmed copy.
    setText('');
    // The note above the field says why a message has failed.
    api.taskMessage(task.id, message).catch(() => {});
  }

  return (
    <div className="mx-auto w-full max-w-3xl flex-none px-4 pb-3 md:pb-4">
      <WishNote about={draftKey} className="mb-2 px-1" />
      <div className="flex items-end rounded-[1.25rem] border border-line-strong bg-raised shadow-raised transition-colors focus-within:border-text-3/60">
        <Textarea
          data-draft
          rows={1}
          maxRows={10}
          maxLength={MESSAGE_MAX}
          aria-label={placeholder}
          placeholder={placeholder}
          enterKeyHint="send"
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            if (!isEnter(event) || event.shiftKey) return;
            // Without this, the browser would also insert a line break into the field that send()
            // has just emptied. Shift+Enter returns earlier and keeps that default.
            event.preventDefault();
            send();
          }}
          className="min-h-11 flex-1 border-0 bg-transparent px-4 py-2.5 text-read placeholder:truncate focus:shadow-none pointer-coarse:text-[1rem]/6"
        />
        <IconButton
          label="Senden"
          side="top"
          variant="primary"
          disabled={!text.trim()}
          onClick={send}
          className="m-1.5 rounded-full"
        >
          <SendIcon aria-hidden />
        </IconButton>
      </div>
    </div>
  );
}
