import { CARD_DENSITIES, type CardDensity } from '../records/settings.ts';

/** The density that applies while a person has set none. */
export const DEFAULT_CARD_DENSITY: CardDensity = 'compact';

/** The labels and descriptions of the densities for people. */
export const CARD_DENSITY_INFO: Record<CardDensity, { label: string; text: string }> = {
  minimal: { label: 'Minimal', text: 'Erledigtes und Laufendes als eine Zeile' },
  compact: { label: 'Kompakt', text: 'Erledigtes als eine Zeile, Vorschau begrenzt' },
  detailed: { label: 'Ausführlich', text: 'Alles ausgeklappt wie bisher' },
};

export function isCardDensity(value: unknown): value is CardDensity {
  return CARD_DENSITIES.some((density) => density === value);
}
