import type { ArtifactKind } from '@norv/shared/records/artifact';
import type { CSSProperties } from 'react';
import {
  FileArchiveIcon,
  FileCodeIcon,
  FileImageIcon,
  FileSpreadsheetIcon,
  FileTextIcon,
  type Icon,
  LayoutTemplateIcon,
  PresentationIcon,
} from '../../ui/icons.ts';

export const artifactKindLabels: Record<ArtifactKind, string> = { markdown: 'Dokument', html: 'Seite' };

const KINDS: Partial<Record<string, Icon>> = {
  html: LayoutTemplateIcon,
  code: FileCodeIcon,
  csv: FileSpreadsheetIcon,
  xlsx: FileSpreadsheetIcon,
  pptx: PresentationIcon,
  zip: FileArchiveIcon,
  image: FileImageIcon,
};

/** The icon for a kind of artifact or file. Unknown kinds get the icon of a document. */
export function ArtifactKindIcon({ kind, style }: { kind?: string | null; style?: CSSProperties }) {
  const Glyph = KINDS[kind ?? ''] ?? FileTextIcon;
  return <Glyph aria-hidden style={style} />;
}
