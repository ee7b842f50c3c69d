import { sizeText } from '@norv/shared/format';
import type { MailPreview } from '@norv/shared/records/approval';
import { api } from '../../client/api/index.ts';
import { formatShortDateTime } from '../../client/format.ts';
import { viewFile } from '../answers/result-links.tsx';

type AttachedFile = NonNullable<MailPreview['files']>[number];

/** The files that a mail would send. A click opens exactly what goes out. */
export function MailFiles({ files, messageId }: { files: readonly AttachedFile[]; messageId: string }) {
  return (
    <ul>
      {files.map((file, number) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the number identifies the file
        <li key={number}>
          <MailFile messageId={messageId} number={number} file={file} />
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

/** An attached file with its size and last change, by which versions of one name differ. */
function MailFile({ messageId, number, file: { name, size, modified } }: MailFileProps) {
  const url = api.mailFileUrl(messageId, number);
  const downloadUrl = api.mailFileUrl(messageId, number, true);
  return (
    <a
      href={url}
      target="_blank"
      rel="noreferrer"
      onClick={(event) => viewFile(event, { name, url, downloadUrl })}
      className="underline decoration-line-strong underline-offset-4 hover:decoration-current"
    >
      <span className="font-medium">{name}</span>
      <span className="text-text-3">
        {` · ${sizeText(size)}`}
        {modified && ` · ${formatShortDateTime(modified)}`}
      </span>
    </a>
  );
}
