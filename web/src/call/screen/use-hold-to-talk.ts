import {
  type PointerEvent,
  type RefObject,
  type SyntheticEvent,
  useCallback,
  useEffect,
  useEffectEvent,
  useState,
} from 'react';
import type { CallClient } from '../pipeline/client.ts';

/** Elements that use the space bar themselves. The talk button has `data-talk` and is excluded. */
const OWN_SPACE =
  'input, textarea, select, [contenteditable], summary, a[href], button:not([data-talk]), [role="button"]:not([data-talk])';

export interface HoldToTalk {
  isPressed: boolean;
  /** Event handlers for the talk button. */
  handlers: {
    onPointerDown: (event: PointerEvent) => void;
    onPointerUp: () => void;
    onPointerLeave: () => void;
    onPointerCancel: () => void;
    onContextMenu: (event: SyntheticEvent) => void;
  };
}

/**
 * Lets the person talk while they hold the space bar or the talk button, as long as `isOn` is set. `screen` is the
 * call's element; keys pressed in dialogs above it are ignored. Losing the window focus also ends talking, because
 * the window would miss the release of the key.
 */
export function useHoldToTalk(
  client: CallClient | null,
  isOn: boolean,
  screen: RefObject<HTMLElement | null>,
): HoldToTalk {
  const [isPressed, setIsPressed] = useState(false);

  const press = useCallback(() => {
    setIsPressed(true);
    client?.pressToTalk();
  }, [client]);
  const release = useCallback(() => {
    setIsPressed(false);
    client?.releaseToTalk();
  }, [client]);

  const pressKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.code !== 'Space' || event.ctrlKey || event.metaKey || event.altKey) return;
    if (!isPressed && !isForCall(event.target, screen.current)) return;
    event.preventDefault();
    if (!event.repeat) press();
  });
  const releaseKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.code !== 'Space' || !isPressed) return;
    event.preventDefault();
    release();
  });

  useEffect(() => {
    if (!isOn) return;
    const onKeyDown = (event: KeyboardEvent) => pressKey(event);
    const onKeyUp = (event: KeyboardEvent) => releaseKey(event);
    const onVisibilityChange = () => {
      if (document.hidden) release();
    };
    window.addEventListener('keydown', onKeyDown);
    window.addEventListener('keyup', onKeyUp);
    window.addEventListener('blur', release);
    document.addEventListener('visibilitychange', onVisibilityChange);
    return () => {
      window.removeEventListener('keydown', onKeyDown);
      window.removeEventListener('keyup', onKeyUp);
      window.removeEventListener('blur', release);
      document.removeEventListener('visibilitychange', onVisibilityChange);
      release();
    };
  }, [isOn, release]);

  return {
    isPressed,
    handlers: {
      onPointerDown(event) {
        if (event.button === 0) press();
      },
      onPointerUp: release,
      onPointerLeave: release,
      onPointerCancel: release,
      // On touch screens a long press would open the context menu.
      onContextMenu: (event) => event.preventDefault(),
    },
  };
}

function isForCall(target: EventTarget | null, screen: HTMLElement | null): boolean {
  if (target === document.body) return true;
  return target instanceof Element && screen?.contains(target) === true && !target.closest(OWN_SPACE);
}
