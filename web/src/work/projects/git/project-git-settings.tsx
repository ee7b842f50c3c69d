import type { Project, ProjectGitInfo } from '@norv/shared/records/project';
import type { ReactNode } from 'react';
import { api } from '../../../client/api/index.ts';
import { formatShortDate } from '../../../client/format.ts';
import { useIsOwner } from '../../../client/selectors.ts';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Field, FieldGroup, Input } from '../../../ui/controls/field.tsx';
import { Switch } from '../../../ui/controls/switch.tsx';
import { CopyIcon } from '../../../ui/icons.ts';
import { isEnter } from '../../../ui/keys.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { copyText } from '../../../widgets/copy.ts';
import { SegmentedChoice } from '../../../widgets/forms/segmented-choice.tsx';
import { type Actions, useActions } from '../../../widgets/forms/use-actions.ts';
import { useSavedText } from '../../../widgets/forms/use-saved-text.ts';
import { ErrorNote, SectionCard } from '../../../widgets/page.tsx';
import { useProjectGit } from './use-project-git.ts';

const REMOTE_EXAMPLE = 'z. B. git@github.com:name/projekt.git';

/**
 * Settings for continuing tasks through git while the device with the project's folder is off. Only the owner can
 * change them.
 */
export function ProjectGitSettings({ project }: { project: Project }) {
  const { data, error, isLoading, reload, replace } = useProjectGit(project.id);
  if (!data) {
    if (!error) return null;
    return (
      <SectionCard title="Git">
        <div className="grid justify-items-start gap-2">
          <ErrorNote text={`Git-Einstellungen nicht geladen: ${error}`} className="w-full" />
          <Button size="sm" busy={isLoading} onClick={reload}>
            Nochmal
          </Button>
        </div>
      </SectionCard>
    );
  }
  return <GitCard projectId={project.id} git={data} show={replace} />;
}

interface GitProps {
  git: ProjectGitInfo;
  isOwner: boolean;
  actions: Actions;
  /** Runs an action that returns the new state, and shows `done` when it has succeeded. */
  run: (name: string, action: () => Promise<ProjectGitInfo>, done?: string) => Promise<boolean>;
  projectId: string;
}

interface GitCardProps {
  projectId: string;
  git: ProjectGitInfo;
  show: (git: ProjectGitInfo) => void;
}

function GitCard({ projectId, git, show }: GitCardProps) {
  const isOwner = useIsOwner();
  const actions = useActions();
  const props: GitProps = {
    git,
    isOwner,
    actions,
    projectId,
    run: (name, action, done) =>
      actions.run(name, async () => {
        show(await action());
        if (done) toast.success(done);
      }),
  };
  return (
    <SectionCard
      title="Git"
      description="Ist dein Mac aus, sein letzter Stand sauber und origin weiter, arbeitet der Agent auf dem Server auf einem eigenen Branch norv/… — Norvd pusht nur diesen Branch, nie den Hauptbranch."
      bodyClassName="grid grid-cols-[minmax(0,1fr)] gap-5"
    >
      {!isOwner && <p className="text-text-3">Das stellt der Besitzer ein.</p>}
      <Remote {...props} />
      <Access {...props} />
      <OfflineGit {...props} />
    </SectionCard>
  );
}

function Remote({ git, isOwner, actions, run, projectId }: GitProps) {
  const field = useSavedText(git.remote ?? '', async (text) => {
    let stored: string | null = null;
    const change = async () => {
      const answer = await api.updateProjectGit(projectId, { remote: text.trim() || null });
      stored = answer.remote ?? '';
      return answer;
    };
    await run('remote', change, 'Remote übernommen — jetzt prüfen');
    return stored;
  });
  const isChanged = field.text.trim() !== (git.remote ?? '');
  const save = () => {
    if (isChanged && !actions.isBusy) void field.save();
  };

  const about = (
    <>
      {git.remotePinned
        ? 'Festgeschrieben — Läufe pushen nur hierhin.'
        : isOwner
          ? 'Vorschlag von deinem Mac — „Zugang prüfen“ schreibt ihn fest.'
          : 'Vom Mac des Besitzers, noch nicht festgeschrieben.'}{' '}
      Hauptbranch: <span className="font-mono wrap-anywhere">{git.branch}</span>
      {isOwner && git.remoteOnMac && (
        <span className="mt-1 block wrap-anywhere text-waiting">
          Dein Mac meldet inzwischen {git.remoteOnMac} — bei Bedarf oben eintragen und prüfen.
        </span>
      )}
    </>
  );
  if (!isOwner) {
    return (
      <FieldGroup label="Remote" hint={about}>
        <p className="font-mono text-label wrap-anywhere">{git.remote ?? '–'}</p>
      </FieldGroup>
    );
  }
  return (
    <Field label="Remote" hint={about}>
      <div className="ui-row gap-2">
        <Input
          code
          placeholder={REMOTE_EXAMPLE}
          spellCheck={false}
          autoCapitalize="off"
          readOnly={actions.isBusy}
          value={field.text}
          onChange={(event) => field.type(event.target.value)}
          onKeyDown={(event) => {
            if (isEnter(event)) save();
          }}
          className="ui-row-field"
        />
        <Button {...actions.button('remote')} disabled={!isChanged} onClick={save}>
          Übernehmen
        </Button>
      </div>
    </Field>
  );
}

const ACCESS_LABELS = { auto: 'GitHub-Verbindung', 'deploy-key': 'Deploy-Key' } as const;

