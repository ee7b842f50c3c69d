import type { Timestamp } from './timestamp.ts';

/** One entry of the file browser. */
export interface FileEntry {
  name: string;
  /** The path relative to the data folder. */
  path: string;
  kind: 'folder' | 'file';
  /** The size in bytes, or null for folders. */
  size: number | null;
  /** For folders: the number of entries that the person may see, or null if they can't be counted safely. */
  count: number | null;
  changed: Timestamp | null;
  /** A readable name, such as that of the agent, task, artifact or project. */
  label: string | null;
  /** Whether the entry can't be deleted in the file browser. */
  protected: boolean;
  hint: string | null;
}

export interface FileListing {
  /** The path of the folder. Empty for the top level. */
  path: string;
  breadcrumbs: { name: string; path: string }[];
  /** Folders first, then files, each the most recently changed first. */
  entries: FileEntry[];
}

/** The daemon's preview of a file that browsers and phones can't display themselves. */
export type AttachmentPreview = ZipPreview | DocxPreview | XlsxPreview | PptxPreview | MailPreview;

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
  /** The sanitised content, with embedded images. */
  html: string;
  /** The number of images that were left out because of their size. */
  imagesOmitted: number;
  /** The lines of headers and footers, for agents. Missing if there are none. */
  margins?: string;
  /** Set if the document has tracked changes. The content is the one with all of them accepted. */
  hasChanges?: true;
}

/** A saved mail, for agents. */
export interface MailPreview {
  kind: 'mail';
  /** The sender and the like, and below them the mail's text. */
  text: string;
}

export interface XlsxPreview {
  kind: 'xlsx';
  sheets: {
    name: string;
    /** The texts of the cells. A part that is crossed out stands between `~~`. */
    rows: string[][];
    /** Formulas by their position in `rows`, written as "row:cell" and counted from 0. */
    formulas: Record<string, string>;
    /** Set if formulas count from the present day. Their results are those of the day on which the file was saved. */
    dependsOnDay?: true;
    /**
     * The numbers of cells that show fewer decimals, by their position as in `formulas`, for agents. Missing if there are
     * none.
     */
    exact?: Record<string, string>;
    /** The cells that are crossed out, by their position as in `formulas`. Missing if there are none. */
    struck?: Record<string, true>;
    /** The ranges of merged cells, such as "B2:B3", by the position of their first cell. Missing if there are none. */
    merged?: Record<string, string>;
    /** The notes on cells, such as "B4: Bar bezahlt", for agents. Missing if there are none. */
    notes?: string[];
    /** The coloured cells, such as "Füllfarbe #92D050: C2:D3, F5", for agents. Missing if there are none. */
    colors?: string[];
    /** The names of hidden rows and columns, such as "5" and "C". Missing if there are none. */
    hidden?: string[];
    truncated: boolean;
  }[];
  /** Whether sheets are left out. */
  truncated: boolean;
  /** The names of hidden sheets, which are left out, for agents. Missing if there are none. */
  hiddenSheets?: string[];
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
    /** The outline level, starting at 1. */
    level: number;
    /** Left or right, only on slides with two columns. */
    column?: 0 | 1;
  }[];
  /** Speaker notes. */
  notes: string;
}
