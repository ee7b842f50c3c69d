/*
 * Renders the projects page with its header, search field and rows. The typed text is deferred and
 * normalised into `query`, and `listedProjects` turns that and the store's projects into the rows.
 * An empty query gives the sorted top level; any other gives a flat list of matches from every
 * level, and the rows then show their parent path.
 */
import type { Project } from '@norv/shared/records/project';
import { useDeferredValue, useMemo, useState } from 'react';
import { childProjects, sortProjects } from '../../../client/rules/project-tree.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { SearchInput } from '../../../ui/controls/field.tsx';
import { FolderOpenIcon, PlusIcon } from '../../../ui/icons.ts';
import { EmptyState, PageHeader } from '../../../widgets/page.tsx';
import { openNewProject } from '../new/request.ts';
import { ProjectRow } from './project-row.tsx';

/** The list of top-level projects, or the search results among all projects. */
export function ProjectsList() {
  // Holds the projects of all levels, because the search has to reach subprojects too.
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  // The field is bound to this value directly and changes with each key, while the rows follow the
  // deferred `query`.
  const [search, setSearch] = useState('');
  // Deferred, so that typing stays fast with hundreds of projects.
  const query = useDeferredValue(search).trim().toLowerCase();
  // Since `query` is already trimmed and in lower case, typing "Web" and then a space leaves it at
  // "web". The list is then not computed again.
  const shown = useMemo(() => listedProjects(projects, query), [projects, query]);
  // Two empty cases are kept apart. Without any projects the page offers to create the first one
  // and has no search field. When projects exist but none is listed, the field stays, so that the
  // search can be changed.
  return (
    <>
      <PageHeader
        title="Projekte"
        subtitle="Ordner mit Briefing, in denen deine Agenten arbeiten"
        actions={
          <Button size="sm" onClick={() => openNewProject()}>
            <PlusIcon aria-hidden />
            Neues Projekt
          </Button>
        }
      />
      {projects.length === 0 ? (
        <EmptyState
          icon={<FolderOpenIcon aria-hidden />}
          title="Noch keine Projekte"
          text="Ein Projekt bündelt Dateien, ein Briefing und alle Chats und Aufträge zu einem Thema — z. B. „Webseiten-Crawling“ mit Unterprojekt „Konkurrenz“."
          action={
            <Button variant="primary" onClick={() => openNewProject()}>
              <PlusIcon aria-hidden />
              Erstes Projekt anlegen
            </Button>
          }
        />
      ) : (
        <div className="min-h-0 flex-1 overflow-auto">
          <div className="mx-auto grid w-full max-w-4xl gap-4 px-4 py-5 max-xs:px-2 md:px-6">
            <SearchInput label="Projekte durchsuchen" value={search} onChange={setSearch} />
            {shown.length > 0 ? (
              <ul className="divide-y divide-line overflow-hidden rounded-card border border-line bg-raised">
                {shown.map((project) => (
                  <li key={project.id}>
                    <ProjectRow p={project} withPath={query !== ''} />
                  </li>
                ))}
              </ul>
            ) : (
              <p className="py-10 text-center text-ui text-text-3">Kein Projekt gefunden.</p>
            )}
          </div>
        </div>
      )}
    </>
  );
}

/** The top-level projects, or all projects whose name or goal matches the query. */
export function listedProjects(projects: readonly Project[], query: string): Project[] {
  // Expects a query that is already trimmed and in lower case, as the caller passes it. An
  // upper-case letter in it would never match, because only the project's texts are lowered here.
  if (!query) return sortProjects(childProjects(projects));
  // Name and goal are tested one by one, so a match can't run from the end of one into the other.
  // The query "web" finds the name "Webseiten-Crawling". Matches keep the order of `projects`;
  // only the top level is sorted.
  return projects.filter(({ name, goal }) => [name, goal].some((text) => text.toLowerCase().includes(query)));
}
