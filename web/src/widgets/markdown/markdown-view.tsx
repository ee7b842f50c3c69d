import { type ComponentProps, type MouseEvent, memo, type ReactNode, useId, useState } from 'react';
import { cx } from '../../ui/cx.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { scrollBehavior } from '../../ui/theme/motion.ts';
import { hasHugeWord, PLAIN_WRAPPING } from '../huge-word.ts';
import { handleInAppLink, isSafeLink } from '../links.ts';
import { blockGroups, growText, startText, withDefinitions } from './growing-text.ts';
import { parseMarkdown } from './parse.ts';
import { toReact, type Views } from './to-react.ts';

export interface MarkdownViewProps {
  text: string;
  className?: string;
  /** Shows a caret after the last word, for an answer that is still being streamed. */
  caret?: boolean;
}

/** Renders Markdown, also while it is being streamed. HTML in the text is shown as text and never interpreted. */
export const MarkdownView = memo(function MarkdownView({ text, className, caret }: MarkdownViewProps) {
  const [known, setKnown] = useState(() => startText(text));
  const now = growText(known, text);
  if (now !== known) setKnown(now);

  const id = useId();
  const groups = blockGroups(now);
  return (
    <div
      className={cx('ui-prose', hasHugeWord(text) && PLAIN_WRAPPING, className)}
      data-caret={caret || undefined}
    >
      {groups.map((blocks, index) => (
        <Group
          // biome-ignore lint/suspicious/noArrayIndexKey: a group never changes its place
          key={index}
          blocks={blocks}
          definitions={now.definitions}
          id={id}
          more={index < groups.length - 1}
          growing={caret === true && index === groups.length - 1}
        />
      ))}
    </div>
  );
});

interface GroupProps {
  blocks: readonly string[];
  definitions: string;
  id: string;
  more: boolean;
  growing: boolean;
}

const Group = memo(function Group({ blocks, definitions, id, more, growing }: GroupProps) {
  return blocks.map((block, index) => (
    <Block
      // biome-ignore lint/suspicious/noArrayIndexKey: a block never changes its place
      key={index}
      source={withDefinitions(block, definitions)}
      id={id}
      more={more || index < blocks.length - 1}
      growing={growing && index === blocks.length - 1}
    />
  ));
});

interface BlockProps {
  source: string;
  id: string;
  /** Whether another block follows. */
  more: boolean;
  growing: boolean;
}

const Block = memo(function Block({ source, id, more, growing }: BlockProps) {
  return (
    <>
      {renderBlock(source, id, growing)}
      {more && '\n'}
    </>
  );
});

function renderBlock(source: string, id: string, growing: boolean): ReactNode {
  try {
    return toReact(parseMarkdown(source, growing), VIEWS, {
      // The prefix keeps ids unique, because two messages on one page may both have a first footnote.
      clobberPrefix: `${id}-`,
      footnoteLabel: 'Fußnoten',
      footnoteBackLabel: 'Zurück zum Text',
    });
  } catch {
    return <p className="ui-prose-plain">{source}</p>;
  }
}

const VIEWS: Views = { a: Link, img: Picture, input: TaskMark, pre: CodeBlock, table: Table };

function Link({ href, children, id }: ComponentProps<'a'>) {
  // This address is a mention of a person, who has no page.
  if (href === '#/owner') return <span className="ui-mention">{children}</span>;
  if (!isSafeLink(href)) return children;
  if (href.startsWith('#') && !href.startsWith('#/')) {
    return (
      <a href={href} id={id} onClick={(event) => scrollToNote(event, href)}>
        {children}
      </a>
    );
  }
  return (
    <a
      href={href}
      target="_blank"
      rel="noreferrer"
      className={href.startsWith('#/agents') ? 'ui-mention' : undefined}
      onClick={(event) => handleInAppLink(event, href)}
    >
      {children}
    </a>
  );
}

/** Scrolls between a footnote and its reference by script, because the hash of the address contains the route. */
function scrollToNote(event: MouseEvent, href: string): void {
  event.preventDefault();
  const target = document.getElementById(decodeURIComponent(href.slice(1)));
  target?.scrollIntoView({ block: 'center', behavior: scrollBehavior() });
}

/**
 * Shows pictures of this daemon. Pictures of other servers become links: loading them automatically would send their
 * address to a stranger, and an agent's text could have put secrets into it.
 */
function Picture({ src, alt, title }: ComponentProps<'img'>) {
  const address = typeof src === 'string' ? src : '';
  if (/^data:image\/(png|jpeg|gif|webp);/i.test(address) || isOwnPicture(address)) {
    // The picture isn't loaded lazily, so that its height is known before it is scrolled into view.
    return <img src={address} alt={alt ?? ''} title={title} />;
  }
  return <Link href={address}>{alt || address}</Link>;
}

function isOwnPicture(address: string): boolean {
  return URL.canParse(address, location.href) && new URL(address, location.href).origin === location.origin;
}

/** The mark of a task is text, as in Word files, because mail programs remove a checkbox that is pasted. */
function TaskMark({ checked }: ComponentProps<'input'>) {
  return (
    <span role="img" aria-label={checked ? 'Erledigt' : 'Offen'}>
      {checked ? '☑' : '☐'}
    </span>
  );
}

function CodeBlock({ children }: { children?: ReactNode }) {
  return <pre ref={focusableWhileScrolling}>{children}</pre>;
}

/** Lets a wide table scroll instead of widening the page. */
function Table({ children }: { children?: ReactNode }) {
  return (
    <div ref={focusableWhileScrolling} className="ui-prose-table">
      <table>{children}</table>
    </div>
  );
}
