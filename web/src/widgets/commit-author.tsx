import type { HistoryEntry } from '@norv/shared/records/agent';
import { useMyUserId } from '../client/selectors.ts';

/** The author of a version of a file. Only the person who made it reads "Du". */
export function CommitAuthor({
  entry: { author, userId },
}: {
  entry: Pick<HistoryEntry, 'author' | 'userId'>;
}) {
  const isMine = useMyUserId() === userId;
  if (isMine) return <span>Du</span>;
  if (author === 'Editor') return <span>im Editor</span>;
  return <span className="text-text-3">{author}</span>;
}
