import type { FileKind } from '../../../client/files.ts';

/** Kinds whose icon and word say what the ending of the name says. */
const ENDINGS: Partial<Record<FileKind, RegExp>> = {
  pdf: /\.pdf$/i,
  docx: /\.doc[xm]$/i,
  xlsx: /\.xls[xm]$/i,
  pptx: /\.ppt[xm]$/i,
  zip: /\.zip$/i,
};

/** A file's name as a title: without the ending, unless nothing else is left. */
export function fileTitle(name: string, kind: FileKind): string {
  const ending = ENDINGS[kind];
  return (ending && name.replace(ending, '').trim()) || name;
}

/** Kinds with a preview that differs from their source. */
export function isTextual(kind: FileKind): boolean {
  return kind === 'markdown' || kind === 'html' || kind === 'csv';
}

export function isCopyable(kind: FileKind): boolean {
  return isTextual(kind) || kind === 'code';
}
