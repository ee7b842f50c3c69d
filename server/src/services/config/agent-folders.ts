import { isUtf8 } from 'node:buffer';
import { type BigIntStats, existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import type { YamlReader } from '#base/files/front-matter.ts';
import { NOT_UTF8 } from '#db/text-files.ts';
import { type ParsedAgentMd, parseAgentMd } from './agent-file.ts';

/** A folder of `agents/` with its `AGENT.md`. */
export interface AgentFolder {
  slug: string;
  file: ParsedAgentMd;
}

/** A parsed file, with the size, time and inode that show whether it has changed since. */
interface ReadFile {
  file: ParsedAgentMd;
  size: bigint;
  mtimeNs: bigint;
  ino: bigint;
}

/**
 * A file that was modified more recently than this is not cached: a second change could leave its modification time
 * the same.
 */
const SETTLED_MS = 2_000;

/** Reads the agents' folders. Every commit calls this, so files are cached and parsed again only after a change. */
export class AgentFolders {
  readonly #agents: string;
  #known = new Map<string, ReadFile>();

  constructor(agents: string) {
    this.#agents = agents;
  }

  /** The names of all folders, sorted. Links to folders are left out. */
  names(): string[] {
    // A person may have moved the whole folder away for a while.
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

/** The agent id in the file, also if the file is broken. */
export function agentIdOf(file: ParsedAgentMd): string | null {
  return file.ok ? (file.header.id ?? null) : file.id;
}

function readAgentMd(path: string, yaml?: YamlReader): ParsedAgentMd {
  try {
    const bytes = readFileSync(path);
    const file = parseAgentMd(bytes.toString(), yaml);
    return isUtf8(bytes) ? file : { ok: false, error: NOT_UTF8, id: agentIdOf(file), raw: file.raw };
  } catch (error) {
    return unreadable(error);
  }
}

function unreadable(error: unknown): ParsedAgentMd {
  const code = errorCode(error);
  return { ok: false, error: `Die Datei lässt sich nicht lesen (${code}).`, id: null, raw: '' };
}
