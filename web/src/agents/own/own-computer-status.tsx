import type {
  ComputerUseStatus,
  DeviceCapabilities,
  HelperControl,
} from '@norv/shared/computer-use/settings';
import { theAgent } from '@norv/shared/text';
import { useState } from 'react';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { LaptopIcon } from '../../ui/icons.ts';
import { controlOwnComputer } from '../own-computer.ts';

export interface OwnComputerStatusProps {
  status: ComputerUseStatus | null;
  /** The agent for which an idle computer is ready. */
  agentName?: string;
}

/** The state of the person's own computer in one line, with buttons to stop and resume agents there. */
export function OwnComputerStatus({ status, agentName }: OwnComputerStatusProps) {
  const [running, setRunning] = useState<HelperControl | null>(null);
  const capabilities = status?.capabilities;
  if (!status?.device || !capabilities?.helper.running) {
    return (
      <p className="text-ui text-text-3">
        {status?.isRelayOnly
          ? 'Norvd ist unsichtbar (nur über den Relay erreichbar) — Agenten können deinen Rechner hier nicht sehen und nicht bedienen.'
          : 'Gerade ist kein Rechner mit laufendem Norvd-Helfer verbunden — er startet mit der Norvd-App.'}
      </p>
    );
  }

  const control = (action: HelperControl) => ({
    size: 'sm' as const,
    busy: running === action,
    onClick() {
      setRunning(action);
      void controlOwnComputer(action).finally(() => setRunning(null));
    },
  });
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2 text-ui">
      <LaptopIcon aria-hidden className="size-4 flex-none text-text-3" />
      <p className="min-w-0 flex-1 basis-40 wrap-anywhere">
        <span className="font-medium">{status.device}</span> · {stateText(capabilities, agentName)}
      </p>
      <div className="flex flex-wrap gap-2">
        {lacksRights(capabilities) && <Button {...control('permissions')}>Rechte erteilen</Button>}
        {capabilities.paused ? (
          // Only this button ignores a double click, because the emergency stop has to work at any moment.
          <ClickGuard>
            <Button {...control('resume')}>Weiter</Button>
          </ClickGuard>
        ) : (
          <>
            <Button {...control('pause')}>Pausieren</Button>
            {capabilities.activity && (
              <Button variant="danger" title="Not-Aus (am Mac: ⌃⌥⌘.)" {...control('stop')}>
                Stopp
              </Button>
            )}
          </>
        )}
      </div>
    </div>
  );
}

/**
 * Whether the helper still lacks permissions to see and operate the computer. Only macOS has a permission for the
 * screen.
 */
export function lacksRights({ platform, permissions }: DeviceCapabilities): boolean {
  return !permissions.accessibility || (platform === 'mac' && !permissions.screenRecording);
}

function stateText(capabilities: DeviceCapabilities, agentName: string | undefined): string {
  const { paused, pausedReason, locked, activity } = capabilities;
  if (paused) return `pausiert — ${pausedReason || 'weiter, wenn du so weit bist'}`;
  if (locked) return 'gesperrt — Agenten warten, bis du ihn entsperrst';
  if (activity) return `${theAgent(activity.agent, 'start')} bedient ${activity.app}`;
  return agentName ? `bereit für ${theAgent(agentName, 'accusative')}` : 'bereit';
}
