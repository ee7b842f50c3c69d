/*
 * Holds the choices for palette and card density, the labels for speech key sources, and the
 * layout parts from which a settings page is built. A group puts a heading above its content,
 * which can be a bordered list of rows.
 */
import { CARD_DENSITY_INFO } from '@norv/shared/messages/card-display';
import { CARD_DENSITIES, type CardDensity } from '@norv/shared/records/settings';
import type { SpeechStatus } from '@norv/shared/records/state';
import type { ReactNode } from 'react';
import { type Icon, ListCollapseIcon, MinusIcon, Rows3Icon } from '../../ui/icons.ts';
import type { Palette } from '../appearance.ts';

/**
 * One choice of a setting: `id` is the value, `label` its short name and `text` the explanation.
 */
interface Option<Id> {
  id: Id;
  label: string;
  text: string;
}

export const PALETTE_OPTIONS: readonly Option<Palette>[] = [
  {
    id: 'mono',
    label: 'Mono',
    text: 'Schwarz, weiß, grau. Farbe nur für Status und die Figuren der Agenten.',
  },
  { id: 'colorful', label: 'Farbig', text: 'Lavendel-Flächen, farbige Akzente.' },
];

/**
 * Typed as a full record, so a new density doesn't compile until it has an icon.
 */
const CARD_DENSITY_ICONS: Record<CardDensity, Icon> = {
  minimal: MinusIcon,
  compact: ListCollapseIcon,
  detailed: Rows3Icon,
};

/**
 * The order of the choices follows `CARD_DENSITIES`. Their label and text come from the shared
 * info, and only the icon is added here.
 */
export const CARD_DENSITY_OPTIONS: readonly (Option<CardDensity> & { icon: Icon })[] = CARD_DENSITIES.map(
  (id) => ({ id, ...CARD_DENSITY_INFO[id], icon: CARD_DENSITY_ICONS[id] }),
);

/** The sources of the key for transcribing voice memos. */
export const SPEECH_KEY_SOURCES: Record<NonNullable<SpeechStatus['source']>, string> = {
  norv: 'OpenAI-Key im Tresor',
  codex: 'API-Key von Codex (mitbenutzt)',
  env: 'Umgebungsvariable OPENAI_API_KEY',
};

export interface SettingsGroupProps {
  title: ReactNode;
  description?: ReactNode;
  /** A control beside the title, such as a switch. */
  action?: ReactNode;
  children?: ReactNode;
}

/** A section of a settings page. */
export function SettingsGroup({ title, description, action, children }: SettingsGroupProps) {
  // From the `sm` breakpoint on, the header is a grid: the control spans both rows of the second
  // column, so that a tall one doesn't push the description away from the title.
  return (
    <section className="mb-8 last:mb-0">
      {/* On a phone, the description takes the full width below title and control. */}
      <header className="ui-row mb-3 items-start gap-x-4 gap-y-1.5 sm:grid sm:gap-y-0.5 sm:grid-cols-[1fr_auto]">
        <h3 className="ui-row-text self-center text-head font-semibold sm:self-start">{title}</h3>
        {description && (
          <p className="text-pretty text-ui wrap-anywhere text-text-3 max-sm:order-last max-sm:basis-full sm:row-start-2">
            {description}
          </p>
        )}
        {action && <div className="max-w-full sm:col-start-2 sm:row-span-2 sm:row-start-1">{action}</div>}
      </header>
      {children}
    </section>
  );
}

/** A list of rows separated by lines. */
export function SettingsList({ children }: { children: ReactNode }) {
  return (
    <div className="divide-y divide-line rounded-card border border-line bg-raised text-ui">{children}</div>
  );
}

/** A name and its value, or the control that changes it. */
export function SettingsRow({ label, children }: { label: ReactNode; children: ReactNode }) {
  // The value is cut off on one line, except on the narrowest screens, where it wraps and aligns
  // left.
  return (
    <div className="ui-row min-h-11 items-center justify-between gap-x-4 gap-y-1 px-4 py-2">
      <span className="text-text-3">{label}</span>
      <span className="ui-row-text max-w-max truncate text-right max-xs:text-left max-xs:wrap-anywhere max-xs:whitespace-normal">
        {children}
      </span>
    </div>
  );
}
