/** What start-up tells the engine about its surroundings. Never changed afterwards. */
export interface EngineConfig {
  /** The data folder, absolute. */
  dataDir: string;
  /** Euros per US dollar, for harnesses that report dollars. */
  usdEur: number;
  /** The model of small jobs in the background. */
  conciergeModel: string;
  /** The model of new agents, and of those that name none. */
  defaultModel: string;
  /** How runs on this machine reach the daemon. */
  selfUrl: string;
  /** How long a tool call waits for a person before the run pauses, in milliseconds. */
  waitMs: number;
  /** The longest uninterrupted run of a task that was started from outside, in milliseconds. */
  externalRunMaxMs?: number;
  /** How long after the end of an utterance an agent speaks at the earliest, in milliseconds. */
  callThinkPauseMs?: number;
  /** How runs in containers reach the daemon. */
  containerUrl?: string;
  /** Where the Claude command line runs. `container` also without a login that the daemon knows of. */
  claudeLocation?: 'auto' | 'container' | 'host';
  /** Claude in a container may use the API key of the daemon's environment. */
  containerApiKey?: boolean;
  /** Where the model proxy forwards to; read at every request. */
  llmUpstream?: string;
  /** Where the skills of the Claude command line lie. */
  claudeSkillsDir?: string;
  /** Settings of the long-term memory. */
  memory?: object;
  /** The learning loop's default, and how long a task rests before agents learn from it. */
  learning?: { enabled?: boolean; quietMs?: number };
  /** How long a chat keeps its harness process after an answer, in milliseconds; 0 keeps none. */
  warmChatIdleMs?: number;
  /** Looks at new pages in a browser; without one nobody does. */
  pageReviewer?: { close(): unknown } | null;
}
