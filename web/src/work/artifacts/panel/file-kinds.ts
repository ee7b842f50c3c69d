import type { FileKind } from '../../../client/files.ts';

/** Types whose icon and name already say what the file extension says. */
const ENDINGS: Partial<Record<FileKind, RegExp>> = {
  pdf: /\.pdf$/i,
  docx: /\.doc[xm]$/i,
  xlsx: /\.xls[xm]$/i,
  pptx: /\.ppt[xm]$/i,
  zip: /\.zip$/i,
};

/** A file's name without its extension, unless nothing else would be left. */
export function fileTitle(name: string, kind: FileKind): string {
  const ending = ENDINGS[kind];
  return (ending && name.replace(ending, '').trim()) || name;
}

/** Whether a file type has both a preview and a readable source. */
export function isTextual(kind: FileKind): boolean {
  return kind === 'markdown' || kind === 'html' || kind === 'csv';
}

export function isCopyable(kind: FileKind): boolean {
  return isTextual(kind) || kind === 'code';
}
