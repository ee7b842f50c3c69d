/*
 * Offers three choices about the look of the app: the palette, the light or dark mode, and whether
 * the figures move. Each control reads its value from a hook and hands changes directly to the
 * matching setter, so there is no local state and no save button. The system's preference for
 * reduced motion overrides the last choice in the display.
 */
import { RadioGroup } from '../../ui/controls/radio-group.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { MonitorIcon, MoonIcon, SunIcon } from '../../ui/icons.ts';
import { PalettePreview } from '../../ui/theme/palette-preview.tsx';
import { setTheme, type Theme, useTheme } from '../../ui/theme/theme.ts';
import { setFigureMotion, setPalette, useFigureMotion, usePalette } from '../../widgets/appearance.ts';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { SwitchLine } from '../../widgets/forms/switch-line.tsx';
import { PALETTE_OPTIONS, SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';

/**
 * The array order is the order of the segments. `icon` is typed after one of the icons because all
 * three are used the same way; it is renamed to `Icon` when rendering, since JSX takes a lowercase
 * name for an HTML element.
 */
const MODES: readonly { value: Theme; name: string; icon: typeof SunIcon }[] = [
  { value: 'light', name: 'Hell', icon: SunIcon },
  { value: 'dark', name: 'Dunkel', icon: MoonIcon },
  { value: 'system', name: 'Wie System', icon: MonitorIcon },
];

/** Settings for colours, the light or dark theme, and the figures' animation. */
export function AppearanceGroup() {
  // What the page labels "Theme" is the palette, and what it labels "Modus" is the `theme` from
  // the next line. The two are independent, so each palette can be combined with light, dark or
  // system.
  const palette = usePalette();
  const { theme } = useTheme();
  return (
    <SettingsGroup title="Darstellung" description="Wird in diesem Browser gespeichert.">
      <RadioGroup
        label="Theme"
        value={palette}
        onChange={setPalette}
        className="sm:grid-cols-2 [&_.ui-radio-label]:flex-wrap [&_.ui-radio-words]:flex-1"
        options={PALETTE_OPTIONS.map(({ id, label, text }) => ({
          value: id,
          label: (
            <>
              <PalettePreview palette={id} />
              {label}
              {id === 'mono' && <Badge>Standard</Badge>}
            </>
          ),
          text,
        }))}
      />
      <p className="mt-2 mb-4 text-label text-text-3">
        Das Logo bleibt in jedem Theme mono: dunkel auf hell, hell auf dunkel.
      </p>
      <SettingsList>
        <div className="ui-row items-center gap-x-4 gap-y-2 px-4 py-3">
          <div className="ui-row-field">
            <p className="font-medium">Modus</p>
            <p className="text-label text-text-3">Hell, dunkel oder wie das System</p>
          </div>
          <SegmentedChoice
            label="Modus"
            size="sm"
            value={theme}
            onChange={setTheme}
            options={MODES.map(({ value, name, icon: Icon }) => ({
              value,
              label: (
                <span className="flex items-center gap-1.5">
                  <Icon aria-hidden className="size-3.5" />
                  {name}
                </span>
              ),
            }))}
          />
        </div>
        <FigureMotionSwitch />
      </SettingsList>
    </SettingsGroup>
  );
}

/**
 * A component of its own, so `useFigureMotion` is subscribed here and a change of that setting
 * does not have to render the palette previews again.
 */
function FigureMotionSwitch() {
  const isOn = useFigureMotion();
  // The system preference wins without touching the stored choice. If motion is switched on but
  // the system asks for less, the switch appears off and disabled with an explanation; once the
  // preference is gone, a later render shows the stored "on" again.
  const isReduced = matchMedia('(prefers-reduced-motion: reduce)').matches;
  return (
    <SwitchLine
      title="Figuren bewegen sich"
      text={
        isReduced
          ? 'Aus — dein System hat „Bewegung reduzieren“ eingeschaltet.'
          : 'Die Agenten atmen, wippen beim Antworten und hopsen, wenn sie auf dich warten.'
      }
      label="Figuren bewegen sich"
      checked={isOn && !isReduced}
      disabled={isReduced}
      onChange={setFigureMotion}
    />
  );
}
