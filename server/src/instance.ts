/** The instance id of every installed daemon. */
export const DEFAULT_INSTANCE = 'default';

/** What names of containers and volumes carry after "norv-", so that two daemons never share them. */
export function instancePrefix(instance: string): string {
  return instance === DEFAULT_INSTANCE ? '' : `${instance}-`;
}
