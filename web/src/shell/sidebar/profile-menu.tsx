/*
 * Renders the person's entry in the sidebar and the dropdown menu it opens. useMonthCosts turns
 * the store's costs and budgets into one MonthCosts value, which feeds both the status line of the
 * entry and the content of the menu. The connection state takes precedence over the costs: while
 * disconnected, the entry reports only that. The menu's content is a separate lazy module inside
 * an OverlayBoundary.
 */
import { formatEuro } from '../../client/format.ts';
import type { Route } from '../../client/router.ts';
import { personInitials } from '../../client/rules/rounds.ts';
import { useCostsVisible, useIsOwner, useOwnerName } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { cx } from '../../ui/cx.ts';
import { Avatar } from '../../ui/display/avatar.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { ChevronsUpDownIcon } from '../../ui/icons.ts';
import { DropdownMenu } from '../../ui/layers/menu.tsx';
import { SidebarItem, useSidebar } from '../../ui/layout/sidebar.tsx';
import { lazyView } from '../lazy-view.tsx';
import { OverlayBoundary } from '../view-boundary.tsx';
import { type MonthCosts, monthCosts } from './costs.ts';

/**
 * The dynamic import keeps the menu's content out of the sidebar's own module. A static import of
 * it elsewhere in the sidebar would undo that.
 */
const Content = lazyView(async () => (await import('./profile-menu-content.tsx')).ProfileMenuContent);

/**
 * The person's entry at the end of the sidebar: name, connection and this month's costs, with a menu that leads to
 * the settings.
 */
export function SidebarProfileMenu({ route }: { route: Route }) {
  // May be missing, so each place that displays it has its own fallback.
  const name = useOwnerName();
  const connected = useAppStore((state) => state.connected);
  const costsVisible = useCostsVisible();
  const costs = useMonthCosts();
  // On narrow screens the menu opens upwards, as there is no room beside the sidebar. The optional
  // access covers a missing sidebar context.
  const narrow = useSidebar()?.narrow;
  const connection = connected ? 'verbunden' : 'getrennt — verbinde neu';
  // A list and not a string, because each part is rendered as an unbreakable unit and serves as
  // its own key. The parts must therefore differ from each other.
  const status = connected && costsVisible ? costsLine(costs) : [connection];
  // Used twice: as the icon of the entry and in the header of the open menu.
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
        // Each part stays on one line, and parts without room wrap to the next.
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
          {/* Hidden from screen readers, which expect only entries in a menu. The menu's accessible name says the
              same. */}
          <header aria-hidden className="flex items-center gap-2.5 px-2 py-2">
            {face}
            <div className="min-w-0">
              <p className="truncate font-semibold">{name ?? 'Du'}</p>
              <p className="truncate text-label text-text-3">Norvd · {connection}</p>
            </div>
          </header>
          <OverlayBoundary>
            <Content route={route} costs={costs} />
          </OverlayBoundary>
        </DropdownMenu>
      )}
    />
  );
}

/**
 * Costs and budgets are read by separate selectors, which return the store's own objects. One
 * selector that combined them would create a new object on each read.
 */
function useMonthCosts(): MonthCosts {
  const owner = useIsOwner();
  const costs = useAppStore(({ app }) => app?.costs);
  const budgets = useAppStore(({ app }) => app?.budgets);
  // Before the app state is there, zero costs stand in, so the result is 0 without a share.
  return monthCosts({ costs: costs ?? { monthEur: 0, perAgent: {} }, ...(budgets && { budgets }) }, owner);
}

function costsLine({ shown, share }: MonthCosts): string[] {
  const month = `${formatEuro(shown)} diesen Monat`;
  // Costs of 30 with a limit of 40 give a share of 0.75 and thus "75 %". The share is capped at 1,
  // so costs above the limit still read "100 %". The dot belongs to the first part, so it stays at
  // the end of that line when the second part wraps.
  return share === undefined ? [month] : [`${month} ·`, `${Math.round(share * 100)} % der Kostengrenze`];
}
