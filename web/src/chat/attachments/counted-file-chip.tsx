import { thousands } from '@norv/shared/format';
import type { Attachment } from '@norv/shared/records/message';
import { api } from '../../client/api/index.ts';
import { fileKind } from '../../client/files.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { fetchAttachmentPreview, previewCountText } from '../../widgets/preview/attachment-preview.ts';
import { usePdfThumb } from '../../widgets/preview/pdf/thumbnail.ts';
import { fileExtension } from './file-type.tsx';
import { PlainFileChip } from './plain-file-chip.tsx';

/**
 * A large file chip that also shows the number of pages, sheets, slides or files. Until the number is known, it is a
 * plain chip.
 */
export function CountedFileChip({ attachment }: { attachment: Attachment }) {
  return fileKind(attachment.name, attachment.mime) === 'pdf' ? (
    <PdfChip attachment={attachment} />
  ) : (
    <PreviewedChip attachment={attachment} />
  );
}

function PdfChip({ attachment }: { attachment: Attachment }) {
  const [box, pdf] = usePdfThumb(api.attachmentUrl(attachment.id));
  return (
    <PlainFileChip
      large
      attachment={attachment}
      count={pdf ? (pdf.pages === 1 ? '1 Seite' : `${thousands(pdf.pages)} Seiten`) : undefined}
      media={
        pdf ? (
          <img src={pdf.thumb} alt="" className="object-top" />
        ) : (
          <span ref={box} className="font-mono text-[0.625rem] font-medium">
            {fileExtension(attachment.name) || 'PDF'}
          </span>
        )
      }
    />
  );
}

function PreviewedChip({ attachment }: { attachment: Attachment }) {
  // Keep only the count text: a whole preview may have megabytes.
  const { data: count } = useLoaded(attachment.id, async () =>
    previewCountText(await fetchAttachmentPreview(attachment.id)),
  );
  return <PlainFileChip large attachment={attachment} count={count} />;
}
