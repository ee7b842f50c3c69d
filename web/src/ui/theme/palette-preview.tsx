/**
 * The colours of a small preview of each palette. They are fixed, because the tokens only have the values of the
 * palette that is in use.
 */
const SURFACES = {
  mono: { ground: '#e9e9e6', bar: '#ffffff', orb: '#55554f' },
  colorful: { ground: 'linear-gradient(135deg, #ece5fd, #d3c4f8)', bar: '#ffffff', orb: '#8461d9' },
};

export function PalettePreview({ palette }: { palette: keyof typeof SURFACES }) {
  const { ground, bar, orb } = SURFACES[palette];
  return (
    <span
      aria-hidden
      className="mb-1.5 flex h-10 w-full items-center gap-2 rounded-control border border-line px-3"
      style={{ background: ground }}
    >
      <span className="size-3.5 rounded-full" style={{ background: orb }} />
      <span className="h-2 w-1/2 rounded-full" style={{ background: bar }} />
    </span>
  );
}
