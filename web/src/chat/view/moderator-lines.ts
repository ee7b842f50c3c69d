import { useState } from 'react';
import { readStorage, writeStorage } from '../../client/storage.ts';

/** Storage key. The choice applies to all rounds in this browser. */
const MODERATOR_LINES_KEY = 'norv.groupNotes';

/** Whether the moderator's remarks are shown between the messages of a round. */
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
