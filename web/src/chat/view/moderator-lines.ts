import { useState } from 'react';
import { readStorage, writeStorage } from '../../ui/storage.ts';

/** One choice for all rounds of this browser. */
const MODERATOR_LINES_KEY = 'norv.groupNotes';

/** The moderator's side remarks between the messages of a round. */
export interface ModeratorLines {
  shown: boolean;
  toggle: () => void;
}

export function useModeratorLines(): ModeratorLines {
  const [shown, setShown] = useState(readModeratorLines);
  return {
    shown,
    toggle() {
      saveModeratorLines(!shown);
      setShown(!shown);
    },
  };
}

function readModeratorLines(): boolean {
  return readStorage(MODERATOR_LINES_KEY) === '1';
}

function saveModeratorLines(shown: boolean): void {
  writeStorage(MODERATOR_LINES_KEY, shown ? '1' : '0');
}
