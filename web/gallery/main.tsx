/**
 * Shows every control and every card in every state, for developers, screenshots and tests. Only the development server
 * and the tests serve this page: run `npm run dev` and open /gallery/. `?section=fields,choices` shows only these
 * sections, and `?chat=ID` shows the cards of a real chat from the connected daemon.
 */
import './gallery.css';
import { type ReactNode, StrictMode, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { startClient } from '../src/client/start.ts';
import { MonitorIcon, MoonIcon, PaletteIcon, SunIcon } from '../src/ui/icons.ts';
import { Toaster } from '../src/ui/layers/toaster.tsx';
import {
  Sidebar,
  SidebarFrame,
  SidebarGroup,
  SidebarItem,
  SidebarToggle,
} from '../src/ui/layout/sidebar.tsx';
import { applyTheme, setTheme, type Theme, useTheme } from '../src/ui/theme/theme.ts';
import { applyAppearance, type Palette, setPalette, usePalette } from '../src/widgets/appearance.ts';
import { SegmentedChoice } from '../src/widgets/forms/segmented-choice.tsx';
import { PageHeader } from '../src/widgets/page.tsx';
import { LiveCards } from './live-cards.tsx';
import { answers } from './samples/answers.ts';
import { approvals } from './samples/approvals.ts';
import { apps } from './samples/apps.ts';
import { missions } from './samples/missions.ts';
import { people } from './samples/people.ts';
import { proposals } from './samples/proposals.ts';
import { quiet } from './samples/quiet.ts';
import { settings } from './samples/settings.ts';
import { tasks } from './samples/tasks.ts';
import { AgentSettings } from './sections/agent-settings.tsx';
import { Buttons } from './sections/buttons.tsx';
import { Cards, showWorkforce } from './sections/cards.tsx';
import { Choices } from './sections/choices.tsx';
import { Colours } from './sections/colours.tsx';
import { Computers } from './sections/computers.tsx';
import { Fields } from './sections/fields.tsx';
import { Figures } from './sections/figures.tsx';
import { Layers } from './sections/layers.tsx';
import { Marks } from './sections/marks.tsx';
import { Messages } from './sections/messages.tsx';
import { Navigation } from './sections/navigation.tsx';
import { Pickers } from './sections/pickers.tsx';
import { Rounds } from './sections/rounds.tsx';
import { Routines } from './sections/routines.tsx';
import { Screen } from './sections/screen.tsx';
import { Surfaces } from './sections/surfaces.tsx';
import { Words } from './sections/words.tsx';

/** All sections, in the order of the page. A new section needs a line here. */
const SECTIONS: { id: string; title: string; view: () => ReactNode }[] = [
  { id: 'screen', title: 'Zusammen', view: Screen },
  { id: 'colours', title: 'Farben und Schrift', view: Colours },
  { id: 'buttons', title: 'Knöpfe', view: Buttons },
  { id: 'fields', title: 'Felder', view: Fields },
  { id: 'choices', title: 'Auswahl', view: Choices },
  { id: 'pickers', title: 'Auswahl von Agenten, Projekten und Ordnern', view: Pickers },
  { id: 'agent-settings', title: 'Harness und Stimme eines Agenten', view: AgentSettings },
  { id: 'layers', title: 'Ebenen', view: Layers },
  { id: 'marks', title: 'Zeichen und Zustände', view: Marks },
  { id: 'figures', title: 'Figuren', view: Figures },
  { id: 'surfaces', title: 'Flächen', view: Surfaces },
  { id: 'words', title: 'Texte', view: Words },
  { id: 'messages', title: 'Nachrichtenliste', view: Messages },
  { id: 'navigation', title: 'Seitenleiste', view: Navigation },
  { id: 'rounds', title: 'Runden', view: Rounds },
  { id: 'computers', title: 'Computer der Agenten und eigener Rechner', view: Computers },
  { id: 'approvals', title: 'Karten: Freigaben', view: () => <Cards samples={approvals} /> },
  {
    id: 'answers',
    title: 'Karten: Rückfragen, Ergebnisse, Übernahmen',
    // Gallery renders a view without props, so a section that needs samples wraps Cards in a small
    // component of its own. The same Cards component serves several sections, which differ only in
    // the list they pass.
    view: () => <Cards samples={answers} />,
  },
  { id: 'tasks', title: 'Karten: Hintergrundarbeit', view: () => <Cards samples={tasks} /> },
  { id: 'settings', title: 'Karten: Einstellungsvorschläge', view: () => <Cards samples={settings} /> },
  { id: 'apps', title: 'Karten: Apps', view: () => <Cards samples={apps} /> },
  {
    id: 'quiet',
    title: 'Karten: Gelerntes, Anrufe, Übergaben, Zusagen',
    // Arrow components like this one must stay in the module-level list. If they were made inside
    // Gallery, React would see a new component type on every render and mount the cards afresh,
    // which loses their state.
    view: () => <Cards samples={quiet} />,
  },
  { id: 'people', title: 'Karten: Neue Agenten und Teams', view: () => <Cards samples={people} /> },
  { id: 'routines', title: 'Karten: Routinen', view: Routines },
  { id: 'missions', title: 'Karten: Vorhaben', view: () => <Cards samples={missions} /> },
  {
    id: 'proposals',
    title: 'Karten: Projekte, Runden, Skills, Stimmen, Vollmachten',
    view: () => <Cards samples={proposals} />,
  },
];

/**
 * Lays out the gallery from SECTIONS: the sidebar links to sections through the query string, and
 * the main area renders those that the query selects. An entry's id serves as React key, as the
 * element id of the section and as the value in `?section=`, so it must be unique, and renaming it
 * breaks existing links and selectors.
 */
function Gallery() {
  // Without the parameter, `get` gives null, the optional chain stops and the result is an empty
  // list. `?section=fields,choices` becomes ['fields', 'choices']. The filter drops empty parts,
  // so `?section=` also counts as no selection instead of as one section with an empty id.
  const only = new URLSearchParams(location.search).get('section')?.split(',').filter(Boolean) ?? [];
  // The filter runs over SECTIONS, so the page keeps its own order whatever order the query has:
  // `choices,fields` still shows the fields first. An unknown id matches nothing, and a query with
  // only unknown ids leaves the main area empty.
  const shown = only.length > 0 ? SECTIONS.filter(({ id }) => only.includes(id)) : SECTIONS;
  // The sidebar maps over SECTIONS and not over `shown`, so the other sections stay reachable
  // while a selection is active. A link sets one id and replaces the whole query; several ids at
  // once need a query written by hand. Each section has its own Suspense boundary, so one that
  // waits for code or data does not hide its neighbours.
  return (
    <SidebarFrame>
      <Sidebar
        label="Bausteine"
        header={
          <div className="flex items-center justify-between py-1 pl-2">
            <b className="text-head font-semibold in-data-folded:hidden">Bausteine</b>
            <SidebarToggle />
          </div>
        }
      >
        <SidebarGroup>
          {SECTIONS.map(({ id, title }) => (
            <SidebarItem key={id} label={title} active={only.includes(id)} href={`?section=${id}`} />
          ))}
          {only.length > 0 && <SidebarItem label="Alle zeigen" href="?" />}
        </SidebarGroup>
      </Sidebar>
      <main className="flex min-h-0 flex-col">
        <PageHeader title="Bausteine" subtitle="Woraus jeder Bildschirm gemacht ist" actions={<Look />} />
        <div id="sections" className="min-h-0 flex-1 overflow-auto">
          <div className="mx-auto max-w-5xl px-4 py-8 md:px-8">
            {shown.map(({ id, title, view: View }) => (
              <section key={id} id={id} className="mb-16">
                <h2 className="mb-6 text-title font-semibold">{title}</h2>
                <Suspense>
                  <View />
                </Suspense>
              </section>
            ))}
          </div>
        </div>
      </main>
    </SidebarFrame>
  );
}

/**
 * The two switches in the page header, for the palette and for light or dark. Neither keeps state
 * here: the values come from the hooks and changes go straight to the shared setters, so the
 * choice applies to the entire page and not to one section. Options that show only an icon carry
 * an aria-label, because they have no text to name them.
 */
function Look() {
  const { theme } = useTheme();
  const palette = usePalette();
  return (
    <>
      <SegmentedChoice<Palette>
        label="Farben"
        size="sm"
        value={palette}
        onChange={setPalette}
        options={[
          { value: 'mono', label: 'Mono' },
          { value: 'colorful', label: <PaletteIcon aria-label="Farbig" className="size-3.5" /> },
        ]}
      />
      <SegmentedChoice<Theme>
        label="Helligkeit"
        size="sm"
        value={theme}
        onChange={setTheme}
        options={[
          { value: 'light', label: <SunIcon aria-label="Hell" className="size-3.5" /> },
          { value: 'dark', label: <MoonIcon aria-label="Dunkel" className="size-3.5" /> },
          { value: 'system', label: <MonitorIcon aria-label="Wie System" className="size-3.5" /> },
        ]}
      />
    </>
  );
}

const root = document.getElementById('root');
// Stops with a clear message if the HTML lacks the element. The check also narrows the type, since
// `createRoot` below does not accept null.
if (!root) throw new Error('The page has no element #root');

// Palette and theme are applied before React renders, so the first render already starts from the
// chosen look.
applyAppearance();
applyTheme();
/**
 * An empty `?chat=` gives an empty string, which is falsy both here and in the render below, so it
 * leads to the gallery just as a missing parameter does.
 */
const chatId = new URLSearchParams(location.search).get('chat');
// Exactly one source of data is set up, and before the first render: the client for a real chat,
// or the sample workforce for the gallery. This condition must match the one that picks LiveCards
// or Gallery below, or the cards would render without the data they expect.
if (chatId) startClient();
else showWorkforce();
// The outer Suspense covers whichever view was picked. The Toaster sits beside it, so messages can
// still appear while the view is suspended. In development StrictMode runs renders and effects
// twice, so sections must tolerate that.
createRoot(root).render(
  <StrictMode>
    <Suspense>{chatId ? <LiveCards chatId={chatId} /> : <Gallery />}</Suspense>
    <Toaster />
  </StrictMode>,
);
