import type { QueryName } from '@norv/shared/api/index';
import { approvalResultLabel, effectLabel } from '@norv/shared/approvals/effects';
import type { ApprovalLogPage, ApprovalLogRow } from '@norv/shared/records/rules';
import { isCeo, isOwner } from '@norv/shared/team/people';
import { memoize } from '#base/async/memoize.ts';
import { HttpError } from '#base/http-error.ts';
import { berlinDay, preciseClockText } from '#base/time/berlin-time.ts';
import { wholeDay } from '#base/time/iso-time.ts';
import type { ApprovalLogEntry, ApprovalLogFilter } from '#db/store/approvals.ts';
import type { Store } from '#db/store/index.ts';
import { userLabel, userName } from '#services/people/profile.ts';
import { type Query, RawReply } from './router.ts';

const LIMIT = 50;
const LIMIT_MAX = 200;

const STATUSES = ['approved', 'rejected', 'expired'] as const;

type LogQuery = Query<QueryName<'GET /api/approvals/log'>>;

const COLUMNS: readonly [head: string, cell: (row: ApprovalLogRow) => string | null | undefined][] = [
  ['Erstellt', ({ created }) => timeCell(created)],
  ['Entschieden', ({ decided }) => decided && timeCell(decided)],
  ['Norvd', ({ agentName }) => agentName],
  ['Werkzeug', ({ tool }) => tool],
  ['Titel', ({ title }) => title],
  ['Wirkung', ({ effect }) => effectLabel(effect)],
  ['Ergebnis', ({ status }) => approvalResultLabel(status)],
  ['Entscheider', ({ decidedByLabel }) => decidedByLabel],
  ['Begründung', ({ rationale }) => rationale],
  ['Auftrag', ({ taskId }) => taskId],
  ['Chat', ({ chatId }) => chatId],
];

/** The decisions that the person may see: one page as JSON, or with `format=csv` all of them as a file. */
export function approvalLog(store: Store, user: string, query: LogQuery): ApprovalLogPage | RawReply {
  const filter = filterOf(query);
  if (query.get('format') === 'csv') {
    const { rows } = store.approvalLog(user, filter);
    return new RawReply('text/csv; charset=utf-8', csv(named(store, rows)), 'freigaben-protokoll.csv');
  }
  const limit = Math.min(Math.max(integerOf(query, 'limit') || LIMIT, 1), LIMIT_MAX);
  const offset = Math.max(integerOf(query, 'offset'), 0);
  const { rows, total } = store.approvalLog(user, { ...filter, limit, offset });
  return { rows: named(store, rows), total, offset, limit };
}

function filterOf(query: LogQuery): ApprovalLogFilter {
  const wanted = query.get('status');
  const status = STATUSES.find((known) => known === wanted) ?? null;
  if (wanted && !status) throw new HttpError(400, 'status: approved, rejected oder expired');
  return {
    status,
    agentId: query.get('agentId') || null,
    decidedBy: query.get('decidedBy') || null,
    from: moment(query.get('from'), 'first'),
    to: moment(query.get('to'), 'last'),
  };
}

/** Converts a filter's date without a time to the first or last moment of that day. Other texts stay as they are. */
function moment(value: string | null, end: 'first' | 'last'): string | null {
  if (!value) return null;
  return wholeDay(value)?.[end].toISOString() ?? value;
}

/** Returns a parameter as an integer, or 0 if it is missing or invalid. */
function integerOf(query: LogQuery, name: 'limit' | 'offset'): number {
  const value = Math.trunc(Number(query.get(name)));
  return Number.isSafeInteger(value) ? value : 0;
}

function named(store: Store, rows: readonly ApprovalLogEntry[]): ApprovalLogRow[] {
  const agentName = memoize((id: string) => store.agent(id)?.name ?? null);
  const personName = memoize(
    (id: string) => userName(store, id) ?? (isOwner(id) ? 'Besitzer' : userLabel(store, id)),
  );
  return rows.map((row) => ({
    ...row,
    agentName: row.agentId && agentName(row.agentId),
    decidedByLabel: decider(row, personName),
  }));
}

function decider(
  { decidedBy, status, full, rationale }: ApprovalLogEntry,
  personName: (id: string) => string,
): string {
  // Decisions from before version 0.38 have no `decidedBy`.
  if (!decidedBy) return status === 'expired' ? 'verfallen' : 'vor 0.38';
  if (decidedBy.startsWith('rule:')) return full && rationale ? `Regel: ${rationale}` : 'Regel';
  return isCeo(decidedBy) ? 'CEO' : personName(decidedBy);
}

/** The German time, in a form that spreadsheets recognise: "2026-01-05 14:07:30". */
function timeCell(time: string): string {
  const instant = new Date(time);
  return `${berlinDay(instant)} ${preciseClockText(instant)}`;
}

/**
 * Builds the CSV file. It begins with a byte order mark, so that spreadsheets read it as UTF-8, and a German Excel
 * needs semicolons between the cells.
 */
function csv(rows: readonly ApprovalLogRow[]): string {
  const lines = [COLUMNS.map(([head]) => head), ...rows.map((row) => COLUMNS.map(([, cell]) => cell(row)))];
  return `\uFEFF${lines.map((cells) => `${cells.map(csvCell).join(';')}\r\n`).join('')}`;
}

/** Quotes a cell. A text that a spreadsheet would run as a formula gets a prefix, because agents choose some texts. */
function csvCell(value: string | null | undefined): string {
  if (!value) return '';
  const text = /^[=+\-@\t\r]/.test(value) ? `'${value}` : value;
  return /^[\w .:-]*$/.test(text) ? text : `"${text.replaceAll('"', '""')}"`;
}
