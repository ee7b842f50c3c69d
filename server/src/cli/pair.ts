/*
 * Requests a pairing code through `Api` and renders its link as a QR code before printing
 * anything, so a failure in either leaves no partial invitation.
 */
import { visibility } from '#base/mode.ts';
import type { Installation } from '#services/installation/record.ts';
import { Api } from './api.ts';
import { blackOnWhite, bold, gray, print, printText } from './output.ts';

/** Prints a new invitation for a device of the owner: a link, a code and a QR code. */
export async function printInvitation(installation: Installation): Promise<void> {
  const invitation = await new Api(installation).post('/api/devices/pairing-code', {});
  const { link, code, expires, shortLink } = invitation;
  // Measured against this machine's clock: 290 seconds left are shown as 5 minutes.
  const minutes = Math.round((Date.parse(expires) - Date.now()) / 60_000);
  const { default: qrcode } = await import('qrcode');
  const image = await qrcode.toString(link, { type: 'utf8', errorCorrectionLevel: 'L', margin: 2 });

  const hasWebsite = installation.kind !== 'server' || visibility(installation.env) === 'open';

  print(`Kopple jetzt ein Gerät ${gray(`(${minutes} Minuten gültig)`)}:`);
  if (shortLink) print(`  Mac:     ${bold(shortLink)}  ${gray('(anklicken)')}`);
  print(
    hasWebsite
      ? '  Browser: Adresse von Norvd öffnen, auch am Handy, und den Code eintippen'
      : '  App:     Norvd-App für Mac oder PC, „Mit meinem Server verbinden“',
  );
  // The host is what follows the first `@`. Without a short link or an `@` it is undefined, and
  // the address line is left out.
  const [, host] = shortLink?.split('@') ?? [];
  if (host) print(`  Adresse: ${bold(host)}`);
  print(`  Code:    ${bold(code)}`);
  // Coloured line by line, so that each line sets and resets its own background.
  print(image.split('\n').map(blackOnWhite).join('\n'));
  const whose = 'Der Code ist nur für Geräte des Besitzers: Wer ihn eingibt, sieht alle seine Chats.';
  printText(gray(`${whose} Für andere: Einstellungen › Menschen.`));
  print(gray('Der QR-Code ist für die Norvd-App am Handy. Die gibt es noch nicht.'));
  // Any non-empty value prints the full link, even `0`.
  if (process.env.NORV_SHOW_LINK) print(gray(link));
}
