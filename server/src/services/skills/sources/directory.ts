/**
 * Searches the public skills directory. Its answers are untrusted: invalid entries are left out, and nothing is
 * executed or stored. The cache contains only the directory's own entries. Whether a skill is installed is added for
 * each person.
 */

import type { Skill, SkillsShHit } from '@norv/shared/records/skills';
import { cut } from '@norv/shared/text';
import { SKILLS_SH_DEFAULT, SKILLS_SH_NAME } from '@norv/shared/tools/skills-directory';
import * as z from 'zod';
import { HttpError } from '#base/http-error.ts';
import { limitedText, parseBody } from '#services/apps/client/body.ts';
import { networkFailureReason } from '#services/apps/client/errors.ts';
import { githubUrl, splitLocation } from '../git/source.ts';

const CACHE_MS = 600_000;
const TIME_MS = 8000;
const MAX_ANSWER_BYTES = 4_000_000;
const MAX_QUERY = 80;
const MAX_CACHED_SEARCHES = 200;
const MAX_HITS = 30;
const PART = /^[\w.-]{1,100}$/;

const answerSchema = z.object({
  skills: z.array(
    z.object({
      id: z.string(),
      skillId: z.string(),
      name: z.string().nullish(),
      installs: z.number().nullish(),
      source: z.string(),
    }),
  ),
});

type DirectoryEntry = z.infer<typeof answerSchema>['skills'][number];

export class SkillsSh {
  readonly #baseUrl: string;
  readonly #request: typeof fetch;
  readonly #timeoutMs: number;
  /** By query in lower case, in the order of first insertion. */
  readonly #cache = new Map<string, { loadedAt: number; entries: DirectoryEntry[] }>();

  constructor({
    baseUrl = process.env.NORV_SKILLS_SH,
    request = fetch,
    timeoutMs = TIME_MS,
  }: { baseUrl?: string; request?: typeof fetch; timeoutMs?: number } = {}) {
    this.#baseUrl = baseUrl || SKILLS_SH_DEFAULT;
    this.#request = request;
    this.#timeoutMs = timeoutMs;
  }

  /**
   * The most installed skills for a query, marked where the library has them. Throws 400 for a query that is too short,
   * and 502 when the directory fails.
   */
  async search(query: string, library: readonly Skill[]): Promise<SkillsShHit[]> {
    const wanted = cut(query.trim(), MAX_QUERY);
    if (wanted.length < 2) throw new HttpError(400, 'Suchbegriff: mindestens 2 Zeichen');
    const entries = await this.#load(wanted);
    const gitSkills = library.filter(({ sourceType }) => sourceType === 'git');
    return entries
      .filter(isImportable)
      .map((entry) => toHit(entry, gitSkills))
      .sort((a, b) => b.installs - a.installs)
      .slice(0, MAX_HITS);
  }

  async #load(query: string): Promise<DirectoryEntry[]> {
    const key = query.toLowerCase();
    const cached = this.#cache.get(key);
    if (cached && Date.now() - cached.loadedAt < CACHE_MS) return cached.entries;

    const answer = answerSchema.safeParse(await this.#ask(query));
    if (!answer.success) throw new HttpError(502, `${SKILLS_SH_NAME}: unerwartete Antwort.`);
    const entries = answer.data.skills;
    this.#cache.set(key, { loadedAt: Date.now(), entries });
    const [oldest = key] = this.#cache.keys();
    if (this.#cache.size > MAX_CACHED_SEARCHES) this.#cache.delete(oldest);
    return entries;
  }

  async #ask(query: string): Promise<unknown> {
    try {
      const url = new URL('/api/search', this.#baseUrl);
      url.searchParams.set('q', query);
      const signal = AbortSignal.timeout(this.#timeoutMs);
      const response = await this.#request(url, { headers: { accept: 'application/json' }, signal });
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      return parseBody(await limitedText(response, MAX_ANSWER_BYTES));
    } catch (error) {
      const isTimeout = error instanceof Error && error.name === 'TimeoutError';
      const reason = isTimeout ? 'Zeitüberschreitung' : networkFailureReason(error);
      throw new HttpError(502, `${SKILLS_SH_NAME} nicht erreichbar (${reason}).`);
    }
  }
}

/** The directory's page of a skill. */
export function directoryLink(id: string): string {
  return `${SKILLS_SH_DEFAULT}/${id}`;
}

/** Whether the entry names a repository and a folder as an import accepts them. */
function isImportable({ source, skillId }: DirectoryEntry): boolean {
  const parts = source.split('/', 3);
  return parts.length === 2 && [...parts, skillId].every((part) => PART.test(part));
}

function toHit(
  { source, skillId, name, installs }: DirectoryEntry,
  gitSkills: readonly Skill[],
): SkillsShHit {
  const id = `${source}/${skillId}`;
  return {
    id,
    skill: skillId,
    name: name || skillId,
    source,
    installs: Math.max(0, Math.round(installs ?? 0)),
    skillId: gitSkills.find((skill) => isFrom(skill, source, skillId))?.id ?? null,
    link: directoryLink(id),
  };
}

function isFrom({ sourceLocation, slug }: Skill, source: string, skillId: string): boolean {
  const [owner = '', repo = ''] = source.split('/');
  const { url, path } = splitLocation(sourceLocation ?? '');
  if (url.toLowerCase() !== githubUrl(owner, repo).toLowerCase()) return false;
  return path.split('/').at(-1) === skillId || slug === skillId;
}
