/**
 * Sends a signal to all processes of a group. The group has the id of the process that was started with `detached`.
 * Returns false if none of them is left.
 */
export function signalGroup(group: number, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}
