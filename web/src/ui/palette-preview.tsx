/** A tiny picture of the interface in each palette. Fixed colours, since only one palette is on the page at a time. */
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
