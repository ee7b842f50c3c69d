/*
 * Renders the sidebar link of a main section, with a count badge for the sections that have an
 * entry in BADGES. The badge's count is a store selector, so the link follows the state without
 * knowing what is being counted.
 */
import type { NavItem } from '../../client/router.ts';
import { selectWaitingCount } from '../../client/selectors.ts';
import { type ClientState, useAppStore } from '../../client/store.ts';
import { CountBadge, type CountBadgeProps } from '../../ui/display/badge.tsx';
import { NAV_ICONS } from '../navigation.ts';
import { SidebarLink } from './link.tsx';

interface Badge extends Omit<CountBadgeProps, 'count'> {
  count: (state: ClientState) => number;
}

const BADGES: { [S in NavItem['section']]?: Badge } = {
  'needs-you': { count: selectWaitingCount, tone: 'waiting', label: 'warten auf dich' },
  tasks: {
    // Tasks that are running, waiting and done count as 2 here. The result is 0 until the app
    // state is there.
    count: ({ app }) =>
      app?.tasks.filter(({ status }) => status === 'running' || status === 'waiting').length ?? 0,
    tone: 'neutral',
    label: 'laufen oder warten',
  },
};

/**
 * Stands in for sections without a badge, because the store hook has to be called on every render.
 */
const nothing = () => 0;

/** The entry of a main section. */
export function NavEntry({ item, active }: { item: NavItem; active: boolean }) {
  const Icon = NAV_ICONS[item.icon];
  const badge = BADGES[item.section];
  const count = useAppStore(badge?.count ?? nothing);
  return (
    <SidebarLink
      to={{ section: item.section }}
      label={item.label}
      icon={<Icon aria-hidden />}
      active={active}
      trailing={
        badge && count > 0 && <CountBadge count={count} tone={badge.tone ?? 'neutral'} label={badge.label} />
      }
    />
  );
}
