import { IconButton } from '../../../ui/button.tsx';
import { CheckIcon, CopyIcon } from '../../../ui/icons.ts';
import { useCopy } from '../../../widgets/copy.ts';

export interface CopySecretButtonProps {
  /** The full address including its key. */
  url: string;
  label: string;
  tooltip: string;
}

/** Copies a secret address, which is only shown masked. */
export function CopySecretButton({ url, label, tooltip }: CopySecretButtonProps) {
  const { copied, copy } = useCopy();
  return (
    <IconButton size="xs" label={label} tooltip={tooltip} onClick={() => void copy(url)}>
      {copied ? <CheckIcon aria-label="kopiert" /> : <CopyIcon aria-hidden />}
    </IconButton>
  );
}
