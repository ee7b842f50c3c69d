import { NOTE_MAX } from '@norv/shared/limits';
import { useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { isEnter } from '../../ui/keys.ts';

export interface HandBackFormProps {
  agentId: string;
  busy: boolean;
  /** Resolves to whether the computer was handed back. Otherwise the note is kept. */
  onHandBack: (note: string) => Promise<boolean>;
}

/** Unsent notes by agent id. They are kept because the person may leave this screen while controlling the computer. */
const drafts = new Map<string, string>();

/** Hands the computer back to its agent, with an optional note. */
export function HandBackForm({ agentId, busy, onHandBack }: HandBackFormProps) {
  const [note, setNote] = useState(drafts.get(agentId) ?? '');

  function change(text: string): void {
    drafts.set(agentId, text);
    setNote(text);
  }

  async function handBack(): Promise<void> {
    if (!busy && (await onHandBack(note))) change('');
  }

  return (
    <>
      <Input
        aria-label="Notiz für den Agenten"
        placeholder="Notiz für den Agenten (optional)"
        maxLength={NOTE_MAX}
        value={note}
        onChange={(event) => change(event.target.value)}
        onKeyDown={(event) => isEnter(event) && void handBack()}
        className="w-64 min-w-0 flex-1 max-sm:basis-full"
      />
      <Button variant="primary" busy={busy} onClick={() => void handBack()}>
        Zurückgeben
      </Button>
    </>
  );
}
