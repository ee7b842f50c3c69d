import { Button } from '../../ui/controls/button.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { ArrowUpIcon, SquareIcon } from '../../ui/icons.ts';
import { Tooltip } from '../../ui/layers/tooltip.tsx';

const ROUND = 'ui-icon-button rounded-full';

export interface SendButtonProps {
  enabled: boolean;
  /** Sending takes noticeably long. */
  slow: boolean;
  hint: string;
  onSend: () => void;
}

export function SendButton({ enabled, slow, hint, onSend }: SendButtonProps) {
  return (
    <Tooltip text={hint}>
      {/* A disabled button cannot be focused, so this element carries the hint for keyboard and screen reader. */}
      <span
        {...(!enabled && { role: 'note', tabIndex: 0, 'aria-label': `Senden — ${hint}` })}
        className="flex rounded-full"
      >
        <Button variant="primary" aria-label="Senden" disabled={!enabled} className={ROUND} onClick={onSend}>
          {slow ? <Spinner /> : <ArrowUpIcon aria-hidden />}
        </Button>
      </span>
    </Tooltip>
  );
}

/** Replaces the send button while an answer is being written and there is nothing to send. */
export function StopButton({ busy, onStop }: { busy: boolean; onStop: () => void }) {
  return (
    <Tooltip text="Stoppen">
      <Button variant="primary" aria-label="Stoppen" busy={busy} className={ROUND} onClick={onStop}>
        <SquareIcon aria-hidden className="size-3 fill-current" />
      </Button>
    </Tooltip>
  );
}
