import { type CSSProperties, useState } from 'react';
import { cx } from '../ui/cx.ts';

export interface BrandLogoProps {
  name: string;
  logo?: string | null;
  size?: 'sm' | 'default' | 'lg';
  className?: string;
}

const TILES = {
  sm: 'size-7 text-label',
  default: 'size-9 text-head',
  lg: 'size-11 text-[1rem]',
};

const firstCharacter = new Intl.Segmenter('de');

/** The logo of an app or provider on a tile. Only the shape of the logo is used, in the colour of the text. */
export function BrandLogo({ name, logo, size = 'default', className }: BrandLogoProps) {
  const [failed, setFailed] = useState<string | null>(null);
  const initial = firstCharacter.segment(name.trim()).containing(0)?.segment.toLocaleUpperCase('de');
  return (
    <span
      role="img"
      aria-label={name.trim() || 'Ohne Namen'}
      title={name}
      className={cx(
        'grid flex-none place-items-center rounded-control border border-line bg-raised font-semibold',
        TILES[size],
        className,
      )}
    >
      {logo && logo !== failed ? (
        <>
          <span className="size-[55%] bg-text" style={maskOf(logo)} />
          {/* The hidden image reports a missing logo, which a CSS mask doesn't. */}
          <img src={logo} alt="" hidden onError={() => setFailed(logo)} />
        </>
      ) : (
        (initial ?? '?')
      )}
    </span>
  );
}

function maskOf(logo: string): CSSProperties {
  const mask = `url(${JSON.stringify(new URL(logo, document.baseURI).href)}) center / contain no-repeat`;
  return { mask, WebkitMask: mask };
}
