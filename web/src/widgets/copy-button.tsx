import { IconButton } from '../ui/controls/button.tsx';
import { CheckIcon, CopyIcon } from '../ui/icons.ts';
import { useCopy } from './copy.ts';

export interface CopyButtonProps {
  /** The button is disabled without a text. */
  text: string | undefined;
  label?: string;
  /** A shorter text than the label. */
  tooltip?: string;
  size?: 'xs' | 'sm';
  className?: string;
}

/** Copies a text, shows a check mark for a moment and tells screen readers. */
export function CopyButton({ text, label = 'Kopieren', tooltip, size = 'sm', className }: CopyButtonProps) {
  const { copied, copy } = useCopy();
  return (
    <>
      <IconButton
        size={size}
        label={label}
        {...(tooltip && { tooltip })}
        className={className}
        disabled={!text}
        onClick={() => text && void copy(text)}
      >
        {copied ? <CheckIcon aria-label="kopiert" /> : <CopyIcon aria-hidden />}
      </IconButton>
      <span role="status" className="sr-only">
        {copied && 'Kopiert'}
      </span>
    </>
  );
}
