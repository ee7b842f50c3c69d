/*
 * Renders the panels about computer access with fixed data, one sample for each situation. The
 * status samples come from `states`, which `statusOf` lays over `ready`; the missing connection is
 * passed as plain `null`, since it has no device to describe. The profile samples spread an agent
 * record and override its computer fields.
 */
import type { ComputerUseStatus, DeviceCapabilities } from '@norv/shared/computer-use/settings';
import { ComputerPanel } from '../../src/agents/computers/computer-panel.tsx';
import { OwnComputerPanel } from '../../src/agents/own/own-computer-panel.tsx';
import { OwnComputerStatus } from '../../src/agents/own/own-computer-status.tsx';
import { Sample } from '../sample.tsx';
import { ida, lukas, researcher } from '../samples/workforce.ts';

/**
 * The base where nothing stands in the way: the helper runs, both permissions are granted, and it
 * is neither locked nor paused.
 */
const ready: DeviceCapabilities = {
  platform: 'mac',
  helper: { running: true },
  permissions: { accessibility: true, screenRecording: true },
  locked: false,
  paused: false,
  tools: [],
};

/**
 * Entries give only what differs from `ready`, so the empty one is `ready` itself. The key serves
 * as React key and as title, and the samples follow the order written here.
 */
const states: Record<string, Partial<DeviceCapabilities>> = {
  Bereit: {},
  'Ein Agent arbeitet': { activity: { agent: 'Lukas', app: 'Numbers' } },
  Pausiert: { paused: true, pausedReason: 'du hast selbst die Maus bewegt' },
  Gesperrt: { locked: true },
  'Rechte fehlen': { permissions: { accessibility: false, screenRecording: false } },
};

/** The parts of an agent's profile about its own computer and the person's. */
export function Computers() {
  return (
    <>
      {Object.entries(states).map(([name, state]) => (
        <Sample key={name} name={name} wide>
          <OwnComputerStatus status={statusOf(state)} agentName={lukas.name} />
        </Sample>
      ))}
      <Sample name="Nicht verbunden" wide>
        <OwnComputerStatus status={null} />
      </Sample>
      <Sample name="Profil: Computer" wide>
        <ComputerPanel agent={lukas} />
      </Sample>
      <Sample name="Profil: kein Zugriff" wide>
        <OwnComputerPanel agent={ida} />
      </Sample>
      <Sample name="Profil: alle Apps und Terminal, Autopilot" wide>
        <OwnComputerPanel
          agent={{
            ...lukas,
            computerUse: 'operate',
            computerUseAutonomy: 'autopilot',
            computerUseApps: ['*', 'Terminal'],
          }}
        />
      </Sample>
      <Sample name="Profil: einzelne Apps und Ordner" wide>
        <OwnComputerPanel
          agent={{
            ...researcher,
            computerUse: 'full',
            computerUseApps: ['Mail', 'Numbers', 'Adobe Photoshop 2026 Beta mit sehr langem Namen'],
            computerUseDirs: ['~/Buchhaltung', '~/Projekte/Kunden/Oberhuber/Website-Relaunch/Entwürfe'],
          }}
        />
      </Sample>
    </>
  );
}

function statusOf(state: Partial<DeviceCapabilities>): ComputerUseStatus {
  // The spread is shallow: a state with `permissions` replaces the whole object and so has to give
  // both flags. `{ locked: true }` changes that one field and keeps the rest.
  return { device: 'Annas MacBook Pro', capabilities: { ...ready, ...state } };
}
