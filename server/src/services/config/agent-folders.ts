import { isUtf8 } from 'node:buffer';
import { type BigIntStats, existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import type { YamlReader } from '#base/front-matter.ts';
import { NOT_UTF8 } from '#db/text-files.ts';
import { type ParsedAgentMd, parseAgentMd } from './agent-file.ts';

/** A folder of `agents/` with its `AGENT.md`. */
export interface AgentFolder {
  slug: string;
  file: ParsedAgentMd;
}

/** A file as it was read, with what tells whether it is still the same. */
interface ReadFile {
  file: ParsedAgentMd;
  size: bigint;
  mtimeNs: bigint;
  ino: bigint;
}

/** Within this time a file can change again without its time telling. */
const SETTLED_MS = 2_000;

/** Reads the agents' folders. This happens before every commit, so files that haven't changed are not read again. */
export class AgentFolders {
  readonly #agents: string;
  #known = new Map<string, ReadFile>();

  constructor(agents: string) {
    this.#agents = agents;
  }

  /** The names of all folders, sorted. A link to a folder is none. */
  names(): string[] {
    // Somebody may have moved all of them away for a while.
    if (!existsSync(this.#agents)) return [];
    return readdirSync(this.#agents, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map(({ name }) => name)
      .sort();
  }

  /** The folders that have an `AGENT.md`, sorted by name. */
  read(yaml?: YamlReader): AgentFolder[] {
    const known = new Map<string, ReadFile>();
    const folders = this.names().flatMap((slug): AgentFolder[] => {
      const file = this.#file(slug, known, yaml);
      return file ? [{ slug, file }] : [];
    });
    this.#known = known;
    return folders;
  }

  #file(slug: string, known: Map<string, ReadFile>, yaml?: YamlReader): ParsedAgentMd | null {
    const path = join(this.#agents, slug, 'AGENT.md');
    let status: BigIntStats | undefined;
    try {
      status = statSync(path, { bigint: true, throwIfNoEntry: false });
    } catch (error) {
      return unreadable(error);
    }
    if (!status?.isFile()) return null;
    const before = this.#known.get(slug);
    const same =
      before?.size === status.size && before.mtimeNs === status.mtimeNs && before.ino === status.ino;
    const file = same ? before.file : readAgentMd(path, yaml);
    if (Date.now() - Number(status.mtimeMs) > SETTLED_MS) {
      known.set(slug, { file, size: status.size, mtimeNs: status.mtimeNs, ino: status.ino });
    }
    return file;
  }
}

/** The id that the file carries, also when it is broken. */
export function idIn(file: ParsedAgentMd): string | null {
  return file.ok ? (file.header.id ?? null) : file.id;
}

function readAgentMd(path: string, yaml?: YamlReader): ParsedAgentMd {
  try {
    const bytes = readFileSync(path);
    const file = parseAgentMd(bytes.toString(), yaml);
    return isUtf8(bytes) ? file : { ok: false, error: NOT_UTF8, id: idIn(file), raw: file.raw };
  } catch (error) {
    return unreadable(error);
  }
}

function unreadable(error: unknown): ParsedAgentMd {
  const code = errorCode(error);
  return { ok: false, error: `Die Datei lässt sich nicht lesen (${code}).`, id: null, raw: '' };
}
