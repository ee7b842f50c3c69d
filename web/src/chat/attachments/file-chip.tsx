import type { Attachment } from '@norv/shared/records/message';
import { Suspense } from 'react';
import { type FileKind, fileKind } from '../../client/files.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { PlainFileChip } from './plain-file-chip.tsx';

export interface FileChipProps {
  attachment: Attachment;
  /** Also shows the file type in words. Used for files that agents hand over. */
  large?: boolean;
}

const CountedFileChip = lazyView(async () => (await import('./counted-file-chip.tsx')).CountedFileChip);

/** File types for which a large chip shows the number of pages, sheets, slides or files. */
const COUNTED: ReadonlySet<FileKind | undefined> = new Set<FileKind>(['pdf', 'xlsx', 'pptx', 'zip']);

/** An attached file. A click opens it in the side viewer, or in a new tab when it has no preview. */
export function FileChip({ attachment, large }: FileChipProps) {
  const plain = <PlainFileChip attachment={attachment} large={large} />;
  if (!large || !COUNTED.has(fileKind(attachment.name, attachment.mime))) return plain;
  return (
    <Suspense fallback={plain}>
      <CountedFileChip attachment={attachment} />
    </Suspense>
  );
}
