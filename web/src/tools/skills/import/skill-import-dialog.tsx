/*
 * Offers two sources of skills and hands their finds to `FoundSkillsDialog`. The folder is loaded
 * as soon as its dialog opens, while a repository is checked when the form is submitted. The
 * answer of a check contains a token, and the import sends it back with the chosen paths, so the
 * import refers to that check. Changing the source drops the answer, and a counter makes sure that
 * a late one doesn't return.
 */
import { errorText } from '@norv/shared/errors';
import type { GitCheck } from '@norv/shared/records/skills';
import { SKILLS_SH_NAME } from '@norv/shared/tools/skills-directory';
import { useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Field, Input } from '../../../ui/controls/field.tsx';
import { GitBranchIcon } from '../../../ui/icons.ts';
import { useFormActions } from '../../../widgets/forms/use-form-actions.ts';
import { shortCommit, shortRepository } from '../commit.ts';
import { FoundSkillsDialog } from './found-skills-dialog.tsx';

export interface SkillImportDialogProps {
  kind: 'claude' | 'git';
  onClose: () => void;
  /** Called instead of `onClose` when the skills were imported. */
  onDone: () => void;
}

/** The dialog that imports skills from the assistant's folder on the daemon's machine, or from a git repository. */
export function SkillImportDialog({ kind, ...props }: SkillImportDialogProps) {
  return kind === 'claude' ? <ClaudeImport {...props} /> : <GitImport {...props} />;
}

type ImportProps = Omit<SkillImportDialogProps, 'kind'>;

/**
 * Preselects the skills that don't exist yet, so replacing an existing one takes a deliberate
 * tick. The folder also serves as the id of the list.
 */
function ClaudeImport(props: ImportProps) {
  const actions = useFormActions();
  const { data, error } = useLoaded('claude skills', api.claudeSkills);
  return (
    <FoundSkillsDialog
      {...props}
      title="Skills aus Claude importieren"
      subtitle={
        <span className="font-mono text-label wrap-anywhere">{data?.folder ?? '~/.claude/skills'}</span>
      }
      list={
        data && {
          id: data.folder,
          finds: data.finds,
          preselection: data.finds.filter(({ exists }) => !exists).map(({ path }) => path),
        }
      }
      isLoading={!data && error === null}
      loadError={error}
      actions={actions}
      importSkills={api.claudeImport}
    />
  );
}

function GitImport(props: ImportProps) {
  // Used for the import by the dialog and for the errors of `check` here, so both appear in the
  // same place.
  const actions = useFormActions();
  const [source, setSource] = useState('');
  const [ref, setRef] = useState('');
  // Stays in place while the same source is checked again, and also if that check fails. The
  // import is locked until the check has ended.
  const [answer, setAnswer] = useState<GitCheck | null>(null);
  const [isChecking, setIsChecking] = useState(false);
  /** Increased with each check and each change of the source. Answers with an earlier number are ignored. */
  const newest = useRef(0);
  // Neither a second check nor a check during an import can start.
  const canCheck = source.trim() !== '' && !isChecking && !actions.isBusy;

  // The list on the screen belongs to the old source, so it goes away with the first changed
  // character, together with the error.
  function changeSource(text: string): void {
    newest.current += 1;
    setSource(text);
    setAnswer(null);
    // Needed here because an outdated check returns before it resets this flag itself. Without
    // this line the form would stay busy.
    setIsChecking(false);
    actions.setError(null);
  }

  async function check(): Promise<void> {
    newest.current += 1;
    const number = newest.current;
    setIsChecking(true);
    actions.setError(null);
    // Turns success and failure into a pair, so a failed request doesn't throw here and passes the
    // same test for outdated answers as a successful one.
    const [found, error] = await api.checkGit(source.trim(), ref.trim() || undefined).then(
      (skills) => [skills, null] as const,
      (failure: unknown) => [null, errorText(failure)] as const,
    );
    // Example: check 1 is running, a changed source raises the counter to 2, and the next check
    // raises it to 3. When answer 1 arrives, 1 is not 3, so it touches neither the list nor the
    // error.
    if (number !== newest.current) return;
    setIsChecking(false);
    if (found) setAnswer(found);
    else actions.setError(error);
  }

  return (
    <FoundSkillsDialog
      {...props}
      title="Skills aus einem Git-Repo importieren"
      subtitle={`GitHub-Link, ${SKILLS_SH_NAME}-Link oder owner/repo/skill. Norvd merkt sich den Commit; Updates holst du bewusst. Beim Import wird nichts ausgeführt.`}
      list={
        answer && { id: answer.token, finds: preselectedFirst(answer), preselection: answer.preselection }
      }
      isLocked={isChecking}
      actions={actions}
      importSkills={(paths) => api.gitImport(answer?.token ?? '', paths)}
    >
      <form
        className="flex flex-wrap items-end gap-2"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // The `disabled` prop of the button is false while a check runs, so this condition is
          // what rules out a second one.
          if (canCheck) void check();
        }}
      >
        <Field label="Quelle" className="flex-[3_1_14rem]">
          <Input
            code
            spellCheck={false}
            autoComplete="off"
            autoCapitalize="none"
            placeholder="z. B. anthropics/skills/skill-creator"
            value={source}
            readOnly={actions.isBusy}
            onChange={(event) => changeSource(event.target.value)}
          />
        </Field>
        <Field label="Branch/Tag" className="flex-[1_1_7rem]">
          <Input
            code
            spellCheck={false}
            autoComplete="off"
            autoCapitalize="none"
            placeholder="Standard"
            value={ref}
            onChange={(event) => setRef(event.target.value)}
          />
        </Field>
        <Button type="submit" busy={isChecking && !answer} disabled={!canCheck && !isChecking}>
          Prüfen
        </Button>
      </form>
      {answer && (
        <p className="flex items-start gap-1.5 text-label text-text-3">
          <GitBranchIcon aria-hidden className="mt-px flex-none" />
          <span className="min-w-0 wrap-anywhere">
            <span className="font-mono">{shortRepository(answer.url)}</span> ·{' '}
            {answer.branch ?? 'Standard-Branch'} · Commit{' '}
            <span className="font-mono">{shortCommit(answer.commit)}</span>
          </span>
        </p>
      )}
    </FoundSkillsDialog>
  );
}

/** Sorts the skills that the address names first. All others keep the daemon's order. */
function preselectedFirst({ finds, preselection }: GitCheck): GitCheck['finds'] {
  const isNamed = ({ path }: GitCheck['finds'][number]) => preselection.includes(path);
  // Two filters keep the order within both groups: the finds a, b and c with c preselected become
  // c, a, b. The answer itself isn't changed.
  return [...finds.filter(isNamed), ...finds.filter((find) => !isNamed(find))];
}
