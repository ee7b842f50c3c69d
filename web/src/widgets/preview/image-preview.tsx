/*
 * Shows a picture from an address made fresh for this opening, and offers the plain address as a
 * download when the browser cannot display it.
 */
import { useState } from 'react';
import { useFreshUrl } from './file-text.ts';
import { PreviewNotice } from './states.tsx';

/** A picture, scaled down to fit and never enlarged. */
export function ImagePreview({ url, title }: { url: string; title: string }) {
  // Nothing here resets this, so another picture needs a new mount, which the key in `FilePreview`
  // provides.
  const [isBroken, setIsBroken] = useState(false);
  const freshUrl = useFreshUrl(url);
  if (isBroken) return <PreviewNotice text="Das Bild lässt sich nicht anzeigen." downloadUrl={url} />;
  return (
    <div className="grid h-full min-h-0 place-items-center bg-quiet p-4">
      <img
        src={freshUrl}
        alt={title}
        onError={() => setIsBroken(true)}
        className="max-h-full min-h-0 max-w-full object-scale-down"
      />
    </div>
  );
}
