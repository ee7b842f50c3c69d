/**
 * Advises a person whose run of Codex or Grok is not signed in. The sign-in with a code is stored in the daemon's own
 * Docker and does not reach the computers on a node.
 */
export function signInAdvice(isOnNode = false): string {
  return isOnNode
    ? 'die Anmeldung mit einem Code gilt nicht für Computer auf deinem Mac, dort braucht es einen API-Key (im Profil unter KI-Programm).'
    : 'im Profil unter KI-Programm anmelden.';
}
