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

/** Whether a process of the group is left. A process that has ended counts until its parent has noticed that. */
export function hasGroup(group: number): boolean {
  try {
    return process.kill(-group, 0);
  } catch {
    return false;
  }
}
