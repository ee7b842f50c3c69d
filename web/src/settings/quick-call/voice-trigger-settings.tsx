/*
 * Shows the settings of the voice trigger and connects the two tasks that use the microphone:
 * recording the wake word and trying it out. Both share one hold, which pauses the quick call, and
 * one message below the list. The switches and the select send their change straight to `update`,
 * while the tasks are started through `begin`. The state of each task decides which controls are
 * shown or disabled.
 */
import { useState } from 'react';
import { WAKE_ENROL_TAKES } from '../../call/wake/enrolment.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Select } from '../../ui/controls/select.tsx';
import { Switch } from '../../ui/controls/switch.tsx';
import { Progress } from '../../ui/display/progress.tsx';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import type { QuickCallGroupProps } from './quick-call-settings.tsx';
import { useEnrolment } from './use-enrolment.ts';
import { useListeningHold } from './use-listening-hold.ts';
import { type RecogniserState, useWakeWordTest } from './use-wake-word-test.ts';

export interface VoiceTriggerSettingsProps extends QuickCallGroupProps {
  /**
   * Called when the last pause ends, so that values such as `listenPaused` are read again after a
   * recording or a test.
   */
  reload: () => void;
}

/** Settings for calling an agent with "Hey Norv": recording the wake word and testing it. */
export function VoiceTriggerSettings({ settings, update, reload }: VoiceTriggerSettingsProps) {
  const { wakeword, listenPaused } = settings;
  // The last message of either task, or null for none. Errors are announced as an alert, results
  // are plain text.
  const [result, setResult] = useState<{ text: string; isError: boolean } | null>(null);
  // Must be one hold for both tasks, because it counts the pauses. If they overlap, the count goes
  // 1, 2, 1, 0, and listening resumes only at 0.
  const hold = useListeningHold(reload);
  // Success also turns the voice trigger on and the confirmation back on. The latter may be
  // switched off again later, once the recogniser has checked the recordings.
  const enrolment = useEnrolment({
    sensitivity: wakeword.sensitivity,
    hold,
    update,
    // Cancelling during the recordings arrives here too, as an error, because the recording then
    // throws.
    onResult: (text, isError) => setResult({ text, isError }),
  });
  // A test takes its templates and sensitivity when it starts, so changing the sensitivity
  // meanwhile affects only the next one.
  const wakeWordTest = useWakeWordTest({
    wakeword,
    hold,
    // Only failures come this way. Hits and the final distance are in `wakeWordTest.text`.
    onError: (text) => setResult({ text, isError: true }),
  });
  const isEnrolling = enrolment.take !== null;
  // Without templates there is nothing to compare with, so the switch is disabled and the test row
  // is left out.
  const hasTemplates = wakeword.templates.length > 0;

  function begin(work: () => Promise<void>): void {
    // Removes the old message first, or it would look like the result of the new run.
    setResult(null);
    void work();
  }

  // The test button is also disabled while the recogniser loads, because `isRunning` becomes true
  // only after that and a second click would begin another run. The note about the missing
  // confirmation needs `confirm` to be exactly false; a missing value counts as on.
  return (
    <SettingsGroup
      title="Zuruf per Stimme"
      description="„Hey Norv“ ruft den Agenten, egal welche App vorn ist. Erkannt wird nur hier auf dem Rechner — Audio geht erst nach einem Treffer an Norvd. Solange es an ist, zeigt der Mac den orangen Mikro-Punkt."
      action={
        <Switch
          label="Zuruf per Stimme"
          checked={wakeword.enabled}
          disabled={!hasTemplates || isEnrolling}
          onChange={(enabled) => void update({ wakeword: { enabled } })}
        />
      }
    >
      <SettingsList>
        <SettingsRow label="Deine Stimme">
          <span className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1">
            {isEnrolling ? (
              <>
                <span role="status">
                  Sag „Hey Norv“ ({enrolment.take}/{WAKE_ENROL_TAKES})
                </span>
                <Progress label="Pegel" value={enrolment.level} className="w-16" />
                <Button size="sm" onClick={enrolment.cancel}>
                  Abbrechen
                </Button>
              </>
            ) : (
              <>
                <span className="text-text-3">
                  {hasTemplates ? 'eingesprochen' : 'noch nicht eingesprochen'}
                </span>
                <Button size="sm" disabled={wakeWordTest.isRunning} onClick={() => begin(enrolment.start)}>
                  {hasTemplates ? 'Neu einsprechen' : 'Einsprechen'}
                </Button>
              </>
            )}
          </span>
        </SettingsRow>
        <SettingsRow label="Empfindlichkeit">
          <Select
            label="Empfindlichkeit"
            value={wakeword.sensitivity}
            onChange={(sensitivity) => void update({ wakeword: { sensitivity } })}
            options={[
              { value: 'low', label: 'Vorsichtig' },
              { value: 'normal', label: 'Normal' },
              { value: 'high', label: 'Empfindlich' },
            ]}
          />
        </SettingsRow>
        <SettingsRow label="Auf Akku pausieren">
          <Switch
            label="Auf Akku pausieren"
            checked={wakeword.pauseOnBattery}
            onChange={(pauseOnBattery) => void update({ wakeword: { pauseOnBattery } })}
          />
        </SettingsRow>
        {hasTemplates && (
          <SettingsRow label="Probe">
            <span className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1">
              <span role="status" className="whitespace-normal">
                {wakeWordTest.text}
              </span>
              <Button
                size="sm"
                disabled={
                  wakeWordTest.isRunning || isEnrolling || wakeWordTest.recogniser.state === 'loading'
                }
                onClick={() => begin(wakeWordTest.start)}
              >
                10 s testen
              </Button>
            </span>
          </SettingsRow>
        )}
      </SettingsList>
      <div className="mt-2 grid gap-1 text-label text-pretty text-text-3">
        {result && (
          <p
            role={result.isError ? 'alert' : undefined}
            className={result.isError ? 'text-blocked' : undefined}
          >
            {result.text}
          </p>
        )}
        {wakeword.confirm === false ? (
          <p>Das Sprachmodell erkennt „Hey Norv“ bei dir nicht — es gilt nur der Stimmvergleich.</p>
        ) : (
          <RecogniserNote {...wakeWordTest.recogniser} />
        )}
        {wakeword.enabled && listenPaused && <p>Gerade pausiert: {listenPaused}.</p>}
      </div>
    </SettingsGroup>
  );
}

/**
 * Says nothing for `idle` and `ready`, as only a wait or a failure needs explaining.
 */
function RecogniserNote({ state, reason }: RecogniserState) {
  if (state === 'loading') {
    return <p role="status">Lade Sprachmodell für die Bestätigung (einmalig 45 MB) …</p>;
  }
  if (state !== 'error') return null;
  // The reason is optional: `offline` would appear in brackets after the message, and without one
  // the brackets are left out too. Tests still run in this state, with the plain threshold.
  return (
    <p>
      Sprachmodell für die Bestätigung nicht verfügbar{reason && ` (${reason})`} — es gilt nur der
      Stimmvergleich.
    </p>
  );
}
