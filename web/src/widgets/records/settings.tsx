import { CARD_DENSITY_INFO } from '@norv/shared/messages/card-display';
import { CARD_DENSITIES, type CardDensity } from '@norv/shared/records/settings';
import type { SpeechStatus } from '@norv/shared/records/state';
import type { ReactNode } from 'react';
import { type Icon, ListCollapseIcon, MinusIcon, Rows3Icon } from '../../ui/icons.ts';
import type { Palette } from '../appearance.ts';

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

const CARD_DENSITY_ICONS: Record<CardDensity, Icon> = {
  minimal: MinusIcon,
  compact: ListCollapseIcon,
  detailed: Rows3Icon,
};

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
  return (
    <section className="mb-8 last:mb-0">
      {/* On a phone, the description takes the full width below title and control. */}
      <header className="mb-3 grid grid-cols-[1fr_auto] items-start gap-x-4 gap-y-0.5">
        <h3 className="min-w-0 self-center text-head font-semibold sm:self-start">{title}</h3>
        {description && (
          <p className="row-start-2 max-sm:col-span-2 max-sm:mt-1 text-pretty text-ui text-text-3">
            {description}
          </p>
        )}
        {action && <div className="col-start-2 row-start-1 sm:row-span-2">{action}</div>}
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
  return (
    <div className="flex min-h-11 items-center justify-between gap-4 px-4 py-2">
      <span className="flex-none text-text-3">{label}</span>
      <span className="min-w-0 truncate text-right">{children}</span>
    </div>
  );
}
