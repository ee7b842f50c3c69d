import type { ReactNode } from 'react';
import { isSafeLink } from '../../widgets/links.ts';

export interface OutsideLinkProps {
  href: string | null | undefined;
  children: ReactNode;
}

/** A link to an address from an external source, which opens in a new tab. Renders nothing if the address is unsafe. */
export function OutsideLink({ href, children }: OutsideLinkProps) {
  if (!isSafeLink(href)) return null;
  return (
    <a href={href} target="_blank" rel="noreferrer" className="underline underline-offset-2">
      {children}
    </a>
  );
}
