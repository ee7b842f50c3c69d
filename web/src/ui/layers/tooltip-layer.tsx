import { Tooltip as Radix } from 'radix-ui';
import type { ReactNode, RefObject } from 'react';
import type { TooltipSide } from './tooltip.tsx';
import { TriggerStandIn } from './trigger-stand-in.tsx';

export interface TooltipLayerProps {
  /**
   * Must equal the `aria-describedby` that `Tooltip` sets on the trigger while open.
   */
  id: string;
  trigger: RefObject<HTMLElement | null>;
  side: TooltipSide;
  /** Called on Escape, on a click elsewhere and on scrolling. */
  onClose: () => void;
  /**
   * `Tooltip` cancels its pending hide here, so a pointer that arrives within `LEAVE_MS` keeps the
   * tooltip open.
   */
  onPointerEnter: () => void;
  onPointerLeave: () => void;
  children: ReactNode;
}

/** A visible tooltip. `Tooltip` decides when it appears. */
export function TooltipLayer({ id, trigger, side, onClose, children, ...pointer }: TooltipLayerProps) {
  // `pointer` holds every prop not destructured above, so a newly added prop would also reach
  // `Radix.Content`.
  return (
    <Radix.Provider disableHoverableContent>
      <Radix.Root open onOpenChange={(open) => open || onClose()}>
        <Radix.Trigger asChild>
          <TriggerStandIn target={trigger} />
        </Radix.Trigger>
        <Radix.Portal>
          <Radix.Content
            {...pointer}
            id={id}
            side={side}
            sideOffset={6}
            collisionPadding={8}
            className="ui-tooltip"
          >
            {children}
          </Radix.Content>
        </Radix.Portal>
      </Radix.Root>
    </Radix.Provider>
  );
}
