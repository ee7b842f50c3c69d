import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { splitMentions } from './split-mentions.ts';

export interface MentionHighlightProps {
  text: string;
  /** The names that can be mentioned in this chat. */
  names: readonly string[];
  target: RefObject<HTMLTextAreaElement | null>;
}

/** Highlights the mentions in a text field. A layer behind the field renders the same text at the same position. */
export function MentionHighlight({ text, names, target }: MentionHighlightProps) {
  const parts = useMemo(() => splitMentions(text, names), [text, names]);
  return parts.some(({ mention }) => mention) && <Layer parts={parts} target={target} />;
}

type LayerProps = { parts: ReturnType<typeof splitMentions> } & Pick<MentionHighlightProps, 'target'>;

function Layer({ parts, target }: LayerProps) {
  const layer = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const input = target.current;
    if (!input) return;
    const follow = () => {
      if (layer.current) lieUnder(input, layer.current);
    };
    follow();
    const observer = new ResizeObserver(follow);
    observer.observe(input);
    input.addEventListener('scroll', follow, { passive: true });
    return () => {
      observer.disconnect();
      input.removeEventListener('scroll', follow);
    };
  }, [target]);

  return (
    <div
      ref={layer}
      aria-hidden
      className="pointer-events-none absolute -z-1 overflow-hidden border-transparent wrap-break-word whitespace-pre-wrap text-transparent"
    >
      {parts.map(({ text, mention }, index) =>
        mention ? (
          <mark
            // biome-ignore lint/suspicious/noArrayIndexKey: a part is nothing but its place in the text
            key={index}
            className="rounded-small bg-accent-ground text-transparent shadow-[0_0_0_1px_var(--line-strong)]"
          >
            {text}
          </mark>
        ) : (
          text
        ),
      )}
      {/* A zero-width space gives a trailing line break its height. */}
      {'\u200b'}
    </div>
  );
}

/** The style properties that determine where a text field wraps its lines. */
const METRICS = [
  'fontFamily',
  'fontSize',
  'fontWeight',
  'lineHeight',
  'letterSpacing',
  'wordSpacing',
  'tabSize',
  'paddingTop',
  'paddingRight',
  'paddingBottom',
  'paddingLeft',
  'borderTopWidth',
  'borderRightWidth',
  'borderBottomWidth',
  'borderLeftWidth',
  'boxSizing',
] as const;

function lieUnder(input: HTMLTextAreaElement, layer: HTMLElement): void {
  const style = getComputedStyle(input);
  for (const metric of METRICS) layer.style[metric] = style[metric];
  const borders = Number.parseFloat(style.borderLeftWidth) + Number.parseFloat(style.borderRightWidth);
  layer.style.top = `${input.offsetTop}px`;
  layer.style.left = `${input.offsetLeft}px`;
  // Exclude the field's scroll bar from the width.
  layer.style.width = `${input.clientWidth + borders}px`;
  layer.style.height = `${input.offsetHeight}px`;
  layer.scrollTop = input.scrollTop;
}
