import { cut } from '@norv/shared/text';

/** The text with at most `max` characters; a longer one ends in "…". */
export function truncate(text: string, max: number): string {
  return text.length > max ? `${cut(text, max - 1)}…` : text;
}
