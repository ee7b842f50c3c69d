/*
 * Shows the artifact gallery with its search and filters. One hook holds what the person has
 * entered and derives a query from it, which contains only the filters in effect. The screen hands
 * that query to the gallery hook, which loads the pages, and passes the result to the body. The
 * toolbar edits the raw values, so typing shows at once while the list follows the delayed search.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import { ALL_DEPARTMENTS, validDepartmentFilter } from '@norv/shared/team/departments';
import { memo, useState } from 'react';
import { byId } from '../../../client/lookup.ts';
import { projectAncestors } from '../../../client/rules/project-tree.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { useDebounced } from '../../../client/use-debounced.ts';
import { Loading } from '../../../shell/loading.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { SearchInput } from '../../../ui/controls/field.tsx';
import { Select } from '../../../ui/controls/select.tsx';
import { LayoutTemplateIcon, SearchIcon, TriangleAlertIcon } from '../../../ui/icons.ts';
import { DepartmentFilter } from '../../../widgets/departments/department-filter.tsx';
import { useDepartments } from '../../../widgets/departments/departments.tsx';
import { SegmentedChoice } from '../../../widgets/forms/segmented-choice.tsx';
import { EmptyState, ErrorNote, PageHeader } from '../../../widgets/page.tsx';
import { useNow30s } from '../../../widgets/records/live.ts';
import { ArtifactGalleryCard } from './gallery-card.tsx';
import { type Gallery, useGallery } from './use-gallery.ts';

/** The value of a select that applies no filter. */
const ALL_FILTER = '__all__';
/**
 * The list is requested for the text after this pause, not for each key.
 */
const SEARCH_DELAY_MS = 200;

/** The gallery of all artifacts that the person may see, as cards with a thumbnail. */
export function ArtifactsScreen() {
  // The filter is held here because both children need it: the toolbar edits it, and the body
  // offers its reset when nothing matches.
  const filter = useGalleryFilter();
  const gallery = useGallery(filter.query);
  return (
    <>
      <PageHeader title="Alle Artefakte" subtitle="Seiten und Dokumente deiner Agenten" />
      <div className="flex min-h-0 flex-1 flex-col overflow-auto">
        <div className="mx-auto flex w-full max-w-7xl flex-1 flex-col px-4 py-5 max-xs:px-2 md:px-6">
          <Toolbar filter={filter} />
          <GalleryBody gallery={gallery} reset={filter.reset} />
        </div>
      </div>
    </>
  );
}

/**
 * Keeps the raw choices in state and returns checked ones. A choice that has become invalid isn't
 * erased, only ignored, so it applies again if its agent or project returns to the store.
 */
function useGalleryFilter() {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const departments = useDepartments();
  const [live, setLive] = useState(false);
  const [agent, setAgentId] = useState(ALL_FILTER);
  const [project, setProjectId] = useState(ALL_FILTER);
  const [department, setDepartmentId] = useState<string>(ALL_DEPARTMENTS);
  const [search, setSearch] = useState('');
  // Trimming comes before the delay, so a space at either end doesn't lead to another search.
  const searched = useDebounced(search.trim(), SEARCH_DELAY_MS);
  // An emptied field ends the search at once.
  const q = search.trim() && searched;

  // The agent or project in the filter may have been deleted, and its select is then not shown.
  const agentId = byId(agents, agent) ? agent : ALL_FILTER;
  const projectId = byId(projects, project) ? project : ALL_FILTER;
  const departmentId = validDepartmentFilter(department, departments);
  // Spreading false or an empty string adds no key, so a filter that is off is absent rather than
  // empty. With live on and the search "plan", this is { live: true, q: 'plan' }. The object is
  // new at each render, but the gallery hook compares the path built from it and reloads only when
  // that text differs.
  const query = {
    ...(live && { live }),
    ...(q && { q }),
    ...(agentId !== ALL_FILTER && { agentId }),
    ...(projectId !== ALL_FILTER && { projectId }),
    ...(departmentId !== ALL_DEPARTMENTS && { departmentId }),
  };
  // `isActive` counts the keys of the query, so during a first search the reset button appears
  // with the delayed text, not with the first key.
  return {
    ...{ agents, projects, live, setLive, agentId, setAgentId, projectId, setProjectId },
    ...{ departmentId, setDepartmentId, search, setSearch },
    query,
    isActive: Object.keys(query).length > 0,
    // Called from a click, the five updates lead to one render and so to one new query. The search
    // doesn't wait for its delay, because an empty field takes effect at once.
    reset() {
      setLive(false);
      setAgentId(ALL_FILTER);
      setProjectId(ALL_FILTER);
      setDepartmentId(ALL_DEPARTMENTS);
      setSearch('');
    },
  };
}

type GalleryFilter = ReturnType<typeof useGalleryFilter>;

/**
 * The field shows the raw search text. Bound to the delayed one, it would lag behind the typing.
 */
