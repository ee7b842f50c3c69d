/*
 * Lists an agent's routines and, below them, the artifact schedules that belong to it. The two
 * lists load independently, so one can fail or arrive late without hiding the other. Routines load
 * again when a text derived from the app store changes. A change made in a row is put into the
 * loaded list directly, without waiting for that. Which routine's form is open is kept in a value
 * outside the component, so it survives unmounting.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { ArtifactScheduleRef } from '@norv/shared/records/artifact';
import type { Routine } from '@norv/shared/records/routine';
import { theAgent } from '@norv/shared/text';
import { api } from '../../../client/api/index.ts';
import { formatDateTime } from '../../../client/format.ts';
import { listOf } from '../../../client/http.ts';
import { openViewer } from '../../../client/loading/loaders.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { sharedValue, useSharedValue } from '../../../client/shared-value.ts';
import { useAppStore } from '../../../client/store.ts';
import { Skeleton } from '../../../ui/display/skeleton.tsx';
import { WithTooltip } from '../../../widgets/card-parts.tsx';
import { LoadFailure } from '../../../widgets/load-failure.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { ToneBadge } from '../../../widgets/records/status.tsx';
import { RoutineRow } from './routine-row.tsx';

/** The id of the routine whose form is open. It outlives the profile, like the text in the form. */
const editedRoutine = sharedValue<string | null>(null);

/** The agent's routines, and the schedules of live artifacts that wake it. */
export function RoutinesCard({ agent: { id, name } }: { agent: Agent }) {
  // `data` is taken out and the rest of the result stays together in `load`, which supplies the
  // props of `LoadFailure`, the error check for the skeleton and the `replace` that rows use after
  // a change.
  const { data: routines, ...load } = useLoaded(
    `routines ${id}`,
    async () => listOf(await api.routines(id)),
    useRoutinesVersion(id),
  );
  // No version is passed here, unlike for the routines above, so a change of the routines in the
  // store is no reason to load the schedules again.
  const { data: schedules, ...schedulesLoad } = useLoaded(`schedules ${id}`, async () =>
    listOf(await api.artifactSchedules(id)),
  );
  // There is one shared id for all rows, so at most one form is open: opening a second routine
  // overwrites the id and thereby closes the first.
  const editedId = useSharedValue(editedRoutine);

  // The note for an empty card needs both lists to be loaded and empty. While either is still
  // undefined, the comparison with 0 fails and the note stays hidden, so it can't flash up before
  // the schedules arrive. The skeleton waits for the routines alone. A schedule's key joins the
  // artifact's id and the schedule's name, because one artifact can have several schedules.
  return (
    <SectionCard
      title="Routinen"
      description={`Was ${theAgent(name)} regelmäßig oder auf Zuruf tut. Neue Routinen schlägt ${theAgent(name)} im Chat vor („schick mir jeden Freitag …“, „sag mir, wenn GitHub pusht“) — du richtest sie per Karte ein.`}
      bodyClassName="grid gap-3"
    >
      <LoadFailure {...load} />
      <LoadFailure {...schedulesLoad} />
      {!routines && !load.error && <Skeleton className="h-16" />}
      {routines?.length === 0 && schedules?.length === 0 && (
        <p className="text-text-3">
          Noch keine. Sag {theAgent(name, 'dative')} im Chat, was regelmäßig passieren soll.
        </p>
      )}
      {routines && routines.length > 0 && (
        <ul className="divide-y divide-line">
          {routines.map((routine) => (
            <RoutineRow
              key={routine.id}
              routine={routine}
              isEdited={routine.id === editedId}
              onEdit={(isOpen) => editedRoutine.set(isOpen ? routine.id : null)}
              onChanged={(changed) => load.replace(withRoutine(routines, changed))}
            />
          ))}
        </ul>
      )}
      {schedules && schedules.length > 0 && (
        <ul className={routines?.length ? 'border-t border-line pt-2' : undefined}>
          {schedules.map((schedule) => (
            <ScheduleRow key={`${schedule.artifactId} ${schedule.name}`} schedule={schedule} />
          ))}
        </ul>
      )}
    </SectionCard>
  );
}

/** A text that changes with every change of the agent's routines, here or elsewhere. */
function useRoutinesVersion(agentId: string): string {
  // The selector returns a string because equal strings compare as equal, whereas a newly built
  // array would differ on each run. Null and undefined fields join as empty text, so a routine
  // without a last run still has a stable entry. A field that is not listed here doesn't change
  // the text, so a new field that should trigger a reload must be added.
  return useAppStore(({ routines }) =>
    Object.values(routines)
      .filter((routine) => routine.agentId === agentId)
      .map(({ id, status, lastRun, schedule, alsoAtNight, waiting, hint, lastResult }) =>
        [id, status, lastRun, schedule, alsoAtNight, waiting, hint, lastResult?.id, lastResult?.status].join(
          ':',
        ),
      )
      .join('|'),
  );
}

/** Replaces a changed routine in the list, or removes it if it has ended. */
function withRoutine(routines: readonly Routine[], changed: Routine): Routine[] {
  // With `flatMap`, one callback can keep, replace or drop an item: a single routine stays one
  // entry and an empty array vanishes. If b has ended, [a, b, c] becomes [a, c]. A changed routine
  // that isn't in the list is not added.
  return routines.flatMap((routine) => {
    if (routine.id !== changed.id) return routine;
    // The spread order lets the changed fields win, while fields that are present in the listed
    // routine alone are kept.
    return changed.status === 'ended' ? [] : { ...routine, ...changed };
  });
}

/**
 * A schedule can't be edited in this row. The whole row is a button that opens the artifact, where
 * its triggers are managed.
 */
function ScheduleRow({ schedule }: { schedule: ArtifactScheduleRef }) {
  // `origin` is compared with 'user' alone, so any other value reads as "vom Pfleger". Without
  // `lastFired`, the part about the last run is left out.
  const { artifactId, title, whenText, paused, label, origin, lastFired } = schedule;
  return (
    <li>
      <WithTooltip title="Artefakt öffnen — Trigger im Live-Menü">
        <button
          type="button"
          onClick={() => openViewer({ type: 'artifact', id: artifactId })}
          className="-mx-2 grid w-[calc(100%+1rem)] gap-0.5 rounded-control px-2 py-1.5 text-left hover:bg-quiet"
        >
          <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
            <span className="min-w-0 wrap-anywhere">Artefakt „{title}“ · Zeitplan</span>
            <span className="font-mono text-label text-text-2">{whenText}</span>
            {paused && <ToneBadge>pausiert</ToneBadge>}
          </span>
          <span className="text-label wrap-anywhere text-text-3">
            {label} · {origin === 'user' ? 'von Hand angelegt' : 'vom Pfleger'}
            {lastFired && ` · zuletzt ${formatDateTime(lastFired)}`}
          </span>
        </button>
      </WithTooltip>
    </li>
  );
}
