import { argumentLabel, isRows, readArgument } from '@norv/shared/approvals/arguments';
import { parseJson } from '@norv/shared/json';
import type { FilePreview, MailPreview, Preview, PreviewField } from '@norv/shared/records/approval';
import type { ReactNode } from 'react';
import { cx } from '../../ui/cx.ts';
import { FileTextIcon } from '../../ui/icons.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { DetailLine } from '../../widgets/card-parts.tsx';
import { ClampedContent } from '../clamped-content.tsx';
import { type ActionInput, unitOf } from './edited-input.ts';
import { MailFiles } from './mail-files.tsx';
import { rowsLabel } from './row-texts.ts';

export interface ActionPreviewProps {
  preview: Preview;
  /** The message with the card, from which the files of a mail are opened. */
  messageId: string;
  /** Maximum height of a mail's text before the person unfolds it. */
  maxHeight?: string | undefined;
}

/** Long texts scroll only when unfolded: a folded one would catch the finger that scrolls the page. */
const SCROLLS = 'max-h-72 overflow-auto in-data-clamped:overflow-hidden';

/** Shows exactly what an action would send, write or change. */
export function ActionPreview({ preview, messageId, maxHeight }: ActionPreviewProps) {
  switch (preview.kind) {
    case 'mail':
      return <Mail mail={preview} messageId={messageId} maxHeight={maxHeight} />;
    case 'file':
      return <File file={preview} />;
    case 'text':
      return preview.text ? (
        <pre
          ref={focusableWhileScrolling}
          className={cx(
            'rounded-control bg-quiet px-3 py-2 font-mono text-label whitespace-pre-wrap wrap-anywhere',
            SCROLLS,
          )}
        >
          {preview.text}
        </pre>
      ) : null;
    case 'fields':
      return (
        <Box>
          <div className="px-3 py-2.5">
            <Fields fields={preview.fields} />
          </div>
        </Box>
      );
  }
}

export function Fields({ fields }: { fields: PreviewField[] }) {
  return (
    <dl className="grid grid-cols-[minmax(5rem,auto)_minmax(0,1fr)] gap-x-3 gap-y-1.5">
      {fields.map(({ name, value, unit, inCents }, index) => {
        const rows = rowsIn(value);
        if (rows) {
          // biome-ignore lint/suspicious/noArrayIndexKey: two fields may have one name
          return <Rows key={index} name={name} rows={rows} inCents={inCents} beside={fields} />;
        }
        // Cards of earlier releases store the values as the tool gets them, so they are only read here.
        const read = readArgument(name, value);
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: two fields may have one name
          <div key={index} className="col-span-full grid grid-cols-subgrid max-xs:grid-cols-1">
            <dt title={name} className="max-w-36 text-label/4.5 wrap-anywhere text-text-3">
              {argumentLabel(name, read.kind)}
            </dt>
            <dd className="whitespace-pre-wrap wrap-anywhere">
              {[read.text, unit ?? read.unit].filter(Boolean).join(' ')}
            </dd>
          </div>
        );
      })}
    </dl>
  );
}

/** The objects of a list, which a field has as JSON. Null for any other value. */
function rowsIn(value: string): ActionInput[] | null {
  const list = /^\[\s*\{/.test(value) ? parseJson(value) : null;
  return isRows(list) ? list : null;
}

interface RowsProps {
  name: string;
  rows: ActionInput[];
  inCents: string[] | undefined;
  /** The other arguments of the call, which may name a currency. */
  beside: PreviewField[];
}

/** The objects of a list, such as payments, with the same lines as single arguments. */
function Rows({ name, rows, inCents = [], beside }: RowsProps) {
  const outer = Object.fromEntries(beside.map((field) => [field.name, field.value]));
  const preview: Preview = { kind: 'fields', fields: [{ name, value: '', inCents }] };
  return (
    <div className="col-span-full">
      <dt title={name} className="text-label/4.5 wrap-anywhere text-text-3">
        {rowsLabel(argumentLabel(name), rows, outer, preview)}
      </dt>
      <dd>
        <ol className="mt-1.5 grid gap-2">
          {rows.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows have no ids
            <li key={index} className="border-l-2 border-line pl-3">
              <Fields
                fields={Object.entries(row).map(([member, value]) => ({
                  name: member,
                  value: readArgument(member, value).text,
                  unit: unitOf(preview, row, member, outer),
                  inCents,
                }))}
              />
            </li>
          ))}
        </ol>
      </dd>
    </div>
  );
}

