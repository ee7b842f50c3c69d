/** The maximum monthly budget that can be set, in euro. */
export const MONTHLY_MAX_EUR = 100_000;

/** Shown on a proposal card whose `external` is true. */
export const EXTERNAL_PROPOSAL_NOTE =
  'Aus einem Lauf von außen (Webhook, Artefakt) — der Anlass kam von Fremden, prüf genau, bevor du übernimmst.';

/** The cost limit, which applies to all agents together. */
export interface BudgetSettings {
  /** Whether the limit is on. No new run then starts once the month's costs have reached it. */
  enabled: boolean;
  monthlyEur: number;
}

/** How much of a finished card is shown in a chat. Open cards are always shown completely. */
export const CARD_DENSITIES = ['minimal', 'compact', 'detailed'] as const;
export type CardDensity = (typeof CARD_DENSITIES)[number];

export interface CardDisplay {
  default: CardDensity;
  /** The density by agent id. Missing agents have the default. */
  agents: Record<string, CardDensity>;
}

/** A person's view of the app, the same on all their devices. */
export interface ViewSettings {
  /** Whether tasks and "Braucht dich" have their own sections. */
  tasks: boolean;
  /** Whether the interface shows costs. */
  costs: boolean;
}

/** Whether agents may read the Mac's Downloads folder. `MacFolderSetting` is the newer form of this setting. */
export interface MacDownloadsSettings {
  enabled: boolean;
  /** Whether this machine supports the setting. */
  available: boolean;
  /** Whether the daemon can read the folder. Null means that it hasn't tried yet or that this doesn't apply. */
  readable: boolean | null;
  hint?: string;
}

/** A folder of the Mac that agents may read. */
export interface MacFolderSetting {
  id: 'downloads' | 'documents' | 'desktop';
  label: string;
  /** The read-only path inside the agents' computers. Empty if the folder is read through a node. */
  mount: string;
  enabled: boolean;
  available: boolean;
  /** Whether the daemon can read the folder. Null means that it hasn't tried yet or that this doesn't apply. */
  readable: boolean | null;
  /** macOS hasn't answered its permission question yet. */
  waiting?: true;
  hint?: string;
  /** Set if the folder is read through the desktop app on the Mac named in `device`. */
  via?: 'node';
  device?: string;
}
