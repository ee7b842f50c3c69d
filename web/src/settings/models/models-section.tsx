import { HARNESS_LIST, type HarnessInfo, type HarnessStatus } from '@norv/shared/harness';
import { useIsOwner } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { TriangleAlertIcon } from '../../ui/icons.ts';
import { Alert } from '../../ui/layout/card.tsx';
import { HarnessLogo } from '../../widgets/harness/logo.tsx';
import { useIsMock } from '../../widgets/harness/mock.ts';
import { HarnessStateBadge } from '../../widgets/harness/notices.tsx';
import { RecheckButton } from '../../widgets/harness/recheck-button.tsx';
import { HarnessSignInCard } from '../../widgets/harness/sign-in-card.tsx';
import { useHarnessStatus, useNewestHarnessState } from '../../widgets/harness/state.ts';
import { useMachineName } from '../../widgets/records/machine-name.ts';
import { SettingsGroup } from '../../widgets/records/settings.tsx';
import { ClaudeTokenPanel } from './claude-token-panel.tsx';
import { HarnessOrderPanel } from './harness-order-panel.tsx';

/** The settings page about the harnesses: their order and their accounts. */
export function ModelsSection() {
  const states = useHarnessStatus();
  const isMock = useIsMock();
  useNewestHarnessState();
  return (
    <>
      {isMock && <MockNotice />}
      <div className="mb-4 flex justify-end">
        <RecheckButton />
      </div>
      <HarnessOrderPanel />
      {HARNESS_LIST.map((info) => (
        <HarnessBlock key={info.id} info={info} state={states?.find(({ id }) => id === info.id)} />
      ))}
      <p className="text-label text-pretty text-text-3">
        Welcher Agent mit welchem Programm arbeitet, stellst du im Profil des Agenten ein.
      </p>
    </>
  );
}

/** Explains why the agents answer without a model, and tells the owner how to give them one. */
function MockNotice() {
  const machine = useMachineName();
  const isOwner = useIsOwner();
  return (
    <Alert
      tone="waiting"
      icon={<TriangleAlertIcon aria-hidden />}
      title="Deine Agenten antworten nur zur Probe"
      className="mb-4"
    >
      {isOwner ? (
        <>
          Norvd läuft ohne Modell. Für echte Antworten installiere Claude Code auf dem {machine}, melde es an
          und starte Norvd neu.
        </>
      ) : (
        'Norvd läuft ohne Modell. Das richtet der Besitzer ein.'
      )}
    </Alert>
  );
}

function HarnessBlock({ info, state }: { info: HarnessInfo; state: HarnessStatus | undefined }) {
  const isOwner = useIsOwner();
  const agents = useAppStore(({ app }) => app?.agents ?? emptyList);
  const names = agents.filter(({ harness }) => harness === info.id).map(({ name }) => name);
  return (
    <div className="border-t border-line pt-6 pb-8">
      <SettingsGroup
        title={
          <span className="flex items-center gap-2">
            <HarnessLogo harness={info.id} size="sm" />
            <span>
              {info.name} <span className="font-normal text-text-3">· {info.provider}</span>
            </span>
          </span>
        }
        description={
          <span title={names.join(', ')}>
            {usedBy(names)}
            {state?.version && <span className="font-mono text-label"> {state.version}</span>}
          </span>
        }
        action={<HarnessStateBadge st={state} />}
      >
        {!isOwner ? (
          <p className="text-text-3">Anmelden und abmelden kann nur der Besitzer.</p>
        ) : info.id === 'claude' ? (
          <ClaudeTokenPanel />
        ) : (
          <HarnessSignInCard harness={info.id} />
        )}
      </SettingsGroup>
    </div>
  );
}

const NAMES_MAX = 12;

function usedBy(names: readonly string[]): string {
  if (names.length === 0) return 'Kein Agent nutzt das gerade.';
  if (names.length <= NAMES_MAX) return `Damit arbeiten: ${names.join(', ')}.`;
  return `Damit arbeiten: ${names.slice(0, NAMES_MAX - 1).join(', ')} und ${names.length - NAMES_MAX + 1} weitere.`;
}
