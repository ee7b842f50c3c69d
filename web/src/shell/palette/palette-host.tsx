import { Suspense, useCallback, useState } from 'react';
import { useAppStore } from '../../client/store.ts';
import { isEnter } from '../../ui/keys.ts';
import { CommandField, EarlyCommandDialog } from '../../ui/layers/command-field.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { lazyView } from '../lazy-view.tsx';
import { Loading } from '../loading.tsx';

const TITLE = 'Befehlspalette';

const CommandDialog = lazyView(
  async () => (await import('../../ui/layers/command-dialog.tsx')).CommandDialog,
);
const CommandPalette = lazyView(async () => (await import('./command-palette.tsx')).CommandPalette);

export interface PaletteHostProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/**
 * The command palette's dialog, which opens at once. Until the palette's script and the daemon's state have loaded, a
 * plain field takes the keys; the palette then continues with the text, and with an Enter that was pressed meanwhile.
 */
export function PaletteHost({ open, onOpenChange }: PaletteHostProps) {
  const [input, setInput] = useState({ search: '', submitted: false });
  const [wasOpen, setWasOpen] = useState(open);
  const ready = useAppStore(({ app }) => app !== null);
  const work = useTasksWording()('Auftrag', 'Hintergrundarbeit');
  const setSearch = useCallback((search: string) => setInput({ search, submitted: false }), []);
  const close = useCallback(() => onOpenChange(false), [onOpenChange]);
  // Reset the search when the dialog opens and not when it closes, so that the results stay while it fades out.
  if (open !== wasOpen) {
    setWasOpen(open);
    if (open) setSearch('');
  }

  const whileLoading = (
    <>
      <CommandField>
        <input
          aria-label={TITLE}
          autoComplete="off"
          spellCheck={false}
          value={input.search}
          onChange={(event) => setSearch(event.target.value)}
          onKeyDown={(event) => isEnter(event) && setInput({ ...input, submitted: true })}
        />
      </CommandField>
      <div className="flex h-24">
        <Loading />
      </div>
    </>
  );
  const early = open && (
    <EarlyCommandDialog title={TITLE} onClose={close}>
      {whileLoading}
    </EarlyCommandDialog>
  );
  return (
    <Suspense fallback={early}>
      <CommandDialog
        open={open}
        onOpenChange={onOpenChange}
        title={TITLE}
        description={`Chat, Agent, ${work} oder Bereich suchen`}
      >
        {ready ? (
          <Suspense fallback={whileLoading}>
            <CommandPalette
              label={TITLE}
              search={input.search}
              onSearchChange={setSearch}
              submitted={open && input.submitted}
              onChosen={close}
            />
          </Suspense>
        ) : (
          whileLoading
        )}
      </CommandDialog>
    </Suspense>
  );
}
