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
    const load = () =>
      new Promise<unknown>((end) => {
        image.onload = image.onerror = end;
        if (image.isConnected) image.src = url;
        else end(null);
      });
    const observer = new IntersectionObserver(
      (changes) => {
        if (!changes.some(({ isIntersecting }) => isIntersecting)) return;
        observer.disconnect();
        void inTurn(load);
      },
      { rootMargin: '1000px' },
    );
    observer.observe(image);
    return () => {
      observer.disconnect();
      // Ends the transfer, so that the pictures of the next chat don't wait for it.
      image.removeAttribute('src');
      image.onerror?.('');
    };
  }, [url]);
  // Browsers draw a frame around a picture without an address.
  return <img ref={ref} alt="" draggable={false} className={cx(className, '[&:not([src])]:invisible')} />;
}
