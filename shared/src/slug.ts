const GERMAN: Readonly<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' };

/** The maximum length of a folder name that is derived from a name. */
export const SLUG_MAX = 40;

/**
 * Converts a name into lower-case letters, digits and hyphens. The result is empty if the name contains none of them.
 */
export function slugOf(name: string): string {
  return name
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => GERMAN[letter] ?? letter)
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

/** Returns the folder name for a project. The daemon adds a number if it is already used. */
export function projectSlug(name: string): string {
  const slug = slugOf(name).slice(0, SLUG_MAX);
  return slug === 'agent' ? 'project' : slug || 'project';
}
