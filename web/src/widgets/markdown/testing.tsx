import { renderToStaticMarkup } from 'react-dom/server';
import { MarkdownView } from './markdown-view.tsx';

/** Returns the HTML that the chat shows for a text. */
export const chatHtml = (text: string): string => renderToStaticMarkup(<MarkdownView text={text} />);
