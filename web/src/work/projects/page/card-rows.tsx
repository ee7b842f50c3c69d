import type { ReactNode } from 'react';

/**
 * The rows of a card. They have padding of their own, in which they light up under the pointer, so they reach over the
 * padding of the card to keep their content in line with its title.
 */
export function CardRows({ children }: { children: ReactNode }) {
  return <div className="-mx-2 -mt-2 -mb-2 grid grid-cols-[minmax(0,1fr)]">{children}</div>;
}
