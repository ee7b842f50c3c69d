import { ClampedContent } from '../../cards/clamped-content.tsx';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';

/** A horizontal line with a text in its middle, such as a day or an event. */
export function Separator({ text }: { text: string }) {
  return (
    <div className="flex items-center gap-3 text-label text-text-3">
      <span aria-hidden className="h-px min-w-4 flex-1 bg-line" />
      <span className="text-center text-balance wrap-anywhere">{text}</span>
      <span aria-hidden className="h-px min-w-4 flex-1 bg-line" />
    </div>
  );
}

/** The "Neu" marker before the first unread message. */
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

/** A message of the system: a separator line, or a note when the text has several lines. */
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
