import type { Timestamp } from './timestamp.ts';

/** One entry of the file browser. */
export interface FileEntry {
  name: string;
  /** Relative to the data folder. */
  path: string;
  kind: 'folder' | 'file';
  /** Bytes; null for folders. */
  size: number | null;
  /** For folders: the entries inside that the person may see; null when that can't be counted safely. */
  count: number | null;
  changed: Timestamp | null;
  /** A speaking name: agent, task, artifact or project. */
  label: string | null;
  /** Can't be deleted here. */
  protected: boolean;
  hint: string | null;
}

export interface FileListing {
  /** Empty for the top. */
  path: string;
  breadcrumbs: { name: string; path: string }[];
  /** Folders first, then files, each the most recently changed first. */
  entries: FileEntry[];
}

/** What the daemon shows of a file that browsers and phones can't show by themselves. */
export type AttachmentPreview = ZipPreview | DocxPreview | XlsxPreview | PptxPreview;

export interface ZipPreview {
  kind: 'zip';
  entries: { path: string; size: number; dir: boolean }[];
  /** Files in the whole archive, without folders. */
  count: number;
  totalSize: number;
  truncated: boolean;
}

export interface DocxPreview {
  kind: 'docx';
  /** Cleaned, with its images inside. */
  html: string;
  /** Images left out for their size. */
  imagesOmitted: number;
}

export interface XlsxPreview {
  kind: 'xlsx';
  sheets: {
    name: string;
    rows: string[][];
    /** By position in `rows`: row, colon, cell, both from 0. */
    formulas: Record<string, string>;
    truncated: boolean;
  }[];
}

export interface PptxPreview {
  kind: 'pptx';
  slides: PptxSlide[];
  truncated: boolean;
}

export interface PptxSlide {
  title: string;
  subtitle?: string;
  lines: {
    text: string;
    /** Outline level from 1. */
    level: number;
    /** Left or right, only on slides with two columns. */
    column?: 0 | 1;
  }[];
  /** Speaker notes. */
  notes: string;
}
