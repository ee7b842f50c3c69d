import { useComposerDraft } from '../../client/draft.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';

/** Takes the composer's place when the other person has left the team. Text that was not sent can still be copied. */
export function NoReader({ chatId }: { chatId: string }) {
  const [unsent] = useComposerDraft(chatId);
  return (
    <div
      ref={focusableWhileScrolling}
      className="max-h-60 flex-none overflow-auto p-4 text-center text-ui text-text-3"
    >
      <p>Hier liest niemand mehr mit.</p>
      {unsent && <p className="mt-2 whitespace-pre-wrap wrap-anywhere">Nicht gesendet: {unsent}</p>}
    </div>
  );
}
