import type { PairingCode } from '@norv/shared/records/pairing';
import type { ReactNode } from 'react';
import { QrCode } from '../../ui/display/qr-code.tsx';

export interface PairingCodePanelProps {
  code: PairingCode;
  /** Shown below the code, for example its remaining time. */
  children?: ReactNode;
}

/** Shows a pairing code for typing, and as a QR code for phones. */
export function PairingCodePanel({ code: { code, qrSvg, shortLink }, children }: PairingCodePanelProps) {
  return (
    <div className="ui-row items-start gap-5 rounded-card border border-line bg-raised p-4">
      <div className="grid justify-items-center gap-1.5">
        <QrCode svg={qrSvg} label="QR-Code zum Koppeln der Norvd-App" />
        <p className="max-w-40 text-center text-label text-pretty text-text-3">
          Für die Norvd-App am Handy, die es noch nicht gibt
        </p>
      </div>
      <div className="ui-row-field grid basis-48 gap-1.5 text-label text-text-3">
        <p>Einladungscode</p>
        <p className="font-mono text-title wrap-anywhere text-text select-all">
          {code.includes('-') ? code : `${code.slice(0, 3)} ${code.slice(3)}`}
        </p>
        {shortLink && (
          <p title={shortLink} className="truncate font-mono">
            {shortLink}
          </p>
        )}
        {children}
      </div>
    </div>
  );
}
