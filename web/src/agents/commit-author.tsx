export interface CommitAuthorProps {
  author: string;
  /** The current person has made the change. */
  own: boolean;
}

/** The author of a version of a file. */
export function CommitAuthor({ author, own }: CommitAuthorProps) {
  if (own) return <span>Du</span>;
  if (author === 'Editor') return <span>im Editor</span>;
  return <span className="text-text-3">{author}</span>;
}
