import { HARNESSES, type HarnessOrderState } from '@norv/shared/harness';
import type { Harness } from '@norv/shared/records/agent';
import { api } from '../../client/api/index.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Switch } from '../../ui/controls/switch.tsx';
import { cx } from '../../ui/cx.ts';
import { ChevronDownIcon, ChevronUpIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { MoveButton, useFocusAfterMove } from '../../widgets/forms/move-button.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { HarnessLogo } from '../../widgets/harness/logo.tsx';
import { useIsMock } from '../../widgets/harness/mock.ts';
import { showHarnessOrderAnswer, useHarnessOrder, useHarnessStatus } from '../../widgets/harness/state.ts';
import { SettingsGroup, SettingsList } from '../../widgets/records/settings.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';

/** Settings for which harnesses are used, and in which order. */
export function HarnessOrderPanel() {
  const state = useHarnessOrder();
  const isOwner = useIsOwner();
  const actions = useActions();
  const keepFocus = useFocusAfterMove(state?.order.join());
  if (!state) return null;
  const { order, disabled } = state;

  /** Only one change at a time, because each one is based on the answer to the last. */
  const change = (name: string, call: () => Promise<HarnessOrderState>, success?: string) =>
    void actions.run(name, async () => {
      await showHarnessOrderAnswer(await call());
      if (success) toast.success(success);
    });

  function move(harness: Harness, step: 1 | -1): void {
    const next = order.filter((id) => id !== harness);
    next.splice(order.indexOf(harness) + step, 0, harness);
    change('move', () => api.setHarnessOrder({ order: next }));
  }

  function toggle(harness: Harness, on: boolean): void {
    const others = disabled.filter((id) => id !== harness);
    change('toggle', () => api.setHarnessOrder({ disabled: on ? others : [...others, harness] }));
  }

  return (
    <SettingsGroup
      title="Reihenfolge"
      description="Kann ein Programm gerade nicht — Kontingent erschöpft, nicht angemeldet, kein Docker —, nimmt Norvd das nächste. Neue Agenten, der Empfang und Arbeit im Hintergrund nehmen das erste verfügbare."
    >
      <SettingsList>
        {order.map((harness, index) => {
          const { name } = HARNESSES[harness];
          const isOn = !disabled.includes(harness);
          return (
            <div key={harness} className="ui-row items-center gap-x-3 gap-y-2 px-4 py-2.5">
              <span className="w-3 text-text-3 tabular-nums">{index + 1}</span>
              <HarnessLogo harness={harness} size="sm" />
              <HarnessWords harness={harness} state={state} />
              {isOwner && (
                <div className="ml-auto flex flex-wrap items-center justify-end gap-1">
                  {(state.exhausted[harness] || state.modelLimits?.[harness]) && (
                    <Button
                      size="sm"
                      {...actions.button(harness)}
                      onClick={() =>
                        change(
                          harness,
                          () => api.retryHarness(harness),
                          `Der nächste Lauf versucht ${name} wieder.`,
                        )
                      }
                    >
                      Jetzt wieder versuchen
                    </Button>
                  )}
                  <MoveButton
                    label={`${name} nach oben`}
                    isAtEnd={index === 0}
                    onMove={(button) => {
                      keepFocus(button);
                      move(harness, -1);
                    }}
                  >
                    <ChevronUpIcon aria-hidden />
                  </MoveButton>
                  <MoveButton
                    label={`${name} nach unten`}
                    isAtEnd={index === order.length - 1}
                    onMove={(button) => {
                      keepFocus(button);
                      move(harness, 1);
                    }}
                  >
                    <ChevronDownIcon aria-hidden />
                  </MoveButton>
                  <Switch
                    label={`${name} ${isOn ? 'abschalten' : 'einschalten'}`}
                    checked={isOn}
                    busy={actions.isBusy}
                    disabled={isOn && disabled.length >= order.length - 1}
                    onChange={(on) => toggle(harness, on)}
                    className="ml-2"
                  />
                </div>
              )}
            </div>
          );
        })}
      </SettingsList>
      {!isOwner && (
        <p className="mt-2 text-label text-text-3">Reihenfolge und Ein/Aus stellt der Besitzer ein.</p>
      )}
    </SettingsGroup>
  );
}

function HarnessWords({ harness, state }: { harness: Harness; state: HarnessOrderState }) {
  const status = useHarnessStatus()?.find(({ id }) => id === harness);
  const isOn = !state.disabled.includes(harness);
  const exhaustedUntil = state.exhausted[harness];
  const isMock = useIsMock();
  const ready = isMock ? 'nur zur Probe' : (status?.ready === false && status.hint) || 'bereit';
  const text =
    orderStateText(state, harness, ready) +
    (isOn && status?.login === 'api-key' ? ' · API-Key (kostet je Token)' : '');
  return (
    <div className="ui-row-field">
      <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
        <span className={cx('font-medium', !isOn && 'text-text-3')}>{HARNESSES[harness].name}</span>
        {state.first === harness && <ToneBadge tone="done">jetzt zuerst</ToneBadge>}
        {isOn && exhaustedUntil && <ToneBadge tone="waiting">im Limit</ToneBadge>}
      </p>
      <p title={text} className="text-label text-pretty text-text-3">
        {text}
      </p>
    </div>
  );
}

function orderStateText(
  { disabled, modelLimits, reasons }: HarnessOrderState,
  harness: Harness,
  ready: string,
): string {
  if (disabled.includes(harness)) return 'abgeschaltet';
  return reasons[harness] ?? modelLimits?.[harness] ?? ready;
}
