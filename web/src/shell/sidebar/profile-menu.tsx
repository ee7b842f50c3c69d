import { formatEuro } from '../../client/format.ts';
import { personInitials } from '../../client/rounds.ts';
import { navItems, navigate, type Route } from '../../client/router.ts';
import { useCostsVisible, useIsOwner, useOwnerName } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Avatar } from '../../ui/avatar.tsx';
import { StatusDot } from '../../ui/badge.tsx';
import { cx } from '../../ui/cx.ts';
import {
  ChevronsUpDownIcon,
  MonitorIcon,
  MoonIcon,
  PaletteIcon,
  SettingsIcon,
  SquareIcon,
  SunIcon,
} from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSeparator } from '../../ui/menu.tsx';
import { Progress } from '../../ui/progress.tsx';
import { SidebarItem, useSidebar } from '../../ui/sidebar.tsx';
import { setTheme, type Theme, useTheme } from '../../ui/theme.ts';
import { type Palette, setPalette, usePalette } from '../../widgets/appearance.ts';
import { NAV_ICONS, SIDEBAR_FOOTER_SECTIONS, useNavItems } from '../navigation.ts';
import { COSTS_PAGE, PROFILE_PAGE } from '../settings/menu-pages.ts';
import { openSettings } from '../settings-page.ts';
import { type MonthCosts, monthCosts } from './costs.ts';
import { useLeave } from './link.tsx';

/** Who is signed in, whether the page is connected, what the month has cost; and the way to the settings. */
export function SidebarProfileMenu({ route }: { route: Route }) {
  const name = useOwnerName();
  const connected = useAppStore((state) => state.connected);
  const costsVisible = useCostsVisible();
  const costs = useMonthCosts();
  const narrow = useSidebar()?.narrow;
  const connection = connected ? 'verbunden' : 'getrennt — verbinde neu';
  const status = connected && costsVisible ? costsLine(costs) : [connection];
  const face = (
    <Avatar
      size="default"
      shape="square"
      badge={<StatusDot tone={connected ? 'done' : 'blocked'} title={connection} />}
    >
      {personInitials(name)}
    </Avatar>
  );
  return (
    <SidebarItem
      label={name ?? 'Über dich'}
      title={`${name ?? 'Du'} — ${status.join(' ')}`}
      text={
        // Each part stays whole, and what has no room beside the first one stands below it.
        <span className={cx('flex flex-wrap gap-x-1', !connected && 'text-blocked')}>
          {status.map((part) => (
            <span key={part}>{part}</span>
          ))}
        </span>
      }
      icon={face}
      trailing={<ChevronsUpDownIcon aria-hidden className="size-3.5" />}
      className="[&_.ui-side-icon]:size-8 [&_.ui-side-item]:items-center"
      menu={(trigger) => (
        <DropdownMenu
          trigger={trigger}
          side={narrow ? 'top' : 'right'}
          align="end"
          className="max-h-(--radix-dropdown-menu-content-available-height) w-64"
        >
          <header className="flex items-center gap-2.5 px-2 py-2">
            {face}
            <div className="min-w-0">
              <p className="truncate font-semibold">{name ?? 'Du'}</p>
              <p className="truncate text-label text-text-3">Norvd · {connection}</p>
            </div>
          </header>
          {costsVisible && <Month costs={costs} />}
          <MenuSeparator />
          <Places route={route} />
          <Looks />
          <Runtime costsVisible={costsVisible} />
        </DropdownMenu>
      )}
    />
  );
}

function useMonthCosts(): MonthCosts {
  const owner = useIsOwner();
  const costs = useAppStore(({ app }) => app?.costs);
  const budgets = useAppStore(({ app }) => app?.budgets);
  return monthCosts({ costs: costs ?? { monthEur: 0, perAgent: {} }, ...(budgets && { budgets }) }, owner);
}

function costsLine({ shown, share }: MonthCosts): string[] {
  const month = `${formatEuro(shown)} diesen Monat`;
  return share === undefined ? [month] : [`${month} ·`, `${Math.round(share * 100)} % der Kostengrenze`];
}

function Month({ costs: { own, share } }: { costs: MonthCosts }) {
  return (
    <div className="grid gap-2 px-2 pb-2">
      <p className="flex justify-between text-text-2">
        Diesen Monat <span className="tabular-nums text-text">{formatEuro(own)}</span>
      </p>
      {share !== undefined && (
        <Progress value={Math.max(0.02, share)} label="Anteil der Kostengrenze" tone="neutral" />
      )}
    </div>
  );
}

/** The pages of the settings that have an entry of their own here, around the sections. */
function Places({ route }: { route: Route }) {
  const costsVisible = useCostsVisible();
  const sections = useNavItems(navItems).filter(({ section }) => SIDEBAR_FOOTER_SECTIONS.includes(section));
  const leave = useLeave();
  return (
    <>
      <MenuItem
        icon={<PROFILE_PAGE.icon aria-hidden />}
        onSelect={() => leave(() => openSettings('profile'))}
      >
        {PROFILE_PAGE.label}
      </MenuItem>
      {sections.map(({ section, label, icon }) => {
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

const THEMES: readonly { theme: Theme; label: string; icon: typeof SunIcon }[] = [
  { theme: 'light', label: 'Hell', icon: SunIcon },
  { theme: 'dark', label: 'Dunkel', icon: MoonIcon },
  { theme: 'system', label: 'Wie System', icon: MonitorIcon },
];

const PALETTES: readonly { palette: Palette; label: string; icon: typeof SunIcon }[] = [
  { palette: 'mono', label: 'Theme Mono', icon: SquareIcon },
  { palette: 'colorful', label: 'Theme Farbig', icon: PaletteIcon },
];

function Looks() {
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

const LOCATIONS = { container: 'Container', host: 'Mac' };

function Runtime({ costsVisible }: { costsVisible: boolean }) {
  const runtime = useAppStore(({ app }) => app?.runtime);
  if (!runtime) return null;
  const place = runtime.location ? ` · ${LOCATIONS[runtime.location]}` : '';
  return (
    <>
      <MenuSeparator />
      <MenuHeading>
        {costsVisible && 'Kosten als API-Gegenwert · '}Runtime: {runtime.name}
        {place}
      </MenuHeading>
    </>
  );
}
