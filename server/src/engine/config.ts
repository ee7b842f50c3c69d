import type { PageReviewer } from '#services/artifacts/review/types.ts';
import type { LearningConfig } from '#services/memory/learning/index.ts';
import type { MemoryConfig } from '#services/memory/types.ts';
import type { OpenAiSettings } from '#services/voice/speech.ts';

/** The engine's configuration. Set once at start-up and never changed. */
export interface DaemonOptions {
  /** The data folder, absolute. */
  dataDir: string;
  /** Euros per US dollar, for harnesses that report dollars. */
  usdEur: number;
  /** The model for small background jobs. */
  conciergeModel: string;
  /** The model for new agents and for agents that have none set. */
  defaultModel: string;
  /** The daemon's URL for runs on this machine. */
  selfUrl: string;
  /** How long a tool call waits for a person before the run pauses, in milliseconds. */
  waitMs: number;
  /** The time limit for one run of an externally triggered task, in milliseconds. */
  externalRunMaxMs?: number;
  /** The minimum pause between the end of an utterance and the agent's reply in a call, in milliseconds. */
  callThinkPauseMs?: number;
  /** The daemon's URL for runs in containers. */
  containerUrl?: string;
  /** Where the Claude command line runs. `container` applies even if the daemon knows of no login. */
  claudeLocation?: 'auto' | 'container' | 'host';
  /** Claude in a container may use the API key of the daemon's environment. */
  containerApiKey?: boolean;
  /** The URL that the model proxy forwards to. Read on every request. */
  llmUpstream?: string;
  /** The base URL of the MCP registry, in place of the public one. */
  mcpRegistryUrl?: string;
  /** How OpenAI's speech services and embeddings are reached. */
  openAi?: OpenAiSettings;
  /** Where the local Ollama service is, in place of the usual address on this machine. */
  ollamaUrl?: string;
  /** The folder with the Claude command line's skills. */
  claudeSkillsDir?: string;
  /** Settings of the long-term memory. Most are for tests. */
  memory?: MemoryConfig;
  /** Whether learning is on by default, and how long a task must be quiet before agents learn from it. */
  learning?: LearningConfig;
  /** How long a warm process may stay idle, in milliseconds. 0 disables warm processes. */
  warmChatIdleMs?: number;
  /** Reviews new pages in a browser. Without it, pages are not reviewed. */
  pageReviewer?: PageReviewer | null;
}
