import type { ReactNode } from 'react';

/**
 * Clickable rows in a card. The rows have their own padding for the hover background, so they extend into the card's
 * padding to align their content with its title.
 */
export function CardRows({ children }: { children: ReactNode }) {
  return <div className="-mx-2 -mt-2 -mb-2 grid grid-cols-[minmax(0,1fr)]">{children}</div>;
}
