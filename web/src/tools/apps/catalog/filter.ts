import type { CatalogApp } from '@norv/shared/records/apps';

/** The filter value for recommended apps. Other values are categories, and an empty filter shows all apps. */
export const RECOMMENDED_FILTER = '__recommended';

export interface SearchableApp {
  app: CatalogApp;
  text: string;
}

/** Sorts the catalogue for display, and prepares the search text of each app once. */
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
