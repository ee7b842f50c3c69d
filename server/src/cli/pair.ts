import type { PairingCode } from '@norv/shared/records/pairing';
import type { Installation } from '#services/installation/record.ts';
import { Api } from './api.ts';
import { blackOnWhite, bold, gray, print } from './output.ts';

/** Prints a new invitation for a device: a link, a code, and the address as a QR code for a phone. */
export async function printInvitation(installation: Installation): Promise<void> {
  const invitation = await new Api(installation).post<PairingCode>('/api/devices/pairing-code');
  const { link, code, expires, shortLink, directUrl, addressQrSvg } = invitation;
  const minutes = Math.round((Date.parse(expires) - Date.now()) / 60_000);

  print(`Koppel jetzt ein Gerät ${gray(`(${minutes} Minuten gültig)`)}:`);
  if (shortLink) print(`  Mac:    ${bold(shortLink)}  ${gray('(anklicken)')}`);
  if (addressQrSvg) print(`  Handy:  ${directUrl}  ${gray('(QR unten scannen, dann den Code eintippen)')}`);
  print(`  Code:   ${bold(code)}`);
  if (addressQrSvg) {
    const { default: qrcode } = await import('qrcode');
    const image = await qrcode.toString(directUrl, { type: 'utf8', errorCorrectionLevel: 'L', margin: 2 });
    print(image.split('\n').map(blackOnWhite).join('\n'));
  }
  if (process.env.NORV_SHOW_LINK) print(gray(link));
}
