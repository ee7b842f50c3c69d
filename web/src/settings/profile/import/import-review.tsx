/*
 * Shows the second step of the import, a scrollable list in which each fact can be ticked and
 * marked "Immer". It has no state of its own: each change builds a new list and hands it to
 * `onChange`, and the parent passes it back as `proposals`.
 */
import { Checkbox } from '../../../ui/controls/checkbox.tsx';
import { cx } from '../../../ui/cx.ts';
import { type Proposal, takeAll } from './facts.ts';

export interface ImportReviewProps {
  proposals: readonly Proposal[];
  onChange: (proposals: readonly Proposal[]) => void;
}

/** The second step: selects the facts to keep, and those that every agent always knows. */
export function ImportReview({ proposals, onChange }: ImportReviewProps) {
  // Drives the "Alle" checkbox and the counter. Of 3 facts, 3 ticked gives checked, 1 gives the
  // mixed state and 0 gives unchecked.
  const taken = proposals.filter(({ isTaken }) => isTaken).length;
  // Finds a fact by its position, since two facts may have the same text. Unticking a single fact
  // leaves its `isAlways` in place and merely disables the button, so ticking it again restores
  // the mark. `takeAll` with `false` clears the marks instead.
  const change = (index: number, changes: Partial<Proposal>) =>
    onChange(proposals.map((proposal, at) => (at === index ? { ...proposal, ...changes } : proposal)));

  return (
    <div className="max-h-[50dvh] overflow-auto rounded-card border border-line bg-raised text-ui">
      <div className="sticky top-0 z-1 flex items-center gap-3 border-b border-line bg-raised px-3 py-2">
        <Checkbox
          label="Alle"
          checked={taken === proposals.length || (taken > 0 && 'indeterminate')}
          onChange={(isTaken) => onChange(takeAll(proposals, isTaken))}
        />
        <span className="text-text-3">
          {taken} von {proposals.length} angehakt
        </span>
      </div>
      <ul className="divide-y divide-line">
        {proposals.map(({ text, isTaken, isAlways }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes its order, and texts may repeat
          <li key={index} className="ui-row items-start gap-x-3 gap-y-1 px-3 py-2">
            <span className="ui-row-text flex items-start gap-3">
              <Checkbox
                label="Übernehmen"
                checked={isTaken}
                onChange={(next) => change(index, { isTaken: next })}
              />
              <span className={cx('min-w-0 wrap-anywhere', !isTaken && 'text-text-3')}>{text}</span>
            </span>
            <button
              type="button"
              aria-pressed={isAlways}
              disabled={!isTaken}
              title="Jeder Agent kennt es bei jeder Antwort"
              onClick={() => change(index, { isAlways: !isAlways })}
              className="ui-toggle h-7 flex-none text-label"
            >
              Immer
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}
