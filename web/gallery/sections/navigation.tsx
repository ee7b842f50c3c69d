/*
 * Renders one gallery sample of the app's navigation frame with a page header beside it. The
 * sidebar and the header are siblings inside one SidebarFrame, and each holds its own
 * SidebarToggle, so folding can be started from either side. Labels, counts and status dots are
 * literals in the markup, and no state is kept here. The items differ in the props they are given,
 * so that plain, active, strong, nested and action-carrying rows can be compared in one list.
 */
import { IconButton } from '../../src/ui/controls/button.tsx';
import { Avatar } from '../../src/ui/display/avatar.tsx';
import { CountBadge, StatusDot } from '../../src/ui/display/badge.tsx';
import { Kbd } from '../../src/ui/display/kbd.tsx';
import { ChevronRightIcon, EllipsisIcon, PlusIcon, SearchIcon, UsersIcon } from '../../src/ui/icons.ts';
import { DropdownMenu, MenuItem } from '../../src/ui/layers/menu.tsx';
import {
  Sidebar,
  SidebarFrame,
  SidebarGroup,
  SidebarItem,
  SidebarToggle,
} from '../../src/ui/layout/sidebar.tsx';
import { PageHeader } from '../../src/widgets/page.tsx';
import { Sample } from '../sample.tsx';

/**
 * Takes no props and reads no store, so the sample looks the same whether or not a daemon answers.
 * The header's back and title handlers are empty functions: they are passed so that the header has
 * something to call, and a click changes nothing here.
 */
export function Navigation() {
  // The wrapper gives the child with the class ui-frame a fixed height of 36rem, which keeps the
  // frame inside the bordered box. The product name carries in-data-folded:hidden and disappears
  // once an ancestor has the folded data attribute, which leaves the toggle in the header row. The
  // second toggle in the page header has md:hidden, so it shows on narrow windows only. The two
  // project rows show both values of expanded: the open one turns its chevron by 90 degrees and
  // passes child items in sub, the closed one does neither. The flex-1 column needs min-w-0 to
  // shrink below the width of its content.
  return (
    <Sample name="Faltet sich zu Symbolen; auf schmalen Fenstern ein Blatt" wide>
      <div className="overflow-hidden rounded-card border border-line [&>.ui-frame]:h-[36rem]">
        <SidebarFrame>
          <Sidebar
            label="Beispiel"
            header={
              <div className="flex items-center gap-2 py-1 pl-2">
                <b className="mr-auto text-head font-semibold in-data-folded:hidden">Norvd</b>
                <SidebarToggle />
              </div>
            }
            footer={
              <ul>
                <SidebarItem
                  label="Ada Berger"
                  icon={<Avatar size="sm">A</Avatar>}
                  trailing={<Kbd>⌘,</Kbd>}
                />
              </ul>
            }
          >
            <SidebarGroup>
              <SidebarItem label="Suchen" icon={<SearchIcon aria-hidden />} trailing={<Kbd>⌘K</Kbd>} />
              <SidebarItem
                label="Braucht dich"
                icon={<UsersIcon aria-hidden />}
                trailing={<CountBadge count={2} label="warten auf dich" />}
              />
            </SidebarGroup>
            <SidebarGroup
              label="Projekte"
              action={
                <IconButton label="Neues Projekt" size="xs">
                  <PlusIcon aria-hidden />
                </IconButton>
              }
            >
              <SidebarItem
                label="Website-Relaunch"
                icon={<ChevronRightIcon aria-hidden className="rotate-90" />}
                expanded
                trailing={<StatusDot tone="working" pulse title="läuft" />}
                action={
                  <DropdownMenu
                    side="right"
                    trigger={
                      <IconButton label="Menü für Website-Relaunch" size="xs" tooltip={false}>
                        <EllipsisIcon aria-hidden />
                      </IconButton>
                    }
                  >
                    <MenuItem>Umbenennen</MenuItem>
                  </DropdownMenu>
                }
                sub={
                  <>
                    <SidebarItem label="Texte" />
                    <SidebarItem label="Bilder" />
                  </>
                }
              />
              <SidebarItem label="Steuer 2026" icon={<ChevronRightIcon aria-hidden />} expanded={false} />
            </SidebarGroup>
            <SidebarGroup label="Chats">
              <SidebarItem
                label="Lukas"
                active
                icon={<Avatar size="sm">L</Avatar>}
                trailing={<StatusDot tone="waiting" title="wartet auf dich" />}
              />
              <SidebarItem
                label="Ida"
                strong
                icon={<Avatar size="sm">I</Avatar>}
                trailing={<StatusDot tone="accent" title="Neue Nachricht" />}
              />
              <SidebarItem label="Jonas" icon={<Avatar size="sm">J</Avatar>} />
            </SidebarGroup>
          </Sidebar>
          <div className="min-w-0 flex-1">
            <PageHeader
              title="Lukas"
              subtitle="Buchhaltung · wartet auf dich"
              leading={<Avatar>L</Avatar>}
              onBack={() => {}}
              backOnNarrowOnly
              onTitleClick={() => {}}
              titleHint="Profil & Einstellungen"
              actions={
                <>
                  <SidebarToggle className="md:hidden" />
                  <IconButton label="Weitere Aktionen">
                    <EllipsisIcon aria-hidden />
                  </IconButton>
                </>
              }
            />
          </div>
        </SidebarFrame>
      </div>
    </Sample>
  );
}
