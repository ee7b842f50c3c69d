/*
 * Answers the `devices` command by turning its positional arguments into calls to the daemon's
 * HTTP API. `devices` either decides on a pairing request, removes a device or hands over to
 * `list`, which prints pending requests above the known devices. Nothing is kept between calls,
 * and text such as names and platforms passes through `safeLine` before it reaches the terminal.
 */
import type { Device, PairingRequest } from '@norv/shared/records/devices';
import { memberOf } from '@norv/shared/team/people';
import { clockTimeText, shortTimeText } from '#base/time/berlin-time.ts';
import type { Installation } from '#services/installation/record.ts';
import { Api } from './api.ts';
import type { Args } from './args.ts';
import { bold, CliError, gray, green, info, ok, print, printText, red, safeLine, table } from './output.ts';

/** The index of the column with the name, which may be shortened in both tables. */
const NAME = 1;

export async function devices(installation: Installation, { pos }: Args): Promise<void> {
  const api = new Api(installation);
  // The first positional is skipped, so `devices approve 7` gives the action `approve` and the id
  // `7`.
  const [, action, id] = pos;
  switch (action) {
    case 'approve':
    case 'deny': {
      if (!id) throw new CliError(`norvd devices ${action} <anfrage-id>`);
      const approve = action === 'approve';
      const { name, status } = await api.post('/api/devices/requests/:id', { id }, { approve });
      // The wording follows the status in the reply, not the action that was typed. Any status
      // other than `approved` is reported as a refusal.
      const outcome = status === 'approved' ? 'zugelassen — das Gerät verbindet sich jetzt' : 'abgelehnt';
      return ok(`${safeLine(name)}: ${outcome}`);
    }
    case 'remove': {
      if (!id) throw new CliError('norvd devices remove <geraet-id>');
      const { name } = await api.delete('/api/devices/:id', { id });
      return ok(`${safeLine(name)} widerrufen — Token ungültig, Pubkey von der Relay-Liste gestrichen`);
    }
    // A missing or unknown action ends up here, so a mistyped one only lists and changes nothing.
    default:
      return list(api);
  }
}

async function list(api: Api): Promise<void> {
  // All three replies must arrive before anything is printed, so one failed request leaves no
  // half-finished list.
  const [all, requests, people] = await Promise.all([
    api.get('/api/devices'),
    api.get('/api/devices/requests'),
    api.get('/api/people'),
  ]);
  /** Different people's browsers often have the same name, so the person's name precedes those of members. */
  const nameOf = ({ name, userId }: Pick<Device | PairingRequest, 'name' | 'userId'>) => {
    // Without a matching person, the name of the device stands alone.
    const member = people.find(({ id }) => id === memberOf(userId))?.name;
    return safeLine(member ? `${member}: ${name}` : name);
  };
  if (requests.length > 0) {
    print(bold('Wartet auf Bestätigung'));
    table(
      ['ANFRAGE', 'NAME', 'TYP', 'BIS'],
      requests.map((request) => [
        request.id,
        nameOf(request),
        safeLine(request.platform),
        clockTimeText(new Date(request.expires)),
      ]),
      NAME,
    );
    printText(gray('Zulassen: norvd devices approve <anfrage> · Ablehnen: norvd devices deny <anfrage>'));
    print();
  }
  // This comes after the requests, because the very first device can be waiting while none is
  // paired yet.
  if (all.length === 0) return info('Noch keine Geräte gekoppelt — norvd pair');
  table(
    ['ID', 'NAME', 'TYP', 'LETZTER KONTAKT', 'WEG', 'STATUS'],
    all.map((device) => [
      device.id,
      nameOf(device),
      safeLine(device.platform),
      contactTime(device.lastSeen),
      device.lastRoute ?? '—',
      device.revoked ? red('widerrufen') : green('aktiv'),
    ]),
    NAME,
  );
}

/** Formats the time of a device's last contact. */
export function contactTime(lastSeen: string | null): string {
  return lastSeen ? shortTimeText(new Date(lastSeen)) : '—';
}
