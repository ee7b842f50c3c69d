import { useEffect, useRef } from 'react';
import { limited } from '../../client/limited.ts';
import { cx } from '../../ui/cx.ts';

const inTurn = limited(2);

/** A picture of a message. It loads when it comes near the visible area, and not together with many others. */
export function Picture({ url, className }: { url: string; className: string }) {
  const ref = useRef<HTMLImageElement>(null);
  useEffect(() => {
    const image = ref.current;
    if (!image) return;
    let isWanted = false;
    const load = () =>
      new Promise<unknown>((end) => {
        // Pictures that were scrolled past while they waited don't hold up those that are shown.
        if (!isWanted) return end(null);
        isWanted = false;
        observer.disconnect();
        image.onload = image.onerror = end;
        image.src = url;
      });
    const observer = new IntersectionObserver(
      (changes) => {
        isWanted = changes.at(-1)?.isIntersecting ?? false;
        if (isWanted) void inTurn(load);
      },
      { rootMargin: '500px', scrollMargin: '500px' },
    );
    observer.observe(image);
    return () => {
      isWanted = false;
      observer.disconnect();
      // Ends the transfer, so that the pictures of the next chat don't wait for it.
      image.removeAttribute('src');
      image.onerror?.('');
    };
  }, [url]);
  // Browsers draw a frame around a picture without an address.
  return <img ref={ref} alt="" draggable={false} className={cx(className, '[&:not([src])]:invisible')} />;
}
