/*
 * Draws the row of buttons at the bottom of the call, and provides the round button that the
 * call's header uses too. No state is kept here: mute, mode and hanging up come from the call, the
 * pressed state from the hold-to-talk hook, and the subtitles flag from the parent. A click calls
 * back to its owner, and the new state returns through the props. The talk button exists only in
 * hold mode.
 */
import type { ReactNode } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { CaptionsIcon, CaptionsOffIcon, MicIcon, MicOffIcon, PhoneOffIcon } from '../../ui/icons.ts';
import type { Call } from './use-call.ts';
import type { HoldToTalk } from './use-hold-to-talk.ts';

export interface CallControlButtonProps {
  /** The accessible name, which says what a click does. */
  label: string;
  /** Highlights the button, for states that the person should notice. */
  isActive?: boolean;
  isSmall?: boolean;
  /**
   * Becomes `aria-expanded`. Leave it undefined for a button that opens nothing, because React
   * then omits the attribute, while false would announce something collapsed.
   */
  isExpanded?: boolean;
  onClick: () => void;
  /** The icon. */
  children: ReactNode;
}

/** A round button of the call screen. */
export function CallControlButton({ label, isActive, isSmall, isExpanded, ...rest }: CallControlButtonProps) {
  // `rest` carries the click handler and the icon. The active colours are repeated for hover, so
  // that an active button doesn't look inactive under the pointer.
  return (
    <IconButton
      {...rest}
      label={label}
      side={isSmall ? 'bottom' : 'top'}
      aria-expanded={isExpanded}
      className={cx(
        'rounded-full',
        isSmall ? 'size-10' : 'size-14 [&>.lucide]:size-5.5',
        isActive
          ? 'bg-(--call-on-bg) text-(--call-on-ink) hover:bg-(--call-on-bg) hover:text-(--call-on-ink)'
          : 'bg-(--call-btn) text-(--call-ink) hover:bg-(--call-btn-hover) hover:text-(--call-ink)',
      )}
    />
  );
}

export interface CallControlsProps {
  call: Call;
  hold: HoldToTalk;
  /**
   * The icon shows this state, but the label names what a click does: while subtitles are on, it
   * reads "Untertitel aus".
   */
  hasSubtitles: boolean;
  onToggleSubtitles: () => void;
}

export function CallControls({ call, hold, hasSubtitles, onToggleSubtitles }: CallControlsProps) {
  return (
    <div className="flex flex-wrap items-center justify-center gap-3 short:flex-nowrap">
      <CallControlButton
        label={call.isMuted ? 'Mikro an' : 'Mikro stumm'}
        isActive={call.isMuted}
        onClick={call.toggleMuted}
      >
        {call.isMuted ? <MicOffIcon aria-hidden /> : <MicIcon aria-hidden />}
      </CallControlButton>
      {call.mode === 'hold' && <TalkButton hold={hold} />}
      <CallControlButton
        label={hasSubtitles ? 'Untertitel aus' : 'Untertitel an'}
        onClick={onToggleSubtitles}
      >
        {hasSubtitles ? <CaptionsIcon aria-hidden /> : <CaptionsOffIcon aria-hidden />}
      </CallControlButton>
      <IconButton
        label="Auflegen"
        variant="danger"
        onClick={call.hangUp}
        className="size-14 rounded-full [&>.lucide]:size-5.5"
      >
        <PhoneOffIcon aria-hidden />
      </IconButton>
    </div>
  );
}

/**
 * Has no click handler of its own; pressing and releasing are handled by `handlers`. `touch-none`
 * keeps the browser from taking a held finger for a scroll, which would cancel the press, and the
 * selection and callout classes suppress what a long press would otherwise bring up.
 */
function TalkButton({ hold: { isPressed, handlers } }: { hold: HoldToTalk }) {
  return (
    <button
      type="button"
      data-talk=""
      aria-label="Halten zum Sprechen"
      aria-pressed={isPressed}
      {...handlers}
      className={cx(
        'h-14 min-w-32 touch-none rounded-full px-5 text-head font-medium transition-colors select-none [-webkit-touch-callout:none]',
        isPressed ? 'bg-(--call-on-bg) text-(--call-on-ink)' : 'bg-(--call-btn) text-(--call-ink)',
      )}
    >
      {isPressed ? (
        'Sprich …'
      ) : (
        <>
          Halten<span className="pointer-coarse:hidden"> (Leertaste)</span>
        </>
      )}
    </button>
  );
}
