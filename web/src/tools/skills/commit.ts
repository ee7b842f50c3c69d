/** The start of a commit's hash, by which people know it. */
export function shortCommit(hash: string): string {
  return hash.slice(0, 7);
}

/** The address of a repository as people write it: without scheme and host when it lies on GitHub. */
export function shortRepository(url: string): string {
  return url.replace(/^https?:\/\/(?:www\.)?github\.com\//, '');
}
