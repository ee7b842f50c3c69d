import type { DaemonVersion } from '@norv/shared/api/system';
import { errorText } from '@norv/shared/errors';
import { useEffect, useRef, useState } from 'react';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { forgetWindow } from '../../client/wishes/unsent.ts';
import { NorvIcon } from '../../figures/norv-icon.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { CodeInput } from '../../ui/controls/code-input.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { EyeIcon } from '../../ui/icons.ts';
import { HintLine } from '../../widgets/card-parts.tsx';
import { guessDeviceName } from './device-name.ts';
import { isCodeComplete, redeemCode } from './redeem.ts';

type Step = { at: 'entering'; error?: string } | { at: 'connecting' } | { at: 'waiting'; hint: string };

const SUBMIT: Record<Step['at'], string> = {
  entering: 'Verbinden',
  connecting: 'Verbinde…',
  waiting: 'Warte auf Bestätigung…',
};

/** The page for a browser that is not paired with the daemon yet. */
export function PairingScreen() {
  const long = useLongCodes();
  // The next code can be a colleague's. It can also be typed in another tab.
  useEffect(forgetWindow, []);
  return long !== null && <PairingForm long={long} />;
}

function PairingForm({ long }: { long: boolean }) {
  const [code, setCode] = useState('');
  const [deviceName, setDeviceName] = useState(guessDeviceName);
  const [step, setStep] = useState<Step>({ at: 'entering' });
  const field = useRef<HTMLInputElement>(null);
  const busy = step.at !== 'entering';

  // Focus the field again after an error.
  useEffect(() => {
    if (!busy) field.current?.focus();
  }, [busy]);

  async function submit(typed = code): Promise<void> {
    if (busy || !isCodeComplete(typed, long)) return;
    setStep({ at: 'connecting' });
    try {
      await redeemCode(typed, deviceName, (hint) => setStep({ at: 'waiting', hint }));
      location.reload();
    } catch (error) {
      setCode('');
      setStep({ at: 'entering', error: errorText(error) });
    }
  }

  return (
    // Aligned to the top and not centred, so that an error message doesn't move the field.
    <main className="grid min-h-dvh content-start justify-items-center px-6 pt-[clamp(2.5rem,24dvh,16rem)] pb-10">
      <form
        className="grid w-full max-w-sm gap-5"
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <header className="grid gap-3">
          <p className="flex items-center gap-2 font-mono text-label uppercase tracking-[0.14em] text-text-3">
            <NorvIcon />
            Norvd
          </p>
          <h1 className="text-title font-semibold">Diesen Browser verbinden</h1>
          <p className="text-pretty text-text-2">
            <CodeHelp long={long} />
          </p>
        </header>
        <AppHint />

        {long ? (
          <Input
            ref={field}
            code
            size="lg"
            aria-label="Code"
            // Switch off the keyboard's corrections, which would change the code.
            autoCapitalize="characters"
            autoComplete="one-time-code"
            autoCorrect="off"
            spellCheck={false}
            placeholder="z. B. 7K3M-9XQ2-R8WD"
            disabled={busy}
            value={code}
            onChange={(event) => setCode(event.target.value)}
            className="text-center uppercase tracking-[0.14em]"
          />
        ) : (
          <CodeInput
            ref={field}
            label="Code"
            disabled={busy}
            value={code}
            onChange={(digits) => {
              setCode(digits);
              void submit(digits);
            }}
            className="w-full [&>span]:flex-1"
          />
        )}
        <Field label="Name des Geräts">
          <Input
            maxLength={80}
            autoComplete="off"
            value={deviceName}
            onChange={(event) => setDeviceName(event.target.value)}
          />
        </Field>

        <HintLine icon={<EyeIcon aria-hidden />}>
          Der Browser bleibt angemeldet: Wer ihn öffnet, liest deine Chats. An einem Rechner, den auch andere
          benutzen, nimm ein eigenes Benutzerkonto.
        </HintLine>

        {step.at === 'entering' && step.error && (
          <p role="alert" className="text-ui text-blocked">
            {step.error}
          </p>
        )}
        {step.at === 'waiting' && (
          <p role="status" className="text-ui text-text-2">
            {step.hint}
          </p>
        )}
        <Button
          type="submit"
          variant="primary"
          size="lg"
          disabled={busy || !isCodeComplete(code, long)}
          className="w-full"
        >
          {busy && <Spinner />}
          {SUBMIT[step.at]}
        </Button>
      </form>
    </main>
  );
}

/** A code on this page pairs only a browser. The desktop app lends its computer to agents once it has paired itself. */
function AppHint() {
  const bridge = desktopBridge();
  if (!bridge?.switchConnection) return null;
  return (
    <div className="grid justify-items-start gap-3">
      <p className="text-pretty text-text-2">
        Du bist in der Norvd-App. Ein Code auf dieser Seite verbindet nur das Fenster. Sollen Agenten auch auf
        diesem Rechner arbeiten, verbinde die App neu und gib den Code dort ein.
      </p>
      <Button onClick={() => void bridge.switchConnection?.()}>App neu verbinden…</Button>
    </div>
  );
}

/** Each code opens the access of one person, so an invited person must not get the owner's. */
function CodeHelp({ long }: { long: boolean }) {
  return (
    <>
      Gib den Code aus deiner Einladung ein. Ist er abgelaufen, erzeugt der Besitzer einen neuen unter{' '}
      <SettingsPath>Menschen › Weiteres Gerät koppeln</SettingsPath>. Benutzt du Norvd schon, zeigt ihn dein
      anderes Gerät unter <SettingsPath>Geräte › Verbinden</SettingsPath>
      {long && (
        <>
          , dem Besitzer auch der Server mit{' '}
          <code className="font-mono text-[0.875em] text-text">sudo norvd pair</code>
        </>
      )}
      .
    </>
  );
}

function SettingsPath({ children }: { children: string }) {
  return <b className="font-semibold text-text">Einstellungen › {children}</b>;
}

const VERSION_TIMEOUT_MS = 2000;

/**
 * Whether the daemon uses long codes, as on a server, and not the six digits of a personal computer. Null until it is
 * known, because replacing the field later would lose the first typed characters.
 */
function useLongCodes(): boolean | null {
  const [long, setLong] = useState<boolean | null>(null);
  useEffect(() => {
    fetch('/api/version', { signal: AbortSignal.timeout(VERSION_TIMEOUT_MS) })
      .then((response) => response.json())
      .then(({ mode }: Partial<DaemonVersion>) => setLong(mode === 'server'))
      .catch(() => setLong(false));
  }, []);
  return long;
}
