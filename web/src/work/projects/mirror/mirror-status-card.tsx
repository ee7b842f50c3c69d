/*
 * Draws the card for a project's folder from the mirror record in the store, or from the one
 * loaded with the page while the store has none. The three sync buttons share one function, which
 * calls the daemon and reports the outcome in a toast; the card itself does not keep that answer
 * but follows the store. Toast and notes both take their wording for waiting and refused files
 * from `mirrorAnswer`, so the two agree.
 */
import { listed, mirrorAnswer } from '@norv/shared/mirror-answer';
import type { MirrorStatus, Project, ProjectDetails, SyncResult } from '@norv/shared/records/project';
import { counted } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { formatShortDate } from '../../../client/format.ts';
import { useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { cx } from '../../../ui/cx.ts';
import { StatusDot } from '../../../ui/display/badge.tsx';
import { GitBranchIcon, LaptopIcon, RefreshCwIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { toastError } from '../../../widgets/toast-error.ts';
import { TaskBranchList } from '../git/task-branch-list.tsx';

export interface MirrorStatusCardProps {
  project: Project;
  /** The device with the project's folder, as it was when the page loaded. */
  device: NonNullable<ProjectDetails['device']>;
}

/** Shows on which device a project's folder lies, and the state of the daemon's copy. */
export function MirrorStatusCard({ project, device }: MirrorStatusCardProps) {
  // The result can still be null, when neither the store nor the loaded device has a mirror
  // record. The code below has to allow for that.
  const mirror = useAppStore(({ mirrors }) => mirrors[project.id]) ?? device.mirror;
  const [isBusy, setIsBusy] = useState(false);
  // Once there is a mirror record, its flag counts even if it is false. The device's own flag is
  // used only without a record.
  const isOnline = mirror ? mirror.online : device.online;
  // `isBusy` covers the request sent from this card, `syncing` a run that the mirror record
  // reports, whoever started it. Either one disables all three sync buttons.
  const isSyncing = isBusy || mirror?.syncing === true;

  // Without an argument this is an ordinary sync. The two values answer a sync that stopped with
  // `too_many_deletes`, and their buttons appear only for that error while the device is online.
  async function sync(deletes?: 'allow' | 'undo'): Promise<void> {
    setIsBusy(true);
    try {
      const { result, mirror } = await api.syncProject(project.id, deletes);
      // This `mirror` comes from the answer and hides the outer one, so the notice describes the
      // state after the sync, not the one drawn when the button was clicked.
      const { waiting, refused } = mirrorAnswer(mirror, device.name, formatShortDate);
      // The first match wins: an error hides everything else, and a waiting text replaces the
      // counts. Refused files still come with the counts, but in a neutral toast instead of a
      // success.
      if (result.error) toast.error(result.error);
      else if (result.offline) toast(`${device.name} ist gerade nicht verbunden.`);
      else if (waiting) toast(waiting);
      else if (refused) toast(syncText(result, refused));
      else toast.success(syncText(result));
    } catch (error) {
      // Reached when the call throws. A failure that the daemon reports arrives as `result.error`
      // above.
      toastError(error);
    } finally {
      // Must run after a failure too, or the buttons would stay disabled.
      setIsBusy(false);
    }
  }

  return (
    <SectionCard
      title="Ort"
      action={
        <Button size="sm" disabled={!isOnline || isSyncing} onClick={() => void sync()}>
          <RefreshCwIcon aria-hidden className={cx('size-3.5', isSyncing && 'animate-spin')} />
          {isSyncing ? 'Gleicht ab…' : 'Jetzt abgleichen'}
        </Button>
      }
      bodyClassName="grid grid-cols-[minmax(0,1fr)] gap-2 text-ui"
    >
      <p className="flex min-w-0 items-center gap-2">
        <LaptopIcon aria-hidden className="flex-none text-text-3" />
        <span className="min-w-0 truncate font-medium">{device.name}</span>
        <span
          className={cx(
            'ml-auto flex flex-none items-center gap-1.5 text-label',
            isOnline ? 'text-working' : 'text-text-3',
          )}
        >
          {isOnline && <StatusDot tone="working" size="sm" />}
          {isOnline ? 'verbunden' : 'offline'}
        </span>
      </p>
      <p title={project.path} className="truncate font-mono text-label text-text-3">
        {project.path}
      </p>
      {mirror?.git && (
        <p className="flex items-start gap-1.5 text-label text-text-3">
          <GitBranchIcon aria-hidden className="mt-px size-3.5 flex-none" />
          <span className="min-w-0 wrap-anywhere">{gitText(mirror.git)}</span>
        </p>
      )}
      <MirrorNotes mirror={mirror} deviceName={device.name} />
      <TaskBranchList project={project} online={isOnline} />
      {mirror?.error && (
        <div className="grid justify-items-start gap-2">
          {!mirror.syncedAt && <p className="wrap-anywhere text-blocked">{mirror.error}</p>}
          {mirror.errorCode === 'too_many_deletes' && isOnline && (
            <div className="flex flex-wrap gap-2">
              <Button size="sm" disabled={isSyncing} onClick={() => void sync('allow')}>
                Löschen bestätigen und abgleichen
              </Button>
              <Button size="sm" disabled={isSyncing} onClick={() => void sync('undo')}>
                Dateien zurückholen
              </Button>
            </div>
          )}
        </div>
      )}
    </SectionCard>
  );
}

function MirrorNotes({ mirror, deviceName }: { mirror: MirrorStatus | null; deviceName: string }) {
  // The list belongs to the shared record, so it is reversed below with `toReversed`, which
  // copies, and not with `reverse`, which would change the record in place.
  const conflicts = mirror?.conflicts ?? [];
  // A null mirror is passed on as it is. `refused` and `stays` each get a paragraph only if they
  // hold text, and that text is also the React key.
  const { state, waiting, refused, stays } = mirrorAnswer(mirror, deviceName, formatShortDate);
  return (
    <div className="grid gap-2 text-pretty">
      <p className={cx('wrap-anywhere', mirror?.error ? 'text-blocked' : 'text-text-2')}>
        {state}
        {waiting && <span className="text-waiting"> {waiting}</span>}
      </p>
      {conflicts.length > 0 && (
        <p className="text-waiting">
          Konflikte (die Fassung im Ordner blieb, die andere liegt als ….conflict-norv daneben, zum Öffnen
          umbenennen, etwa in „Angebot 2.docx“):{' '}
          <span className="font-mono text-label wrap-anywhere">{listed(conflicts.toReversed())}</span>
        </p>
      )}
      {[refused, stays].map(
        (text) =>
          text && (
            <p key={text} className="text-text-2 wrap-anywhere">
              {text}
            </p>
          ),
      )}
    </div>
  );
}

/**
 * Zero counts and a clean tree give false and are filtered out. Branch `main` with changes, 0
 * ahead and 2 behind reads „main · offene Änderungen · origin 2 weiter“.
 */
function gitText({ branch, dirty, ahead, behind }: NonNullable<MirrorStatus['git']>): string {
  return [
    branch ?? 'detached',
    dirty && 'offene Änderungen',
    ahead > 0 && counted(ahead, 'eigener Commit', 'eigene Commits'),
    behind > 0 && `origin ${behind} weiter`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Summarises the result of a sync for its notice. `refused` names the files that could not be copied. */
export function syncText(
  { forwarded, pulled, pushed, removed, conflicts, kept }: SyncResult,
  refused: string | null = null,
): string {
  // Removals are counted within `pushed`, so they are subtracted to avoid naming them twice: 5
  // pushed with 2 removed gives „3 zurückgeschrieben“ and „2 im Ordner gelöscht“. If both numbers
  // are equal, only the deletions are named.
  const parts = [
    forwarded > 0 && `${counted(forwarded, 'Commit', 'Commits')} von origin`,
    pulled > 0 && `${pulled} geholt`,
    pushed > removed.length && `${pushed - removed.length} zurückgeschrieben`,
    removed.length > 0 && `${removed.length} im Ordner gelöscht`,
    conflicts.length > 0 && counted(conflicts.length, 'Konflikt', 'Konflikte'),
    kept && `ersetzte Fassungen in ${kept.folder}`,
  ].filter(Boolean);
  // Without parts this is false, so a refusal stands alone, and with neither the fallback text is
  // used.
  const done = parts.length > 0 && `Abgeglichen: ${parts.join(' · ')}`;
  return [done, refused].filter(Boolean).join('. ') || 'Spiegel ist aktuell';
}
