/**
 * Outside programs that check office files: LibreOffice converts them, poppler reads the resulting PDF, and Debian's
 * Python has `docx` and `openpyxl`. LibreOffice accepts files that Word, Excel and PowerPoint want to repair, so pass
 * each file of our own writers through `checkPackage` (`services/office/ooxml/testing.ts`) as well.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { afterAll } from 'vitest';
import { hasPrograms } from '../programs.ts';

/** Returns whether all these programs are installed: `describe.runIf(hasOfficeJudges())`. */
export function hasOfficeJudges(): boolean {
  return hasPrograms(
    'soffice',
    '/usr/lib/libreoffice/program/libsclo.so',
    '/usr/lib/libreoffice/program/libslideshowlo.so',
    '/usr/share/fonts/truetype/crosextra/Carlito-Regular.ttf',
    '/usr/lib/python3/dist-packages/docx',
    '/usr/lib/python3/dist-packages/openpyxl',
    'pdfinfo',
    'pdftotext',
  );
}

/**
 * Gives a test file its own folder and LibreOffice profile, which are removed after its last test. Call it once, at
 * the top of the file, and do not convert concurrently: two calls with one profile disturb each other.
 */
export function officeJudges() {
  let created: Promise<string> | undefined;
  afterAll(async () => created && rm(await created, { recursive: true, force: true }));

  function folder(): Promise<string> {
    created ??= mkdtemp(join(tmpdir(), 'norv-office-'));
    return created;
  }

  async function run(program: string, args: string[]): Promise<string> {
    const cwd = await folder();
    const env = { PATH: process.env.PATH, HOME: cwd, TMPDIR: cwd, LANG: 'C.UTF-8' };
    return (await promisify(execFile)(program, args, { cwd, env, maxBuffer: 256 * 1024 * 1024 })).stdout;
  }

  return {
    /** Writes a file into the folder and returns its path. */
    async save(name: string, data: Uint8Array | string): Promise<string> {
      const path = join(await folder(), name);
      await writeFile(path, data);
      return path;
    },

    /**
     * Converts files and returns the paths of the results, in the same order. `format` is an extension such as `pdf`,
     * optionally followed by `:` and a filter. A call takes several seconds, so convert all files of a test in one.
     * LibreOffice takes garbage for plain text: always look at what came out.
     */
    async convert(format: string, paths: string[]): Promise<string[]> {
      const outdir = await mkdtemp(join(await folder(), 'converted-'));
      const profile = `-env:UserInstallation=${pathToFileURL(join(await folder(), 'profile'))}`;
      await run('soffice', [profile, '--headless', '--convert-to', format, '--outdir', outdir, ...paths]);
      return paths.map((path) => {
        const result = join(outdir, `${parse(path).name}.${format.split(':')[0]}`);
        // LibreOffice exits with 0 even when it could not load a file.
        if (!existsSync(result)) throw new Error(`LibreOffice could not convert ${path}`);
        return result;
      });
    },

    /** The text of each page of a PDF, with its layout kept. */
    async pdfPages(path: string): Promise<string[]> {
      return (await run('pdftotext', ['-layout', path, '-'])).split('\f').slice(0, -1);
    },

    /** Runs a script with Debian's Python and returns the JSON that it prints, or undefined if it prints nothing. */
    async python<T = unknown>(script: string, ...args: string[]): Promise<T> {
      const output = await run('/usr/bin/python3', ['-I', '-c', script, ...args]);
      return output.trim() ? JSON.parse(output) : (undefined as T);
    },

    /** Runs any other program in the folder and returns its output. */
    run,
  };
}
