/*
 * Lets a person change an agent's figure and colour from a popover behind its avatar. Clicking a
 * picture or rolling the dice ends in the same save function, which sends figure and colour as a
 * pair. The chosen look isn't stored in the component: it is derived from the agent on each
 * render, so a new choice shows up once the agent itself has changed. Both choices use the generic
 * PictureChoice, which handles focus and selection and knows nothing about agents.
 */
import {
  MASCOT_PALETTE,
  MASCOTS,
  type MascotId,
  mascotLook,
  type PaletteHex,
  randomMascot,
} from '@norv/shared/mascots/mascots';
import type { Agent } from '@norv/shared/records/agent';
import { ofAgent } from '@norv/shared/text';
import type { KeyboardEvent, ReactNode } from 'react';
import { api } from '../../client/api/index.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { AgentFigure } from '../../figures/agent-figure.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { DicesIcon } from '../../ui/icons.ts';
import { Popover } from '../../ui/layers/popover.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';
import { otherAgentLooks } from '../profile.ts';
import { useSettingLock } from '../use-setting-lock.ts';

/** The agent's figure. A click opens the choice of figure and colour, which is saved immediately. */
export function LookPicker({ agent }: { agent: Agent }) {
  const actions = useActions();
  // Null allows changes. Otherwise the trigger is disabled and the lock text becomes its tooltip.
  const lock = useSettingLock(agent, 'mascot');
  const look = mascotLook(agent);
  // Always sends both values. A click on a figure passes the current colour along, and a click on
  // a colour the current figure, so the half that wasn't chosen keeps the look on display. Both
  // choices and the dice share the action "look" and are blocked together while it runs.
  const save = (mascot: MascotId, color: PaletteHex) =>
    void actions.run('look', () => api.updateAgent(agent.id, { mascot, color }));

  function roll(): void {
    // The draw takes into account the looks of the other agents and the agent's current one.
    const { mascot, color } = randomMascot(otherAgentLooks(agent.id), Math.random, look);
    save(mascot, color);
  }

  return (
    <Popover
      label="Aussehen"
      align="start"
      className="w-80 max-w-[calc(100vw-1rem)]"
      trigger={
        <button
          type="button"
          disabled={lock !== null}
          title={lock ?? 'Aussehen ändern'}
          aria-label={`Aussehen ${ofAgent(agent.name)} ändern`}
          className="flex-none rounded-full transition-transform hover:scale-105"
        >
          <AgentAvatar agent={agent} size="xl" />
        </button>
      }
    >
      <div className="grid gap-3">
        <div className="flex items-center justify-between">
          <h2 className="text-head font-semibold">Aussehen</h2>
          <Button size="sm" variant="ghost" disabled={actions.isBusy} onClick={roll}>
            <DicesIcon aria-hidden />
            Würfeln
          </Button>
        </div>
        <PictureChoice
          label="Figur"
          value={look.id}
          onChange={(id) => save(id, look.color)}
          isDisabled={actions.isBusy}
          className="grid grid-cols-7 gap-1"
          options={MASCOTS.map(({ id, name }) => ({
            value: id,
            name,
            picture: <AgentFigure mascot={id} color={look.color} disc={false} />,
          }))}
        />
        <PictureChoice
          label="Farbe"
          value={look.color}
          onChange={(color) => save(look.id, color)}
          isDisabled={actions.isBusy}
          className="grid grid-cols-6 justify-items-center gap-1"
          options={MASCOT_PALETTE.map(({ hex, name }) => ({
            value: hex,
            name,
            picture: (
              <span
                className={cx(
                  'size-6 rounded-full outline-offset-2 outline-strong',
                  hex === look.color && 'outline-2',
                )}
                style={{ background: hex }}
              />
            ),
          }))}
        />
      </div>
    </Popover>
  );
}

/**
 * Value ties the options, the selection and onChange to one type, so the figure choice can only
 * report a MascotId and the colour choice only a PaletteHex.
 */
interface PictureChoiceProps<Value extends string> {
  label: string;
  /**
   * Must be the value of one of the options: only the selected button can be reached with Tab.
   */
  value: Value;
  onChange: (value: Value) => void;
  options: readonly { value: Value; name: string; picture: ReactNode }[];
  /**
   * Blocks choosing but not moving the focus.
   */
  isDisabled: boolean;
  className: string;
}

/**
 * Up and down go one picture back or forward, just like left and right, and don't jump a whole row
 * of the grid.
 */
const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/**
 * A choice between pictures. Arrow keys only move the focus, because choosing saves immediately. During a request the
 * buttons are not `disabled`, because the popover would lose the focus and close.
 */
function PictureChoice<Value extends string>(props: PictureChoiceProps<Value>) {
  const { label, value, onChange, options, isDisabled, className } = props;

  function move(event: KeyboardEvent<HTMLElement>): void {
    const step = STEPS[event.key];
    // Keys without a step, such as Tab and the space bar, keep their normal effect. The space bar
    // has to, since it triggers the click that chooses.
    if (!step) return;
    // Keeps the arrow keys from scrolling as well.
    event.preventDefault();
    const buttons = [...event.currentTarget.querySelectorAll('button')];
    const place = buttons.findIndex((button) => button.matches(':focus'));
    // Wraps around at both ends. With 12 buttons, right from the last gives (11 + 1 + 12) % 12 =
    // 0, and left from the first gives (0 - 1 + 12) % 12 = 11. Without the added length, the
    // latter would be -1, because % keeps the sign in JavaScript.
    buttons[(place + step + buttons.length) % buttons.length]?.focus();
  }

  // Only the selected button has tabIndex 0, so Tab enters the group once and the arrows do the
  // rest. As aria-disabled doesn't stop clicks, onClick checks isDisabled itself; it also ignores
  // the picture that is already selected, which saves a pointless request.
  return (
    <div role="radiogroup" aria-label={label} onKeyDown={move} className={className}>
      {options.map((option) => (
        // biome-ignore lint/a11y/useSemanticElements: a radio button that is chosen by a click or the space bar alone
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          aria-disabled={isDisabled}
          aria-label={option.name}
          title={option.name}
          tabIndex={option.value === value ? 0 : -1}
          onClick={() => !isDisabled && option.value !== value && onChange(option.value)}
          className="grid place-items-center rounded-control p-1 hover:bg-quiet aria-checked:bg-pressed aria-disabled:opacity-60"
        >
          {option.picture}
        </button>
      ))}
    </div>
  );
}
