/*
 * Shows the newest facts about one agent or project in a card and links to the full memory page
 * for the rest. The filter made from the props is both the query and the key for loading, and a
 * new memory version loads the list again. The rows need the actions of `FactDialogs`, so the card
 * brings its own, and each change made there reloads this list.
 */
import type { FactQuery } from '@norv/shared/api/memory';
import { api } from '../../client/api/index.ts';
import { listOf } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { BrainIcon } from '../../ui/icons.ts';
import { LoadFailure } from '../../widgets/load-failure.tsx';
import { SectionCard } from '../../widgets/page.tsx';
import { FactDialogs } from './fact-dialogs.tsx';
import { MemoryFactRow } from './fact-row.tsx';
import { useMemoryVersion } from './use-memory-version.ts';

/**
 * Limits the rows and not the request: with 11 loaded facts, 8 are shown and the link says "… und
 * 3 weitere".
 */
const SHOWN = 8;
const ALL_FACTS = '#/memory';

export interface LongTermMemoryListProps {
  agentId?: string | undefined;
  projectId?: string | undefined;
  title?: string;
}

/** The newest facts about an agent or project, shown on its page. */
export function LongTermMemoryList(props: LongTermMemoryListProps) {
  const { agentId, projectId, title = 'Aus dem Langzeitgedächtnis' } = props;
  // Missing ids are left out instead of being sent as undefined. Without either id the filter is
  // empty and the query isn't limited to an agent or project.
  const filter: FactQuery = { ...(agentId && { agent: agentId }), ...(projectId && { project: projectId }) };
  const { data: facts, ...load } = useLoaded(
    JSON.stringify(filter),
    async () => listOf(await api.facts(filter)),
    useMemoryVersion(),
  );

  // `FactDialogs` is also rendered around an empty list, because an empty array is truthy. An open
  // dialog therefore survives when an update removes the last row.
  return (
    <SectionCard
      title={
        <span className="inline-flex items-center gap-2">
          <BrainIcon aria-hidden className="flex-none text-text-3" />
          {title}
        </span>
      }
      description="Fakten, die Norvd nach Gesprächen und Aufträgen selbst festgehalten hat. Agenten schlagen darin nach, wenn sie etwas davon brauchen."
      action={
        <Button asChild variant="ghost" size="sm">
          <a href={ALL_FACTS}>Alle</a>
        </Button>
      }
    >
      <LoadFailure {...load} />
      {!facts && !load.error && (
        <div className="grid gap-2">
          <Skeleton className="h-4" />
          <Skeleton className="h-4 w-2/3" />
        </div>
      )}
      {facts?.length === 0 && <p className="text-ui text-text-3">Noch nichts festgehalten.</p>}
      {facts && (
        <FactDialogs onChanged={load.reload}>
          <div className="divide-y divide-line">
            {facts.slice(0, SHOWN).map((fact) => (
              <MemoryFactRow key={fact.id} fact={fact} />
            ))}
          </div>
          {facts.length > SHOWN && (
            <a
              href={ALL_FACTS}
              className="mt-2 inline-block text-ui text-text-2 underline underline-offset-4"
            >
              … und {facts.length - SHOWN} weitere
            </a>
          )}
        </FactDialogs>
      )}
    </SectionCard>
  );
}
