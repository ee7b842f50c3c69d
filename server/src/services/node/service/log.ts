import { cut, visible } from '@norv/shared/text';

const LINE_MAX = 1_000;

export type Log = (line: string) => void;

/** Makes log lines safe, because they contain text from the hub. The text cannot add lines or control the terminal. */
export function safeLog(sink: Log = (line) => console.log(`[knoten] ${line}`)): Log {
  return (line) => sink(visible(cut(line, LINE_MAX)));
}
