import { sizeText } from '@norv/shared/format';
import type { FieldsPreview } from '@norv/shared/records/approval';

/** A file whose path the agent has given instead of a URL in the input of an app's tool. */
export interface UrlFile {
  /** The absolute path. */
  path: string;
  name: string;
  mime: string;
  /** The size in bytes. */
  size: number;
  /** The hash of the content, as lower-case hexadecimal digits. */
  sha256: string;
}

/** A file that an app call would send, as shown on the card. */
export interface PlannedFile extends UrlFile {
  /** The name of the input field that contains the file. */
  field: string;
  /** The value of that field. */
  value: string;
}

/** The lines of a card that list the files. */
export function fileLines(files: readonly PlannedFile[]): FieldsPreview['fields'] {
  return files.map(({ field, name, mime, size }) => ({
    name: `Datei → ${field}`,
    value: `${name} (${mime}, ${sizeText(size)}) aus dem Auftragsordner`,
  }));
}

/** A file for a mail tool, with its content in base64. */
export interface MailAttachment {
  name: string;
  mime: string;
  data: string;
}

/** The key-value entry with the files bound to an approval: a JSON list of `PlannedFile`. */
export function approvalFilesKey(approvalId: string): string {
  return `approval:files:${approvalId}`;
}
