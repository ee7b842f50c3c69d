/*
 * Renders one routine as a list entry that can be switched on or off, edited and ended. The row
 * holds no copy of the routine: each successful request hands the returned routine to onChanged,
 * and the parent passes it back down as a prop. The parent also decides which row is being edited,
 * through isEdited and onEdit. Below the settings, a routine triggered by webhook shows its
 * address panel and its calls, while others show their latest runs. Text typed into the form is
 * kept by routine id outside the components until it's saved or discarded.
 */
import { type Routine, WEBHOOK_MAX_PER_DAY } from '@norv/shared/records/routine';
import { counted } from '@norv/shared/text';
import type { ReactNode } from 'react';
import { RoutineEventLog } from '../../../cards/routines/event-log.tsx';
import { scheduleHere } from '../../../cards/routines/routine-texts.ts';
import { RoutineWebhookPanel } from '../../../cards/routines/webhook-panel.tsx';
import { api } from '../../../client/api/index.ts';
import { formatDateTime } from '../../../client/format.ts';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Field, Input, Textarea } from '../../../ui/controls/field.tsx';
import { Switch } from '../../../ui/controls/switch.tsx';
import {
  ClockIcon,
  MessageSquareIcon,
  MoonIcon,
  PencilIcon,
  Trash2Icon,
  WebhookIcon,
  ZapIcon,
} from '../../../ui/icons.ts';
import { CHANGED_ELSEWHERE } from '../../../widgets/forms/changed-elsewhere.ts';
import { ConfirmButton } from '../../../widgets/forms/confirm-button.tsx';
import { SavingNote } from '../../../widgets/forms/saving-note.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { keptEdits, useEdits } from '../../../widgets/forms/use-edits.ts';
import { ToneBadge } from '../../../widgets/records/status.tsx';
import { RoutineRunsList } from './routine-runs-list.tsx';

export interface RoutineRowProps {
  routine: Routine;
  /**
   * Owned by the parent. The pencil button asks for true, and the form asks for false when it
   * closes.
   */
  isEdited: boolean;
  onEdit: (isOpen: boolean) => void;
  /** Called with the changed routine. */
  onChanged: (routine: Routine) => void;
}

/** One routine with its state, its latest runs or calls, and its settings. */
export function RoutineRow({ routine, isEdited, onEdit, onChanged }: RoutineRowProps) {
  const { id, title, kind, trigger, text, status, runCount, lastRun, waiting, lastResult } = routine;
  const actions = useActions();
  // The switch knows two states: anything but "active" shows as off, and switching off sends
  // "paused".
  const isActive = status === 'active';
  const byWebhook = trigger === 'webhook';
  const Kind = kind === 'agent' ? ZapIcon : MessageSquareIcon;
  // Falsy when waiting is 0 or undefined, so the dialog for ending the routine then mentions no
  // lost calls.
  const calls = waiting && counted(waiting, 'wartenden Aufruf', 'wartende Aufrufe');
  // Starts with a space because it's appended directly to the sentence before it in the dialog.
  const loss = calls ? ` ${calls} bearbeitet dann niemand mehr.` : '';
  // Shared by the status switch and the end button. The name tells the actions apart, and
  // onChanged isn't reached when the request fails, so the parent keeps the old routine.
  const run = (name: string, request: () => Promise<Routine>) =>
    void actions.run(name, async () => onChanged(await request()));

  // The snapshot strings give the two lists a value that changes with the routine. A webhook
  // routine with 4 runs and 1 waiting call starts with "4:" and ends with ":1", and a further run
  // makes it a different string. Without a last result, the other list gets ":", since join turns
  // undefined into empty text. The webhook panel gets withProbe only for an active routine.
  return (
    <li className="grid gap-2 py-3 first:pt-0 last:pb-0">
      <div className="ui-row items-start gap-x-3 gap-y-1">
        <Kind aria-hidden className="mt-0.5 flex-none text-text-3" />
        <div className="ui-row-text grid gap-1">
          <h3 className="font-semibold text-pretty wrap-anywhere">{title}</h3>
          <ScheduleLine routine={routine} />
        </div>
        <div className="ml-auto flex flex-none items-center gap-1">
          <Switch
            label={`aktiv: ${title}`}
            checked={isActive}
            busy={actions.isBusy}
            onChange={(on) =>
              run('status', () => api.updateRoutine(id, { status: on ? 'active' : 'paused' }))
            }
          />
          <IconButton
            size="sm"
            label="Ändern"
            of={title}
            aria-expanded={isEdited}
            onClick={() => onEdit(true)}
          >
            <PencilIcon aria-hidden />
          </IconButton>
          <ConfirmButton
            title={`Routine „${title}“ beenden?`}
            text={`Ein Lauf, der schon begonnen hat, geht zu Ende. Danach läuft sie nicht mehr.${loss} Eine neue schlägt dir der Agent im Chat vor.`}
            confirmLabel="Beenden"
            destructive
            onConfirm={() => run('end', () => api.endRoutine(id))}
          >
            <IconButton size="sm" label="Beenden" of={title} {...actions.button('end')}>
              <Trash2Icon aria-hidden />
            </IconButton>
          </ConfirmButton>
        </div>
      </div>
      <SavingNote isSaving={actions.isBusy} />
      {isEdited ? (
        <RoutineForm routine={routine} onChanged={onChanged} onClose={() => onEdit(false)} />
      ) : (
        <p className="line-clamp-2 text-pretty wrap-anywhere text-text-2">
          {kind === 'agent' ? `Aufgabe: ${text}` : `„${text}“`}
        </p>
      )}
      <StateLine routine={routine} />
      {byWebhook ? (
        <>
          <RoutineWebhookPanel routineId={id} withProbe={isActive} />
          <RoutineEventLog routineId={id} snapshot={[runCount, lastRun, waiting].join(':')} />
        </>
      ) : (
        <RoutineRunsList routineId={id} snapshot={[lastResult?.id, lastResult?.status].join(':')} />
      )}
    </li>
  );
}

