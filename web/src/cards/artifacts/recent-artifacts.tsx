/*
 * Lists up to six artifacts of a chat as buttons that open the viewer. The entries come from the
 * messages and the store's deleted artifacts, and each row then prefers the store's record over
 * the card for title and date. The viewer is opened without a version, unlike from an artifact's
 * own card.
 */
import type { Message } from '@norv/shared/records/message';
import { formatShortDate } from '../../client/format.ts';
import { openViewer } from '../../client/loading/loaders.ts';
import { useAppStore } from '../../client/store.ts';
import { ArtifactKindIcon } from '../../widgets/records/artifacts.tsx';
import { type ListedArtifact, listedArtifacts } from './versions.ts';

const LISTED = 6;

/** The latest artifacts of a chat. */
export function RecentArtifacts({ messages }: { messages: readonly Message[] }) {
  // Subscribed here so that the list is computed again when an artifact is deleted.
  const deleted = useAppStore((state) => state.deletedArtifacts);
  const artifacts = listedArtifacts(messages, deleted).slice(0, LISTED);
  if (artifacts.length === 0) return null;
  return (
    <ul className="-mx-2">
      {artifacts.map((artifact) => (
        <Row key={artifact.card.artifactId} {...artifact} />
      ))}
    </ul>
  );
}

function Row({ card, created }: ListedArtifact) {
  const { artifactId, kind } = card;
  const record = useAppStore((state) => state.artifacts[artifactId]);
  // The card and the record can each be ahead: card 3 and record 2 give 3. Without a record the 0
  // lets the card's version win.
  const version = Math.max(card.version, record?.version ?? 0);
  return (
    <li>
      <button
        type="button"
        onClick={() => openViewer({ type: 'artifact', id: artifactId })}
        className="flex min-h-8 w-full items-center gap-2 rounded-control px-2 text-left text-ui hover:bg-quiet [&>.lucide]:text-text-3"
      >
        <ArtifactKindIcon kind={kind} />
        <span className="min-w-0 flex-1 truncate">{record?.title ?? card.title}</span>
        <span className="flex-none text-label text-text-3">
          {version > 1 && `v${version} · `}
          {formatShortDate(record?.updated ?? created)}
        </span>
      </button>
    </li>
  );
}
