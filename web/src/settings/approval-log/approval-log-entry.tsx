/*
 * Renders one row of the approval log: title and result on top, then time, agent, effect and
 * decider, and a rationale if there is one to show. The row's `full` flag governs title and
 * rationale; without it a fixed notice replaces the title. A link to the task or chat appears when
 * the row carries an id for either.
 */
import { approvalResultLabel, effectLabel } from '@norv/shared/approvals/effects';
import type { ApprovalLogRow } from '@norv/shared/records/rules';
import { navigate, type Route } from '../../client/router.ts';
import { closeSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';
import type { Tone } from '../../ui/display/badge.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';

/**
 * Keyed by the full status type, so a new status fails to compile until it has a tone.
 */
const RESULT_TONES: Record<ApprovalLogRow['status'], Tone> = {
  approved: 'done',
  rejected: 'blocked',
  expired: 'neutral',
};

/**
 * Built once and shared by all rows, since creating a formatter costs far more than using it.
 * Times appear in the browser's time zone.
 */
const logTime = new Intl.DateTimeFormat('de-DE', {
  day: '2-digit',
  month: '2-digit',
  year: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});

/** One decided approval. For other people's approvals only time, effect, result and decider are known. */
export function ApprovalLogEntry({ row }: { row: ApprovalLogRow }) {
  const { created, decided, agentName, effect, status, decidedBy, decidedByLabel, full, rationale } = row;
  // An empty title falls back too, which `??` would not do. The link's label uses this value even
  // when the row isn't `full`.
  const title = row.title || 'Freigabe';
  const place = placeOf(row);
  return (
    <div className="grid gap-0.5 px-4 py-2.5">
      <div className="ui-row items-center gap-x-3 gap-y-1">
        {full ? (
          <span title={title} className="ui-row-text truncate font-medium">
            {title}
          </span>
        ) : (
          <em className="ui-row-text text-text-3">Inhalt nur für den Menschen sichtbar</em>
        )}
        <ToneBadge tone={RESULT_TONES[status]}>{approvalResultLabel(status)}</ToneBadge>
      </div>
      <p className="text-label text-text-3">
        {logTime.format(new Date(decided ?? created))} · {agentName ?? 'Agent'} · {effectLabel(effect)} ·{' '}
        <span className="text-text">{decidedByLabel}</span>
        {place && (
          <>
            {' · '}
            <Button
              variant="link"
              aria-label={`Öffnen: ${title}`}
              onClick={() => {
                // The target lies outside the settings, so they are closed before the route
                // changes.
                closeSettings();
                navigate(place);
              }}
            >
              Öffnen
            </Button>
          </>
        )}
      </p>
      {/* When a rule has decided, the decider's name already contains the reason. */}
      {full && rationale && !decidedBy?.startsWith('rule:') && (
        <p className="text-label wrap-anywhere text-text-2">Begründung: {rationale}</p>
      )}
    </div>
  );
}

/** The route to the task or chat that needed the approval. */
function placeOf({ taskId, chatId }: ApprovalLogRow): Route | null {
  // The task wins when both ids are set: taskId "t1" with chatId "c1" leads to the task. With
  // neither, the result is null and the entry has no link.
  if (taskId) return { section: 'tasks', id: taskId };
  return chatId ? { section: 'chats', id: chatId } : null;
}
