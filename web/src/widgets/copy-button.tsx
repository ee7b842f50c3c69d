import { IconButton } from '../ui/button.tsx';
import { CheckIcon, CopyIcon } from '../ui/icons.ts';
import { useCopy } from './copy.ts';

/** Copies a text and shows a check mark for a moment. */
export function CopyButton({ text, className }: { text: string; className?: string }) {
  const { copied, copy } = useCopy();
  return (
    <IconButton size="sm" label="Kopieren" className={className} onClick={() => void copy(text)}>
      {copied ? <CheckIcon aria-hidden /> : <CopyIcon aria-hidden />}
    </IconButton>
  );
}
