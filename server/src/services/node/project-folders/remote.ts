const REMOTE_MAX = 500;

/** Matches user name and password in http and https addresses. */
const USER_INFORMATION = /(https?:\/\/)[^/\s"]*@/gi;

/** Removes user names and passwords from the addresses in a text. */
export function stripUserInformation(text: string): string {
  return text.replace(USER_INFORMATION, '$1');
}

/** Returns a remote's address without credentials, or null if there is none. */
export function withoutCredentials(remote: string): string | null {
  return stripUserInformation(remote.slice(0, 4 * REMOTE_MAX)).slice(0, REMOTE_MAX) || null;
}
