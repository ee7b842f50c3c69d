import { NOTE_MAX } from '@norv/shared/limits';
import { useState } from 'react';
import { Button } from '../../ui/button.tsx';
import { Input } from '../../ui/field.tsx';
import { isEnter } from '../../ui/keys.ts';

export interface HandBackFormProps {
  agentId: string;
  busy: boolean;
  /** Resolves to whether the agent has its computer back. Otherwise the note stays. */
  onHandBack: (note: string) => Promise<boolean>;
}

/** Notes that weren't sent yet, by agent: a person may leave the screen while they control the computer. */
const drafts = new Map<string, string>();

/** Gives the computer back to its agent, with a note if the person wants. */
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
