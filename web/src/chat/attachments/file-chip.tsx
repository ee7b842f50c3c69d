import type { Attachment } from '@norv/shared/records/message';
import { Suspense } from 'react';
import { type FileKind, fileKind } from '../../client/files.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { PlainFileChip } from './plain-file-chip.tsx';

export interface FileChipProps {
  attachment: Attachment;
  /** With the type in words, for what agents hand over. */
  large?: boolean;
}

const CountedFileChip = lazyView(async () => (await import('./counted-file-chip.tsx')).CountedFileChip);

/** Kinds whose pages, sheets, slides or files are counted on a large chip. */
const COUNTED: ReadonlySet<FileKind | undefined> = new Set<FileKind>(['pdf', 'xlsx', 'pptx', 'zip']);

/** A file that a message carries. What can be previewed opens in the side viewer, all else in a new tab. */
export function FileChip({ attachment, large }: FileChipProps) {
  const plain = <PlainFileChip attachment={attachment} large={large} />;
  if (!large || !COUNTED.has(fileKind(attachment.name, attachment.mime))) return plain;
  return (
    <Suspense fallback={plain}>
      <CountedFileChip attachment={attachment} />
    </Suspense>
  );
}
