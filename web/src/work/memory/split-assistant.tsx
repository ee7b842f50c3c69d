import { useEffect, useState } from 'react';
import { useIsOwner } from '../../client/selectors.ts';
import { useIntroTourOpen } from '../../settings/tour/open.ts';
import { useSettingsOpen } from '../../shell/settings-page.ts';
import { SplitDialog } from './split-dialog.tsx';

/** Postpones the dialog until the browser session ends. */
const LATER_KEY = 'norv.memorySplit.later';
/** The page shows itself first. */
const DELAY_MS = 800;

/** Opens the dialog that splits the former shared memory, for the owner and while no other dialog has the screen. */
export function MemorySplitAssistant() {
  const isOwner = useIsOwner();
  const isBlocked = [useIntroTourOpen(), useSettingsOpen()].includes(true);
  const [isClosed, setIsClosed] = useState(isPostponed);
  const [isOpen, setIsOpen] = useState(false);
  const isEligible = isOwner && !isClosed && !isBlocked;

  useEffect(() => {
    if (!isEligible) return;
    const timer = setTimeout(() => setIsOpen(true), DELAY_MS);
    return () => {
      clearTimeout(timer);
      setIsOpen(false);
    };
  }, [isEligible]);

  function postpone(): void {
    setIsClosed(true);
    try {
      sessionStorage.setItem(LATER_KEY, '1');
    } catch {
      // Postponed until the page is loaded again.
    }
  }

  return isOpen && <SplitDialog onLater={postpone} onDone={() => setIsClosed(true)} />;
}

function isPostponed(): boolean {
  try {
    return sessionStorage.getItem(LATER_KEY) === '1';
  } catch {
    return false;
  }
}
