import { plainMentions } from '@norv/shared/messages/mentions';
import type { Message } from '@norv/shared/records/message';

/**
 * Returns a message as text and, for an agent's answer, also as HTML, which mail and office programs paste with its
 * formatting. Both are taken from the rendered answer, which stands beside the given element: messengers and forms take
 * the text, and would show the signs of Markdown.
 */
export function messageCopy(
  { author, text }: Message,
  beside: Element | null,
): [text: string, html?: string] {
  const answer = author === 'agent' && beside?.parentElement?.querySelector<HTMLElement>('.ui-prose');
  if (!answer) return [plainMentions(text)];
  const copy = answer.cloneNode(true) as HTMLElement;
  // Links to colleagues and footnotes lead nowhere outside this page.
  for (const link of copy.querySelectorAll('a[href^="#"]')) link.replaceWith(...link.childNodes);
  // The lines of a table come from this page's style, which is not copied.
  for (const table of copy.querySelectorAll('table')) table.setAttribute('border', '1');
  const html = copy.innerHTML;
  return [shownText(copy), html];
}

/** Returns the text of a rendered answer with its list marks and the addresses of its links. Changes the element. */
function shownText(answer: HTMLElement): string {
  for (const list of answer.querySelectorAll<HTMLOListElement>('ol, ul:not(.contains-task-list)')) {
    for (const [index, item] of [...list.children].entries()) {
      (item.querySelector(':scope > p') ?? item).prepend(list.start >= 0 ? `${list.start + index}. ` : '- ');
    }
  }
  for (const link of answer.querySelectorAll('a')) {
    if (!link.href.includes(link.textContent)) link.append(` (${link.href})`);
  }
  // Browsers put line breaks between blocks only for what is on the page.
  document.body.append(answer);
  // biome-ignore lint/performance/useDomNodeTextContent: the text's own nodes have no line breaks between blocks
  const text = answer.innerText;
  answer.remove();
  return text;
}
