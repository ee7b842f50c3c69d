const GERMAN: Readonly<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' };

/** How long a folder name may get that is made from a name. */
export const SLUG_MAX = 40;

/** A name in letters, digits and hyphens alone; empty when it has none of them. */
export function slugOf(name: string): string {
  return name
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => GERMAN[letter] ?? letter)
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

/** The folder in the data folder for a project of this name. The daemon numbers it when the name is taken. */
export function projectSlug(name: string): string {
  const slug = slugOf(name).slice(0, SLUG_MAX);
  return slug === 'agent' ? 'project' : slug || 'project';
}
