/*
 * Builds the settings page of the quick call from groups that share one settings object and one
 * update function. The page component reads both from a hook and hands them down, and each control
 * sends only the field it changes. Without the desktop app's bridge there is just a note, and
 * without settings nothing at all.
 */
import type { QuickCallSettings as Settings } from '@norv/shared/installation/desktop-bridge';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Select } from '../../ui/controls/select.tsx';
import { ToggleGroup } from '../../ui/controls/toggle-group.tsx';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { ShortcutGroup } from './shortcut-group.tsx';
import { type QuickCallSettingsState, useQuickCallSettings } from './use-settings.ts';
import { VoiceTriggerSettings } from './voice-trigger-settings.tsx';

/**
 * The usual choices for the wait. A stored value outside this list is added when the options are
 * built.
 */
const FOLLOW_UP_SECONDS = [5, 8, 12, 20, 30];

/**
 * The props shared by the groups. Settings are required here, since the page renders the groups
 * only once it has them.
 */
export interface QuickCallGroupProps extends Pick<QuickCallSettingsState, 'update'> {
  settings: Settings;
}

/** The settings page about calling an agent from any program. */
export function QuickCallSettings() {
  const { settings, update, reload } = useQuickCallSettings();
  // Stands after the hook, which has to run on each render. It covers both a missing bridge, as in
  // a browser, and a bridge without the quick call.
  if (!desktopBridge()?.quickCall) {
    return <p className="text-ui text-text-3">Den Zuruf gibt es in der Norvd-App für Mac und Windows.</p>;
  }
  if (!settings) return null;
  return (
    <>
      <ShortcutGroup settings={settings} update={update} />
      <AgentGroup settings={settings} update={update} />
      <VoiceTriggerSettings settings={settings} update={update} reload={reload} />
      <SettingsGroup title="So antwortet der Agent">
        <p className="text-ui text-pretty text-text-2">
          Gesprochen gefragt → Antwort mit Stimme und Text. Getippt → nur Text. Der Verlauf liegt danach im
          Chat als „Zuruf“.
        </p>
      </SettingsGroup>
    </>
  );
}

function AgentGroup({ settings: { agent, corner, followUpSeconds }, update }: QuickCallGroupProps) {
  // The shared empty list keeps the same identity between calls. A new [] each time would look
  // like a change to anything that compares by reference.
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  // The stored value must be among the options, or the select couldn't show it. A stored 10 gives
  // 5, 8, 10, 12, 20, 30, and a stored 8 is dropped by the Set as a duplicate. The comparison is
  // numeric, because the default sort compares text and would put 12 before 5.
  const seconds = [...new Set([...FOLLOW_UP_SECONDS, followUpSeconds])].sort((a, b) => a - b);
  return (
    <SettingsGroup
      title="Wer kommt?"
      description="Der Agent, den das Kürzel ruft. Im Zuruf wechselst du mit Tab oder @name."
    >
      <SettingsList>
        <SettingsRow label="Standard-Agent">
          <Select
            label="Standard-Agent"
            value={agent}
            onChange={(next) => void update({ agent: next })}
            options={[
              { value: 'last', label: 'Zuletzt gerufen' },
              ...agents.map(({ id, name }) => ({ value: id, label: name })),
            ]}
          />
        </SettingsRow>
        <SettingsRow label="Ecke">
          <ToggleGroup
            label="Ecke"
            value={[corner]}
            onChange={(pressed) => {
              // Picks the newly pressed value out of the list. With the corner at left, ['left',
              // 'right'] gives right. Pressing the active side again gives an empty list, so
              // nothing is sent and one corner stays chosen.
              const next = pressed.find((value) => value !== corner);
              if (next) void update({ corner: next });
            }}
            options={[
              { value: 'left', label: 'Unten links' },
              { value: 'right', label: 'Unten rechts' },
            ]}
          />
        </SettingsRow>
        <SettingsRow label="Auf Folgefrage warten">
          <Select
            label="Auf Folgefrage warten"
            value={`${followUpSeconds}`}
            onChange={(next) => void update({ followUpSeconds: Number(next) })}
            options={seconds.map((value) => ({ value: `${value}`, label: `${value} s` }))}
          />
        </SettingsRow>
      </SettingsList>
    </SettingsGroup>
  );
}
