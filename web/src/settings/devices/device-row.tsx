/*
 * Renders one paired device as a row with its name, a status line, an optional line about the
 * computer helper, and buttons for a test notification and for revoking. Both buttons run through
 * one `useActions` instance under separate keys. The row changes no list itself after a
 * revocation. Two helpers build the texts by listing possible parts, dropping the falsy ones and
 * joining the rest with a dot.
 */
import type { DeviceCapabilities } from '@norv/shared/computer-use/settings';
import type { Device, NodeInfo } from '@norv/shared/records/devices';
import { api } from '../../client/api/index.ts';
import { formatShortDate } from '../../client/format.ts';
import { useAppStore } from '../../client/store.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import {
  BellIcon,
  BellOffIcon,
  GlobeIcon,
  type Icon,
  LaptopIcon,
  SmartphoneIcon,
  Trash2Icon,
} from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { otherPersonOf, PUSH_LEVEL_LABELS } from '../../widgets/records/devices.ts';

/**
 * Platforms that are absent here fall back to the laptop icon in `DeviceRow`. That fallback also
 * decides whether the revoke dialog carries the additional warning, so adding a platform here
 * removes the warning for it.
 */
const PLATFORM_ICONS: Partial<Record<string, Icon>> = {
  web: GlobeIcon,
  ios: SmartphoneIcon,
  android: SmartphoneIcon,
};

/**
 * The leading space is needed because this is appended directly to the last sentence of the dialog
 * text.
 */
const LAPTOP_LOSS =
  ' Hat ein Agent dort gearbeitet, kommt nicht mehr an, was er zuletzt geschrieben hat und hier noch fehlt.';

export interface DeviceRowProps {
  device: Device;
  /** Set while the device is connected as a node, on which agents can work. */
  node: NodeInfo | undefined;
}

/** A paired device with its actions. The list is updated by the daemon's events, also after a revocation here. */
export function DeviceRow({ device, node }: DeviceRowProps) {
  const { id, name, platform, thisDevice, push, pushSettings } = device;
  // The result joins the status line below and disappears from it, along with its separator, when
  // it is falsy.
  const person = useAppStore((state) => otherPersonOf(device, state));
  const PlatformIcon = PLATFORM_ICONS[platform] ?? LaptopIcon;
  const actions = useActions();

  // A delivery that fails can come back as a normal response with `ok` false, so the result has to
  // be inspected here; `hint` then replaces the general error text if there is one.
  const testPush = () =>
    actions.run('push', async () => {
      const { ok, hint } = await api.pushTest(id);
      if (ok) toast.success(`Test an ${name} geschickt`);
      else toast.error(hint ?? 'Hat nicht geklappt');
    });

  return (
    <div className="ui-row items-start gap-x-3 gap-y-1 py-2.5 pr-2 pl-4">
      <PlatformIcon aria-hidden className="mt-0.5 flex-none text-text-3" />
      <div className="ui-row-text">
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <span className="font-medium wrap-anywhere">{name}</span>
          {thisDevice && <Badge>dieses Gerät</Badge>}
          {node && <Badge title="Agenten mit Arbeitsort Mac/automatisch laufen dort">Knoten verbunden</Badge>}
        </p>
        <p className="text-label text-text-3">{[person, deviceText(device)].filter(Boolean).join(' · ')}</p>
        {node && <p className="text-label text-text-3">{helperText(node.capabilities)}</p>}
      </div>
      <div className="ml-auto flex flex-none gap-3">
        {push && (
          <IconButton
            size="sm"
            label={`Test-Mitteilung an ${name}`}
            tooltip="Test-Mitteilung senden"
            {...actions.button('push')}
            onClick={() => void testPush()}
          >
            {pushSettings?.level === 'off' ? <BellOffIcon aria-hidden /> : <BellIcon aria-hidden />}
          </IconButton>
        )}
        <ConfirmButton
          title={`${name} widerrufen?`}
          text={`Das Gerät verliert sofort den Zugang — direkt und unterwegs. Zum Wiederverbinden neu koppeln.${PlatformIcon === LaptopIcon ? LAPTOP_LOSS : ''}`}
          confirmLabel="Widerrufen"
          destructive
          onConfirm={() => void actions.run('revoke', () => api.revokeDevice(id))}
        >
          <IconButton size="sm" label={`${name} widerrufen`} {...actions.button('revoke')}>
            <Trash2Icon aria-hidden />
          </IconButton>
        </ConfirmButton>
      </div>
    </div>
  );
}

/** A status text such as "zuletzt 05.03. · unterwegs · Mitteilungen: alle". */
function deviceText(device: Device): string {
  // The first part is always present: the last contact or, for a device that has never been seen,
  // the pairing date. The route is named only for "nostr" and "direct"; other values add nothing.
  // Missing push settings count as level "all", which matches the bell in the row, crossed out
  // only for an explicit "off". A device without push is mentioned only if it is a phone.
  const { created, lastSeen, lastRoute, pubkey, push, pushSettings, platform } = device;
  const isPhone = platform === 'ios' || platform === 'android';
  return [
    lastSeen ? `zuletzt ${formatShortDate(lastSeen)}` : `gekoppelt ${formatShortDate(created)}`,
    lastRoute === 'nostr' && 'unterwegs',
    lastRoute === 'direct' && 'direkt',
    !pubkey && 'ohne Unterwegs-Schlüssel',
    push && `Mitteilungen: ${PUSH_LEVEL_LABELS[pushSettings?.level ?? 'all']}`,
    !push && isPhone && 'keine Mitteilungen',
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * Platforms without an entry are shown under their raw value.
 */
const PLATFORM_NAMES: Partial<Record<string, string>> = { mac: 'macOS', windows: 'Windows' };

/** Whether agents can operate the computer, and what is missing for that. */
function helperText({ platform, helper, permissions, locked }: DeviceCapabilities): string {
  // Permissions and the lock state are listed only while the helper runs; otherwise one sentence
  // replaces them. `trim` removes the space left behind when the version is missing. The two
  // permissions concern macOS alone, so an unlocked Windows computer with helper 1.2 gives "Mein
  // Rechner: Windows · Helfer 1.2 · entsperrt".
  const parts = helper.running
    ? [
        `Helfer ${helper.version ?? ''}`.trim(),
        platform === 'mac' && `Bedienungshilfen ${permissions.accessibility ? '✓' : 'fehlen'}`,
        platform === 'mac' && `Bildschirmaufnahme ${permissions.screenRecording ? '✓' : 'fehlt'}`,
        locked ? 'gesperrt' : 'entsperrt',
      ]
    : ['Norvd-Helfer läuft nicht'];
  return `Mein Rechner: ${[PLATFORM_NAMES[platform] ?? platform, ...parts].filter(Boolean).join(' · ')}`;
}
