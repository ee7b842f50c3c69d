/*
 * Puts the device settings together: requests waiting for approval, the form for a new pairing
 * code, the list of paired devices and the state of the relay. Devices, relay status and nodes are
 * loaded separately, so one can appear while another is still pending. The loaded devices serve
 * two purposes: the list shows them, and `ConnectDevice` watches them to see whether its code has
 * been used. Nodes are matched to devices by id while the rows are rendered.
 */
import type { Device, NodeInfo } from '@norv/shared/records/devices';
import type { NostrStatus } from '@norv/shared/records/pairing';
import { api } from '../../client/api/index.ts';
import { formatShortDate } from '../../client/format.ts';
import { type Loaded, useLoaded } from '../../client/loading/use-loaded.ts';
import { useAppStore } from '../../client/store.ts';
import { Badge, StatusDot, type StatusDotProps } from '../../ui/display/badge.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { ErrorNote } from '../../widgets/page.tsx';
import { useMachineName } from '../../widgets/records/machine-name.ts';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { ConnectDevice } from './connect-device.tsx';
import { DeviceRow } from './device-row.tsx';
import { PairingRequests } from './pairing-requests.tsx';

/** The settings page about phones, browsers and other computers that may use the daemon. */
export function DevicesSection() {
  // One number from the store goes into every load on this page, including the one in
  // `PairingRequests`, so that devices, nodes, relay and requests follow the same signal instead
  // of each having its own.
  const version = useAppStore((state) => state.devicesVersion);
  const machine = useMachineName();
  // The loads are independent on purpose: the list below treats missing nodes as an empty array
  // and therefore shows the devices without their node badge until that answer is there.
  const devices = useLoaded('devices', api.devices, version);
  const relay = useLoaded('relay', api.nostr, version);
  const nodes = useLoaded('nodes', api.nodes, version);
  return (
    <>
      <PairingRequests version={version} />
      <ConnectDevice devices={devices.data} />
      <SettingsGroup
        title="Gekoppelte Geräte"
        description={`${
          // A personal computer needs no pairing for itself. A server requires it from every device.
          machine === 'Server'
            ? 'Alle Geräte'
            : `Am ${machine} selbst brauchst du keine Kopplung. Alle anderen Geräte`
        } kommen nur mit ihrem Schlüssel an norvd.`}
      >
        <DeviceList devices={devices} nodes={nodes.data ?? []} />
      </SettingsGroup>
      <RelayGroup status={relay.data} />
    </>
  );
}

/**
 * Gets the whole load result instead of the bare array, because it has to tell loading, failure
 * and an empty list apart.
 */
function DeviceList({ devices, nodes }: { devices: Loaded<Device[]>; nodes: readonly NodeInfo[] }) {
  const { data, error } = devices;
  // Data is checked before the error, so a list that is present stays visible even if an error is
  // set as well. An empty array is truthy and goes on to the text about having no devices.
  if (!data) return error ? <ErrorNote text={error} /> : <Spinner label="Geräte werden geladen" />;
  // `revoked` holds a date rather than a flag: its presence splits the list in two, and the
  // collapsed part below prints it. With three devices, one of them revoked, two get a full row
  // and the third only a line without actions.
  const active = data.filter(({ revoked }) => !revoked);
  const revoked = data.filter((device) => device.revoked);
  return (
    <>
      {active.length === 0 ? (
        <p className="text-ui text-text-3">Noch keine Geräte gekoppelt.</p>
      ) : (
        <SettingsList>
          {active.map((device) => (
            <DeviceRow
              key={device.id}
              device={device}
              node={nodes.find(({ deviceId }) => deviceId === device.id)}
            />
          ))}
        </SettingsList>
      )}
      {revoked.length > 0 && (
        <details className="mt-3 text-label text-text-3">
          <summary className="cursor-pointer">{revoked.length} widerrufen (letzte 30 Tage)</summary>
          <ul className="mt-1 grid gap-1 pl-4">
            {revoked.map((device) => (
              <li key={device.id}>
                {device.name} · widerrufen {formatShortDate(device.revoked ?? '')}
              </li>
            ))}
          </ul>
        </details>
      )}
    </>
  );
}

/**
 * The record type demands an entry for every state known to the shared types, so a new state there
 * fails type checking until it gets a label and a tone.
 */
const RELAY_STATES: Record<NostrStatus['state'], { label: string; tone: StatusDotProps['tone'] }> = {
  connected: { label: 'Verbunden', tone: 'done' },
  connecting: { label: 'Verbindet…', tone: 'waiting' },
  off: { label: 'Abgeschaltet', tone: 'sleeping' },
  offline: { label: 'Nicht erreichbar', tone: 'sleeping' },
};

/**
 * `status` is undefined until the relay status has been loaded. The row "Zustand" then shows a
 * dash, and the address, key and hint are left out.
 */
function RelayGroup({ status }: { status: NostrStatus | undefined }) {
  const machine = useMachineName();
  // The fallback covers a state that the types don't know, for example from a daemon of a
  // different version: it is shown as "Nicht erreichbar" instead of breaking the access to `label`
  // and `tone`.
  const state = status && (RELAY_STATES[status.state] ?? RELAY_STATES.offline);
  return (
    <SettingsGroup
      title="Unterwegs (Nostr-Relay)"
      description={`Über einen Relay erreicht die Norvd-App auch einen verborgenen Server. Der Relay reicht Nachrichten nur weiter und kann sie nicht lesen.${machine === 'Server' ? '' : ` Norvd auf deinem ${machine} kommt ohne ihn aus.`}`}
    >
      <SettingsList>
        <SettingsRow label="Zustand">
          {state ? (
            <span className="flex flex-wrap items-center justify-end gap-2">
              <StatusDot tone={state.tone} size="sm" />
              {state.label}
              {status.devicesOnline > 0 && <Badge>{status.devicesOnline} online</Badge>}
            </span>
          ) : (
            '–'
          )}
        </SettingsRow>
        {status?.relayPublic && <SettingsRow label="Adresse">{status.relayPublic}</SettingsRow>}
        {status?.relayLocal && (
          <SettingsRow label={`Adresse am ${machine} selbst`}>{status.relayLocal}</SettingsRow>
        )}
        {status?.pubkey && (
          <SettingsRow label="Schlüssel von norvd">
            <span title={status.pubkey} className="font-mono text-label">
              {status.pubkey.slice(0, 16)}…
            </span>
          </SettingsRow>
        )}
      </SettingsList>
      {status?.hint && <p className="mt-2 text-label text-pretty text-text-3">{status.hint}</p>}
    </SettingsGroup>
  );
}
