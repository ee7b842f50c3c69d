/*
 * Shows the commits that touched an agent's files or the shared ones, newest first, and lets an
 * entitled person go back to an earlier one. The tab picks whose files to show, the list loads the
 * entries and keeps track of the open row, and each row loads its own diff when it is first
 * opened. A reset runs in the list and not in the row, because afterwards the entries and the app
 * state both have to load again. The version text passes through all levels and refreshes the
 * entries and the diffs.
 */
import type { CommitDiff } from '@norv/shared/api/agent-files';
import { thousands } from '@norv/shared/format';
import type { Agent, HistoryEntry } from '@norv/shared/records/agent';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { useMemo, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatShortDate } from '../../client/format.ts';
import { loadAppState } from '../../client/loading/loaders.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner, useMyUserId } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Badge } from '../../ui/display/badge.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { ChevronRightIcon, Undo2Icon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { CommitAuthor } from '../../widgets/commit-author.tsx';
import { DiffBox, DiffLine } from '../../widgets/diff.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { useFormActions } from '../../widgets/forms/use-form-actions.ts';
import { LoadFailure } from '../../widgets/load-failure.tsx';
import { ErrorNote } from '../../widgets/page.tsx';
import { gitDiffLines } from './git-diff.ts';

export interface HistoryTabProps {
  agent: Agent;
  /** Changes whenever the files may have changed. */
  version: string;
  /** Whether the data folder is versioned with git. */
  hasGit: boolean;
}

/** The history of the agent's files, with an action to restore earlier versions. */
export function HistoryTab({ agent, version, hasGit }: HistoryTabProps) {
  const isOwner = useIsOwner();
  const myUserId = useMyUserId();
  const [scope, setScope] = useState<'agent' | 'shared'>('agent');
  // Placed after the hooks, so that their order stays the same if `hasGit` changes. Nothing below
  // it runs without git, so no history is requested.
  if (!hasGit) {
    return (
      <p className="text-text-3">Versionierung ist aus — git wurde auf diesem Rechner nicht gefunden.</p>
    );
  }
  const mayReset = agentOwner(agent) === myUserId;
  // Null stands for the shared files and is reached by the owner alone; everybody else gets the
  // agent's id whatever the scope says. The value is also the `key` of `History`, so switching
  // mounts a new list and the open row of the old one is forgotten.
  const agentId = isOwner && scope === 'shared' ? null : agent.id;
  return (
    <div className="grid gap-4">
      {isOwner && (
        <SegmentedChoice
          label="Wessen Dateien"
          value={scope}
          onChange={setScope}
          options={[
            { value: 'agent', label: agent.name },
            { value: 'shared', label: 'Gemeinsame Dateien' },
          ]}
        />
      )}
      <History key={agentId} agentId={agentId} version={version} mayReset={mayReset} />
      <p className="text-ui text-pretty text-text-3">
        Jede Änderung — aus dem Profil, einer Karte oder deinem Editor — ist hier mit Autor festgehalten.
        Zurücksetzen ist selbst ein neuer Eintrag.
      </p>
    </div>
  );
}

interface HistoryProps {
  /** Null for the files that all agents share. */
  agentId: string | null;
  version: string;
  mayReset: boolean;
}

function History({ agentId, version, mayReset }: HistoryProps) {
  // The load key is the same for each agent and for the shared files. The component therefore
  // depends on its parent to remount it when `agentId` changes; without that `key`, the change
  // alone would not alter what is passed here as key or version.
  const { data: entries, ...load } = useLoaded('history', () => api.history(agentId), version);
  // Holds one hash, so opening a row closes the one that was open before.
  const [openHash, setOpenHash] = useState<string | null>(null);
  const actions = useFormActions();

  async function reset(hash: string): Promise<void> {
    // Declared outside the callback because `actions.run` reports just whether the action
    // succeeded. It stays null if the reset made no new commit, and the toast then doesn't promise
    // a new entry.
    let commit: string | null = null;
    const isDone = await actions.run(hash, async () => {
      // The parentheses are required: a statement that starts with a brace would be read as a
      // block and not as an assignment.
      ({ commit } = await api.reset(agentId, hash));
    });
    if (!isDone) return;
    // The list gets the new entry, and the app state is fetched as well because a reset can change
    // what the rest of the app shows about the agent. Neither is awaited, so the toast appears at
    // once.
    load.reload();
    void loadAppState();
    toast.success(commit ? 'Zurückgesetzt — als neuer Eintrag im Verlauf' : 'Zurückgesetzt');
  }

  // The first entry counts as the current state, so the list must arrive with the newest first.
  // That entry gets the badge and no reset, as going back to it would change nothing. For the
  // others, the entry's hash names the action, which ties the busy state to the button that was
  // pressed.
  return (
    <>
      <ErrorNote text={actions.error} />
      <LoadFailure {...load} />
      {!entries && !load.error && (
        <div role="status" aria-label="Wird geladen" className="grid gap-2">
          <Skeleton className="h-12" />
          <Skeleton className="h-12" />
          <Skeleton className="h-12" />
        </div>
      )}
      {entries?.length === 0 && <p className="text-text-3">Noch keine Änderungen.</p>}
      {entries && entries.length > 0 && (
        <ol className="divide-y divide-line rounded-card border border-line bg-raised">
          {entries.map((entry, index) => (
            <HistoryRow
              key={entry.hash}
              agentId={agentId}
              entry={entry}
              version={version}
              isNewest={index === 0}
              isOpen={entry.hash === openHash}
              onToggle={() => setOpenHash(entry.hash === openHash ? null : entry.hash)}
              reset={
                mayReset && index > 0
                  ? { ...actions.button(entry.hash), onConfirm: () => void reset(entry.hash) }
                  : undefined
              }
            />
          ))}
        </ol>
      )}
    </>
  );
}

interface HistoryRowProps {
  agentId: string | null;
  entry: HistoryEntry;
  /** Changes whenever the files may have changed. */
  version: string;
  isNewest: boolean;
  isOpen: boolean;
  onToggle: () => void;
  /** The props of the button that restores this version, if it is offered. */
  reset: { busy: boolean; disabled: boolean; onConfirm: () => void } | undefined;
}

/** Says what the daemon will bring back, which depends on what the entry changed. */
function resetText(agentId: string | null, { memory }: CommitDiff): string {
  // Set when the entry concerns the memory. With 1 earlier fact and 12 now, the text says "1
  // Eintrag statt 12", so the person sees how much would be lost or regained before confirming.
  if (memory) {
    const count = memory.earlier === 1 ? '1 Eintrag' : `${thousands(memory.earlier)} Einträge`;
    return `Das Gedächtnis kommt aus diesem Stand zurück: ${count} statt ${thousands(memory.now)}. Alles andere bleibt, wie es jetzt ist.`;
  }
  return agentId === null
    ? 'Die Anweisungen für alle kommen aus diesem Stand zurück. Das gemeinsame Gedächtnis bleibt, wie es jetzt ist.'
    : 'Rolle und Stellenbeschreibung kommen aus diesem Stand zurück. Name, Stufe, Apps, Rechte und Gedächtnis bleiben, wie sie jetzt sind.';
}

function HistoryRow({ agentId, entry, version, isNewest, isOpen, onToggle, reset }: HistoryRowProps) {
  const { hash, time, message } = entry;
  // Load the diff when the row first opens. After later changes of the files, only the count of the facts is new.
  const [wasOpen, setWasOpen] = useState(isOpen);
  // Setting state during render makes React render this component again at once, before its
  // children. The check of `wasOpen` is what stops it from looping.
  if (isOpen && !wasOpen) setWasOpen(true);
  // The key depends on `wasOpen` and not on `isOpen`, so closing the row doesn't drop the diff and
  // opening it again shows it immediately.
  const diff = useLoaded(wasOpen ? hash : null, () => api.diff(agentId, hash), version);

  // The reset button waits for `diff.data` because the confirmation text is built from it. If the
  // diff can't be loaded, the row shows the failure and offers no reset.
  return (
    <li>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="ui-row w-full items-center gap-x-3 gap-y-1 rounded-card px-4 py-2.5 text-left hover:bg-quiet"
      >
        <ChevronRightIcon
          aria-hidden
          className={cx('flex-none text-text-3 transition-transform', isOpen && 'rotate-90')}
        />
        <span className="ui-row-text grid">
          <span className="text-ui font-medium text-pretty wrap-anywhere">{message}</span>
          <span className="text-label text-text-3">
            <CommitAuthor entry={entry} /> · {formatShortDate(time)} ·{' '}
            <span className="font-mono">{hash.slice(0, 7)}</span>
          </span>
        </span>
        {isNewest && <Badge className="ml-auto">aktuell</Badge>}
      </button>
      {isOpen && (
        <div className="grid gap-3 px-4 pt-1 pb-4">
          <LoadFailure {...diff} />
          {!diff.error && <DiffView text={diff.data?.diff} />}
          {reset && diff.data && (
            <ConfirmButton
              title="Auf diesen Stand zurück?"
              text={resetText(agentId, diff.data)}
              confirmLabel="Ja, zurück"
              onConfirm={reset.onConfirm}
            >
              <Button size="sm" busy={reset.busy} disabled={reset.disabled} className="justify-self-start">
                <Undo2Icon aria-hidden />
                Auf diesen Stand zurück
              </Button>
            </ConfirmButton>
          )}
        </div>
      )}
    </li>
  );
}

/**
 * Number of lines that are rendered at once. A rewritten file may have tens of thousands, which would freeze the
 * page.
 */
const LINES_AT_ONCE = 1000;

/** Renders a git diff, or a placeholder while `text` is undefined. */
function DiffView({ text }: { text: string | undefined }) {
  // Memoised so that a click on "Mehr zeigen", which changes just `shown`, doesn't parse a long
  // diff again.
  const lines = useMemo(() => gitDiffLines(text ?? ''), [text]);
  const [shown, setShown] = useState(LINES_AT_ONCE);
  // Must come before the check for an empty list: a missing text is parsed as '' and gives no
  // lines, so a diff that is still loading would otherwise be reported as having no text change.
  if (text === undefined) return <Skeleton className="h-4" />;
  if (lines.length === 0) return <p className="text-text-3">Keine Textänderung.</p>;
  // With 2,500 lines, 1,500 are left at first and 500 after one click. After the second click it
  // is -500, which is why the button tests for more than 0.
  const left = lines.length - shown;
  return (
    <DiffBox>
      {lines.slice(0, shown).map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a commit never change
        <DiffLine key={index} kind={line.kind} text={line.text} />
      ))}
      {left > 0 && (
        <Button size="sm" variant="link" className="mx-3" onClick={() => setShown(shown + LINES_AT_ONCE)}>
          Mehr zeigen · noch {thousands(left)} {left === 1 ? 'Zeile' : 'Zeilen'}
        </Button>
      )}
    </DiffBox>
  );
}
