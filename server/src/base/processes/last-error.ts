const NOISE =
  /^\s*(at |File "|\^+\s*$|[\]{}),]*$|throw |code: |requireStack: |Traceback |Node\.js v\d|node:internal)|complete log of this run/;
const REASON =
  /error|exception|panic|fatal|cannot|can't|not found|no such|no module|missing|required|invalid|denied|failed/i;
const LINES = 3;

/**
 * Returns up to three lines of a program's error output that say why it has ended. Most programs print a stack trace or
 * other details after the reason.
 */
export function lastError(output: string): string {
  const lines = output.split('\n').filter((line) => !NOISE.test(line));
  const last = lines.findLastIndex((line) => REASON.test(line));
  if (last < 0) return lines.slice(-LINES).join(' ');
  // Several lines in a row can belong to one reason, which the first of them names.
  const start = lines.findLastIndex((line, index) => index < last && !REASON.test(line)) + 1;
  return lines.slice(start, start + LINES).join(' ');
}
