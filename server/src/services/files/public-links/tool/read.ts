/** Reads the file for a link. Path, size, number of hard links and content are all taken from one descriptor. */

import { closeSync, fstatSync } from 'node:fs';
import { basename, relative, sep } from 'node:path';
import { sizeText } from '@norv/shared/format';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { foldName, openedRelative, openFileInside, readAll } from '#base/safe-fs/index.ts';
import { liesInside } from '#base/safe-fs/open.ts';
import { OUTSIDE, resolveMediaPath } from '../../media/resolve.ts';
import { isMedium, mimeFromName } from '../../media/types.ts';
import type { PublicLinksEngine } from '../index.ts';
import { contentMatches } from './file-signatures.ts';
import type { PublicLinkRun } from './run.ts';

export interface LinkFile {
  /** Relative to the run folder, with slashes. */
  rel: string;
  name: string;
  mime: string;
  data: Buffer;
}

type Refusal = { refusal: string };

/** Reads a file. `raw` is the path as the agent or the card gave it. */
export function readLinkFile(
  engine: Pick<PublicLinksEngine, 'media' | 'tasks'>,
  { agentId, runDir }: Pick<PublicLinkRun, 'agentId' | 'runDir'>,
  raw: string,
): LinkFile | Refusal {
  const refuse = (reason: string) => ({ refusal: `„${raw}“${reason}` });
  const path = resolveMediaPath(raw, runDir, { runDir });
  if (path === OUTSIDE)
    return refuse(
      ' ist eine Verknüpfung nach außerhalb deines Auftragsordners — so etwas verlinkt Norvd nicht.',
    );
  if (path === null)
    return refuse(' nicht gefunden — es geht nur eine Datei aus deinem Auftragsordner (Pfad relativ dazu).');
  const parts = relative(runDir, path).split(sep);
  if (!liesInside(parts.join(sep)) || parts.some((part) => part === '' || part.startsWith('.')))
    return refuse(': versteckte Dateien und Dateien außerhalb deines Auftragsordners gehen nicht.');
  const mime = mimeFromName(path);
  if (!isMedium(mime) || mime === 'image/svg+xml')
    return refuse(': Öffentlich verlinken geht nur mit Bild (ohne SVG), Ton, Video oder PDF.');

  const anchor = engine.tasks.mountRoot(agentId, path);
  const fd = anchor && openFileInside(path, runDir, anchor);
  if (typeof fd !== 'number') return refuse(GONE);
  try {
    // A folder on the path may have been replaced by a link since it was resolved, for example to another task's
    // folder.
    const real = openedRelative(fd, path, anchor ?? '');
    if (real === null || foldName(real) !== foldName(relative(anchor ?? '', path))) return refuse(GONE);
    const { nlink, size } = fstatSync(fd);
    if (nlink !== 1) return refuse(' ist ein Hardlink — so etwas verlinkt Norvd nicht.');
    if (size === 0) return refuse(' ist leer.');
    if (size > ATTACHMENT_MAX)
      return refuse(` ist zu groß (${sizeText(size)}, höchstens ${sizeText(ATTACHMENT_MAX)}).`);
    const data = readAll(fd, size);
    if (!contentMatches(mime, data))
      return refuse(
        `: Der Inhalt passt nicht zur Endung (${mime}) — Norvd verlinkt nur Dateien, die wirklich Bild, Ton, Video oder PDF sind.`,
      );
    return { rel: parts.join('/'), name: basename(path), mime, data };
  } catch {
    return refuse(' ließ sich nicht lesen.');
  } finally {
    closeSync(fd);
  }
}

const GONE = ' ist nicht mehr da oder eine Verknüpfung liegt im Weg.';
