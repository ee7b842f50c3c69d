import type { Harness } from './records/agent.ts';

/** One model that a harness offers. */
interface HarnessModel {
  /** The name that is passed to the command line. */
  id: string;
  label: string;
  /** The purpose of the model, in a few words. */
  hint: string;
}

export interface HarnessInfo {
  id: Harness;
  name: string;
  provider: string;
  /** Path of the logo in the web interface. */
  logo: string;
  description: string;
  /**
   * The first three models are ordered by tier: fast and cheap, general purpose, most capable. Further ones have no
   * tier.
   */
  models: [fast: HarnessModel, workhorse: HarnessModel, hardest: HarnessModel, ...others: HarnessModel[]];
  /** The default model for tasks. */
  defaultModel: string;
  /** The suggested model for chats. */
  chatModel: string;
  /** Matches the freely entered model names that belong to this harness. */
  modelPattern: RegExp;
  login: {
    subscription: string;
    apiKey: string;
    /** The environment variable that passes an API key to a run. */
    apiKeyName: string;
    apiKeyPattern: RegExp;
  };
  /** The limitations of this harness, shown before an agent is switched to it. */
  limits: string[];
}

const NO_CONNECTORS = 'Keine Konnektoren aus dem Claude-Konto — Dienste laufen über Apps in Norvd.';
const ONLY_IN_CONTAINER = 'Läuft nur im eigenen Computer des Agenten (Docker).';

/** The agent command lines that can carry out a run. */
export const HARNESSES: Record<Harness, HarnessInfo> = {
  claude: {
    id: 'claude',
    name: 'Claude',
    provider: 'Anthropic',
    logo: '/brands/harness/claude.svg',
    description:
      'Claude CLI über ein Claude-Abo — kann alles in Norvd, auch die Konnektoren des Claude-Kontos.',
    models: [
      { id: 'haiku', label: 'Haiku', hint: 'schnell und günstig' },
      { id: 'sonnet', label: 'Sonnet', hint: 'Arbeitspferd' },
      { id: 'opus', label: 'Opus', hint: 'für das Schwierigste' },
    ],
    defaultModel: 'sonnet',
    chatModel: 'sonnet',
    modelPattern: /^claude-/,
    login: {
      subscription: 'Einmal `claude setup-token` im Terminal, Token in Norvd einfügen.',
      apiKey: 'Anthropic-API-Key (nur mit NORV_CONTAINER_API_KEY=1).',
      apiKeyName: 'ANTHROPIC_API_KEY',
      apiKeyPattern: /^sk-ant-/,
    },
    limits: [],
  },
  codex: {
    id: 'codex',
    name: 'Codex',
    provider: 'OpenAI',
    logo: '/brands/harness/codex.svg',
    description: 'OpenAI Codex-CLI im Container des Agenten — mit ChatGPT-Anmeldung oder OpenAI-API-Key.',
    models: [
      { id: 'gpt-6-luna', label: 'GPT-6 Luna', hint: 'schnell und günstig' },
      { id: 'gpt-6-sol', label: 'GPT-6 Sol', hint: 'Arbeitspferd' },
      { id: 'gpt-6-astra', label: 'GPT-6 Astra', hint: 'für das Schwierigste' },
      { id: 'gpt-5.5', label: 'GPT-5.5', hint: 'ältere Generation' },
    ],
    defaultModel: 'gpt-6-sol',
    chatModel: 'gpt-6-luna',
    modelPattern: /^(gpt-|o\d|codex-)/,
    login: {
      subscription: 'Mit deinem ChatGPT-Konto anmelden (Code im Browser bestätigen).',
      apiKey: 'OpenAI-API-Key — wird pro Token abgerechnet.',
      apiKeyName: 'CODEX_API_KEY',
      apiKeyPattern: /^sk-/,
    },
    limits: [
      NO_CONNECTORS,
      'Kosten sind geschätzt (aus Tokens), eine Grenze während des Laufs gibt es nicht — Norvd prüft die Kostengrenze vor jedem Lauf.',
      ONLY_IN_CONTAINER,
    ],
  },
  grok: {
    id: 'grok',
    name: 'Grok',
    provider: 'xAI',
    logo: '/brands/harness/grok.svg',
    description: 'Grok Build CLI von xAI im Container des Agenten — mit Grok-Anmeldung oder xAI-API-Key.',
    models: [
      { id: 'grok-4.5', label: 'Grok 4.5', hint: 'Standard von Grok Build' },
      { id: 'grok-4.6', label: 'Grok 4.6', hint: 'Arbeitspferd' },
      { id: 'grok-4.7', label: 'Grok 4.7', hint: 'neuestes Flaggschiff' },
    ],
    defaultModel: 'grok-4.6',
    chatModel: 'grok-4.6',
    modelPattern: /^grok-/,
    login: {
      subscription: 'Mit deinem Grok/X-Konto anmelden (Code im Browser bestätigen).',
      apiKey: 'xAI-API-Key — wird pro Token abgerechnet.',
      apiKeyName: 'XAI_API_KEY',
      apiKeyPattern: /^xai-/,
    },
    limits: [
      NO_CONNECTORS,
      'Kosten meldet Grok nur bei API-Key; sonst schätzt Norvd aus Tokens. Keine harte Grenze pro Lauf.',
      ONLY_IN_CONTAINER,
    ],
  },
};

