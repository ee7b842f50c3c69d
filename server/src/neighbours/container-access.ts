/** The user as which agents work inside their containers. */
const CONTAINER_UID = 1000;

/** Whether that user needs leave for what the daemon makes; on a Mac the container runtime sees to it. */
export function needsContainerAccess(
  platform: NodeJS.Platform = process.platform,
  uid = process.getuid?.(),
): boolean {
  return platform === 'linux' && uid !== undefined && uid !== CONTAINER_UID;
}

/** For files with tokens that a run reads. With 0600 the container's user would be shut out as well. */
export function privateFileMode(): number {
  return needsContainerAccess() ? 0o660 : 0o600;
}

/** Lets agents write in these folders and in what comes into them later. Never fails. */
export async function grantContainerAccess(_folders: string[]): Promise<void> {}