interface MailProps extends Pick<ActionPreviewProps, 'messageId'> {
  mail: MailPreview;
  maxHeight: string | undefined;
}

function Mail({ mail, messageId, maxHeight }: MailProps) {
  return (
    <Box>
      <div className="grid gap-1 border-b border-line px-3 py-2.5">
        {mail.account && <DetailLine label="Konto">{mail.account}</DetailLine>}
        <DetailLine label="An" strong>
          {mail.to.join(', ') || '—'}
        </DetailLine>
        {mail.cc?.length ? <DetailLine label="Cc">{mail.cc.join(', ')}</DetailLine> : null}
        {mail.bcc?.length ? <DetailLine label="Bcc">{mail.bcc.join(', ')}</DetailLine> : null}
        <DetailLine label="Betreff" strong>
          {mail.subject || '—'}
        </DetailLine>
        {mail.inReplyTo && <DetailLine label="Antwort auf">{mail.inReplyTo}</DetailLine>}
        {mail.files ? (
          <DetailLine label="Anhänge">
            <MailFiles files={mail.files} messageId={messageId} />
          </DetailLine>
        ) : mail.attachments?.length ? (
          <DetailLine label="Anhänge" strong>
            {mail.attachments.join(', ')}
          </DetailLine>
        ) : null}
      </div>
      <div className="px-3 py-2.5">
        <ClampedContent maxHeight={maxHeight}>
          {mail.text ? (
            <div ref={focusableWhileScrolling} className={cx('whitespace-pre-wrap wrap-anywhere', SCROLLS)}>
              {mail.text}
            </div>
          ) : (
            <p className="text-text-3">(leer)</p>
          )}
        </ClampedContent>
      </div>
      {mail.otherBodies?.map(({ name, value }) => (
        <MailSection key={name} label={`Weiterer Text (${name})`} maxHeight={maxHeight}>
          <div ref={focusableWhileScrolling} className={cx('whitespace-pre-wrap wrap-anywhere', SCROLLS)}>
            {value}
          </div>
        </MailSection>
      ))}
      {mail.otherFields && (
        <MailSection label="Weitere Angaben" maxHeight={maxHeight}>
          <Fields fields={mail.otherFields} />
        </MailSection>
      )}
    </Box>
  );
}

interface MailSectionProps {
  label: string;
  maxHeight: string | undefined;
  children: ReactNode;
}

/** Each section has its own maximum height, so that a long text cannot hide the next one. */
function MailSection({ label, maxHeight, children }: MailSectionProps) {
  return (
    <div className="border-t border-line px-3 py-2.5">
      <p className="mb-1 text-label wrap-anywhere text-text-3">{label}</p>
      <ClampedContent maxHeight={maxHeight}>{children}</ClampedContent>
    </div>
  );
}

function File({ file }: { file: FilePreview }) {
  return (
    <Box>
      <p
        title={file.path}
        className="flex items-center gap-2 border-b border-line px-3 py-2 text-text-2 [&>.lucide]:size-3.5"
      >
        <FileTextIcon aria-hidden />
        <span className="min-w-0 truncate">{file.path.split('/').filter(Boolean).slice(-2).join('/')}</span>
      </p>
      <div ref={focusableWhileScrolling} className={cx('font-mono text-label', SCROLLS)}>
        {file.content !== undefined ? (
          <pre className="px-3 py-2 whitespace-pre-wrap wrap-anywhere">{file.content}</pre>
        ) : (
          <>
            {file.old && <Piece sign="- " text={file.old} className="bg-blocked-ground" />}
            {file.new && <Piece sign="+ " text={file.new} className="bg-done-ground" />}
          </>
        )}
      </div>
    </Box>
  );
}

/** Removed or added text, with its sign once in a separate column. */
function Piece({ sign, text, className }: { sign: string; text: string; className: string }) {
  return (
    <div className={cx('flex px-3 py-1.5 whitespace-pre-wrap', className)}>
      <span className="flex-none text-text-2">{sign}</span>
      <span className="min-w-0 wrap-anywhere">{text}</span>
    </div>
  );
}

function Box({ children }: { children: ReactNode }) {
  return <div className="overflow-hidden rounded-control border border-line">{children}</div>;
}
