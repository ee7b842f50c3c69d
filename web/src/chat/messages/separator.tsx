import { ClampedContent } from '../../cards/clamped-content.tsx';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';

/** A word in the middle of a line across the list: a day, or what has happened. */
export function Separator({ text }: { text: string }) {
  return (
    <div className="flex items-center gap-3 text-label text-text-3">
      <span aria-hidden className="h-px min-w-4 flex-1 bg-line" />
      <span className="text-center text-balance wrap-anywhere">{text}</span>
      <span aria-hidden className="h-px min-w-4 flex-1 bg-line" />
    </div>
  );
}

/** Where what the person hasn't seen yet begins. */
export function NewMarker() {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't hold its word
    <div
      role="separator"
      aria-label="Ab hier neu"
      className="flex items-center gap-2 text-label font-medium text-blocked"
    >
      <span aria-hidden className="h-px flex-1 bg-blocked-dot/50" />
      Neu
    </div>
  );
}

/** What the system itself tells: a word across the list, or a note when it takes several lines. */
export function SystemLine({ text }: { text: string }) {
  if (!text.includes('\n')) return <Separator text={text} />;
  return (
    <div className="mx-auto w-full max-w-xl rounded-card border border-dashed border-line-strong bg-raised px-4 py-3">
      <ClampedContent maxHeight="16rem" more="Weiterlesen">
        <MarkdownView text={text} className="text-ui text-text-2" />
      </ClampedContent>
    </div>
  );
}
