import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';

const NO_BROWSER = 'Im Browser geht es nicht, weil der Server verborgen ist.';

/**
 * Explains how a new device gets in, to the person at the settings and to somebody who is invited. A hidden server has
 * no website, so there the browser is left out.
 */
export function usePairingHints(): { device: string; invitation: string } {
  const visibility = useLoaded('version', api.version).data?.visibility;
  const isOpen = visibility === 'open';
  const end = visibility && !isOpen && NO_BROWSER;
  return {
    device: sentences(
      'Nur für deine eigenen Geräte, denn wer den Code eingibt, sieht alle deine Chats. Für andere erzeugt der Besitzer einen unter „Menschen“.',
      isOpen && 'Handy oder Browser: die Adresse von Norvd öffnen und den Code eintippen.',
      'Norvd-App für Mac und PC: „Mit meinem Server verbinden“ wählen, dann Adresse und Code eingeben. Gültig 10 Minuten, jeweils einmal.',
      end,
    ),
    invitation: sentences(
      'Schick diesen Code zusammen mit der Adresse.',
      isOpen && 'Im Browser, auch am Handy: Adresse öffnen und Code eintippen.',
      'In der Norvd-App für Mac und PC: „Mit meinem Server verbinden“ → Adresse und Code eingeben.',
      end,
    ),
  };
}

function sentences(...parts: (string | false | undefined)[]): string {
  return parts.filter(Boolean).join(' ');
}
