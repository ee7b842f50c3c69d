/*
 * Renders suggested messages as a labelled group, either as cards that show the whole text or as
 * small chips that show the label and keep the whole text in the title. Both styles pass the text,
 * not the label, to `onPick`, so the caller gets the same value in either case.
 */
import type { SuggestionChip } from '../../client/rules/suggestions.ts';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';

export interface SuggestionsProps {
  /**
   * The text also serves as the React key, so two entries of one list need different texts.
   */
  list: readonly SuggestionChip[];
  style: 'chips' | 'cards';
  onPick: (text: string) => void;
  className?: string;
}

/** Suggested first messages, which a click sends. */
export function Suggestions({ list, style, onPick, className }: SuggestionsProps) {
  // Without this, an empty group would still be announced by its label and take up the space that
  // `className` gives it.
  if (list.length === 0) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields
    <div
      role="group"
      aria-label="Vorschläge"
      className={cx(
        style === 'cards' ? 'grid grid-cols-1 gap-2 sm:grid-cols-3' : 'flex flex-wrap gap-2',
        className,
      )}
    >
      {list.map(({ label, text }) =>
        style === 'cards' ? (
          <button
            key={text}
            type="button"
            title={text}
            onClick={() => onPick(text)}
            className="rounded-card border border-line bg-raised px-4 py-3 text-left text-head text-pretty text-text-2 transition-colors hover:border-line-strong hover:text-text"
          >
            {text}
          </button>
        ) : (
          <Button
            key={text}
            size="sm"
            title={text}
            className="rounded-full font-normal text-text-2"
            onClick={() => onPick(text)}
          >
            <span className="truncate">{label}</span>
          </Button>
        ),
      )}
    </div>
  );
}
