/*
 * Fills the profile menu with the month's costs, links to settings and sections, the choice of
 * theme and palette, and a line about the AI program in use. Entries that lead elsewhere go
 * through the function from useLeaveSidebar, which closes an open sheet before navigating. Entries
 * for the appearance call their setter directly and leave the sidebar as it is.
 */
import { formatEuro } from '../../client/format.ts';
import { navItems, navigate, type Route } from '../../client/router.ts';
import { useCostsVisible } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Progress } from '../../ui/display/progress.tsx';
import { MonitorIcon, MoonIcon, PaletteIcon, SettingsIcon, SquareIcon, SunIcon } from '../../ui/icons.ts';
import { MenuHeading, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { setTheme, type Theme, useTheme } from '../../ui/theme/theme.ts';
import { type Palette, setPalette, usePalette } from '../../widgets/appearance.ts';
import { useMachineName } from '../../widgets/records/machine-name.ts';
import { NAV_ICONS, SIDEBAR_FOOTER_SECTIONS, useNavItems } from '../navigation.ts';
import { COSTS_PAGE, PROFILE_PAGE } from '../settings/menu-pages.ts';
import { openSettings } from '../settings-page.ts';
import type { MonthCosts } from './costs.ts';
import { useLeaveSidebar } from './link.tsx';

export interface ProfileMenuContentProps {
  route: Route;
  /**
   * Computed by the caller, so the menu and the sidebar entry display figures from the same
   * calculation.
   */
  costs: MonthCosts;
}

/** The content of the profile menu below the name. */
export function ProfileMenuContent({ route, costs }: ProfileMenuContentProps) {
  // Decides on the cost block here and on the wording of the last heading. Places asks for it
  // again for its link to the costs page.
  const costsVisible = useCostsVisible();
  return (
    <>
      {costsVisible && <Month costs={costs} />}
      <MenuSeparator />
      <Places route={route} />
      <Looks />
      <Runtime costsVisible={costsVisible} />
    </>
  );
}

/**
 * The amount is the person's own, while the bar shows the used share of the limit, which for an
 * owner includes everybody's costs. The two need not match. The bar never falls below 0.02, so a
 * share of 0.005 is still visible as a sliver. Without a share there is no bar.
 */
function Month({ costs: { own, share } }: { costs: MonthCosts }) {
  return (
    <div aria-hidden className="grid gap-2 px-2 pb-2">
      <p className="flex justify-between text-text-2">
        Diesen Monat <span className="tabular-nums text-text">{formatEuro(own)}</span>
      </p>
      {share !== undefined && (
        <Progress value={Math.max(0.02, share)} label="Anteil der Kostengrenze" tone="neutral" />
      )}
    </div>
  );
}

/** Links to sections, and to the settings pages that have their own entry here. */
function Places({ route }: { route: Route }) {
  const costsVisible = useCostsVisible();
  // Starts from the items useNavItems returns and keeps those meant for the sidebar's footer, so a
  // section must be in both to appear.
  const sections = useNavItems(navItems).filter(({ section }) => SIDEBAR_FOOTER_SECTIONS.includes(section));
  const leave = useLeaveSidebar();
  return (
    <>
      <MenuItem
        icon={<PROFILE_PAGE.icon aria-hidden />}
        onSelect={() => leave(() => openSettings('profile'))}
      >
        {PROFILE_PAGE.label}
      </MenuItem>
      {sections.map(({ section, label, icon }) => {
        // JSX treats only capitalized names as components, so the icon needs a variable of its
        // own.
        const Icon = NAV_ICONS[icon];
        return (
          <MenuItem
            key={section}
            icon={<Icon aria-hidden />}
            checked={route.section === section}
            onSelect={() => leave(() => navigate({ section }))}
          >
            {label}
          </MenuItem>
        );
      })}
      <MenuItem icon={<SettingsIcon aria-hidden />} shortcut="⌘," onSelect={() => leave(openSettings)}>
        Einstellungen
      </MenuItem>
      {costsVisible && (
        <MenuItem icon={<COSTS_PAGE.icon aria-hidden />} onSelect={() => leave(() => openSettings('costs'))}>
          {COSTS_PAGE.label}
        </MenuItem>
      )}
      <MenuSeparator />
    </>
  );
}

/**
 * The order here is the order in the menu. Each entry needs a distinct theme, which serves as key
 * and decides which entry is checked.
 */
const THEMES: readonly { theme: Theme; label: string; icon: typeof SunIcon }[] = [
  { theme: 'light', label: 'Hell', icon: SunIcon },
  { theme: 'dark', label: 'Dunkel', icon: MoonIcon },
  { theme: 'system', label: 'Wie System', icon: MonitorIcon },
];

/**
 * Chosen independently of the theme, so one entry of each list can be checked at the same time.
 */
const PALETTES: readonly { palette: Palette; label: string; icon: typeof SunIcon }[] = [
  { palette: 'mono', label: 'Theme Mono', icon: SquareIcon },
  { palette: 'colorful', label: 'Theme Farbig', icon: PaletteIcon },
];

function Looks() {
  // The setting and not the resulting look: with 'system' chosen, "Wie System" is checked and
  // neither light nor dark.
  const chosen = useTheme().theme;
  const palette = usePalette();
  return (
    <>
      <MenuHeading>Darstellung</MenuHeading>
      {THEMES.map(({ theme, label, icon: Icon }) => (
        <MenuItem
          key={theme}
          icon={<Icon aria-hidden />}
          checked={theme === chosen}
          onSelect={() => setTheme(theme)}
        >
          {label}
        </MenuItem>
      ))}
      <MenuSeparator />
      {PALETTES.map(({ palette: id, label, icon: Icon }) => (
        <MenuItem
          key={id}
          icon={<Icon aria-hidden />}
          checked={id === palette}
          onSelect={() => setPalette(id)}
        >
          {label}
        </MenuItem>
      ))}
    </>
  );
}

function Runtime({ costsVisible }: { costsVisible: boolean }) {
  // Undefined until the app state is there, and then the whole block is left out along with its
  // separator.
  const runtime = useAppStore(({ app }) => app?.runtime);
  const machine = useMachineName();
  if (!runtime) return null;
  // Without a location nothing is appended to the program's name. 'container' gives a fixed word,
  // and any other location gives the machine's name.
  const place = runtime.location && ` · ${runtime.location === 'container' ? 'Container' : machine}`;
  return (
    <>
      <MenuSeparator />
      <MenuHeading>
        {costsVisible && 'Kosten als API-Gegenwert · '}KI-Programm: {runtime.name}
        {place}
      </MenuHeading>
    </>
  );
}
