import { useEffect, useState } from 'react';
import { useIsOwner } from '../../client/selectors.ts';
import { useIntroTourOpen } from '../../settings/tour/open.ts';
import { useSettingsOpen } from '../../shell/settings-page.ts';
import { SplitDialog } from './split-dialog.tsx';

/** Session storage key that postpones the dialog until the browser session ends. */
const MEMORY_SPLIT_LATER_KEY = 'norv.memorySplit.later';
/** Delay before the dialog opens, so that the page is visible first. */
const DELAY_MS = 800;

/**
 * Opens the dialog that splits the former shared memory. Only for the owner, and only while no other dialog is open.
 */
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
      sessionStorage.setItem(MEMORY_SPLIT_LATER_KEY, '1');
    } catch {
      // Without session storage the dialog is postponed only until the next page load.
    }
  }

  return isOpen && <SplitDialog onLater={postpone} onDone={() => setIsClosed(true)} />;
}

function isPostponed(): boolean {
  try {
    return sessionStorage.getItem(MEMORY_SPLIT_LATER_KEY) === '1';
  } catch {
    return false;
  }
}
