import {
  FileArchiveIcon,
  FileCodeIcon,
  FileIcon,
  FileSpreadsheetIcon,
  FileTextIcon,
  type Icon,
  MusicIcon,
} from '../../ui/icons.ts';

/** The extension of a file name in capitals, or an empty string. */
export function fileExtension(name: string): string {
  return /\.([a-z0-9]{1,5})$/i.exec(name)?.[1]?.toUpperCase() ?? '';
}

const TYPES: Record<string, string> = {
  DOCX: 'Word',
  DOC: 'Word',
  XLSX: 'Excel',
  XLS: 'Excel',
  PPTX: 'PowerPoint',
  PDF: 'PDF',
  CSV: 'Tabelle',
  TSV: 'Tabelle',
  MD: 'Markdown',
  HTML: 'Seite',
  HTM: 'Seite',
  ZIP: 'ZIP',
  JSON: 'JSON',
  TS: 'TypeScript',
  TSX: 'TypeScript',
  JS: 'JavaScript',
  JSX: 'JavaScript',
  PY: 'Python',
  TXT: 'Text',
  SVG: 'SVG',
  SQL: 'SQL',
  SH: 'Shell',
  YML: 'YAML',
  YAML: 'YAML',
  CSS: 'CSS',
  GO: 'Go',
  RS: 'Rust',
};

/** The file type in one word, for example for a chip. */
export function fileTypeLabel(name: string, mime: string): string {
  const extension = fileExtension(name);
  return TYPES[extension] ?? (mime.startsWith('text/') ? 'Text' : extension || 'Datei');
}

/** Checked in order; the first rule that matches gives the icon. */
const ICONS: readonly { icon: Icon; mime?: RegExp; extensions?: string }[] = [
  { icon: MusicIcon, mime: /^audio\// },
  { icon: FileSpreadsheetIcon, extensions: 'CSV TSV XLS XLSX NUMBERS ODS' },
  { icon: FileArchiveIcon, extensions: 'ZIP TAR GZ TGZ RAR 7Z' },
  {
    icon: FileCodeIcon,
    extensions: 'JSON YML YAML TOML XML HTML HTM CSS JS TS TSX JSX PY GO RS SH SQL',
  },
  {
    icon: FileTextIcon,
    mime: /^text\/|pdf|document|msword|rtf/,
    extensions: 'MD TXT PDF DOC DOCX PAGES RTF',
  },
];

export function FileTypeIcon({ name, mime }: { name: string; mime: string }) {
  // Don't use `fileExtension` here: it ignores extensions of more than five characters, such as "numbers".
  const extension = name.slice(name.lastIndexOf('.') + 1).toUpperCase();
  const rule = ICONS.find((one) => one.mime?.test(mime) || one.extensions?.split(' ').includes(extension));
  const Glyph = rule?.icon ?? FileIcon;
  return <Glyph aria-hidden />;
}
