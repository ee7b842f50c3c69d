import { type Ref, type RefObject, useImperativeHandle } from 'react';

export interface TriggerStandInProps {
  /** The element that belongs to the layer, such as the button that opened it. */
  target: RefObject<HTMLElement | null>;
  ref?: Ref<HTMLElement | null>;
}

/**
 * Connects a layer whose code is loaded later to an element that is already on the page. Render it as the only child
 * of the layer's `Trigger` with `asChild`: the layer then measures and focuses `target`.
 */
export function TriggerStandIn({ target, ref }: TriggerStandInProps): null {
  useImperativeHandle<HTMLElement | null, HTMLElement | null>(ref, () => target.current, [target]);
  return null;
}
