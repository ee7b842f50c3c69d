/** What an agent can do itself in a chat; a chat without tools has none of this. */
export interface ChatToolsInfo {
  /** The chat folder: where the agent writes, unless the project's folder is writable. */
  folder: string;
  /** The chat runs in one of the owner's own containers, where Bash is allowed. */
  shell: boolean;
  /** There is no container at all, so a task would have no shell either. */
  noShellAnywhere?: boolean;
  /** The person's Mac folders that can be read in the chat's container, with their paths there. */
  macFolders: { label: string; mount: string }[];
  /** Labels of those that can't be read yet: switched off, or macOS still asks the person. */
  macPending?: string[];
  /** Labels of those that `mac_files` reads through the desktop app; never beside `macFolders`. */
  macNode?: string[];
  /** The name of that Mac. */
  macDevice?: string;
  /** Labels of those that the owner switched off there. */
  macNodeOff?: string[];
  /** The folder of the chat's project. `external`: it is the person's own. */
  project?: { folder: string; writable: boolean; external: boolean } | null;
  browser?: boolean;
  /** `create_pdf` is available. */
  pdf?: boolean;
  /** The agent has apps here. */
  apps?: boolean;
  /** Names of the account connectors that are on here. */
  connectors?: string[];
}
