/*
 * Lists devices that have redeemed an invitation and lets the person admit or reject each one. A
 * decision goes to the daemon first, then the request is taken out of the loaded list, and finally
 * the list is fetched again. The group is wrapped in `ClickGuard` and vanishes once the last
 * request is gone.
 */
import type { PairingRequest } from '@norv/shared/records/devices';
import { api } from '../../client/api/index.ts';
import { formatShortDate } from '../../client/format.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useAppStore } from '../../client/store.ts';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { LaptopIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { approvalAdvice } from '../../widgets/records/devices.ts';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';

/** The platforms of machines on which agents can work. */
const LENDS = /^(mac|darwin|linux|win)/;

/** New devices that wait for the person's approval. Renders nothing when there are none. */
export function PairingRequests({ version }: { version: number }) {
  // The empty default covers the time before the first answer, so loading looks the same as having
  // no requests and no empty group flashes up.
  const { data: requests = [], replace, reload } = useLoaded('requests', api.pairingRequests, version);
  const app = useAppStore(({ app }) => app);
  const actions = useActions();
  // This return has to stay below the hooks, since React requires the same hooks in the same order
  // on every render.
  if (requests.length === 0) return null;

  // The action key combines id and decision, such as "a1/true", and must match the keys given to
  // the two buttons below. That way the button that was clicked can be told apart from its
  // neighbour and from other rows.
  const decide = ({ id, name }: PairingRequest, approve: boolean) =>
    void actions.run(`${id}/${approve}`, async () => {
      // Everything after this line depends on the daemon having accepted the decision. If the call
      // rejects, the request stays in the list and no success message appears.
      await api.decidePairingRequest(id, approve);
      // Removes the row at once, without waiting for the reload. `requests` is the list from the
      // render in which the button was clicked, so it can lack newer entries.
      replace(requests.filter((request) => request.id !== id));
      // Other requests may have arrived meanwhile.
      reload();
      toast.success(`${name} ${approve ? 'zugelassen' : 'abgelehnt'}`);
    });

  // The notice about project folders depends on `LENDS`, which compares only the beginning of the
  // platform: "windows" and "win32" both match, while "ios", "android" and "unknown" do not.
  // Advice from `approvalAdvice` is shown for every request.
  return (
    <SettingsGroup
      title="Wartet auf deine Bestätigung"
      description="Ein neues Gerät hat eine Einladung eingelöst."
    >
      <ClickGuard>
        <SettingsList>
          {requests.map((request) => (
            <div key={request.id} className="ui-row items-center gap-x-3 gap-y-2 px-4 py-2.5">
              <div className="ui-row-field flex items-center gap-3">
                <LaptopIcon aria-hidden className="flex-none text-text-3" />
                <div className="min-w-0">
                  <p className="font-medium wrap-anywhere">{request.name}</p>
                  <p className="text-label text-text-3">
                    {request.platform === 'unknown' ? 'unbekannt' : request.platform} · angefragt{' '}
                    {formatShortDate(request.created)}
                  </p>
                  <p className="mt-1 text-label text-pretty text-text-3">
                    {approvalAdvice(request, { app })}
                  </p>
                  {LENDS.test(request.platform) && (
                    <p className="mt-1 text-label text-pretty text-text-3">
                      Arbeiten Agenten auf diesem Rechner, bekommt er Kopien aller Projektordner des Teams.
                      Widerrufst du ihn, löscht er sie wieder.
                    </p>
                  )}
                </div>
              </div>
              <Button
                size="sm"
                {...actions.button(`${request.id}/false`)}
                onClick={() => decide(request, false)}
              >
                Ablehnen
              </Button>
              <Button
                size="sm"
                variant="primary"
                {...actions.button(`${request.id}/true`)}
                onClick={() => decide(request, true)}
              >
                Zulassen
              </Button>
            </div>
          ))}
        </SettingsList>
      </ClickGuard>
    </SettingsGroup>
  );
}
