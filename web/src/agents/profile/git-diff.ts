import type { DiffLineKind } from '../../widgets/diff.tsx';

export interface GitDiffLine {
  kind: DiffLineKind;
  text: string;
}

const KINDS: Record<string, DiffLineKind> = { '+': 'plus', '-': 'minus' };

/**
 * Parses a git diff of one or more files into lines, with the name of each file above its changes. Returns an empty
 * list when no text has changed, for example when a file was only moved.
 */
export function gitDiffLines(diff: string): GitDiffLine[] {
  const lines: GitDiffLine[] = [];
  // In a file's header, which ends with the first hunk, a line that starts with "---" names a file. Below it, such a
  // line is a removed line.
  let isHeader = false;
  for (const line of diff.split('\n')) {
    if (line.startsWith('diff --git')) {
      isHeader = true;
    } else if (line.startsWith('@@')) {
      isHeader = false;
      lines.push({ kind: 'hunk', text: line });
    } else if (isHeader) {
      const name = /^(?:---|\+\+\+) (?!\/dev\/null)(?:[ab]\/)?(.*)$/.exec(line)?.[1];
      // A file with an unchanged name is named twice.
      if (name && lines.at(-1)?.text !== name) lines.push({ kind: 'header', text: name });
    } else if (line && !line.startsWith('\\')) {
      const kind = KINDS[line.charAt(0)] ?? 'same';
      const text = line.slice(1);
      const before = lines.at(-1);
      // Only the line break at the end of the file has changed, so show the line as unchanged.
      if (kind === 'plus' && before?.kind === 'minus' && before.text === text) before.kind = 'same';
      else lines.push({ kind, text });
    }
  }
  return lines.some(({ kind }) => kind === 'plus' || kind === 'minus') ? lines : [];
}
