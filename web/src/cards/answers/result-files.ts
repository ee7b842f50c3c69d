import type { CardOf } from '@norv/shared/records/cards';
import type { Attachment } from '@norv/shared/records/message';

type ResultFiles = CardOf<'result'>['files'];

/**
 * The files of a result that the message does not show as attachments already. An attachment has no folder, so files of
 * the same name in several folders are all listed: the daemon attaches only some of a long list.
 */
export function filesToList(
  files: ResultFiles,
  attachments: readonly Pick<Attachment, 'name'>[],
): ResultFiles {
  const attached = new Set(attachments.map(({ name }) => name));
  const names = files.map(({ name }) => name.split('/').at(-1) ?? '');
  return files.filter((_, index) => {
    const name = names[index] ?? '';
    return !attached.has(name) || names.indexOf(name) !== names.lastIndexOf(name);
  });
}
