/*
 * Puts a small button beside an answer and opens its figures in a popover. Whether it is open is
 * held here, and everything but the icon passes straight through to the figures.
 */
import { Suspense, useState } from 'react';
import { lazyView } from '../../shell/lazy-view.tsx';
import { IconButton } from '../../ui/controls/button.tsx';
import { EllipsisIcon, InfoIcon } from '../../ui/icons.ts';
import { LazyPopover } from '../../widgets/lazy-popover.tsx';
import type { AnswerFiguresProps } from './answer-figures.tsx';

/**
 * Loads the figures' code on demand. Until it has arrived, the Suspense boundary in the popover
 * shows nothing.
 */
const AnswerFigures = lazyView(async () => (await import('./answer-figures.tsx')).AnswerFigures);

export interface AnswerDetailsProps extends AnswerFiguresProps {
  /**
   * Changes only the picture on the button. Label, tooltip and content stay the same.
   */
  icon: 'info' | 'more';
}

/** A button that opens the details of an answer: its time, harness, costs and tokens. */
export function AnswerDetails({ icon, ...answer }: AnswerDetailsProps) {
  const [open, setOpen] = useState(false);
  return (
    <LazyPopover
      open={open}
      onOpenChange={setOpen}
      label="Details zu dieser Antwort"
      align="start"
      className="w-72 text-ui"
      trigger={
        <IconButton label="Details zu dieser Antwort" tooltip="Details" size="xs" className="text-text-3">
          {icon === 'info' ? <InfoIcon aria-hidden /> : <EllipsisIcon aria-hidden />}
        </IconButton>
      }
    >
      <Suspense>
        <AnswerFigures {...answer} />
      </Suspense>
    </LazyPopover>
  );
}
