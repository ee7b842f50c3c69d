/*
 * Shows one fact with a line of details, a menu of actions and, on request, its history. Names of
 * agents, projects and rounds come from the app store and the history from the daemon, which is
 * asked once the history is opened. Correcting and forgetting go to the dialogs of the surrounding
 * `FactDialogs`, while copying into MEMORY.md happens here and then reports the change. Who may
 * change a fact depends on its `userId`: without one it is shared and locked for everybody but the
 * owner.
 */
import { ENTERED_BY_PERSON, type MemoryEntry } from '@norv/shared/records/memory';
import { IMPORT_SOURCE_REF, OWNER_ID } from '@norv/shared/team/people';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { selectAgent, selectChat, selectProject, useIsOwner, useMyUserId } from '../../client/selectors.ts';
import { type ClientState, useAppStore } from '../../client/store.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { BookOpenIcon, EllipsisIcon, HistoryIcon, PencilIcon, Trash2Icon } from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { MEMORY_TYPE_LABELS } from '../../widgets/records/memory.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { useFactActions } from './fact-dialogs.tsx';
import { scopeText } from './memory-texts.ts';

/**
 * Shared by all rows, because creating a formatter costs far more than using it. Days follow the
 * browser's time zone.
 */
const dayFormat = new Intl.DateTimeFormat('de-DE', { day: '2-digit', month: '2-digit', year: 'numeric' });

/** Formats a date such as "05.03.2027". */
export function formatDay(time: string | number): string {
  const date = new Date(time);
  // `format` throws a RangeError for an invalid date, which would break the whole list, so such a
  // time becomes a dash.
  return Number.isNaN(date.getTime()) ? '–' : dayFormat.format(date);
}

export interface MemoryFactRowProps {
  fact: MemoryEntry;
  /** Highlights the fact and opens its history, for the target of a link. */
  highlighted?: boolean;
}

/** A fact with its origin, its history and its actions. Must be inside `FactDialogs`. */
export function MemoryFactRow({ fact, highlighted = false }: MemoryFactRowProps) {
  // `highlighted` only sets the initial state. Afterwards the menu item alone opens and closes the
  // history, so the person can also close it on a highlighted row.
  const [showsHistory, setShowsHistory] = useState(highlighted);
  const myUserId = useMyUserId();
  // The selector builds a string, and equal strings count as equal, so other changes in the store
  // needn't render the row again.
  const origin = useAppStore((state) => originText(state, fact, myUserId));
  // A fact from a round has the id of that chat in `userId`, which is why the title is looked up
  // with it. Names that aren't in the store are passed as undefined.
  const scope = useAppStore((state) =>
    scopeText(fact, {
      agent: selectAgent(state, fact.agentId)?.name,
      project: selectProject(state, fact.projectId)?.name,
      round: selectChat(state, fact.userId)?.title,
    }),
  );
  const { kind, text, validFrom, validUntil, retrievals, inMemoryFile } = fact;
  // Parts that don't apply are false, null or empty and are filtered out, so no separator is left
  // over. A current fact entered by the reader, used 3 times and with an empty scope, reads
  // "05.03.2027 · von dir · 3× genutzt".
  const details = [
    formatDay(validFrom),
    origin,
    scope,
    retrievals > 0 && `${retrievals}× genutzt`,
    inMemoryFile && 'in MEMORY.md',
    validUntil && `abgelöst am ${formatDay(validUntil)}`,
  ].filter(Boolean);

  // `content-visibility` lets the browser skip rows outside the screen. Until a row has been
  // rendered once, it counts as 4.5rem high, which keeps the scrollbar steady. The negative margin
  // of a highlighted row cancels its padding, so its text stays in line with the others.
  return (
    <div
      className={cx(
        'flex items-start gap-3 py-3 [contain-intrinsic-height:auto_4.5rem] [content-visibility:auto]',
        highlighted && '-mx-3 rounded-control bg-quiet px-3',
      )}
    >
      <div className="grid min-w-0 flex-1 gap-1">
        <p className={cx('break-words text-head', validUntil && 'text-text-3 line-through')}>{text}</p>
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1 text-label text-text-3">
          <Badge outline={Boolean(validUntil)}>{MEMORY_TYPE_LABELS[kind]}</Badge>
          <span>{details.join(' · ')}</span>
        </p>
        {showsHistory && <FactHistory fact={fact} />}
      </div>
      <FactMenu
        fact={fact}
        showsHistory={showsHistory}
        onHistory={() => setShowsHistory((shown) => !shown)}
      />
    </div>
  );
}

interface FactMenuProps {
  fact: MemoryEntry;
  showsHistory: boolean;
  onHistory: () => void;
}

/**
 * The history is open to everybody, also for locked facts. Correcting and copying are offered only
 * for a current fact, but a replaced one can still be forgotten.
 */
