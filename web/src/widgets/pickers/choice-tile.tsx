/*
 * Renders one option of a small set as a full-width button. The tile keeps no state of its own: a
 * click only calls `onClick`, and both the look and `aria-pressed` follow `isActive`, so the
 * parent has to pass a new value before the tile changes.
 */
import type { ReactNode } from 'react';
import { cx } from '../../ui/cx.ts';

export interface ChoiceTileProps {
  isActive: boolean;
  disabled?: boolean;
  /**
   * Also runs for a click on the tile that is already active, so choosing the same option twice
   * must be harmless.
   */
  onClick: () => void;
  /**
   * Gets its size in the title row only as a direct child with the class `lucide`.
   */
  icon: ReactNode;
  title: ReactNode;
  /** The consequence of this choice, in one sentence. */
  children: ReactNode;
}

/** A tile for one of a few options. */
export function ChoiceTile({ isActive, disabled, onClick, icon, title, children }: ChoiceTileProps) {
  return (
    <button
      type="button"
      aria-pressed={isActive}
      disabled={disabled}
      onClick={onClick}
      className={cx(
        'flex w-full items-start gap-2.5 rounded-card border px-3 py-2.5 text-left transition-colors disabled:cursor-not-allowed disabled:opacity-45',
        isActive
          ? 'border-strong bg-raised'
          : 'border-dashed border-line-strong enabled:hover:border-text-3 enabled:hover:bg-quiet',
      )}
    >
      <span
        aria-hidden
        className={cx(
          'mt-px grid size-4 flex-none place-items-center rounded-full border-[1.5px]',
          isActive ? 'border-strong' : 'border-text-3',
        )}
      >
        {isActive && <span className="size-2 rounded-full bg-strong" />}
      </span>
      <span className="grid min-w-0 gap-0.5">
        <span className="flex items-center gap-1.5 text-ui font-medium [&>.lucide]:size-3.5">
          {icon}
          <span className="truncate">{title}</span>
        </span>
        <span className="min-w-0 text-label text-pretty text-text-3">{children}</span>
      </span>
    </button>
  );
}
