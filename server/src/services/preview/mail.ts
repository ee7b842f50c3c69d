/** Reads a saved mail as text, because bodies and names are encoded in its file. */
import type { MailPreview } from '@norv/shared/records/files';
import { cut } from '@norv/shared/text';
import PostalMime, { type Address } from 'postal-mime';
import { decodeText } from '#base/decode-text.ts';
import { messageTimeText } from '#base/time/berlin-time.ts';
import { chosenText, htmlToText } from '#services/apps/builtin/mail-text.ts';

const TEXT_MAX = 1_000_000;
/** Characters that the mail parser takes for control codes. In Windows' encoding they are dashes, quotes and "€". */
const UNDECODED = /[\x80-\x9f]+/g;

export async function renderMail(data: Buffer): Promise<Omit<MailPreview, 'kind'>> {
  const { from, replyTo, to, cc, date, subject, text, html = '', attachments } = await PostalMime.parse(data);
  const time = new Date(date ?? '');
  // Pictures within the text, such as logos, are no attachments for people.
  const names = attachments.filter(({ related }) => !related).map(({ filename }) => filename ?? 'ohne Namen');
  const lines = [
    ['Von', from && addressText(from)],
    // Contact forms send from an address that nobody reads.
    ['Antworten an', replyTo?.map(addressText).join(', ')],
    ['An', to?.map(addressText).join(', ')],
    ['Kopie', cc?.map(addressText).join(', ')],
    ['Datum', Number.isNaN(time.getTime()) ? date : messageTimeText(time)],
    ['Betreff', subject],
    ['Anhänge, die hier fehlen', names.join(', ')],
  ];
  const head = lines.filter(([, value]) => value).map(([name, value]) => `${name}: ${value}`);
  const body = chosenText([text?.trim() ?? '', htmlToText(html)]);
  const decoded = (codes: string) => decodeText(Buffer.from(codes, 'latin1'));
  return { text: cut(`${head.join('\n')}\n\n${body}`.replace(UNDECODED, decoded), TEXT_MAX) };
}

function addressText({ name, address, group }: Address): string {
  if (group) return `${name} (${group.map(addressText).join(', ')})`;
  return name ? `${name} <${address}>` : address;
}
