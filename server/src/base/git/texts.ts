import { cut } from '@norv/shared/text';

/** The prefix of a refused key that stands for a nested repository. Its path follows. */
export const SUBMODULE_KEY = 'submodule:';

/**
 * The `.gitignore` of the data folder. Only configuration that people and agents write is versioned, and nothing
 * secret.
 */
export const GITIGNORE = `# Von Norv verwaltet: nur Konfiguration wird versioniert.
/*
!/.gitignore
!/NORV.md
!/MEMORY.md
!/departments.yaml
!/agents/
/agents/*/*
!/agents/*/AGENT.md
!/agents/*/MEMORY.md
!/agents/*/skills/
!/skills/
!/mcp/
!/memory/
/memory/*
!/memory/facts.jsonl
!/memory/goldset.json
secrets.env
*.env
master.key
`;

/** Thrown for a project's repository whose settings or nested repositories could start other programs. */
export class GitConfigRefused extends Error {
  override readonly name = 'GitConfigRefused';
  readonly keys: readonly string[];
  /** Identifies the refused state, so that people are told about it only once. */
  readonly hash: string;

  constructor(keys: readonly string[], hash: string) {
    super(`Git-Einstellungen nicht erlaubt: ${keys.join(', ')}`);
    this.keys = keys;
    this.hash = hash;
  }
}

/**
 * Thrown for a commit that would interrupt a rebase, or contain the markers of a conflict that is not solved yet. It has
 * to wait until an agent or a person has finished that.
 */
export class GitBusy extends Error {
  override readonly name = 'GitBusy';

  constructor() {
    super(
      'Im Projekt ist ein Rebase oder ein Konflikt in Git offen. Neue Commits warten, bis er gelöst ist — sag einem Agenten, er soll ihn abschließen oder abbrechen.',
    );
  }
}

/** Thrown if a project's `.git` is a link, a file or damaged. The technical reason is the error's `cause`. */
export class GitRepositoryBroken extends Error {
  override readonly name = 'GitRepositoryBroken';

  constructor(cause?: unknown) {
    super(
      'Das Git-Repo des Projekts lässt sich nicht lesen: „.git“ ist beschädigt oder kein gewöhnlicher Ordner. Repariere es, oder verschieb es aus dem Projekt — dann beginnt ein neuer Verlauf.',
      { cause },
    );
  }
}

/**
 * Hides the address in keys such as `url.<address>.insteadof`, because it may contain a login. All people in a project
 * may see the result.
 */
export function maskedGitKey(key: string): string {
  const [, section, subsection = '', name] = /^([^.]+)\.(.+)\.([^.]+)$/s.exec(key) ?? [];
  return /[@:/\\]/.test(subsection) ? `${section}.….${name}` : key;
}

/** Explains to people why a project is no longer committed, and how to fix it. */
export function gitConfigWarning(keys: readonly string[]): string {
  const settings = keys.filter((key) => !key.startsWith(SUBMODULE_KEY));
  const nested = keys
    .filter((key) => key.startsWith(SUBMODULE_KEY))
    .map((key) => key.slice(SUBMODULE_KEY.length).trim());
  const parts: string[] = [];
  if (settings.length > 0) {
    parts.push(
      `die Git-Einstellungen dieses Projekts enthalten ${listed(settings.map(maskedGitKey))}. Norvd-Projekte erlauben keine eigenen Git-Einstellungen — entferne die genannten aus .git/config.`,
    );
    if (settings.some((key) => key.startsWith('filter.lfs.') || key.startsWith('lfs.'))) {
      parts.push('Git LFS geht in Norvd-Projekten nicht.');
    }
  }
  if (nested.length > 0) {
    parts.push(
      `${settings.length > 0 ? 'Dazu enthält das Projekt' : 'das Projekt enthält'} ein verschachteltes Repo (Submodul: ${listed(nested)}). Das geht in Norvd-Projekten nicht — lösch den .git-Ordner darin (oder trag den Ordner in .gitignore ein), entferne .gitmodules und nimm den Ordner mit git rm --cached <ordner> aus dem Index.`,
    );
  }
  return `Der automatische Commit ist gestoppt: ${parts.join(' ')}`;
}

function listed(items: readonly string[]): string {
  const shown = items.slice(0, 3).map((item) => `„${cut(item, 80)}“`);
  const more = items.length - shown.length;
  return shown.join(', ') + (more > 0 ? ` und ${more} weitere` : '');
}
