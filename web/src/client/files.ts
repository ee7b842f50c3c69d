export type FileKind =
  'html' | 'markdown' | 'csv' | 'pdf' | 'docx' | 'xlsx' | 'pptx' | 'zip' | 'image' | 'code';

export const FILE_KIND_LABELS: Record<FileKind, string> = {
  markdown: 'Dokument',
  html: 'Seite',
  code: 'Code',
  csv: 'Tabelle',
  pdf: 'PDF',
  image: 'Bild',
  docx: 'Word',
  xlsx: 'Excel',
  pptx: 'PowerPoint',
  zip: 'ZIP',
};

/** Kinds of files that browsers can't show, so the daemon converts them into a preview. */
export const SERVER_PREVIEW_KINDS: ReadonlySet<FileKind> = new Set<FileKind>(['docx', 'xlsx', 'pptx', 'zip']);

const CODE_NAMES = new RegExp(
  `\\.(${[
    'txt|log|json|jsonl|yml|yaml|toml|xml|ini|conf|cfg|env|properties|css|scss|less|js|mjs|cjs|jsx|ts|tsx',
    'py|rb|go|rs|java|kt|swift|c|h|cpp|hpp|cs|php|sh|zsh|bash|sql|vue|svelte|tex|srt|vtt|ics|vcf|gradle',
  ].join('|')})$`,
  'i',
);

/**
 * The first matching rule determines the kind of a file. A rule matches by the end of the name or by the media type.
 */
const RULES: readonly { kind: FileKind; name: RegExp; type?: RegExp }[] = [
  { kind: 'html', name: /\.html?$/i, type: /^text\/html$/ },
  { kind: 'markdown', name: /\.(md|markdown)$/i, type: /^text\/markdown$/ },
  { kind: 'csv', name: /\.[ct]sv$/i, type: /^text\/csv$/ },
  { kind: 'pdf', name: /\.pdf$/i, type: /^application\/pdf$/ },
  { kind: 'docx', name: /\.doc[xm]$/i },
  { kind: 'xlsx', name: /\.xls[xm]$/i },
  { kind: 'pptx', name: /\.ppt[xm]$/i },
  { kind: 'zip', name: /\.zip$/i },
  { kind: 'image', name: /\.(png|jpe?g|gif|webp|avif|svg)$/i, type: /^image\// },
  { kind: 'code', name: CODE_NAMES },
  { kind: 'code', name: /^(Dockerfile|Makefile)$/, type: /^text\/|json|xml|yaml|javascript|typescript/ },
];

/** Returns how a file can be shown, or undefined if it can only be downloaded. */
export function fileKind(name: string, mimeType?: string): FileKind | undefined {
  return RULES.find((rule) => rule.name.test(name) || (mimeType && rule.type?.test(mimeType)))?.kind;
}
