export interface QrCodeProps {
  /** The code as the text of an SVG. Shown as an image, it can't run scripts. */
  svg: string;
  label: string;
}

/** A QR code on white in every theme, because scanners need the bright edge. */
export function QrCode({ svg, label }: QrCodeProps) {
  return (
    <img
      alt={label}
      src={`data:image/svg+xml,${encodeURIComponent(svg)}`}
      className="size-44 flex-none rounded-control p-2"
      style={{ background: '#ffffff' }}
    />
  );
}
