/** Reads what people paste as the source of a skill: a repository's address, a link into it, or a short form. */

import { cut } from '@norv/shared/text';
import { SKILLS_SH_DEFAULT, SKILLS_SH_NAME } from '@norv/shared/tools/skills-directory';
import { HttpError } from '#base/http-error.ts';
import { parseUrl } from '#base/url.ts';
import type { SkillRow } from '../rows.ts';

export interface GitSource {
  url: string;
  /** A branch or tag. */
  ref: string | null;
  /** A folder in the repository. */
  path: string | null;
  /** The name of one skill, wherever it lies in the repository. */
  skill: string | null;
}

const GITHUB = 'https://github.com';
const GITHUB_HOST = new URL(GITHUB).host;
const DIRECTORY_HOST = new URL(SKILLS_SH_DEFAULT).host;

/** URL parsers and git's HTTP library read these differently, so a checked host could differ from the one reached. */
const AMBIGUOUS = /[\\\s\p{Cc}]/u;
const REF = /^[\w./-]+$/;
const NAME = /^[\w.-]+$/;
const SHORT_FORM = /^([A-Za-z0-9-]+)\/([\w.-]+)(?:\/([\w.-]+))?$/;

const INPUT_MAX = 2000;

/** Parses a source. Throws `HttpError` 400 if it is not valid. */
export function gitSource(input: string, ref: string | null): GitSource {
  const text = input.trim().replace(/^git\+/, '');
  refuseAmbiguous(text);
  const wantedRef = checkRef(ref?.trim() || null);

  const short = SHORT_FORM.exec(text);
  if (short) {
    const [, owner = '', repo = '', skill = null] = short;
    return { url: githubUrl(owner, repo), ref: wantedRef, path: null, skill };
  }

  const url = parseUrl(text);
  const segments = url && pathSegments(url);
  if (!segments) {
    throw new HttpError(400, 'Git-Quelle ungültig — https-Link, GitHub-Link oder owner/repo[/skill].');
  }
  const host = url.host.replace(/^www\./, '');
  if (host === DIRECTORY_HOST) return directoryLink(segments, wantedRef);
  if (host === GITHUB_HOST) return githubLink(segments, wantedRef);
  return { url: checkGitUrl(text), ref: wantedRef, path: null, skill: null };
}

/**
 * The address in the form that git gets and that is stored. Throws `HttpError` 400 for everything but https without a
 * login.
 */
export function checkGitUrl(input: string): string {
  const text = input.trim();
  refuseAmbiguous(text);
  const url = parseUrl(text);
  if (!url) throw new HttpError(400, 'Git-URL ungültig (https://…)');
  // A stored location separates address and path with "#".
  url.hash = '';
  if (url.protocol === 'file:' && process.env.NORV_SKILL_GIT_LOCAL === '1') return url.href;
  if (url.protocol !== 'https:') throw new HttpError(400, 'Nur https-Git-URLs.');
  if (url.username || url.password) throw new HttpError(400, 'Keine Zugangsdaten in der URL.');
  return url.href;
}

/** The address of a repository on GitHub. */
export function githubUrl(owner: string, repo: string): string {
  return `${GITHUB}/${owner}/${repo.replace(/\.git$/, '')}`;
}

/** How a git skill's place is stored: the repository's address and the skill's folder, `.` for the root. */
export function gitLocation(url: string, path: string): string {
  return `${url}#${path || '.'}`;
}

export function splitLocation(location: string): { url: string; path: string } {
  // The first "#" is the separator: an address has none, but a folder's name may.
  const end = location.indexOf('#');
  if (end < 0) return { url: location, path: '.' };
  return { url: location.slice(0, end), path: location.slice(end + 1) || '.' };
}

/** The web page with a git skill's source; null if there is none. */
export function sourceLink(
  skill: Pick<SkillRow, 'sourceType' | 'sourceLocation' | 'sourceRef' | 'sourceBranch'>,
): string | null {
  if (skill.sourceType !== 'git' || !skill.sourceLocation) return null;
  const { url, path } = splitLocation(skill.sourceLocation);
  if (!url.startsWith(`${GITHUB}/`)) return url;
  const state = skill.sourceRef ?? skill.sourceBranch ?? 'HEAD';
  return [url, 'tree', encodePath(state), ...(path === '.' ? [] : [encodePath(path)])].join('/');
}

function directoryLink(segments: string[], ref: string | null): GitSource {
  const [owner = '', repo = '', skill = null] = segments;
  if (segments.length < 2 || !segments.every((segment) => NAME.test(segment))) {
    throw new HttpError(400, `${SKILLS_SH_NAME}-Link: ${SKILLS_SH_DEFAULT}/owner/repo/skill`);
  }
  return { url: githubUrl(owner, repo), ref, path: null, skill };
}

function githubLink(segments: string[], ref: string | null): GitSource {
  const [owner = '', repo = '', kind, linkRef, ...folders] = segments;
  if (!NAME.test(owner) || !NAME.test(repo)) {
    throw new HttpError(400, `GitHub-Link: ${GITHUB}/owner/repo`);
  }
  const url = githubUrl(owner, repo);
  if ((kind !== 'tree' && kind !== 'blob') || linkRef === undefined) {
    return { url, ref, path: null, skill: null };
  }
  if (kind === 'blob' && folders.at(-1)?.toLowerCase() === 'skill.md') folders.pop();
  const path = folders.join('/');
  if (path.split('/').some((name) => name === '.' || name === '..')) {
    throw new HttpError(400, 'Pfad ungültig.');
  }
  return { url, ref: ref ?? checkRef(linkRef), path: path || null, skill: null };
}

/** The decoded segments of the path; null if a percent escape is invalid. */
function pathSegments({ pathname }: URL): string[] | null {
  try {
    return pathname
      .split('/')
      .filter((segment) => segment !== '')
      .map(decodeURIComponent);
  } catch {
    return null;
  }
}

function checkRef(ref: string | null): string | null {
  if (ref !== null && !REF.test(ref)) throw new HttpError(400, 'Branch/Tag ungültig.');
  return ref;
}

function refuseAmbiguous(text: string): void {
  if (AMBIGUOUS.test(cut(text, INPUT_MAX)) || text.length > INPUT_MAX) {
    throw new HttpError(400, 'Git-URL ungültig (kein \\, keine Leer- oder Steuerzeichen).');
  }
}

function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}
