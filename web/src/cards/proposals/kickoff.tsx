export interface KickoffProps {
  status: 'open' | 'created' | 'rejected';
  /** "im Projekt-Chat", "in der Runde" */
  place: string;
  text: string;
}

/** The first words in a chat that a proposal opens. */
export function Kickoff({ status, place, text }: KickoffProps) {
  if (!text) return null;
  const label = {
    open: `Geht ${place} los mit`,
    created: 'Losgegangen mit',
    rejected: `Wäre ${place} losgegangen mit`,
  }[status];
  return (
    <div className="grid gap-1">
      <p className="text-label text-text-3">{label}</p>
      <p className="rounded-control bg-quiet px-3 py-2 whitespace-pre-wrap wrap-anywhere">{text}</p>
    </div>
  );
}
