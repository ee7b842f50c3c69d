/*
 * Builds the general settings page as one column of groups, most of them imported and three
 * defined below: card density, daemon status and keyboard shortcuts. The groups take no props;
 * those below read what they show from the app store or from constants. A chosen card density goes
 * out through the API, while the marked option keeps following the store. Opening the page also
 * requests the app state again, because the daemon group does so when it mounts.
 */
import { DEFAULT_CARD_DENSITY } from '@norv/shared/messages/card-display';
import { Suspense, useEffect } from 'react';
import { api } from '../../client/api/index.ts';
import { loadAppState } from '../../client/loading/loaders.ts';
import { useAppStore } from '../../client/store.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { hasQuickCall } from '../../shell/settings/pages.ts';
import { closeSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';
import { RadioGroup } from '../../ui/controls/radio-group.tsx';
import { Kbd } from '../../ui/display/kbd.tsx';
import { keyNames } from '../../ui/keys.ts';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { useMachineName } from '../../widgets/records/machine-name.ts';
import {
  CARD_DENSITY_OPTIONS,
  SettingsGroup,
  SettingsList,
  SettingsRow,
} from '../../widgets/records/settings.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { openIntroTour } from '../tour/open.ts';
import { AppearanceGroup } from './appearance.tsx';
import { CeoApprovalsSettings } from './ceo-approvals.tsx';
import { MacFoldersSettings } from './mac-folders.tsx';
import { RunTimingsTable } from './run-timings.tsx';
import { ViewSwitches } from './view-switches.tsx';

/**
 * The import sits inside a function, so the module of the row is not pulled in together with this
 * page.
 */
const QuickCallRow = lazyView(async () => (await import('../quick-call/quick-call-row.tsx')).QuickCallRow);

/** The settings page about appearance and the person's view of the app. */
export function GeneralSection() {
  return (
    <>
      <AppearanceGroup />
      <CardDisplayChooser />
      <CeoApprovalsSettings />
      <MacFoldersSettings />
      <ViewSwitches />
      <RunTimingsTable />
      <DaemonGroup />
      <SettingsGroup title="Einführung" description="Die Einführung für neue Nutzer noch einmal ansehen.">
        <Button
          onClick={() => {
            // Settings are closed before the tour is opened, so the tour does not start while the
            // page is still up.
            closeSettings();
            openIntroTour();
          }}
        >
          Einführung erneut zeigen
        </Button>
      </SettingsGroup>
      <ShortcutsGroup />
    </>
  );
}

/**
 * Holds no state of its own: the selected option is the density from the store, and a click just
 * sends the request. If the request fails, nothing here has to be rolled back.
 */
function CardDisplayChooser() {
  // Falls back to the shared default both while the app state is missing and when no density has
  // been saved.
  const density = useAppStore(({ app }) => app?.cardDisplay?.default ?? DEFAULT_CARD_DENSITY);
  const actions = useActions();
  return (
    <SettingsGroup
      title="Karten im Chat"
      description="Was auf dich wartet, bleibt immer groß. Gilt in App und Browser; pro Agent im Profil änderbar."
    >
      <RadioGroup
        label="Karten im Chat"
        value={density}
        onChange={(next) => void actions.run(next, () => api.setCardDisplay({ default: next }))}
        className="sm:grid-cols-3"
        options={CARD_DENSITY_OPTIONS.map(({ id, label, text, icon: Icon }) => ({
          value: id,
          label,
          text,
          icon: <Icon aria-hidden />,
        }))}
      />
    </SettingsGroup>
  );
}

function DaemonGroup() {
  const runtime = useAppStore(({ app }) => app?.runtime);
  const machine = useMachineName();
  // The keys must match the possible values of runtime.location, which is used as the index below.
  // Only the host text names the machine; without a location the row shows a dash.
  const locations = { container: 'in eigener Sandbox (Container)', host: `auf dem ${machine}` };
  // Comparing with true turns a missing app state into false, so the badge reads "nicht verfügbar"
  // until the state is there.
  const hasDocker = useAppStore(({ app }) => app?.computer.available === true);
  // Claude Code may have been installed since the page was loaded.
  useEffect(() => void loadAppState(), []);
  return (
    <SettingsGroup
      title="norvd"
      description="Das Programm, das deine Agenten laufen lässt. Adresse, Version und Verbindung: Verbindung & Daten."
    >
      <SettingsList>
        <SettingsRow label="Agenten laufen">
          {runtime?.location ? locations[runtime.location] : '–'}
        </SettingsRow>
        <SettingsRow label="Docker">
          <ToneBadge tone={hasDocker ? 'done' : 'waiting'}>
            {hasDocker ? 'verfügbar' : 'nicht verfügbar'}
          </ToneBadge>
        </SettingsRow>
      </SettingsList>
      {runtime?.hint && <p className="mt-2 text-label text-pretty text-text-3">{runtime.hint}</p>}
    </SettingsGroup>
  );
}

/**
 * The first entry of a row is its name and the rest are its keys. The last row therefore splits
 * into "Senden · neue Zeile" and two keys, shown as two separate key caps.
 */
const SHORTCUTS: readonly [name: string, ...keys: string[]][] = [
  ['Suchen & Befehle', '⌘K'],
  ['Seitenleiste ein/aus', '⌘B'],
  ['Einstellungen', '⌘,'],
  ['Senden · neue Zeile', '↵', '⇧↵'],
];

/**
 * Key symbols are repeated as words in a visually hidden span for screen readers. The lazy row has
 * a Suspense boundary of its own, so the shortcuts above it stay visible if it suspends while
 * loading.
 */
function ShortcutsGroup() {
  return (
    <SettingsGroup title="Tastenkürzel">
      <SettingsList>
        {SHORTCUTS.map(([name, ...keys]) => (
          <SettingsRow key={name} label={name}>
            <span className="sr-only">{keys.map(keyNames).join(' · ')}</span>
            <span className="flex gap-1">
              {keys.map((key) => (
                <Kbd key={key}>{key}</Kbd>
              ))}
            </span>
          </SettingsRow>
        ))}
        {hasQuickCall() && (
          <Suspense>
            <QuickCallRow />
          </Suspense>
        )}
      </SettingsList>
    </SettingsGroup>
  );
}