function Toolbar({ filter }: { filter: GalleryFilter }) {
  return (
    <div className="mb-5 flex flex-wrap items-center gap-2">
      <SearchInput
        label="Artefakte nach Titel suchen"
        placeholder="Titel suchen…"
        value={filter.search}
        onChange={filter.setSearch}
        className="min-w-0 flex-[1_1_14rem] md:max-w-xs"
      />
      <SegmentedChoice
        label="Live oder alle"
        value={filter.live ? 'live' : 'all'}
        onChange={(value) => filter.setLive(value === 'live')}
        options={[
          { value: 'all', label: 'Alle' },
          { value: 'live', label: 'Live' },
        ]}
      />
      <AgentAndProjectFilter
        agents={filter.agents}
        agentId={filter.agentId}
        setAgentId={filter.setAgentId}
        projects={filter.projects}
        projectId={filter.projectId}
        setProjectId={filter.setProjectId}
      />
      <DepartmentFilter value={filter.departmentId} onChange={filter.setDepartmentId} className="max-w-56" />
      {filter.isActive && (
        <Button variant="ghost" size="sm" onClick={filter.reset}>
          Filter zurücksetzen
        </Button>
      )}
    </div>
  );
}

/**
 * Holds only values that keep their identity while the person types. The whole filter object is
 * new at each render, and passing it or the search text would defeat the memoisation below.
 */
type AgentAndProjectFilterProps = Pick<
  GalleryFilter,
  'agents' | 'agentId' | 'setAgentId' | 'projects' | 'projectId' | 'setProjectId'
>;

/** Memoised, because rendering hundreds of options at each key of the search is slow. */
const AgentAndProjectFilter = memo(function AgentAndProjectFilter(filter: AgentAndProjectFilterProps) {
  // The agent select needs at least two agents, since one leaves nothing to choose between. A
  // single project is enough for the project select.
  const { agents, projects } = filter;
  return (
    <>
      {agents.length > 1 && (
        <Select
          label="Nach Agent filtern"
          size="sm"
          value={filter.agentId}
          onChange={filter.setAgentId}
          options={[
            { value: ALL_FILTER, label: 'Alle Agenten' },
            ...agents.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          className="max-w-56"
        />
      )}
      {projects.length > 0 && (
        <Select
          label="Nach Projekt filtern"
          size="sm"
          value={filter.projectId}
          onChange={filter.setProjectId}
          options={[
            { value: ALL_FILTER, label: 'Alle Projekte' },
            ...projects.map(({ id }) => ({ value: id, label: projectLabel(projects, id) })),
          ]}
          className="max-w-56"
        />
      )}
    </>
  );
});

/**
 * Joins the names in the order that `projectAncestors` returns them, so Haus and Garten become
 * "Haus / Garten". The path tells apart projects that have the same name in different places.
 */
function projectLabel(projects: readonly Project[], projectId: string): string {
  return projectAncestors(projects, projectId)
    .map(({ name }) => name)
    .join(' / ');
}

function GalleryBody({ gallery, reset }: { gallery: Gallery; reset: () => void }) {
  // One time for all cards keeps their relative times consistent. Each new value renders every
  // card again, despite their memoisation.
  const now = useNow30s();
  const { artifacts, error } = gallery;
  // Without a list, the error decides: null means that the first answer is pending, and a text
  // takes the whole area with a button to repeat. Repeating clears the error, so the loading view
  // returns.
  if (!artifacts) {
    if (error === null) return <Loading />;
    return (
      <EmptyState
        icon={<TriangleAlertIcon aria-hidden />}
        title="Artefakte nicht geladen"
        text={error}
        action={<Button onClick={gallery.reload}>Noch einmal</Button>}
      />
    );
  }
  // Once there is a list, a later error leaves the cards in place and appears below them. An empty
  // list with more to load shows only the button for more, as happens when all loaded artifacts
  // were deleted since. `isFiltered` belongs to the loaded list, not to the toolbar, so the empty
  // text changes only with the answer.
  return (
    <>
      {artifacts.length > 0 ? (
        <ul
          aria-label="Artefakte"
          className="grid grid-cols-[repeat(auto-fill,minmax(min(15rem,100%),1fr))] gap-4"
        >
          {artifacts.map((artifact) => (
            <ArtifactGalleryCard key={artifact.id} artifact={artifact} now={now} />
          ))}
        </ul>
      ) : gallery.hasMore ? null : gallery.isFiltered ? (
        <EmptyState
          icon={<SearchIcon aria-hidden />}
          title="Nichts gefunden"
          text="Kein Artefakt passt zu diesen Filtern."
          action={<Button onClick={reset}>Filter zurücksetzen</Button>}
        />
      ) : (
        <EmptyState
          icon={<LayoutTemplateIcon aria-hidden />}
          title="Noch keine Artefakte"
          text="Bitte einen Agenten um ein Dokument, eine Übersicht oder ein kleines Werkzeug — er legt es als Seite an, und sie steht dann hier."
        />
      )}
      <ErrorNote text={error} className="mt-5" />
      {gallery.hasMore && (
        <Button busy={gallery.isLoadingMore} onClick={gallery.loadMore} className="mx-auto mt-5">
          Mehr laden
        </Button>
      )}
    </>
  );
}
