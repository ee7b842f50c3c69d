import { clockFormat, momentFormat } from './format.ts';
import type { Harness } from './records/agent.ts';

/** One model that a harness offers. */
export interface HarnessModel {
  /** The name that the CLI gets. */
  id: string;
  label: string;
  /** What the model is for. */
  hint: string;
}

export interface HarnessInfo {
  id: Harness;
  name: string;
  provider: string;
  /** Path of the logo in the web interface. */
  logo: string;
  description: string;
  /** The first three are ordered by tier: fast and cheap, workhorse, hardest tasks. Further ones have none. */
  models: [fast: HarnessModel, workhorse: HarnessModel, hardest: HarnessModel, ...others: HarnessModel[]];
  /** For tasks. */
  defaultModel: string;
  /** Suggested for chats. */
  chatModel: string;
  /** Which freely entered model names belong to this harness. */
  modelPattern: RegExp;
  login: {
    subscription: string;
    apiKey: string;
    /** The environment variable that carries an API key into a run. */
    apiKeyName: string;
    apiKeyPattern: RegExp;
  };
  /** What this harness can't do, shown to whoever is about to switch an agent to it. */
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
      'Claude CLI über dein Claude-Abo — kann alles in Norvd, auch die Konnektoren deines Claude-Kontos.',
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

/** In the order of the pickers. */
export const HARNESS_LIST: HarnessInfo[] = [HARNESSES.claude, HARNESSES.codex, HARNESSES.grok];

/** Holds where no order was ever stored; all of them switched on. */
export const DEFAULT_HARNESS_ORDER: Harness[] = ['claude', 'codex', 'grok'];

/** The `hint` of a harness whose first check has not finished yet. */
export const HARNESS_CHECKING = 'wird geprüft…';

/** How one harness stands on this machine. */
export interface HarnessStatus {
  id: Harness;
  installed: boolean;
  version: string | null;
  /** How it is signed in; null: not at all. */
  login: 'subscription' | 'api-key' | null;
  /** A run can start now. */
  ready: boolean;
  /** What is missing, or `HARNESS_CHECKING`. */
  hint: string | null;
  /** The sign-in by device code; null when none was started. */
  signIn: HarnessSignIn | null;
  /** Missing from older daemons: then it is on. */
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
  /** All harnesses, in the wanted order. */
  order: Harness[];
  /** Never used, not even as a fallback. */
  disabled: Harness[];
}

/** The order with what holds at this moment. */
export interface HarnessOrderState extends HarnessOrderSettings {
  /** ISO time until which a quota is exhausted; a harness that is missing is not in a limit. */
  exhausted: Partial<Record<Harness, string>>;
  /** Can run now, for the person who asked. */
  available: Record<Harness, boolean>;
  /** A short German sentence why not; null: available. */
  reasons: Record<Harness, string | null>;
  /** The first of the order that can run now: new agents and background runs use it. */
  first: Harness | null;
}

export function modelFits(harness: Harness, model: string): boolean {
  const { models, modelPattern } = HARNESSES[harness];
  return models.some(({ id }) => id === model) || modelPattern.test(model);
}

/** The model to use on `to` for one that was chosen on `from`: that of the same tier, else the default. */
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
  // Claude's full names carry the alias: "claude-opus-4-7".
  const tier = HARNESSES[from].models
    .slice(0, 3)
    .findIndex(({ id }) => id === model || (from === 'claude' && model.includes(id)));
  return target.models[tier]?.id ?? fallback;
}

/** Which harness runs for an agent that prefers one; null: none can. */
export function pickHarness(
  preferred: Harness,
  { order, available }: Pick<HarnessOrderState, 'order' | 'available'>,
): Harness | null {
  return [preferred, ...order].find((harness) => available[harness]) ?? null;
}

/** A time for "Limit bis …": "15:00" today, else "Mi., 12.11., 15:00", in the zone of whoever formats it. */
export function fmtUntil(at: number | string, now = Date.now()): string {
  const date = new Date(at);
  const today = date.toDateString() === new Date(now).toDateString();
  return (today ? clockFormat : momentFormat).format(date);
}
