/**
 * Previews of files of any kind.
 *
 * Keep in mind:
 * - Agents rewrite files under the same address, so only the addresses that `isImmutableUrl` knows are cached, and
 *   pictures and PDFs are loaded with `useFreshUrl`.
 * - `fetchFileText` reads at most 20 MB and says when the text is cut.
 * - Import the PDF renderer only through `loadPdfRenderer`.
 * - `web/vite.config.ts` ships the fonts, character maps and decoders under their version.
 */

import type { FileKind } from '../../client/files.ts';
import { CsvPreview } from './csv-preview.tsx';
import { DocxPreview } from './docx-preview.tsx';
import { ImagePreview } from './image-preview.tsx';
import { PdfPreview } from './pdf/pdf-preview.tsx';
import { PptxPreview } from './pptx-preview.tsx';
import { TextPreview } from './text-preview.tsx';
import { XlsxPreview } from './xlsx-preview.tsx';
import { ZipPreview } from './zip-preview.tsx';

/** File types with a preview here. HTML and Markdown are shown by the side panel itself. */
type PreviewedKind = Exclude<FileKind, 'html' | 'markdown'>;

export interface FilePreviewProps {
  kind: PreviewedKind;
  /** The file's name. */
  title: string;
  url: string;
  downloadUrl: string;
  /** Required for Office files and archives, which have a preview only as attachments. */
  attachmentId?: string | undefined;
}

/** The preview of a file. It fills the height of its parent and scrolls by itself. Each URL mounts a new preview. */
export function FilePreview(props: FilePreviewProps) {
  return <Preview key={props.url} {...props} />;
}

function Preview({ kind, title, url, downloadUrl, attachmentId }: FilePreviewProps) {
  const attachment = { attachmentId, downloadUrl };
  switch (kind) {
    case 'code':
      return <TextPreview url={url} />;
    case 'csv':
      return <CsvPreview url={url} title={title} />;
    case 'image':
      return <ImagePreview url={url} title={title} />;
    case 'pdf':
      return <PdfPreview url={url} downloadUrl={downloadUrl} />;
    case 'docx':
      return <DocxPreview {...attachment} />;
    case 'xlsx':
      return <XlsxPreview {...attachment} />;
    case 'pptx':
      return <PptxPreview {...attachment} />;
    case 'zip':
      return <ZipPreview {...attachment} />;
  }
}