function FactMenu({ fact, showsHistory, onHistory }: FactMenuProps) {
  const actions = useFactActions();
  // Only the owner can change shared knowledge.
  const isLocked = !useIsOwner() && !fact.userId;
  const isCurrent = !fact.validUntil;

  // No dialog is involved, so this has to call `onChanged` itself. The menu item is disabled by
  // `fact.inMemoryFile`, which changes only when the list has been loaded again. After a failure
  // nothing is reloaded and the item can be chosen again.
  async function writeToMemory(): Promise<void> {
    try {
      await api.writeFactToMemory(fact.id);
      toast.success('In MEMORY.md übernommen');
      actions.onChanged();
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <DropdownMenu
      align="end"
      trigger={
        <IconButton label="Aktionen" of={fact.text} size="sm">
          <EllipsisIcon aria-hidden />
        </IconButton>
      }
    >
      <MenuItem icon={<HistoryIcon aria-hidden />} onSelect={onHistory}>
        {showsHistory ? 'Verlauf ausblenden' : 'Verlauf'}
      </MenuItem>
      {isCurrent && (
        <>
          <MenuItem
            icon={<PencilIcon aria-hidden />}
            disabled={isLocked}
            onSelect={() => actions.correct(fact)}
          >
            Stimmt nicht…
          </MenuItem>
          <MenuItem
            icon={<BookOpenIcon aria-hidden />}
            disabled={isLocked || fact.inMemoryFile}
            onSelect={() => void writeToMemory()}
          >
            {fact.inMemoryFile ? 'Steht in MEMORY.md' : 'In MEMORY.md übernehmen'}
          </MenuItem>
        </>
      )}
      <MenuSeparator />
      <MenuItem
        destructive
        icon={<Trash2Icon aria-hidden />}
        disabled={isLocked}
        onSelect={() => actions.forget(fact)}
      >
        Vergessen…
      </MenuItem>
      {isLocked && <MenuHeading>Gemeinsames Wissen — das ändert der Besitzer.</MenuHeading>}
    </DropdownMenu>
  );
}

/** The history of a fact: all versions that replaced each other. */
function FactHistory({ fact }: { fact: MemoryEntry }) {
  // `validUntil` serves as the version: when the fact is replaced while its history is open, the
  // chain is loaded again and includes the successor.
  const { data, error } = useLoaded(fact.id, () => api.fact(fact.id), fact.validUntil);
  // An error is shown only while there is no chain to show.
  if (!data) {
    return error ? <p className="text-label text-blocked">{error}</p> : <Skeleton className="h-4 w-2/3" />;
  }
  // The version that belongs to this row keeps the normal text colour and the others are dimmed. A
  // version with an end reads "01.02.2027–05.03.2027 — …", and one without an end is marked as
  // valid.
  return (
    <ol aria-label="Verlauf" className="mt-1 grid gap-1 border-l border-line-strong pl-3 text-label">
      {data.chain.map(({ id, text, validFrom, validUntil }) => (
        <li key={id} className={cx('break-words', id !== fact.id && 'text-text-3')}>
          {formatDay(validFrom)}
          {validUntil ? `–${formatDay(validUntil)}` : ' · gilt'} — {text}
        </li>
      ))}
    </ol>
  );
}

/**
 * The store may not know the agent, for example an archived one, so there is a general word
 * instead.
 */
function agentName(state: ClientState, agentId: string | null): string {
  return selectAgent(state, agentId)?.name ?? 'Agent';
}

function originText(
  state: ClientState,
  { sourceType, sourceRef, scope, agentId, userId }: MemoryEntry,
  myUserId: string,
): string {
  // There is no default case on purpose of the return type: with strict null checks, a source type
  // without a case here fails to compile instead of showing "undefined".
  switch (sourceType) {
    case ENTERED_BY_PERSON: {
      // Facts about an agent can also come from the person to whom the agent was private before.
      if (scope === 'agent' && !userId) return 'von Hand';
      // Only the owner enters shared knowledge, and in a round anybody may have said it.
      const who = (userId ?? OWNER_ID) === myUserId ? 'von dir' : userId ? 'aus der Runde' : 'vom Besitzer';
      // `who` is decided first, with a missing `userId` standing for the owner. The owner reads
      // "von dir" for shared knowledge and others read "vom Besitzer"; an id that isn't the
      // reader's gives "aus der Runde". A source reference then adds how it came in, as in "vom
      // Besitzer, aus einem anderen KI-Tool".
      if (!sourceRef) return who;
      return `${who}, ${sourceRef === IMPORT_SOURCE_REF ? 'aus einem anderen KI-Tool' : 'per Nachlese'}`;
    }
    case 'remember':
      return 'per merken-Karte';
    case 'harvest':
      return 'aus einem Auftrag';
    case 'review':
      return 'aus einem Auftrag gelernt';
    case 'agent':
      return `laut ${agentName(state, agentId)}`;
  }
}