function Access(props: GitProps) {
  const { git, isOwner, actions, run, projectId } = props;
  const { using, prefer, githubConnected, githubPossible } = git.access;
  const canChoose = githubPossible && githubConnected;
  return (
    <FieldGroup label="Zugang">
      <div className="grid justify-items-start gap-2 text-ui text-pretty">
        {canChoose && !isOwner && <p>Bevorzugt: {ACCESS_LABELS[prefer]}</p>}
        {canChoose && isOwner && (
          <SegmentedChoice
            label="Zugang"
            size="sm"
            disabled={actions.isBusy}
            value={prefer}
            options={[
              { value: 'auto', label: ACCESS_LABELS.auto },
              { value: 'deploy-key', label: ACCESS_LABELS['deploy-key'] },
            ]}
            onChange={(value) => {
              if (value !== prefer) {
                void run('prefer', () => api.updateProjectGit(projectId, { prefer: value }));
              }
            }}
          />
        )}
        {using === 'github' && (
          <p className="text-text-3">
            {isOwner
              ? 'Über deine GitHub-Verbindung (Apps › GitHub).'
              : 'Über die GitHub-Verbindung des Besitzers.'}{' '}
            Das Token bleibt in Norvd, Agenten bekommen es nicht.
          </p>
        )}
        {isOwner && !using && githubPossible && !githubConnected && (
          <p className="text-text-3">
            Am einfachsten: unter Apps GitHub verbinden. Oder einen Deploy-Key nur für dieses Repo anlegen.
          </p>
        )}
        {(using !== 'github' || prefer === 'deploy-key') && <DeployKey {...props} />}
        <AccessCheck {...props} />
      </div>
    </FieldGroup>
  );
}

function DeployKey({ git, isOwner, actions, run, projectId }: GitProps) {
  const { deployKey, keysUrl } = git.access;
  if (!deployKey) {
    if (!isOwner) return <p className="text-text-3">Noch kein Deploy-Key angelegt.</p>;
    return (
      <Button
        size="sm"
        {...actions.button('key')}
        onClick={() => void run('key', () => api.createDeployKey(projectId), 'Deploy-Key erzeugt')}
      >
        Deploy-Key erzeugen
      </Button>
    );
  }
  return (
    <div className="grid w-full grid-cols-[minmax(0,1fr)] gap-1">
      <p className="text-text-3">
        Deploy-Key — beim Repo eintragen, mit{' '}
        <strong className="font-semibold text-text">Schreibrecht</strong>
        {keysUrl && (
          <>
            {' '}
            (
            <a href={keysUrl} target="_blank" rel="noreferrer" className="underline underline-offset-4">
              Deploy-Keys öffnen
            </a>
            )
          </>
        )}
        :
      </p>
      <div className="flex items-center gap-1 rounded-control border border-line bg-quiet pl-3">
        <span title={deployKey} className="min-w-0 flex-1 truncate font-mono text-label">
          {deployKey}
        </span>
        <IconButton
          size="sm"
          label="Kopieren"
          onClick={async () => {
            if (await copyText(deployKey)) toast.success('Schlüssel kopiert');
          }}
        >
          <CopyIcon aria-hidden />
        </IconButton>
      </div>
    </div>
  );
}

function AccessCheck({ git, isOwner, actions, run, projectId }: GitProps) {
  const { checkedAt, checkError, access, remote, remoteOnMac } = git;
  const canCheck = access.using !== null && (remote ?? remoteOnMac) !== null;
  let result: ReactNode = null;
  if (checkError) result = <span className="min-w-0 wrap-anywhere text-blocked">{checkError}</span>;
  else if (checkedAt) {
    result = (
      <span className="text-working">✓ Zugang funktioniert ({formatShortDate(checkedAt)} geprüft)</span>
    );
  } else if (!isOwner) result = <span className="text-text-3">Noch nicht geprüft.</span>;
  return (
    <div className="flex max-w-full flex-wrap items-center gap-x-3 gap-y-1" aria-live="polite">
      {isOwner && (
        <Button
          size="sm"
          {...actions.button('check')}
          disabled={!canCheck || actions.button('check').disabled}
          onClick={() => void run('check', () => api.checkProjectGit(projectId))}
        >
          Zugang prüfen
        </Button>
      )}
      {result}
    </div>
  );
}

function OfflineGit({ git, isOwner, actions, run, projectId }: GitProps) {
  const { offlineGit, checkedAt, checkError, access, branch } = git;
  const isVerified = access.using !== null && checkedAt !== null && !checkError;
  const state = !isVerified
    ? 'Erst einen Zugang einrichten und prüfen.'
    : offlineGit
      ? 'An: Aufträge laufen bei ausgeschaltetem Mac auf einem Norvd-Branch vom aktuellen origin.'
      : 'Aus: Aufträge arbeiten auf dem letzten Stand des Spiegels.';
  return (
    <div className="grid gap-2 border-t border-line pt-4">
      <div className="ui-row items-start gap-x-4 gap-y-1.5">
        <div className="ui-row-text">
          <p className="font-medium">Wenn der Mac aus ist: über Git weiterarbeiten</p>
          <p className="text-label text-pretty text-text-3">{state} Bei Firmen-Repos bewusst einschalten.</p>
        </div>
        <Switch
          label="Über Git weiterarbeiten"
          checked={offlineGit}
          disabled={!isOwner || !isVerified}
          busy={actions.isBusy}
          onChange={(on) => void run('offline', () => api.updateProjectGit(projectId, { offlineGit: on }))}
        />
      </div>
      {offlineGit && (
        <p className="text-label text-pretty text-text-3">
          Tipp: Branch-Protection auf {branch} beim Repo einschalten. Norvd pusht selbst nur auf norv/… —
          Agenten mit Freigabe für die GitHub-App können über deren Werkzeuge aber weiter Dateien ändern (mit
          Freigabe-Karte).
        </p>
      )}
    </div>
  );
}
