import {
  type FocusEvent,
  type PointerEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
} from 'react';
import { IconButton } from '../../../ui/controls/button.tsx';
import { cx } from '../../../ui/cx.ts';
import { Maximize2Icon, MinusIcon, PlusIcon } from '../../../ui/icons.ts';
import { type Point, type Size, type View, type ZoomLimits, zoomView } from './view.ts';

/** Maximum movement of the pointer during a click. */
const DRAG_THRESHOLD_PX = 4;
const ZOOM_STEP = 1.25;
/** Margin around an element that was moved into view because it has the keyboard focus. */
const FOCUS_MARGIN_PX = 24;

/**
 * The reason for fitting the content: automatically after a change of size (`size`), or on request of the person
 * (`wish`).
 */
export type FitReason = 'size' | 'wish';

export interface StageHandle {
  /** Fits the content automatically, unless the person has moved it. */
  refit(): void;
  /** Converts window coordinates to the content's coordinates. */
  toContent(point: { clientX: number; clientY: number }): Point;
}

export interface PanZoomStageProps {
  /** The accessible name of the stage. */
  label: string;
  limits: ZoomLimits;
  /** Returns the view that shows the content, or null while there is none. */
  fit: (stage: Size, reason: FitReason) => View | null;
  hint?: string;
  ref?: Ref<StageHandle>;
  /** Elements above the content that don't move with it, such as a legend. */
  overlays?: ReactNode;
  className?: string;
  children: ReactNode;
}

/**
 * An area whose content can be moved by dragging, and zoomed with the wheel, buttons or two fingers. Moving only sets
 * a style, without rendering through React. A child element that handles dragging itself must stop the propagation of
 * `pointerdown`.
 */
export function PanZoomStage(props: PanZoomStageProps) {
  const { label, limits, fit, hint, ref, overlays, className, children } = props;
  const stage = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const view = useRef<View>({ x: 0, y: 0, k: 1 });
  const isMoved = useRef(false);
  const gesture = useGesture();

  function show(next: View, byPerson = true): void {
    view.current = next;
    if (byPerson) isMoved.current = true;
    const { x, y, k } = next;
    if (content.current) content.current.style.transform = `translate(${x}px, ${y}px) scale(${k})`;
  }

  function fitBecause(reason: FitReason): void {
    if (!stage.current || (reason === 'size' && isMoved.current)) return;
    const { clientWidth: width, clientHeight: height } = stage.current;
    const next = width > 0 && height > 0 ? fit({ width, height }, reason) : null;
    if (next) show(next, reason === 'wish');
  }

  function toStage({ clientX, clientY }: { clientX: number; clientY: number }): Point {
    const box = stage.current?.getBoundingClientRect();
    return { x: clientX - (box?.left ?? 0), y: clientY - (box?.top ?? 0) };
  }

  function zoomByButton(factor: number): void {
    const { clientWidth = 0, clientHeight = 0 } = stage.current ?? {};
    show(zoomView(view.current, factor, { x: clientWidth / 2, y: clientHeight / 2 }, limits));
  }

  const refit = useEffectEvent(() => fitBecause('size'));
  const zoomByWheel = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    const { deltaX, deltaY, ctrlKey } = event;
    const now = view.current;
    if (!ctrlKey && Math.abs(deltaX) > Math.abs(deltaY)) {
      show({ ...now, x: now.x - deltaX });
      return;
    }
    // Browsers report pinching on a trackpad as wheel events with Ctrl, in much smaller steps.
    const factor = Math.exp(-deltaY * (ctrlKey ? 0.01 : 0.0015));
    show(zoomView(now, factor, toStage(event), limits));
  });

  useEffect(() => {
    const element = stage.current;
    if (!element || !content.current) return;
    const observer = new ResizeObserver(() => refit());
    observer.observe(element);
    observer.observe(content.current);
    // React's wheel listeners are passive and can't prevent the page from scrolling.
    const onWheel = (event: WheelEvent) => zoomByWheel(event);
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => {
      observer.disconnect();
      element.removeEventListener('wheel', onWheel);
    };
  }, []);

  useImperativeHandle(ref, () => ({
    refit: () => fitBecause('size'),
    toContent(point) {
      const { x, y } = toStage(point);
      const now = view.current;
      return { x: (x - now.x) / now.k, y: (y - now.y) / now.k };
    },
  }));

  function move(event: PointerEvent<HTMLElement>): void {
    const change = gesture.move(event.pointerId, toStage(event));
    if (!change) return;
    if (change.isFirst) event.currentTarget.setPointerCapture(event.pointerId);
    const { x, y, k } = view.current;
    show(zoomView({ x: x + change.x, y: y + change.y, k }, change.factor, change.around, limits));
  }

  /** Moves a focused element into view when the keyboard has reached one outside the visible area. */
  function reveal({ target }: FocusEvent<HTMLElement>): void {
    if (!stage.current || !content.current?.contains(target) || !target.matches(':focus-visible')) return;
    const outer = stage.current.getBoundingClientRect();
    const inner = target.getBoundingClientRect();
    const x = shiftInto(inner.left, inner.right, outer.left, outer.right);
    const y = shiftInto(inner.top, inner.bottom, outer.top, outer.bottom);
    if (x || y) show({ ...view.current, x: view.current.x + x, y: view.current.y + y });
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form
    <div
      role="group"
      aria-label={label}
      ref={stage}
      className={cx(
        'relative min-h-0 flex-1 cursor-grab touch-none overflow-clip select-none active:cursor-grabbing',
        className,
      )}
      onPointerDown={(event) => {
        // React also delivers events from menus that were opened from here.
        const isInside = event.target instanceof Element && event.currentTarget.contains(event.target);
        if (event.button === 0 && isInside && !isControl(event.target as Element)) {
          gesture.begin(event.pointerId, toStage(event));
        }
      }}
      onPointerMove={move}
      onPointerUp={(event) => gesture.end(event.pointerId)}
      onPointerCancel={(event) => gesture.end(event.pointerId)}
      onClickCapture={(event) => {
        // The click event after a drag must not reach the element below the pointer.
        if (!gesture.takeClick()) return;
        event.preventDefault();
        event.stopPropagation();
      }}
      onFocus={reveal}
    >
      <div ref={content} className="absolute top-0 left-0 w-max origin-top-left">
        {children}
      </div>
      {overlays}
      <div className="pointer-events-none absolute inset-x-3 bottom-3 flex items-end justify-between gap-3">
        <p className="rounded-control bg-ground/80 px-2 py-1 text-label text-pretty text-text-3 pointer-coarse:invisible">
          {hint}
        </p>
        <div
          className="pointer-events-auto flex flex-none rounded-control border border-line bg-raised"
          onPointerDown={(event) => event.stopPropagation()}
        >
          <IconButton label="Näher" onClick={() => zoomByButton(ZOOM_STEP)}>
            <PlusIcon aria-hidden />
          </IconButton>
          <IconButton label="Weiter weg" onClick={() => zoomByButton(1 / ZOOM_STEP)}>
            <MinusIcon aria-hidden />
          </IconButton>
          <IconButton label="Alles einpassen" onClick={() => fitBecause('wish')}>
            <Maximize2Icon aria-hidden />
          </IconButton>
        </div>
      </div>
    </div>
  );
}

