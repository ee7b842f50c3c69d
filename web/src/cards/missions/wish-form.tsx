import type { ReactNode } from 'react';
import { Button } from '../../ui/button.tsx';
import { Textarea } from '../../ui/field.tsx';
import type { Decision } from '../use-decision.ts';

export interface WishFormProps {
  placeholder: string;
  text: string;
  onText: (text: string) => void;
  decision: Decision;
  /** The label of the button that sends the text. */
  send: string;
  onSend: () => void;
  /** The cursor goes there at once. */
  autoFocus: boolean;
  /** Other buttons of the card. */
  children?: ReactNode;
}

/** In place of a card's actions: how something shall go on instead, in the person's own words. */
export function WishForm(props: WishFormProps) {
  const { placeholder, text, onText, decision, send, onSend, autoFocus, children } = props;
  const sending = decision.choice === 'change';
  return (
    <>
      <Textarea
        autoFocus={autoFocus}
        aria-label={placeholder}
        placeholder={placeholder}
        rows={2}
        value={text}
        // Not `disabled`: a refusal would find the cursor gone.
        readOnly={decision.busy}
        onChange={(event) => onText(event.target.value)}
        className="basis-full"
      />
      <Button
        variant="primary"
        busy={sending}
        disabled={!text.trim() || (decision.busy && !sending)}
        onClick={onSend}
      >
        {send}
      </Button>
      {children}
    </>
  );
}
