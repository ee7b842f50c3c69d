import { useEffect } from 'react';
import { useAppStore } from '../client/store.ts';
import { lazyView } from '../shell/lazy-view.tsx';
import { OpenedOnce } from '../shell/opened-once.tsx';
import { useMemoryImport } from './profile/import/open.ts';
import { openTourForNewcomer, useIntroTourOpen } from './tour/open.ts';

const IntroTour = lazyView(async () => (await import('./tour/intro-tour.tsx')).IntroTour);
const MemoryImportDialog = lazyView(
  async () => (await import('./profile/import/memory-import-dialog.tsx')).MemoryImportDialog,
);

/** The dialogs for newcomers: the tour, which opens automatically in a new browser, and the import of memories. */
export function NewcomerDialogs() {
  const ready = useAppStore(({ app }) => app !== null);
  useEffect(() => {
    if (ready) openTourForNewcomer();
  }, [ready]);
  return (
    <>
      <OpenedOnce open={useIntroTourOpen()}>
        <IntroTour />
      </OpenedOnce>
      <OpenedOnce open={useMemoryImport().open}>
        <MemoryImportDialog />
      </OpenedOnce>
    </>
  );
}
