/*
 * Wraps the previews that are loaded by attachment id and decides what appears in their place
 * while there is nothing to show. The checks run in order: no attachment, an error, still loading,
 * a record of another kind. Only a record that passes them all reaches the children function,
 * already narrowed to the requested kind.
 */
import type { AttachmentPreview } from '@norv/shared/records/files';
import type { ReactNode } from 'react';
import { useAttachmentPreview } from './attachment-preview.ts';
import { PreviewNotice, PreviewSkeleton } from './states.tsx';

/** Mails are shown as they are stored. */
type PreviewKind = Exclude<AttachmentPreview['kind'], 'mail'>;

const ONLY_IN_CHATS: Record<PreviewKind, string> = {
  docx: 'Eine Vorschau gibt es für Word-Dateien, die im Chat hängen.',
  xlsx: 'Eine Vorschau gibt es für Excel-Dateien, die im Chat hängen.',
  pptx: 'Eine Vorschau gibt es für PowerPoint-Dateien, die im Chat hängen.',
  zip: 'Eine Inhaltsliste gibt es für ZIP-Dateien, die im Chat hängen.',
};

/** Props of previews that the daemon prepares. They exist only for attachments. */
export interface ServerPreviewProps {
  attachmentId?: string | undefined;
  downloadUrl: string;
}

interface PreviewStatesProps<Kind extends PreviewKind> extends ServerPreviewProps {
  kind: Kind;
  children: (preview: Extract<AttachmentPreview, { kind: Kind }>) => ReactNode;
}

/** Loads the preview of an attachment, and shows why there is none when that fails. */
export function PreviewStates<Kind extends PreviewKind>(props: PreviewStatesProps<Kind>) {
  const { kind, attachmentId, downloadUrl, children } = props;
  // The hook runs even without an id, because React needs the same hooks in each render; the early
  // returns must stay below it.
  const { preview, error } = useAttachmentPreview(attachmentId);
  if (!attachmentId) return <PreviewNotice text={ONLY_IN_CHATS[kind]} downloadUrl={downloadUrl} />;
  if (error) return <PreviewNotice text={`Keine Vorschau: ${error}`} downloadUrl={downloadUrl} />;
  if (!preview) return <PreviewSkeleton />;
  if (!isKind(preview, kind)) return <PreviewNotice text="Unerwartete Vorschau." downloadUrl={downloadUrl} />;
  return children(preview);
}

/**
 * TypeScript doesn't narrow the union by comparing with a generic kind, so this predicate carries
 * the result of the comparison into the type.
 */
function isKind<Kind extends PreviewKind>(
  preview: AttachmentPreview,
  kind: Kind,
): preview is Extract<AttachmentPreview, { kind: Kind }> {
  return preview.kind === kind;
}
