import type { FileKind } from '../../../client/files.ts';
import { CsvPreview } from './csv-preview.tsx';
import { DocxPreview } from './docx-preview.tsx';
import { ImagePreview } from './image-preview.tsx';
import { PdfPreview } from './pdf/pdf-preview.tsx';
import { PptxPreview } from './pptx-preview.tsx';
import { TextPreview } from './text-preview.tsx';
import { XlsxPreview } from './xlsx-preview.tsx';
import { ZipPreview } from './zip-preview.tsx';

/** Pages and documents are drawn by the side viewer itself. */
export type PreviewedKind = Exclude<FileKind, 'html' | 'markdown'>;

export interface FilePreviewProps {
  kind: PreviewedKind;
  /** The file's name. */
  title: string;
  url: string;
  downloadUrl: string;
  /** Office files and archives have a preview only as attachments. */
  attachmentId?: string | undefined;
}

/** A file inside the app. Fills the height of its parent and scrolls by itself; every address starts afresh. */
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
