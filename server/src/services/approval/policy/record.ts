import type { ComputerUseAutonomy, ComputerUseLevel } from '@norv/shared/computer-use/settings';
import type { Effect, GrantScope, Preview } from '@norv/shared/records/approval';
import type { CardApp } from '@norv/shared/records/cards';
import type { ReadScope } from '#prompts/read-scope.ts';

/** The result of classifying a tool call. */
export interface Classification {
  effect: Effect;
  /**
   * The call also changes something in an app, such as a calendar when it invites people. Rules for changes hold, too.
   */
  isAlsoChange?: boolean;
  /** One sentence about what will happen. */
  title: string;
  /** The names behind the ids in the call, as the app has given them. The card's title begins with them. */
  about?: string;
  preview: Preview;
  /** The connected app that the call goes to. */
  app?: CardApp;
  /** Why the call is forbidden, as a text for the agent. No level, rule or permission can allow it. */
  blocked?: string;
  /** The call always needs a card. A text is shown there as the reason. */
  alwaysAsk?: boolean | string;
  /** An approval of this call is never remembered. */
  onceOnly?: boolean;
  /** The native helper has detected the effect in the target app. A remembered permission covers that target. */
  targetDetected?: boolean;
  /** The permission to offer instead of the one that `grantFor` would derive from the call. */
  grant?: GrantOffer;
  /** Replaces the usual label of the card's button. */
  confirmLabel?: string;
  /** The call might also delete something or cost money. No trust rule allows it, and the CEO never decides it. */
  uncertain?: boolean;
  /**
   * Norvd knows only the tool's name, and no verb in the name reads. Such a call asks at every level until a person
   * always allows it.
   */
  unknownTool?: boolean;
  /** Replaces the risk line that would be derived from effect and target. */
  risk?: string;
}

/** A permission that a card offers to remember. */
export interface GrantOffer {
  key: string;
  label: string;
  scopes: GrantScope[];
}

/** The facts about a run that the classification needs. */
export interface ClassificationContext {
  /** The work folder, where writing files counts as internal. In a project this is the project's folder. */
  workDir: string;
  /** The harness's working directory with its configuration, if it is another folder. */
  runDir?: string;
  /** Additional folders that the run may read, except for hidden paths. */
  readRoots?: string[];
  /** Defaults to `norv`. */
  readScope?: ReadScope;
  /** Why a path in another task's run folder may not be used; null if it may. */
  foreignTask?: (path: string) => string | null;
  /** Resolves all links in a path. Null if the path does not exist. */
  realpath?: (path: string) => string | null;
  isFile?: (path: string) => boolean;
  /** Why a file that the daemon manages may not be changed; null if it may. */
  protected?: (path: string) => string | null;
  /** Whether the run executes in the agent's container. A shell is allowed only there. */
  containerShell?: boolean;
  /**
   * The harness and its browser run with the rights of the host's user. A link that a container has created in a shared
   * folder could then lead to any file, so paths are judged by their real target.
   */
  onHost?: boolean;
  /** The folders that contain everything that containers can write. Links matter only below them. */
  mountRoots?: string[];
  /** The tool name prefixes of the account connectors that this run may use. */
  connectorPrefixes: string[];
  /** Classifies an app's tool with the app catalogue. Null if the agent may not use the tool. */
  appTool?: (name: string, input: unknown) => Classification | null;
  /** The agent's level on the person's own computer. Defaults to `off`. */
  computerUse?: ComputerUseLevel;
  computerUseApps?: string[];
  computerUseDirs?: string[];
  computerUseAutonomy?: ComputerUseAutonomy;
}
