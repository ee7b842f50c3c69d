import type { CardOf } from '@norv/shared/records/cards';
import type { Attachment, Message } from '@norv/shared/records/message';
import { withoutCopyNumber } from '@norv/shared/text';
import { memoizePerList } from '../../client/lookup.ts';
import { type ById, type ClientState, emptyList } from '../../client/store.ts';

/** The newest version of each artifact according to the cards of a chat. */
const newestCards = memoizePerList((messages: readonly Message[]) => {
  const versions = new Map<string, number>();
  for (const { card } of messages) {
    if (card?.type !== 'artifact') continue;
    versions.set(card.artifactId, Math.max(card.version, versions.get(card.artifactId) ?? 0));
  }
  return versions;
});

/** The newest known version of an artifact, from its record or from the cards of a chat. */
export function newestVersion(state: ClientState, chatId: string, artifactId: string): number {
  const inChat = newestCards(state.messages[chatId] ?? emptyList).get(artifactId) ?? 0;
  return Math.max(inChat, state.artifacts[artifactId]?.version ?? 0);
}

/** The last card of an artifact in a chat, and the time of its message. */
export interface ListedArtifact {
  card: CardOf<'artifact'>;
  created: string;
}

/** The existing artifacts of a chat, sorted by their first card, the newest first. */
export function listedArtifacts(messages: readonly Message[], deleted: ById<true>): ListedArtifact[] {
  const listed = new Map<string, ListedArtifact>();
  for (const { card, created } of messages) {
    if (card?.type !== 'artifact' || card.deleted || deleted[card.artifactId]) continue;
    listed.set(card.artifactId, { card, created });
  }
  return [...listed.values()].reverse();
}

/**
 * The files attached by agents and the versions that people have sent of them, the newest first. Leaves out pictures and
 * voice memos, which are easy to find in the chat.
 */
export function listedFiles(messages: readonly Message[]): Attachment[] {
  const filesOf = ({ attachments = [] }: Message) => attachments.filter(({ kind }) => kind === 'file');
  const made = new Set(
    messages
      .filter(({ author }) => author === 'agent')
      .flatMap(filesOf)
      .map(({ name }) => withoutCopyNumber(name)),
  );
  return messages
    .flatMap(filesOf)
    .filter(({ name }) => made.has(withoutCopyNumber(name)))
    .reverse();
}

export interface FileVersion {
  /** Whether the list has other versions of the file. */
  hasOthers: boolean;
  isNewest: boolean;
}

/** The place of a file among its versions. `files` are the newest first. */
export function fileVersion({ id, name }: Attachment, files: readonly Attachment[]): FileVersion {
  const versions = files.filter((file) => withoutCopyNumber(file.name) === withoutCopyNumber(name));
  return { hasOthers: versions.length > 1, isNewest: versions[0]?.id === id };
}
