import type { Route } from '../../client/router.ts';

const PREFIX = 'q=';

/** The route of the memory with this search. */
export function memorySearchRoute(words: string): Route {
  return { section: 'memory', id: PREFIX + encodeURIComponent(words) };
}

/** The searched words in the id of the memory's route. Undefined if the id is that of a fact. */
export function searchedWords(id: string | undefined): string | undefined {
  if (!id?.startsWith(PREFIX)) return undefined;
  try {
    return decodeURIComponent(id.slice(PREFIX.length));
  } catch {
    // Somebody has shortened the address.
    return '';
  }
}
