import type { CatalogApp } from '@norv/shared/records/apps';

/** Stands for the featured apps where otherwise a category is chosen. An empty filter shows all. */
export const RECOMMENDED_FILTER = '__recommended';

export interface SearchableApp {
  app: CatalogApp;
  text: string;
}

/** The catalogue in the order in which it is shown, with each app's words for the search put together once. */
export function searchableCatalog(catalog: readonly CatalogApp[]): SearchableApp[] {
  return catalog
    .toSorted(
      (one, other) =>
        Number(other.featured) - Number(one.featured) || one.name.localeCompare(other.name, 'de'),
    )
    .map((app) => ({
      app,
      text: [app.name, app.description, app.category, ...app.searchTerms].join(' ').toLowerCase(),
    }));
}

export function categoriesOf(catalog: readonly CatalogApp[]): string[] {
  return [...new Set(catalog.map(({ category }) => category))].sort((one, other) =>
    one.localeCompare(other, 'de'),
  );
}

export function findApps(catalog: readonly SearchableApp[], filter: string, search: string): CatalogApp[] {
  const wanted = search.trim().toLowerCase();
  return catalog
    .filter(({ app, text }) => {
      if (!text.includes(wanted)) return false;
      if (!filter) return true;
      return filter === RECOMMENDED_FILTER ? app.featured : app.category === filter;
    })
    .map(({ app }) => app);
}
