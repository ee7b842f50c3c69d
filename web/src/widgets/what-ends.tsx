import type { Loss, Losses, LossKind } from '@norv/shared/api/chats';
import { counted } from '@norv/shared/text';
import { useLoaded } from '../client/loading/use-loaded.ts';
import { useTasksView } from '../client/selectors.ts';

const KINDS: Readonly<Record<LossKind, readonly [one: string, many: string]>> = {
  task: ['Auftrag', 'Aufträge'],
  mission: ['Vorhaben', 'Vorhaben'],
  promise: ['Zusage', 'Zusagen'],
  routine: ['Routine', 'Routinen'],
  'work-round': ['Arbeitsrunde', 'Arbeitsrunden'],
  approved: ['freigegebene Aktion', 'freigegebene Aktionen'],
  undecided: ['offene Freigabe', 'offene Freigaben'],
  order: ['wartender Anstoß', 'wartende Anstöße'],
  answer: ['ausstehende Antwort', 'ausstehende Antworten'],
  page: ['Live-Seite', 'Live-Seiten'],
  'used-page': [
    'Live-Seite, an der ein Webhook oder Link hängt',
    'Live-Seiten, an denen ein Webhook oder Link hängt',
  ],
  'page-link': ['Live-Seite verliert Nur-lesen-Links', 'Live-Seiten verlieren Nur-lesen-Links'],
  'page-rule': ['Trigger einer Live-Seite', 'Trigger von Live-Seiten'],
  folder: ['Projektordner auf seinen Geräten', 'Projektordner auf seinen Geräten'],
};

/** The words for tasks in texts for people who have hidden the view of tasks. */
const HIDDEN_TASKS = ['Hintergrundarbeit', 'Hintergrundarbeiten'] as const;

/**
 * The daemon's list of what ends and what pauses. Show it in every question before a deletion, a removal or an archived
 * project. Loads when it appears, so render it only in an open dialog.
 */
export function WhatEnds({
  load,
  aboutPages = 'Die Einträge der Live-Seiten bleiben gespeichert.',
}: {
  load: () => Promise<Losses>;
  /** Says what becomes of the entries of live pages that end. */
  aboutPages?: string;
}) {
  const { data, error } = useLoaded('losses', load);
  if (error) return <p className="text-text-3">Was dabei endet, ließ sich nicht nachsehen: {error}</p>;
  if (!data) return <p className="text-text-3">Norvd sieht nach, was dabei endet …</p>;
  return (
    <>
      <LossList title="Das endet:" losses={data.ends} />
      {data.ends.some(({ kind }) => kind === 'page' || kind === 'used-page') && <p>{aboutPages}</p>}
      <LossList title="Das pausiert:" losses={data.pauses} />
    </>
  );
}

function LossList({ title, losses }: { title: string; losses: readonly Loss[] }) {
  const tasksView = useTasksView();
  if (losses.length === 0) return null;
  return (
    <div className="mt-2">
      <p className="font-medium">{title}</p>
      <ul className="list-disc pl-4 marker:text-text-3">
        {losses.map((loss) => {
          const [one, many] = loss.kind === 'task' && !tasksView ? HIDDEN_TASKS : KINDS[loss.kind];
          return (
            <li key={loss.kind} className="wrap-anywhere">
              {counted(loss.count, one, many)}
              {namesOf(loss)}
            </li>
          );
        })}
      </ul>
    </div>
  );
}

/** Lists the known names, such as ": „Miete“ und 3 weitere". Without names, the person may see none of these things. */
function namesOf({ count, names }: Loss): string {
  if (names.length === 0) return '';
  const others = count - names.length;
  return `: ${names.join(', ')}${others > 0 ? ` und ${others} weitere` : ''}`;
}
