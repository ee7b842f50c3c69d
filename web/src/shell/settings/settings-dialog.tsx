/*
 * Renders the settings as a dialog with a navigation beside or above one page. The requested page
 * comes from the settings-page module, is checked against the pages available now, and the result
 * selects both the texts in the frame and the content. Choosing an entry only calls openSettings;
 * the dialog follows when useSettingsPage delivers the new value. It keeps no page state of its
 * own, so the request has a single owner.
 */
import { type ReactNode, type Ref, Suspense, useRef } from 'react';
import { useAppStore } from '../../client/store.ts';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { scrollBehavior } from '../../ui/theme/motion.ts';
import { Loading } from '../loading.tsx';
import { closeSettings, openSettings, type SettingsPage, useSettingsPage } from '../settings-page.ts';
import { ViewBoundary } from '../view-boundary.tsx';
import { SETTINGS_CONTENTS } from './page-components.tsx';
import { SETTINGS_SECTIONS, shownPage, visiblePages } from './pages.ts';

/** The settings dialog. Only the displayed page is mounted, so each page starts fresh when it is opened. */
export function SettingsDialog() {
  // Null means that the settings are closed.
  const wanted = useSettingsPage();
  // Subscribed because the available pages depend on it: when the list of users appears or goes
  // away, the navigation changes while the dialog is open.
  const app = useAppStore((state) => state.app);
  const pages = visiblePages(app);
  // Defined even when wanted is null, as shownPage then falls back to the first page. That is why
  // open below tests wanted as well: page alone would hold the dialog open.
  const page = shownPage(wanted, pages);
  // Shared by the dialog and the frame: the frame attaches it to the entry of the current page,
  // and the dialog takes it as its initial focus.
  const current = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      open={wanted !== null && page !== undefined}
      onOpenChange={(open) => open || closeSettings()}
      title="Einstellungen"
      description="Einstellungen für Norvd: Darstellung, Anmeldungen, Sprachmemos, Kosten und Tresor."
      hideTitle
      size="xl"
      initialFocus={current}
      className="h-[min(680px,100dvh-2rem)] max-h-none [&>.ui-dialog-body]:flex-1 [&>.ui-dialog-body]:overflow-hidden [&>.ui-dialog-body]:p-0"
    >
      {page && (
        <SettingsFrame pages={pages} page={page} onChoose={openSettings} currentRef={current}>
          {SETTINGS_CONTENTS[page]?.()}
        </SettingsFrame>
      )}
    </Dialog>
  );
}

/**
 * The frame expects page to be one of pages. Otherwise its texts would still appear, but no entry
 * would be marked as current or receive the ref.
 */
interface SettingsFrameProps {
  pages: readonly SettingsPage[];
  /**
   * Also the key of the scroll container. Choosing another page therefore mounts a new container,
   * which starts at the top and keeps no state from the previous page.
   */
  page: SettingsPage;
  onChoose: (page: SettingsPage) => void;
  /** Ref for the navigation entry of the current page. */
  currentRef?: Ref<HTMLButtonElement>;
  /**
   * May suspend while its code loads. The Suspense boundary sits inside the scroll container, so
   * navigation and title stay visible meanwhile.
   */
  children: ReactNode;
}

/** The dialog's layout: navigation, title and the page, which scrolls by itself. */
function SettingsFrame({ pages, page, onChoose, currentRef, children }: SettingsFrameProps) {
  // Reading description here runs its getter, if the entry has one, on each render of the frame.
  const { label, description } = SETTINGS_SECTIONS[page];
  return (
    <div className="flex h-full min-h-0 flex-col md:flex-row">
      <nav
        aria-label="Einstellungen"
        data-scrolls-sideways
        // On narrow screens, leave room for the dialog's close button beside the navigation.
        className="flex flex-none gap-0.5 overflow-auto border-line p-2 max-md:mr-12 md:w-56 md:flex-col md:border-r md:bg-side"
      >
        <h2 className="px-2 pt-2 pb-3 text-head font-semibold max-md:hidden">Einstellungen</h2>
        {pages.map((id) => {
          // The capital letter matters: JSX would treat a lowercase name as an HTML tag.
          const Icon = SETTINGS_SECTIONS[id].icon;
          return (
            <button
              key={id}
              ref={id === page ? currentRef : undefined}
              type="button"
              aria-current={id === page ? 'page' : undefined}
              onClick={({ currentTarget }) => {
                // The entry stays mounted when the page changes, because its key is the page id,
                // so it can still be scrolled after the choice.
                onChoose(id);
                // With 'nearest', an entry that is fully visible does not move. It matters mostly
                // on narrow screens, where the navigation is a row that scrolls sideways and an
                // entry can be cut off at the edge.
                currentTarget.scrollIntoView({
                  block: 'nearest',
                  inline: 'nearest',
                  behavior: scrollBehavior(),
                });
              }}
              className="flex h-(--control) flex-none items-center gap-2.5 whitespace-nowrap rounded-control px-2 text-ui text-text-2 hover:bg-quiet aria-[current]:bg-pressed aria-[current]:font-medium aria-[current]:text-text"
            >
              <Icon aria-hidden />
              {SETTINGS_SECTIONS[id].label}
            </button>
          );
        })}
      </nav>
      <section className="flex min-h-0 min-w-0 flex-1 flex-col border-line max-md:border-t">
        <header className="flex-none border-b border-line px-5 py-4 md:px-6 md:pr-14">
          <h2 className="text-read font-semibold">{label}</h2>
          <p className="mt-0.5 text-pretty text-ui text-text-3">{description}</p>
        </header>
        <div
          key={page}
          ref={focusableWhileScrolling}
          className="flex min-h-0 flex-1 flex-col overflow-auto px-5 py-5 -outline-offset-2 md:px-6"
        >
          <ViewBoundary place={page}>
            <Suspense fallback={<Loading />}>{children}</Suspense>
          </ViewBoundary>
        </div>
      </section>
    </div>
  );
}
