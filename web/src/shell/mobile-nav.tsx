import type { ReactNode } from 'react';
import { type Route, routeHash, type Section } from '../client/router.ts';
import { selectWaitingCount } from '../client/selectors.ts';
import { type ClientState, useAppStore } from '../client/store.ts';
import { CountBadge } from '../ui/display/badge.tsx';
import { MenuIcon } from '../ui/icons.ts';
import { useSidebar } from '../ui/layout/sidebar.tsx';
import { MOBILE_NAV_ITEMS, NAV_ICONS, useNavItems } from './navigation.ts';

/** The text size is limited, because very large labels would be cut off. */
const ITEM =
  'flex h-14 flex-auto flex-col items-center justify-center gap-1 px-0.5 text-[min(0.625rem,max(10px,2.8vw))]/4 font-medium whitespace-nowrap text-text-3 -outline-offset-2 aria-[current]:text-text [&>span>.lucide]:size-5 aria-[current]:[&>span>.lucide]:stroke-[2.25]';

/** The navigation bar at the bottom of narrow screens. Its last entry opens the sidebar with everything else. */
export function MobileNav({ route }: { route: Route }) {
  const sidebar = useSidebar();
  const items = useNavItems(MOBILE_NAV_ITEMS);
  if (!sidebar?.narrow) return null;
  return (
    <nav
      aria-label="Bereiche"
      className="flex flex-none border-t border-line bg-side pb-[env(safe-area-inset-bottom)] in-data-keyboard:hidden"
    >
      {items.map(({ section, label, icon }) => {
        const Icon = NAV_ICONS[icon];
        return (
          <a
            key={section}
            href={routeHash({ section })}
            aria-current={route.section === section ? 'page' : undefined}
            className={ITEM}
          >
            <Mark section={section}>
              <Icon aria-hidden />
            </Mark>
            {label}
          </a>
        );
      })}
      <button type="button" aria-expanded={sidebar.sheetOpen} onClick={sidebar.toggle} className={ITEM}>
        <span>
          <MenuIcon aria-hidden />
        </span>
        Mehr
      </button>
    </nav>
  );
}

function Mark({ section, children }: { section: Section; children: ReactNode }) {
  const waiting = useAppStore((state) => waitingIn(state, section));
  return (
    <span className="relative">
      {children}
      <CountBadge
        count={waiting}
        label={waiting === 1 ? 'wartet auf dich' : 'warten auf dich'}
        className="absolute -top-2 left-3.5 ring-2 ring-side"
      />
    </span>
  );
}

/** The number of cards and rounds that wait for the person in a section. People without an inbox find them in the chats. */
function waitingIn(state: ClientState, section: Section): number {
  const inbox = state.app?.view?.tasks ? 'needs-you' : 'chats';
  return section === inbox ? selectWaitingCount(state) : 0;
}
