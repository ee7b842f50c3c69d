import { sizeText } from '@norv/shared/format';
import type { FieldsPreview } from '@norv/shared/records/approval';

/** A file that an agent names in place of an address in the input of an app's tool. */
export interface UrlFile {
  /** Absolute. */
  path: string;
  name: string;
  mime: string;
  /** Bytes. */
  size: number;
  /** Of the content, in lower-case hexadecimal digits. */
  sha256: string;
}

/** A file that an app call would send, as the person sees it on the card. */
export interface PlannedFile extends UrlFile {
  /** The input field that names it. */
  field: string;
  /** What stands there. */
  value: string;
}

/** The lines of a card that name the files. */
export function fileLines(files: readonly PlannedFile[]): FieldsPreview['fields'] {
  return files.map(({ field, name, mime, size }) => ({
    name: `Datei → ${field}`,
    value: `${name} (${mime}, ${sizeText(size)}) aus dem Auftragsordner`,
  }));
}

/** A file for a mail tool, its content in base64. */
export interface MailAttachment {
  name: string;
  mime: string;
  data: string;
}

/** The key-value entry with the files bound to an approval: a JSON list of `PlannedFile`. */
export function approvalFilesKey(approvalId: string): string {
  return `approval:files:${approvalId}`;
}
