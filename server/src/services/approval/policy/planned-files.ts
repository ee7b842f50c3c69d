import { sizeText } from '@norv/shared/format';
import type { FieldsPreview, NewerFile, Preview } from '@norv/shared/records/approval';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { dayTimeText } from '#base/time/berlin-time.ts';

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
  /** The time of the file's last change. Approvals of earlier releases lack it. */
  modified?: Timestamp;
}

/** A file that an app call would send, as shown on the card. */
export interface PlannedFile extends UrlFile {
  /** The name of the input field that contains the file. */
  field: string;
  /** The value of that field. */
  value: string;
  /** Only for attachments of mails: the folder from which the file may be read. */
  anchor?: string;
  /** A newer file that may be another version of this one. The card names it. */
  newer?: NewerFile;
  /** The path under which agents find the newer file. */
  newerPath?: string;
}

/** The lines of a card that list the files. Versions of one name differ by their last change. */
export function fileLines(files: readonly PlannedFile[]): FieldsPreview['fields'] {
  return files.map(({ field, name, mime, size, modified, newer }) => {
    const time = modified ? `, vom ${dayTimeText(new Date(modified))}` : '';
    const file = `${name} (${mime}, ${sizeText(size)}${time}) aus dem Auftragsordner`;
    return { name: `Datei → ${field}`, value: newer ? `${file}. ${newerText(newer, name)}` : file };
  });
}

/** Says for people and for the CEO that there is a newer file, and whose it is. */
export function newerText({ name, by, created, origin }: NewerFile, olderName: string): string {
  const about = [by && `von ${by}`, dayTimeText(new Date(created)), origin].filter(Boolean).join(', ');
  return `Es gibt eine neuere Datei „${name ?? olderName}“: ${about}`;
}

/** Adds to a refusal where the agent finds the newer files that the card names. People often refuse because of them. */
export function withNewerPlaces(refusal: string, files?: readonly PlannedFile[] | null): string {
  const places = (files ?? []).flatMap(({ newerPath }) =>
    newerPath && !refusal.includes(newerPath) ? newerPath : [],
  );
  if (places.length === 0) return refusal;
  return `${refusal} (Neuere Datei: ${places.join(', ')}. Nimm sie nur, wenn der Nutzer sie will.)`.trim();
}

/** The input field of the built-in mail tools. */
export const ATTACHMENTS_FIELD = 'attachments';

/** A file for a mail tool, with its content in base64. */
export interface MailAttachment {
  name: string;
  mime: string;
  data: string;
  /** The place from which it was read. The mail tool does not get it. */
  source?: { path: string; anchor: string; modified: Timestamp };
}

/** The files that a card of a mail lists, in this order. */
export function mailFiles(files: readonly PlannedFile[]): PlannedFile[] {
  return files.filter(({ field }) => field === ATTACHMENTS_FIELD);
}

/** The card's preview of a mail with its attached files. Other previews are returned as they are. */
export function withMailFiles<P extends Preview>(preview: P, files: readonly PlannedFile[]): P {
  const attached = mailFiles(files);
  if (preview.kind !== 'mail' || attached.length === 0) return preview;
  return {
    ...preview,
    files: attached.map(({ name, size, modified, newer }) => ({
      name,
      size,
      ...(modified && { modified }),
      ...(newer && { newer }),
    })),
  };
}

/** The key-value entry with the files bound to an approval: a JSON list of `PlannedFile`. */
export function approvalFilesKey(approvalId: string): string {
  return `approval:files:${approvalId}`;
}