/** All harnesses, in the order of the pickers. */
export const HARNESS_LIST: HarnessInfo[] = [HARNESSES.claude, HARNESSES.codex, HARNESSES.grok];

/** The order that applies if none was ever stored. All harnesses are then switched on. */
export const DEFAULT_HARNESS_ORDER: Harness[] = ['claude', 'codex', 'grok'];

/** The state of one harness on this machine. */
export interface HarnessStatus {
  id: Harness;
  installed: boolean;
  version: string | null;
  /** The kind of sign-in, or null if the harness isn't signed in. */
  login: 'subscription' | 'api-key' | null;
  /** Whether an API key is stored, also beside an account. Missing for Claude. */
  hasApiKey?: boolean;
  /** Whether a run can start now. */
  ready: boolean;
  /** A sentence about what is missing. */
  hint: string | null;
  /** Whether the first check has not finished yet. */
  isChecking?: boolean;
  /** The sign-in by device code, or null if none was started. */
  signIn: HarnessSignIn | null;
  /** Whether the harness is switched on. Older daemons leave it out, which means true. */
  enabled?: boolean;
  /** ISO time until which its quota is exhausted. */
  exhaustedUntil?: string | null;
}

export interface HarnessSignIn {
  url: string | null;
  code: string | null;
  status: 'running' | 'done' | 'error';
  message: string | null;
}

/** The order for the whole workforce. */
export interface HarnessOrderSettings {
  /** All harnesses, in the preferred order. */
  order: Harness[];
  /** The harnesses that are never used, not even as a fallback. */
  disabled: Harness[];
}

/** The order, together with the current availability of the harnesses. */
export interface HarnessOrderState extends HarnessOrderSettings {
  /** By harness: the ISO time until which its quota is exhausted. Harnesses within their quota are missing. */
  exhausted: Partial<Record<Harness, string>>;
  /** By harness: the exhausted quotas of single models, such as "Opus-Limit bis 15:00". Its other models can run. */
  modelLimits?: Partial<Record<Harness, string>>;
  /** Whether each harness can currently run for the requesting person. */
  available: Record<Harness, boolean>;
  /** By harness: a short German reason why it can't run, or null if it can. */
  reasons: Record<Harness, string | null>;
  /** The first harness of the order that can currently run. New agents and background runs use it. */
  first: Harness | null;
}

export function modelFits(harness: Harness, model: string): boolean {
  const { models, modelPattern } = HARNESSES[harness];
  return models.some(({ id }) => id === model) || modelPattern.test(model);
}

/**
 * Returns the model on the harness `to` that corresponds to one of `from`: the model of the same tier, or else the
 * default.
 */
export function modelForHarness(
  from: Harness,
  to: Harness,
  model: string | null | undefined,
  kind: 'model' | 'chatModel' = 'model',
): string {
  const target = HARNESSES[to];
  const fallback = kind === 'chatModel' ? target.chatModel : target.defaultModel;
  if (!model) return fallback;
  if (from === to) return model;
  return target.models[tierOf(from, model)]?.id ?? fallback;
}

/** Returns the index of the model's tier in the harness's models, or -1 if it has none. */
export function tierOf(harness: Harness, model: string): number {
  // Claude's full model names contain the short name, as in "claude-opus-4-7".
  return HARNESSES[harness].models
    .slice(0, 3)
    .findIndex(({ id }) => id === model || (harness === 'claude' && model.includes(id)));
}

/** Returns the harness for an agent that prefers `preferred`, or null if none is available. */
export function pickHarness(
  preferred: Harness,
  { order, available }: Pick<HarnessOrderState, 'order' | 'available'>,
): Harness | null {
  return [preferred, ...order].find((harness) => available[harness]) ?? null;
}
