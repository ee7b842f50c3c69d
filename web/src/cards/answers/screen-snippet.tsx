import { useState } from 'react';
import { api } from '../../client/api/index.ts';

/** The screenshot that belongs to an agent's question. Renders nothing when the picture no longer exists. */
export function ScreenSnippet({ id }: { id: string }) {
  const [missing, setMissing] = useState(false);
  if (missing) return null;
  const url = api.screenUrl(id);
  return (
    <a
      href={url}
      target="_blank"
      rel="noreferrer"
      title="Groß öffnen"
      className="w-fit max-w-full overflow-hidden rounded-control border border-line"
    >
      <img
        src={url}
        alt="Ausschnitt vom Bildschirm des Agenten"
        loading="lazy"
        className="max-h-72 max-w-full"
        onError={() => setMissing(true)}
      />
    </a>
  );
}
