const REMOTE_MAX = 500;

/** User name and password in http and https addresses. */
const USER_INFORMATION = /(https?:\/\/)[^/\s"]*@/gi;

/** The text without what could sign in at a git server. */
export function stripUserInformation(text: string): string {
  return text.replace(USER_INFORMATION, '$1');
}

/** A remote's address as others may see it; null when there is none. */
export function withoutCredentials(remote: string): string | null {
  return stripUserInformation(remote.slice(0, 4 * REMOTE_MAX)).slice(0, REMOTE_MAX) || null;
}
