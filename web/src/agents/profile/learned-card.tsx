/*
 * Loads one agent's lessons together with two success figures and shows them in a card. The data
 * has a single source, the answer of api.learned: forgetting a lesson doesn't edit the list here
 * but asks the server and then loads everything again. The loading state, the failure and the data
 * are shown by separate conditions, so a failure notice doesn't by itself hide lessons that are
 * already there.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { LearnedLesson } from '@norv/shared/records/memory';
import { theAgent } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { GraduationCapIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { formatDate } from '../../widgets/format.ts';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { LoadFailure } from '../../widgets/load-failure.tsx';
import { SectionCard } from '../../widgets/page.tsx';
import { useMemoryVersion } from '../../work/memory/use-memory-version.ts';
import { formatOfTotal } from '../profile.ts';

/** Shows what the agent has learned from corrections of its work, and how often corrections were needed. */
export function LearnedCard({ agent: { id, name } }: { agent: Agent }) {
  // The key contains the agent's id, so the lessons of two agents are kept apart. The memory
  // version is passed along to tie the loaded data to changes of the memory. Everything except
  // data goes into load, which LoadFailure receives whole.
  const { data, ...load } = useLoaded(`learned ${id}`, () => api.learned(id), useMemoryVersion());
  const actions = useActions();

  // A lesson's id is at the same time the id of the fact behind it, which is what the server
  // forgets.
  async function forget(factId: string): Promise<void> {
    // The id also names the action, and the row's button asks for its state under the same name,
    // so the two must match. If the request fails, run gives a falsy result and the lesson stays
    // listed without a success message.
    if (!(await actions.run(factId, () => api.forgetFact(factId)))) return;
    toast.success(`${theAgent(name, 'start')} hat es vergessen`);
    // Fetches the list anew, because nothing has removed the lesson from data.
    load.reload();
  }

  return (
    <SectionCard
      title={
        <span className="inline-flex items-center gap-2">
          <GraduationCapIcon aria-hidden className="flex-none text-text-3" />
          Gelernt
        </span>
      }
      description={`Was ${theAgent(name)} aus deinen Aufträgen gelernt hat und künftig beachtet. Nur für dich (bzw. für die Runde, in der es entstand).`}
      bodyClassName="grid gap-3"
    >
      <LoadFailure {...load} />
      {!data && !load.error && (
        <>
          <Skeleton className="h-4" />
          <Skeleton className="h-4 w-2/3" />
        </>
      )}
      {data && (
        <>
          <dl className="grid grid-cols-2 gap-3 max-xs:grid-cols-1">
            <Figure
              label="Beim ersten Versuch fertig"
              value={formatOfTotal(data.firstTry.passed, data.firstTry.checked)}
            />
            <Figure
              label="Von dir nachgebessert"
              value={formatOfTotal(data.corrected.corrected, data.corrected.done)}
            />
          </dl>
          <p className="text-label text-text-3">Deine Aufträge der letzten 30 Tage.</p>
          {data.lessons.length === 0 ? (
            <p className="text-pretty text-text-3">
              Noch nichts gelernt. Wenn du ein Ergebnis korrigierst, merkt sich {theAgent(name)} das — beim
              ersten Mal fragt Norvd vorher.
            </p>
          ) : (
            <ul className="divide-y divide-line">
              {data.lessons.map((lesson) => (
                <li key={lesson.id} className="ui-row items-center gap-x-3 py-2">
                  <div className="ui-row-text">
                    <p className="text-pretty wrap-anywhere">{lesson.text}</p>
                    <p className="text-label text-text-3 wrap-anywhere">{lessonSource(lesson)}</p>
                  </div>
                  <Button
                    size="sm"
                    variant="ghost"
                    aria-label={`Vergessen: ${lesson.text}`}
                    {...actions.button(lesson.id)}
                    onClick={() => void forget(lesson.id)}
                  >
                    Vergessen
                  </Button>
                </li>
              ))}
            </ul>
          )}
        </>
      )}
    </SectionCard>
  );
}

function Figure({ label, value }: { label: string; value: string }) {
  // The label comes first in the markup, as a dl requires, but the reversed column displays the
  // value above it. With the direction reversed, justify-end packs both at the top, so
  // neighbouring values stay level when one label wraps onto a second line.
  return (
    <div className="flex flex-col-reverse justify-end rounded-control bg-quiet px-3 py-2">
      <dt className="text-label text-pretty text-text-3">{label}</dt>
      <dd className="font-mono text-read tabular-nums">{value}</dd>
    </div>
  );
}

function lessonSource({ taskTitle, validFrom, roundTitle }: LearnedLesson): string {
  // Missing parts drop out before joining, so no separator is left over. A lesson with the task
  // "Angebot", no date and the round "Vertrieb" gives "aus „Angebot“ · Runde „Vertrieb“"; with
  // none of the three, the result is an empty string.
  return [
    taskTitle && `aus „${taskTitle}“`,
    validFrom && formatDate(validFrom),
    roundTitle && `Runde „${roundTitle}“`,
  ]
    .filter(Boolean)
    .join(' · ');
}
