/*
 * Lists what came into the chat during a call, one line per card, by looking up the message ids in
 * the store and letting `callEntry` word each one. Clicking a line leads to the message.
 */
import { byId } from '../../client/lookup.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { showMessage } from '../../widgets/show-message.ts';
import { callEntry } from './call-texts.ts';

export interface CallDuringListProps {
  chatId: string;
  messageIds: readonly string[];
}

/** The cards that arrived in the chat during a call, each with a link to it. */
export function CallDuringList({ chatId, messageIds }: CallDuringListProps) {
  const messages = useAppStore((state) => state.messages[chatId]);
  // A `[]` written here would be a new array each time the selector runs; the shared empty list
  // keeps its identity.
  const tasks = useAppStore(({ app }) => app?.tasks ?? emptyList);
  const wording = useTasksWording();
  // Ids whose message is not found, or whose message has no card, drop out; the rest keep the
  // order of `messageIds`.
  const entries = messageIds.flatMap((id) => {
    const message = byId(messages, id);
    const entry = message && callEntry(message, tasks, wording);
    return entry ? [{ id, ...entry }] : [];
  });
  // Tests the entries and not the ids, so the heading does not stand above an empty list.
  if (entries.length === 0) return null;
  return (
    <section className="border-t border-line px-3.5 py-2.5">
      <h4 className="text-label text-text-3">Während des Anrufs</h4>
      <ul>
        {entries.map(({ id, text, state }) => (
          <li key={id} className="flex items-baseline gap-3">
            <button
              type="button"
              title={text}
              onClick={() => showMessage({ id, chatId })}
              className="min-w-0 flex-1 truncate rounded-small py-1 text-left hover:underline"
            >
              {text}
            </button>
            {state && <span className="flex-none text-label text-text-3">{state}</span>}
          </li>
        ))}
      </ul>
    </section>
  );
}
