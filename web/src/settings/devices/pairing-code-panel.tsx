import type { PairingCode } from '@norv/shared/records/pairing';
import type { ReactNode } from 'react';
import { Select } from '../../ui/controls/select.tsx';
import { QrCode } from '../../ui/display/qr-code.tsx';
import { useMachineName } from '../../widgets/records/machine-name.ts';

export interface PairingCodePanelProps {
  code: PairingCode;
  /** Creates a code for another address of Norvd. Without it, the first one is shown. */
  onAddressChange?: (address: string) => void;
  disabled?: boolean;
  /** Shown below the code, for example its remaining time. */
  children?: ReactNode;
}

/** Shows the address that the new device opens, also as a QR code for a phone's camera, and the code to type in there. */
export function PairingCodePanel({ code, onAddressChange, disabled, children }: PairingCodePanelProps) {
  const { qrSvg, shortLink } = code;
  return (
    <div className="ui-row items-start gap-5 rounded-card border border-line bg-raised p-4">
      {qrSvg && (
        <div className="grid justify-items-center gap-1.5">
          <QrCode svg={qrSvg} label="QR-Code mit der Adresse von Norvd" />
          <p className="max-w-40 text-center text-label text-pretty text-text-3">
            Öffnet Norvd im Browser des Handys
          </p>
        </div>
      )}
      <div className="ui-row-field grid basis-48 gap-1.5 text-label text-text-3">
        <DirectAddress code={code} onChange={onAddressChange} disabled={disabled} />
        <p>Einladungscode</p>
        <p className="font-mono text-title wrap-anywhere text-text select-all">
          {code.code.includes('-') ? code.code : `${code.code.slice(0, 3)} ${code.code.slice(3)}`}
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

interface DirectAddressProps {
  code: PairingCode;
  onChange: ((address: string) => void) | undefined;
  disabled: boolean | undefined;
}

/** The address under which the new device connects to the daemon. A hidden server has none. */
function DirectAddress({ code: { directUrl, directSuggestions }, onChange, disabled }: DirectAddressProps) {
  const machine = useMachineName();
  if (!directUrl) return null;
  return (
    <>
      <p>Adresse von Norvd für das neue Gerät</p>
      {onChange && directSuggestions.length > 1 ? (
        <Select
          size="sm"
          label="Adresse von Norvd"
          value={directUrl}
          onChange={onChange}
          disabled={disabled}
          options={directSuggestions.map((url) => ({ value: url, label: url }))}
        />
      ) : (
        <p className="font-mono wrap-anywhere text-text select-all">{directUrl}</p>
      )}
      {directUrl.startsWith('http://127.') && (
        <p className="text-pretty text-waiting">
          Nur am {machine} erreichbar, und dort ist jeder ohne Code der Besitzer. Für andere Geräte geht es
          zum Beispiel mit Tailscale:{' '}
          <code className="font-mono">tailscale serve --bg {new URL(directUrl).port}</code>
        </p>
      )}
    </>
  );
}
