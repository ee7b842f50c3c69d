/*
 * Shows a card for each branch that `useProjectGit` returns for the project, with buttons that
 * depend on whether the branch is pushed. The requests all go through `act`, which sends the
 * action to the API and puts the git info from the answer in place of the loaded data, so the
 * cards change without a second load. The only local state is the name of the branch whose final
 * discard button is showing. A failed "done" or a click on "Verwerfen…" sets it, and the button
 * then sends "done" again with the discard flag.
 */
import type { NorvBranch, Project } from '@norv/shared/records/project';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { ClickGuard } from '../../../ui/click-guard.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { GitBranchIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { useProjectGit } from './use-project-git.ts';

export interface TaskBranchListProps {
  project: Project;
  /** The device with the project's folder is connected. */
  online: boolean;
}

/** The branches that tasks have created while the device was off, with the actions for each. */
export function TaskBranchList({ project, online }: TaskBranchListProps) {
  // `replace` lets the answer to an action become the new data of this hook.
  const { data, replace } = useProjectGit(project.id);
  const actions = useActions();
  /** The branch that the next click on the button will discard. */
  const [discarding, setDiscarding] = useState<string | null>(null);
  // Data that hasn't loaded yet counts as no branches.
  const branches = data?.branches ?? [];
  // This return has to stay below the hooks, which must run in the same order on every render.
  if (branches.length === 0) return null;

  // Runs one action under the branch name as its key, the same key that `actions.button` gets, so
  // the buttons of a card share one state. A "done" that fails marks the branch for discarding. A
  // discard that fails takes the same path, so its button stays for another try.
  async function act(name: string, action: 'checkout' | 'done' | 'push', discard = false): Promise<void> {
    // The steps after the request run only when it resolves. After a rejection the list stays as
    // it was.
    const succeeded = await actions.run(name, async () => {
      const { info, message } = await api.norvBranch(project.id, name, action, discard);
      // The new info comes before the reset of `discarding`, which clears the mark whichever
      // branch it was for, since only one can be marked at a time.
      replace(info);
      toast.success(message);
      setDiscarding(null);
    });
    // The daemon's refusal has said what would be lost, so the person can now choose to discard it.
    if (!succeeded && action === 'done') setDiscarding(name);
  }

  return (
    <div className="grid gap-2">
      <p>
        {branches.length === 1
          ? '1 Auftrag liegt auf einem Branch'
          : `${branches.length} Aufträge liegen auf Branches`}
        , während dein Mac aus war
      </p>
      {branches.map((branch) => {
        const { name, pushed, compareUrl } = branch;
        // Shared by the card's action buttons. A prop written after the spread wins, which is why
        // the checkout button has to combine `button.disabled` with its own `online` condition.
        const button = { size: 'xs', ...actions.button(name) } as const;
        // Built once for two places: beside "Erledigt" on a pushed branch, and instead of
        // "Verwerfen…" on one that isn't pushed.
        const discard = (
          <Button {...button} variant="danger" onClick={() => void act(name, 'done', true)}>
            Arbeit wirklich verwerfen
          </Button>
        );
        // On a pushed branch the discard button appears only after "Erledigt" has failed. On an
        // unpushed one "Verwerfen…" reveals it without a request, so discarding takes two clicks
        // either way.
        return (
          <section
            key={name}
            aria-label={name}
            className="grid gap-1.5 rounded-control border border-line p-2.5"
          >
            <BranchWords branch={branch} />
            <ClickGuard className="flex flex-wrap gap-1.5">
              {compareUrl && (
                <Button size="xs" asChild>
                  <a href={compareUrl} target="_blank" rel="noreferrer">
                    PR anlegen
                  </a>
                </Button>
              )}
              {pushed ? (
                <>
                  <Button
                    {...button}
                    disabled={!online || button.disabled}
                    title={online ? 'Nur bei sauberer Arbeitskopie' : 'Mac ist nicht verbunden'}
                    onClick={() => void act(name, 'checkout')}
                  >
                    Am Mac auschecken
                  </Button>
                  <Button {...button} onClick={() => void act(name, 'done')}>
                    Erledigt
                  </Button>
                  {discarding === name && discard}
                </>
              ) : (
                <>
                  <Button {...button} onClick={() => void act(name, 'push')}>
                    Erneut pushen
                  </Button>
                  {discarding === name ? (
                    discard
                  ) : (
                    <Button {...button} variant="danger-ghost" onClick={() => setDiscarding(name)}>
                      Verwerfen…
                    </Button>
                  )}
                </>
              )}
            </ClickGuard>
          </section>
        );
      })}
    </div>
  );
}

/**
 * The error is independent of `pushed`, so a pushed branch can show one too.
 */
function BranchWords({ branch: { name, title, agent, pushed, error } }: { branch: NorvBranch }) {
  // Branch names and error texts can be long and without spaces, so they may break anywhere
  // instead of widening the card.
  return (
    <div className="min-w-0">
      <p className="flex items-start gap-1.5">
        <GitBranchIcon aria-hidden className="mt-0.5 size-3.5 flex-none text-text-3" />
        <span className="min-w-0 font-mono text-label wrap-anywhere">{name}</span>
      </p>
      <p className="text-label wrap-anywhere text-text-3">
        {title} · {agent}
        {!pushed && ' · noch nicht gepusht'}
      </p>
      {error && <p className="text-label wrap-anywhere text-blocked">{error}</p>}
    </div>
  );
}
