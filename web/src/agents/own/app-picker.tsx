/*
 * Shows a popover in which apps are searched, chosen and removed, and hands each change to the
 * parent as a complete new list. The choice itself isn't stored here: `chosen` comes in from the
 * parent, so a check mark appears or goes only when the parent passes the changed list back. The
 * search text is the only state. Names are compared through `appKey`, for installed and for typed
 * apps alike.
 */
import type { InstalledApps } from '@norv/shared/api/computers';
import type { InstalledApp } from '@norv/shared/computer-use/settings';
import { useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { CheckIcon, PlusIcon } from '../../ui/icons.ts';
import { CommandGroup, CommandItem, CommandMenu, matchScore } from '../../ui/layers/command.tsx';
import { Popover } from '../../ui/layers/popover.tsx';
import { appKey } from './use-installed-apps.ts';

export interface AppPickerProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The names of the chosen apps. */
  chosen: readonly string[];
  /** Null while the apps are loading. */
  installed: InstalledApps | null;
  /**
   * Turns both ways of changing the list into no-ops. The popover still opens and can be searched.
   */
  disabled: boolean;
  onChange: (list: string[]) => void;
}

/** A dialog to choose apps from the person's computer, or to add any other name. */
export function AppPicker({ open, onOpenChange, disabled, ...list }: AppPickerProps) {
  return (
    <Popover
      open={open}
      onOpenChange={onOpenChange}
      label="Apps wählen"
      align="start"
      flush
      className="ui-combobox"
      trigger={
        <Button size="sm" className="w-fit">
          <PlusIcon aria-hidden />
          Apps wählen
        </Button>
      }
    >
      <Choices {...list} disabled={disabled} />
    </Popover>
  );
}

/** Mounted only while the picker is open, so each search begins empty. */
function Choices({ chosen, installed, disabled, onChange }: Omit<AppPickerProps, 'open' | 'onOpenChange'>) {
  const [search, setSearch] = useState('');
  const wanted = search.trim();
  // While the apps are loading this is an empty list, so a typed name can already be added before
  // the answer arrives.
  const apps = installed?.apps ?? [];
  const found = wanted ? apps.filter(({ name }) => matchScore(name, wanted) > 0) : apps;
  const isChosen = (name: string) => chosen.some((other) => appKey(other) === appKey(name));
  // Compares the whole name, not a part of it. With "Safari" installed, typing "saf" still offers
  // to add "saf", while "safari" doesn't.
  const isInstalled = apps.some(({ name }) => appKey(name) === appKey(wanted));

  function toggle({ name }: InstalledApp): void {
    if (disabled) return;
    // Removal drops each entry with the same key, however it is spelled: toggling "Safari" in
    // ["safari", "Notes"] leaves ["Notes"].
    onChange(isChosen(name) ? chosen.filter((other) => appKey(other) !== appKey(name)) : [...chosen, name]);
  }

  function addTyped(): void {
    if (disabled) return;
    // A name that is already chosen isn't added twice, but the search is cleared all the same.
    if (!isChosen(wanted)) onChange([...chosen, wanted]);
    setSearch('');
  }

  return (
    <CommandMenu
      label="App suchen"
      placeholder="App suchen…"
      search={search}
      onSearchChange={setSearch}
      empty={installed ? 'Keine App gefunden.' : 'Lädt…'}
      filtered
    >
      {found.length > 0 && (
        <CommandGroup heading={heading(installed)}>
          {found.map((app) => (
            <CommandItem
              key={app.bundleId ?? app.name}
              id={app.bundleId ?? app.name}
              keywords={app.name}
              disabled={app.blocked ?? false}
              icon={app.icon ? <img src={app.icon} alt="" className="size-4" /> : <span className="size-4" />}
              trailing={
                <span className="flex items-center gap-2 text-text-3">
                  {app.blocked ? 'gesperrt' : app.running && 'läuft'}
                  {isChosen(app.name) && <CheckIcon aria-label="gewählt" className="size-4 text-text" />}
                </span>
              }
              onSelect={() => toggle(app)}
            >
              {app.name}
            </CommandItem>
          ))}
        </CommandGroup>
      )}
      {/* Below the matches, so that Enter chooses the app that a person began to type. */}
      {wanted && !isInstalled && (
        <CommandItem id="=typed" keywords={wanted} icon={<PlusIcon aria-hidden />} onSelect={addTyped}>
          „{wanted}“ hinzufügen
        </CommandItem>
      )}
    </CommandMenu>
  );
}

/**
 * Gives an empty heading while the apps are loading and when the answer has no source.
 */
function heading(installed: InstalledApps | null): string {
  if (installed?.source === 'helper') return `Auf ${installed.device}`;
  return installed?.source === 'local' ? 'Auf diesem Mac' : '';
}
