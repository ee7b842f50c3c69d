import { cut, visible } from '@norv/shared/text';

const LINE_MAX = 1_000;

export type Log = (line: string) => void;

/** Lines hold texts of the hub. None may take several lines or control the terminal that shows the log. */
export function safeLog(sink: Log = (line) => console.log(`[knoten] ${line}`)): Log {
  return (line) => sink(visible(cut(line, LINE_MAX)));
}
