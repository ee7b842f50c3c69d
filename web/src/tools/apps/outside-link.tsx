import type { ReactNode } from 'react';
import { isSafeLink } from '../../widgets/links.ts';

export interface OutsideLinkProps {
  href: string | null | undefined;
  children: ReactNode;
}

/** A link in a new tab to an address that somebody else wrote. Without a safe address there is nothing. */
export function OutsideLink({ href, children }: OutsideLinkProps) {
  if (!isSafeLink(href)) return null;
  return (
    <a href={href} target="_blank" rel="noreferrer" className="underline underline-offset-2">
      {children}
    </a>
  );
}
