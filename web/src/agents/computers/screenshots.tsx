import type { Screen } from '@norv/shared/records/task';
import { type ReactNode, type UIEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { type ScreensTarget, screensKey } from '../../client/events/on-demand-state.ts';
import { formatClock } from '../../client/format.ts';
import { loadScreens } from '../../client/loading/loaders.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { cx } from '../../ui/cx.ts';
import { ScreenshotViewer } from './screenshot-viewer.tsx';

export interface ScreenshotStripProps {
  agentId: string;
  /** Shows only the screenshots of this task. */
  taskId?: string | undefined;
  /** Omits the dark background, for use among other content. */
  light?: boolean;
  /** Shown above the pictures, and only if there are any. */
  title?: ReactNode;
}

/** Screenshots of an agent or a task, oldest first. A click opens them large. Renders nothing without any. */
export function ScreenshotStrip({ agentId, taskId, ...look }: ScreenshotStripProps) {
  const target = taskId ? { taskId } : { agentId };
  return <Strip key={screensKey(target)} target={target} {...look} />;
}

interface StripProps extends Pick<ScreenshotStripProps, 'light' | 'title'> {
  target: ScreensTarget;
}

function Strip({ target, light = false, title }: StripProps) {
  const key = screensKey(target);
  const screens = useAppStore((state) => state.screens[key] ?? (emptyList as readonly Screen[]));
  const [chosen, setChosen] = useState<Screen | null>(null);
  const strip = useFollowNewest(screens);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the target
  useEffect(() => {
    // After an error the strip is simply not shown.
    loadScreens(target).catch(() => {});
  }, [key]);

  if (screens.length === 0) return null;
  // The store removes the oldest screenshots. Keep the open one until the person moves on.
  const kept = chosen && !screens.some(({ id }) => id === chosen.id) ? [chosen, ...screens] : screens;
  return (
    <section
      aria-label="Screenshots"
      className={cx('min-w-0', !light && 'border-t border-[white]/10 bg-[rgb(24_24_23)] text-[white]')}
    >
      {title}
      <div
        {...strip}
        data-scrolls-sideways=""
        className={cx(
          'relative flex gap-2 overflow-x-auto overscroll-x-contain',
          light ? 'py-1' : 'px-4 py-3',
        )}
      >
        {screens.map((screen) => (
          <Thumbnail key={screen.id} screen={screen} light={light} onOpen={setChosen} />
        ))}
      </div>
      {chosen && (
        <ScreenshotViewer
          screens={kept}
          i={kept.findIndex(({ id }) => id === chosen.id)}
          setI={(index) => setChosen(index === null ? null : (kept[index] ?? null))}
        />
      )}
    </section>
  );
}

interface ThumbnailProps {
  screen: Screen;
  light: boolean;
  onOpen: (screen: Screen) => void;
}

function Thumbnail({ screen, light, onOpen }: ThumbnailProps) {
  const time = formatClock(screen.time);
  const label = `${time} · ${screen.title}`;
  return (
    <button
      type="button"
      data-screen={screen.id}
      title={label}
      aria-label={label}
      onClick={() => onOpen(screen)}
      className="group grid w-32 flex-none gap-1 rounded-small outline-none"
    >
      <span
        className={cx(
          'block aspect-[16/10] overflow-hidden rounded-small border group-focus-visible:outline-2 group-focus-visible:outline-focus',
          light
            ? 'border-line bg-quiet group-hover:border-line-strong'
            : 'border-[white]/15 bg-[white]/5 group-hover:border-[white]/40',
        )}
      >
        <img
          src={api.screenUrl(screen.id)}
          alt=""
          loading="lazy"
          decoding="async"
          draggable={false}
          className="size-full object-cover object-top-left"
        />
      </span>
      <span className={cx('text-label tabular-nums', light ? 'text-text-3' : 'text-[white]/70')}>{time}</span>
    </button>
  );
}

/** Distance in pixels from the end of the strip within which it still follows new screenshots. */
const END_TOLERANCE = 24;

/**
 * Returns the props of a strip that scrolls to each new screenshot. If the person has scrolled back, the visible
 * pictures keep their position, also when the oldest screenshot is removed. Only the strip scrolls, never the page.
 */
function useFollowNewest(screens: readonly Screen[]) {
  const strip = useRef<HTMLDivElement>(null);
  const place = useRef<{ id: string; left: number } | null>(null);
  const newest = screens.at(-1)?.id;
  const oldest = screens[0]?.id;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a change at either end moves the pictures
  useLayoutEffect(() => {
    const element = strip.current;
    if (!element) return;
    const seen =
      place.current && thumbnails(element).find(({ dataset }) => dataset.screen === place.current?.id);
    element.scrollLeft = seen && place.current ? seen.offsetLeft - place.current.left : element.scrollWidth;
  }, [newest, oldest]);

  function onScroll({ currentTarget }: UIEvent<HTMLElement>): void {
    const { scrollLeft, clientWidth, scrollWidth } = currentTarget;
    const atEnd = scrollLeft + clientWidth >= scrollWidth - END_TOLERANCE;
    const first = atEnd
      ? undefined
      : thumbnails(currentTarget).find(({ offsetLeft }) => offsetLeft >= scrollLeft);
    place.current = first?.dataset.screen
      ? { id: first.dataset.screen, left: first.offsetLeft - scrollLeft }
      : null;
  }

  return { ref: strip, onScroll };
}

function thumbnails(strip: HTMLElement): HTMLElement[] {
  return [...strip.querySelectorAll<HTMLElement>('[data-screen]')];
}
