/** The short form of a commit hash. */
export function shortCommit(hash: string): string {
  return hash.slice(0, 7);
}

/** Shortens a repository's address to "owner/repo" if it is on GitHub. */
export function shortRepository(url: string): string {
  return url.replace(/^https?:\/\/(?:www\.)?github\.com\//, '');
}