/**
 * Shows when the routine runs, with notes for night hours and a badge while it's paused.
 */
function ScheduleLine({ routine }: { routine: Routine }) {
  // The prepared scheduleText is preferred. An empty one falls back to the raw schedule, which is
  // why the expression below uses || and not ??.
  const { trigger, schedule, scheduleText, alsoAtNight, quietHours, status } = routine;
  const When = trigger === 'webhook' ? WebhookIcon : ClockIcon;
  return (
    <p className="flex flex-wrap items-center gap-x-3 gap-y-1 text-label text-text-3">
      <WithIcon icon={<When aria-hidden className="size-3.5 flex-none" />}>
        <span className="font-mono wrap-anywhere text-text-2">{scheduleHere(scheduleText || schedule)}</span>
      </WithIcon>
      {alsoAtNight && <WithIcon icon={<MoonIcon aria-hidden className="size-3" />}>auch nachts</WithIcon>}
      {quietHours && <WithIcon icon={<MoonIcon aria-hidden className="size-3" />}>ruht 22–07 Uhr</WithIcon>}
      {status === 'paused' && <ToneBadge>pausiert</ToneBadge>}
    </p>
  );
}

/**
 * Keeps an icon and its text together when the line wraps. The min-w-0 lets long text shrink and
 * break inside the flex row.
 */
function WithIcon({ icon, children }: { icon: ReactNode; children: ReactNode }) {
  return (
    <span className="inline-flex min-w-0 items-center gap-1.5">
      {icon}
      {children}
    </span>
  );
}

/**
 * Shows the last run and what comes next: for a webhook the daily limit and waiting calls,
 * otherwise the time of the next run.
 */
function StateLine({ routine }: { routine: Routine }) {
  // A limit set on the routine wins over the default for its kind, even if it is 0, because ??
  // replaces just null and undefined.
  const { kind, trigger, status, lastRun, runCount, nextRun, maxPerDay, waiting, hint } = routine;
  // The waiting count is turned into a boolean first, as React would otherwise print a bare 0. A
  // paused routine shows "pausiert" in place of a time.
  return (
    <p className="flex flex-wrap gap-x-4 gap-y-1 text-label text-text-3">
      <span>
        zuletzt: {formatDateTime(lastRun)}
        {runCount > 0 && ` · ${runCount}×`}
      </span>
      {trigger === 'webhook' ? (
        <>
          <span>max. {maxPerDay ?? WEBHOOK_MAX_PER_DAY[kind]} am Tag</span>
          {Boolean(waiting) && <span className="text-waiting">{waiting} wartend</span>}
        </>
      ) : (
        <span>nächste: {status === 'paused' ? 'pausiert' : formatDateTime(nextRun)}</span>
      )}
      {hint && <span className="text-pretty text-waiting">{hint}</span>}
    </p>
  );
}

/** Changes that were typed and not saved, by the routine's id. */
const typedChanges = keptEdits<Pick<Routine, 'schedule' | 'text'>>();

interface RoutineFormProps {
  routine: Routine;
  onChanged: (routine: Routine) => void;
  onClose: () => void;
}

/** The form to change a routine. Closes after saving; a refused change stays in the form. */
function RoutineForm({ routine, onChanged, onClose }: RoutineFormProps) {
  const { id, kind, trigger, schedule, text } = routine;
  // Starts from the stored values plus what was typed for this id earlier, so unsaved text
  // survives when the row is removed and rendered again.
  const form = useEdits({ schedule, text }, typedChanges(id));

  async function save(): Promise<void> {
    // The callback receives the changes from the form and passes them on as the update.
    const isSaved = await form.save(async (changed) => {
      const stored = await api.updateRoutine(id, changed);
      // Told to the parent before the form closes, so the row already shows the new text when it
      // returns to its normal view.
      onChanged(stored);
      // Returned so that the form can take over the stored values, which may differ from the typed
      // ones.
      return stored;
    });
    // A refused change leaves the form open with its text, because close() would discard it.
    if (isSaved) close();
  }

  // Used after saving and by the cancel button. Discarding comes first, since onClose makes the
  // parent remove the form; without it, cancelled text would be back the next time this routine is
  // edited.
  function close(): void {
    form.discard();
    onClose();
  }

  // The schedule field appears for time triggers only, while the text can be changed for any
  // trigger. Cancelling is disabled during a save, so the form can't be discarded while its
  // request is under way.
  return (
    <div className="grid gap-3 rounded-control bg-quiet p-3">
      {trigger === 'time' && (
        <Field label="Wann">
          <Input
            code
            placeholder="z. B. alle 5min · täglich 08:00 · freitags 16:00"
            value={form.values.schedule}
            onChange={(event) => form.set('schedule', event.target.value)}
          />
        </Field>
      )}
      <Field label={kind === 'agent' ? 'Aufgabe' : 'Nachricht'}>
        <Textarea
          maxRows={20}
          value={form.values.text}
          onChange={(event) => form.set('text', event.target.value)}
        />
      </Field>
      {form.isChangedElsewhere && (
        <p role="status" className="text-pretty text-waiting">
          {CHANGED_ELSEWHERE}
        </p>
      )}
      <div className="flex flex-wrap gap-2">
        <Button variant="primary" disabled={!form.isChanged} busy={form.isSaving} onClick={() => void save()}>
          Speichern
        </Button>
        <Button disabled={form.isSaving} onClick={close}>
          Abbrechen
        </Button>
      </div>
    </div>
  );
}
