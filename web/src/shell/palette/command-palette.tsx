import { Fragment, useMemo, useState } from 'react';
import { useMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { CommandDialog, CommandGroup, CommandItem, CommandSeparator } from '../../ui/command.tsx';
import { useTasksWording } from '../../widgets/tasks-wording.ts';
import { buildEntries } from './entries.tsx';
import { findEntries } from './search.ts';
import { useArtifactSearch } from './use-artifact-search.ts';

export interface CommandPaletteProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** Finds whatever can be opened or done, by typing. */
export function CommandPalette({ open, onOpenChange }: CommandPaletteProps) {
  const [search, setSearch] = useState('');
  const [wasOpen, setWasOpen] = useState(false);
  const work = useTasksWording()('Auftrag', 'Hintergrundarbeit');
  // Emptied when it opens: while it fades away it keeps what was found.
  if (open !== wasOpen) {
    setWasOpen(open);
    if (open) setSearch('');
  }
  return (
    <CommandDialog
      open={open}
      onOpenChange={onOpenChange}
      title="Befehlspalette"
      description={`Chat, Agent, ${work} oder Bereich suchen`}
      placeholder={`Chat, Agent, ${work}, Artefakt oder Bereich…`}
      search={search}
      onSearchChange={setSearch}
      empty="Nichts gefunden."
      filtered
    >
      <Results search={search} onChosen={() => onOpenChange(false)} />
    </CommandDialog>
  );
}

function Results({ search, onChosen }: { search: string; onChosen: () => void }) {
  const app = useAppStore((state) => state.app);
  const newest = useAppStore((state) => state.artifacts);
  const deleted = useAppStore((state) => state.deletedArtifacts);
  const live = useAppStore((state) => state.liveArtifacts);
  const myId = useMyUserId();
  const found = useArtifactSearch(search);
  const all = useMemo(
    () =>
      app
        ? buildEntries({
            app,
            myId,
            artifacts: found
              .filter(({ id }) => !deleted[id])
              .map((artifact) => newest[artifact.id] ?? artifact),
            isLive: ({ id, live: flag }) => Boolean(flag || live?.[id]),
          })
        : [],
    [app, myId, found, newest, deleted, live],
  );
  const groups = useMemo(() => findEntries(all, search), [all, search]);
  return groups.map(({ heading, entries }) => (
    <Fragment key={heading}>
      {heading === 'Bereiche' && !search.trim() && <CommandSeparator />}
      <CommandGroup heading={heading}>
        {entries.map(({ id, label, keywords, run, icon, detail, tag, shortcut }) => (
          <CommandItem
            key={id}
            id={id}
            keywords={keywords}
            icon={icon?.()}
            detail={detail}
            trailing={tag}
            shortcut={shortcut}
            onSelect={() => {
              run();
              onChosen();
            }}
          >
            {label}
          </CommandItem>
        ))}
      </CommandGroup>
    </Fragment>
  ));
}
