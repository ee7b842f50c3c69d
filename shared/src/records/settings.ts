/** Most euros a month that the workforce's budget can be set to. */
export const MONTHLY_MAX_EUR = 100_000;

/** Shown on a proposal card whose `external` is true. */
export const EXTERNAL_PROPOSAL_NOTE =
  'Aus einem Lauf von außen (Webhook, Artefakt) — der Anlass kam von Fremden, prüf genau, bevor du übernimmst.';

/** The one cost limit of the workforce. */
export interface BudgetSettings {
  /** No new run starts once the month's costs reach the budget. */
  enabled: boolean;
  monthlyEur: number;
}

/** How large finished cards stand in a chat; open ones are always large. */
export const CARD_DENSITIES = ['minimal', 'compact', 'detailed'] as const;
export type CardDensity = (typeof CARD_DENSITIES)[number];

export interface CardDisplay {
  default: CardDensity;
  /** By agent id; a missing agent has the default. */
  agents: Record<string, CardDensity>;
}

/** A person's view of the app, the same on all their devices. */
export interface ViewSettings {
  /** Tasks and "Braucht dich" as areas of their own. */
  tasks: boolean;
  /** Euro amounts in the interface. */
  costs: boolean;
}

/** May agents read the Mac's Downloads folder: the older form of the folder setting. */
export interface MacDownloadsSettings {
  enabled: boolean;
  /** The offer exists on this machine. */
  available: boolean;
  /** Null is not tried yet, or not applicable. */
  readable: boolean | null;
  hint?: string;
}

/** A folder of the Mac that agents may read. */
export interface MacFolderSetting {
  id: 'downloads' | 'documents' | 'desktop';
  label: string;
  /** Read-only path inside the agents' computer; empty when read through a node. */
  mount: string;
  enabled: boolean;
  available: boolean;
  /** Null is not tried yet, or not applicable. */
  readable: boolean | null;
  /** macOS hasn't answered its permission question yet. */
  waiting?: true;
  hint?: string;
  /** Read through the desktop app on the Mac named in `device`. */
  via?: 'node';
  device?: string;
}