interface GestureChange extends Point {
  factor: number;
  around: Point;
  /** This is the first movement of the drag. */
  isFirst: boolean;
}

/** Tracks the pressed pointers: one moves the content, and two also zoom it. */
function useGesture() {
  const state = useRef({
    points: new Map<number, Point>(),
    start: { x: 0, y: 0 },
    isDrag: false,
    wasDrag: false,
  });
  return {
    begin(id: number, point: Point): void {
      const { current } = state;
      if (current.points.size === 0) Object.assign(current, { start: point, isDrag: false, wasDrag: false });
      current.points.set(id, point);
    },
    move(id: number, point: Point): GestureChange | null {
      const { current } = state;
      const before = current.points.get(id);
      if (!before) return null;
      const isFirst = !current.isDrag;
      if (isFirst && distance(point, current.start) < DRAG_THRESHOLD_PX) return null;
      current.isDrag = true;
      current.points.set(id, point);
      const other = [...current.points].find(([otherId]) => otherId !== id)?.[1];
      if (!other) return { x: point.x - before.x, y: point.y - before.y, factor: 1, around: point, isFirst };
      const factor = distance(point, other) / Math.max(1, distance(before, other));
      return { x: 0, y: 0, factor, around: other, isFirst };
    },
    end(id: number): void {
      const { current } = state;
      if (!current.points.delete(id) || current.points.size > 0) return;
      current.wasDrag = current.isDrag;
      current.isDrag = false;
    },
    /** Returns whether the current click event only ends a drag, and resets that state. */
    takeClick(): boolean {
      const { wasDrag } = state.current;
      state.current.wasDrag = false;
      return wasDrag;
    },
  };
}

function distance(one: Point, other: Point): number {
  return Math.hypot(one.x - other.x, one.y - other.y);
}

function shiftInto(start: number, end: number, from: number, to: number): number {
  if (start < from) return from - start + FOCUS_MARGIN_PX;
  return end > to ? to - end - FOCUS_MARGIN_PX : 0;
}

/** Whether the element opens a menu or accepts text. Pressing it doesn't start a drag. */
function isControl(target: Element): boolean {
  return target.closest('[aria-haspopup], input, textarea') !== null;
}
