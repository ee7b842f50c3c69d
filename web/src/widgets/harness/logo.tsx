/*
 * Looks up a harness in `HARNESSES` and passes its name and logo to `BrandLogo`, together with the
 * size and class from the caller.
 */
import { HARNESSES } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import { BrandLogo, type BrandLogoProps } from '../brand-logo.tsx';

export interface HarnessLogoProps extends Pick<BrandLogoProps, 'size' | 'className'> {
  harness: Harness;
}

/** The logo of a harness. */
export function HarnessLogo({ harness, ...tile }: HarnessLogoProps) {
  const { name, logo } = HARNESSES[harness];
  return <BrandLogo {...tile} name={name} logo={logo} />;
}
