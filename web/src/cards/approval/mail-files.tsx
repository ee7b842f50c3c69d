import { sizeText } from '@norv/shared/format';
import type { MailPreview, NewerFile } from '@norv/shared/records/approval';
import { api } from '../../client/api/index.ts';
import { formatShortDateTime } from '../../client/format.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { viewFile } from '../answers/result-links.tsx';
import { useOthersTurn } from '../others-turn.ts';

type AttachedFile = NonNullable<MailPreview['files']>[number];

/** The files that a mail would send. A click opens exactly what goes out. */
export function MailFiles({ files, messageId }: { files: readonly AttachedFile[]; messageId: string }) {
  return (
    <ul>
      {files.map((file, number) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the number identifies the file
        <li key={number}>
          <MailFile messageId={messageId} number={number} file={file} />
          {file.newer && <Newer newer={{ name: file.name, ...file.newer }} />}
        </li>
      ))}
    </ul>
  );
}

interface MailFileProps {
  messageId: string;
  number: number;
  file: AttachedFile;
}

function MailFile({ messageId, number, file }: MailFileProps) {
  const isMine = useOthersTurn() === null;
  const label = (
    <>
      <span className="font-medium">{file.name}</span>
      <span className="text-text-3"> · {fileDetails(file)}</span>
    </>
  );
  // Only those who may decide the card can open its files.
  if (!isMine) return label;
  const url = api.mailFileUrl(messageId, number);
  const downloadUrl = api.mailFileUrl(messageId, number, true);
  return (
    <a
      href={url}
      target="_blank"
      rel="noreferrer"
      onClick={(event) => viewFile(event, { name: file.name, url, downloadUrl })}
      className="underline decoration-line-strong underline-offset-4 hover:decoration-current"
    >
      {label}
    </a>
  );
}

/** Names the newer file that the person may rather want to send, and opens it. */
function Newer({ newer }: { newer: NewerFile & { name: string } }) {
  const isMine = useMyUserId() === newer.userId;
  const { name, by, created, origin } = newer;
  const who = isMine ? 'von dir' : by && `von ${by}`;
  const url = newerUrl(newer, false);
  const downloadUrl = newerUrl(newer, true);
  return (
    <p className="text-pretty text-waiting">
      Es gibt eine{' '}
      <a
        href={url}
        target="_blank"
        rel="noreferrer"
        onClick={(event) => url && downloadUrl && viewFile(event, { name, url, downloadUrl })}
        className="font-medium underline underline-offset-4"
      >
        neuere Datei „{name}“
      </a>
      : {[who, formatShortDateTime(created), origin].filter(Boolean).join(', ')}
    </p>
  );
}

function newerUrl({ attachmentId, projectId, path }: NewerFile, download: boolean): string | undefined {
  if (attachmentId) return api.attachmentUrl(attachmentId, download);
  return projectId && path ? api.projectFileUrl(projectId, path, download) : undefined;
}

/** The size and the last change of a file, by which versions of one name differ. */
export function fileDetails({ size, modified }: AttachedFile): string {
  return [sizeText(size), ...(modified ? [formatShortDateTime(modified)] : [])].join(' · ');
}
