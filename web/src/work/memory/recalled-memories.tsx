/*
 * Shows how many memories an answer used and lists them when the line is clicked. The list starts
 * folded, and its entries are rendered only while it is open. The open state is local to the
 * component, so it is lost when the component unmounts.
 */
import type { RecalledMemory } from '@norv/shared/records/memory';
import { useState } from 'react';
import { cx } from '../../ui/cx.ts';
import { BrainIcon, ChevronRightIcon } from '../../ui/icons.ts';
import { isSafeLink } from '../../widgets/links.ts';
import { MemorySourceIcon } from '../../widgets/records/memory.tsx';

/** The memories that were used for an answer, folded into one line. */
export function RecalledMemories({ list }: { list: readonly RecalledMemory[] }) {
  // Kept apart from `list`, so a changed list leaves the fold as it is.
  const [isOpen, setIsOpen] = useState(false);
  // One entry reads "1 Erinnerung genutzt", three read "3 Erinnerungen genutzt". The button's
  // `after:` layer reaches beyond its box above and below to enlarge the area that can be clicked,
  // and it needs `relative` for that. A heading is always shown, but its link only if `isSafeLink`
  // accepts it.
  return (
    <div className="text-label text-text-3">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="relative -ml-1 flex min-h-6 items-center gap-1.5 rounded-small px-1 text-left after:absolute after:-inset-y-1.5 after:inset-x-0 hover:text-text"
      >
        <BrainIcon aria-hidden className="size-3.5" />
        {list.length === 1 ? '1 Erinnerung genutzt' : `${list.length} Erinnerungen genutzt`}
        <ChevronRightIcon aria-hidden className={cx('size-3 transition-transform', isOpen && 'rotate-90')} />
      </button>
      {isOpen && (
        <ul className="mt-1 grid gap-2 border-l border-line-strong pl-3">
          {list.map(({ chunkId, sourceType, text, heading, link }) => (
            <li key={chunkId} className="flex gap-2">
              <span className="mt-px flex-none">
                <MemorySourceIcon type={sourceType} />
              </span>
              <div className="min-w-0">
                <p className="line-clamp-2 break-words text-text-2">{text}</p>
                <p className="break-words">
                  {heading}
                  {isSafeLink(link) && (
                    <>
                      {' · '}
                      <a href={link} className="underline underline-offset-2 hover:text-text">
                        öffnen
                      </a>
                    </>
                  )}
                </p>
              </div>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
