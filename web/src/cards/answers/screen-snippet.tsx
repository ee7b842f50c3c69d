import { useState } from 'react';
import { api } from '../../client/api/index.ts';

/** What an agent had on its screen when it asked. Gone when the picture is. */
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
