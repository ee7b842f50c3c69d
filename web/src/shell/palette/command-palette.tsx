import { Fragment, memo, useDeferredValue, useEffect, useMemo } from 'react';
import { useRoute } from '../../client/router.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { useAtLeast } from '../../client/viewport.ts';
import { CommandGroup, CommandItem, CommandMenu, CommandSeparator } from '../../ui/layers/command.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { useOpenProjectId } from '../sidebar/open-project.ts';
import { buildEntries, type Entry } from './entries.tsx';
import { findEntries, firstEntries } from './search.ts';
import { useArtifactSearch } from './use-artifact-search.ts';

/** Number of entries that fill the visible part of the list. */
const IN_SIGHT = 14;

export interface CommandPaletteProps {
  label: string;
  search: string;
  onSearchChange: (search: string) => void;
  /** Enter was pressed before the palette had loaded, so the first result is chosen. */
  submitted: boolean;
  onChosen: () => void;
}

/** A search for everything that can be opened or done. `PaletteHost` renders the dialog around it. */
export function CommandPalette({ label, onSearchChange, ...results }: CommandPaletteProps) {
  const work = useTasksWording()('Auftrag', 'Hintergrundarbeit');
  const roomy = useAtLeast('phone');
  return (
    <CommandMenu
      label={label}
      placeholder={roomy ? `Chat, Agent, ${work}, Artefakt oder Bereich…` : 'Chat, Agent oder Bereich…'}
      search={results.search}
      onSearchChange={onSearchChange}
      empty="Nichts gefunden. Was in Chats steht, findest du unter „Gedächtnis“."
      filtered
    >
      <Results {...results} />
    </CommandMenu>
  );
}

function Results({ search, submitted, onChosen }: Omit<CommandPaletteProps, 'label' | 'onSearchChange'>) {
  const app = useAppStore((state) => state.app);
  const newest = useAppStore((state) => state.artifacts);
  const deleted = useAppStore((state) => state.deletedArtifacts);
  const live = useAppStore((state) => state.liveArtifacts);
  const myId = useMyUserId();
  const projectId = useOpenProjectId(useRoute());
  const found = useArtifactSearch(search);
  const all = useMemo(
    () =>
      app
        ? buildEntries({
            app,
            myId,
            projectId,
            artifacts: found
              .filter(({ id }) => !deleted[id])
              .map((artifact) => newest[artifact.id] ?? artifact),
            isLive: ({ id, live: flag }) => Boolean(flag || live?.[id]),
          })
        : [],
    [app, myId, projectId, found, newest, deleted, live],
  );
  const groups = useMemo(() => findEntries(all, search), [all, search]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a result that appears later was not what Enter meant
  useEffect(() => {
    const first = groups[0]?.entries[0];
    if (!submitted || !first) return;
    first.run();
    onChosen();
  }, [submitted]);
  // Render the visible entries immediately. The others follow as a deferred update, which the next key press can
  // interrupt.
  const complete = useDeferredValue(groups, null) === groups;
  return (complete ? groups : firstEntries(groups, IN_SIGHT)).map(({ heading, entries }) => (
    <Fragment key={heading}>
      {heading === 'Bereiche' && !search.trim() && <CommandSeparator />}
      <CommandGroup heading={heading}>
        {entries.map((entry) => (
          <EntryItem key={entry.id} entry={entry} onChosen={onChosen} />
        ))}
      </CommandGroup>
    </Fragment>
  ));
}

/** Memoised, so that typing renders only changed entries. */
const EntryItem = memo(function EntryItem({ entry, onChosen }: { entry: Entry; onChosen: () => void }) {
  const { id, label, keywords, run, icon, detail, tag, shortcut } = entry;
  return (
    <CommandItem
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
  );
});
