import { ALL_APPS } from '@norv/shared/computer-use/apps';
import { theAgent } from '@norv/shared/text';
import { useId, useRef, useState } from 'react';
import { Switch } from '../../ui/controls/switch.tsx';
import { Chip } from '../../ui/display/chip.tsx';
import { AppWindowIcon } from '../../ui/icons.ts';
import { AppPicker } from './app-picker.tsx';
import { appKey, useInstalledApps } from './use-installed-apps.ts';

export interface AppAccessListProps {
  agentName: string;
  /** The names of allowed apps. Includes `ALL_APPS` when all are allowed. */
  values: readonly string[];
  disabled: boolean;
  onChange: (list: string[]) => void;
}

/**
 * The apps that an agent may operate. "Alle Apps" never includes apps that run code, such as a terminal. Those are
 * listed separately, so that the person can allow and remove them.
 */
export function AppAccessList({ agentName, values, disabled, onChange }: AppAccessListProps) {
  const all = values.includes(ALL_APPS);
  const chosen = values.filter((name) => name !== ALL_APPS);
  /**
   * The list from before "Alle Apps" was switched on, restored when it is switched off again while the page is open.
   */
  const before = useRef<readonly string[]>([]);
  const [isPicking, setIsPicking] = useState(false);
  const installed = useInstalledApps(isPicking || values.length > 0);
  const titleId = useId();

  function switchAll(on: boolean): void {
    if (on) {
      before.current = chosen;
      onChange([ALL_APPS]);
    } else {
      onChange(withApps(before.current, chosen));
    }
  }

  return (
    <section aria-labelledby={titleId} className="grid gap-2">
      <header className="flex items-center justify-between gap-3">
        <h3 id={titleId} className="text-ui font-medium">
          Apps
        </h3>
        {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is the control */}
        <label className="flex items-center gap-2 text-ui">
          Alle Apps
          <Switch checked={all} disabled={disabled} onChange={switchAll} />
        </label>
      </header>
      {chosen.length > 0 && (
        <ul className="flex flex-wrap gap-2">
          {chosen.map((name) => {
            const icon = installed?.apps.find((app) => appKey(app.name) === appKey(name))?.icon;
            return (
              <li key={name} className="max-w-full min-w-0">
                <Chip
                  title={name}
                  media={icon ? <img src={icon} alt="" /> : <AppWindowIcon aria-hidden className="size-4" />}
                  removeLabel={`${name} entfernen`}
                  onRemove={() => !disabled && onChange(values.filter((value) => value !== name))}
                />
              </li>
            );
          })}
        </ul>
      )}
      <AppPicker
        open={isPicking}
        onOpenChange={setIsPicking}
        chosen={chosen}
        installed={installed}
        disabled={disabled}
        onChange={(list) => onChange(all ? [ALL_APPS, ...list] : list)}
      />
      <p className="text-label text-pretty text-text-3">{note(agentName, all, chosen.length)}</p>
    </section>
  );
}

function withApps(list: readonly string[], more: readonly string[]): string[] {
  const keys = new Set(list.map(appKey));
  return [...list, ...more.filter((name) => !keys.has(appKey(name)))];
}

function note(agentName: string, all: boolean, count: number): string {
  if (all) {
    return 'Alle Apps außer Norvd selbst, Systemeinstellungen, Schlüsselbund und Passwort-Managern. Terminals, IDEs und Skript-Apps nur, wenn du sie einzeln wählst.';
  }
  return count > 0
    ? 'Norvd selbst, Systemeinstellungen, Schlüsselbund und Passwort-Manager sind nie erlaubt. Im Terminal fragt jeder Befehl nach Freigabe.'
    : `Ohne App-Liste bedient ${theAgent(agentName)} nichts.`;
}
