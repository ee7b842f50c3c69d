import type { ReactNode } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { Textarea } from '../../ui/controls/field.tsx';
import type { Decision } from '../use-decision.ts';

export interface ChangeRequestFormProps {
  placeholder: string;
  text: string;
  onText: (text: string) => void;
  decision: Decision;
  /** The label of the button that sends the text. */
  send: string;
  onSend: () => void;
  /** Focuses the text field on mounting. Leave it out for text that was kept: the person comes to read the chat. */
  autoFocus: boolean;
  /** Other buttons of the card. */
  children?: ReactNode;
}

/** Replaces a card's actions with a text field in which the person describes what to do instead. */
export function ChangeRequestForm(props: ChangeRequestFormProps) {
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
        // `readOnly` instead of `disabled`, so that the field keeps the focus when the request fails.
        readOnly={decision.busy}
        onChange={(event) => {
          if (decision.reconsider()) onText(event.target.value);
        }}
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
