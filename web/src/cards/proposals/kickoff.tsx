export interface KickoffProps {
  status: 'open' | 'created' | 'rejected';
  /** Where the message will be sent, such as "im Projekt-Chat" or "in der Runde". */
  place: string;
  text: string;
}

/** The first message of the chat that the proposal creates. */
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
