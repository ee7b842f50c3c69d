import type { ComputerUseAutonomy, ComputerUseLevel } from '@norv/shared/computer-use/settings';
import type { Effect, GrantScope, Preview } from '@norv/shared/records/approval';
import type { CardApp } from '@norv/shared/records/cards';
import type { ReadScope } from '#prompts/read-scope.ts';

/** What one tool call does, whoever judged it. */
export interface Classification {
  effect: Effect;
  /** One sentence about what will happen. */
  title: string;
  preview: Preview;
  /** The connected app that the call goes to. */
  app?: CardApp;
  /** Not allowed, whatever level, rule or permission: the reason for the agent. */
  blocked?: string;
  /** Always a card; a text is the reason that stands on it. */
  alwaysAsk?: boolean | string;
  /** An approval of this call is never remembered. */
  onceOnly?: boolean;
  /** The helper found the effect at its target on the person's computer; remembering covers that target. */
  targetDetected?: boolean;
  /** The one offer to remember, in place of the one that follows from the call. */
  grant?: GrantOffer;
  /** In place of the usual label of the card's button. */
  confirmLabel?: string;
  /** Behind the effect may hide deleting or money: no trust rule lets it pass, and the CEO never decides it. */
  uncertain?: boolean;
  /** In place of the risk line that follows from effect and target. */
  risk?: string;
}

/** What a card offers to remember. */
export interface GrantOffer {
  key: string;
  label: string;
  scopes: GrantScope[];
}

/** What a gate knows about the run for one call. */
export interface ClassificationContext {
  /** Files in it are internal: the project folder in a project. */
  workDir: string;
  /** The harness's current folder with its configuration, where it is another one. */
  runDir?: string;
  /** Further folders, only to be read; hidden paths in them stay closed. */
  readRoots?: string[];
  /** Missing is "norv". */
  readScope?: ReadScope;
  /** Why a path in another task's run folder is closed, or null. */
  foreignTask?: (path: string) => string | null;
  /** The path with its links resolved, or null where it doesn't exist. */
  realpath?: (path: string) => string | null;
  isFile?: (path: string) => boolean;
  /** Why a file that the daemon keeps itself is closed, or null. */
  protected?: (path: string) => string | null;
  /** The run works in the agent's container; only there is a shell allowed. */
  containerShell?: boolean;
  /**
   * The agent's command line and its browser run with the rights of the host's user, where a link that a
   * container left in a shared folder leads out of it: paths are judged by where they really lead.
   */
  onHost?: boolean;
  /** The folders above all that containers write: a link stands for another place only below them. */
  mountRoots?: string[];
  /** Prefixes of the tools of the account connectors that this run may use. */
  connectorPrefixes: string[];
  /** The judgement of the app catalogue; null where the agent may not use the tool. */
  appTool?: (name: string, input: unknown) => Classification | null;
  /** What the agent may do on the person's own computer; missing is "off". */
  computerUse?: ComputerUseLevel;
  computerUseApps?: string[];
  computerUseDirs?: string[];
  computerUseAutonomy?: ComputerUseAutonomy;
}
