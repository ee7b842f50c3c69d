/**
 * Collects the licence texts of npm packages, which have to accompany every copy of them, also of those that were
 * bundled into a script.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const LICENCE_FILE = /^(licen[sc]e|copying|notice)/i;

const MIT = `Permission is hereby granted, free of charge, to any person obtaining a copy of this software and associated
documentation files (the "Software"), to deal in the Software without restriction, including without limitation the
rights to use, copy, modify, merge, publish, distribute, sublicense, and/or sell copies of the Software, and to permit
persons to whom the Software is furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all copies or substantial portions of the
Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR IMPLIED, INCLUDING BUT NOT LIMITED TO THE
WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE AUTHORS OR
COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR
OTHERWISE, ARISING FROM, OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE SOFTWARE.`;

const ISC = `Permission to use, copy, modify, and/or distribute this software for any purpose with or without fee is hereby granted,
provided that the above copyright notice and this permission notice appear in all copies.

THE SOFTWARE IS PROVIDED "AS IS" AND THE AUTHOR DISCLAIMS ALL WARRANTIES WITH REGARD TO THIS SOFTWARE INCLUDING ALL
IMPLIED WARRANTIES OF MERCHANTABILITY AND FITNESS. IN NO EVENT SHALL THE AUTHOR BE LIABLE FOR ANY SPECIAL, DIRECT,
INDIRECT, OR CONSEQUENTIAL DAMAGES OR ANY DAMAGES WHATSOEVER RESULTING FROM LOSS OF USE, DATA OR PROFITS, WHETHER IN AN
ACTION OF CONTRACT, NEGLIGENCE OR OTHER TORTIOUS ACTION, ARISING OUT OF OR IN CONNECTION WITH THE USE OR PERFORMANCE OF
THIS SOFTWARE.`;

/**
 * The texts for packages that name their licence but bring no file with it.
 * @type {Record<string, () => string>}
 */
const KNOWN_TEXTS = { MIT: () => MIT, ISC: () => ISC, 'Apache-2.0': () => readText('Apache-2.0') };

/**
 * Libraries that a package contains in compiled form, under a licence of their own.
 * @type {Record<string, () => string>}
 */
const CONTAINED = {
  '@ricky0123/vad-web': () =>
    `It contains the Silero VAD model (https://github.com/snakers4/silero-vad) under the MIT licence:\n\n${MIT}`,
  'mpg123-decoder': () =>
    `It contains mpg123 (https://mpg123.de) under the LGPL 2.1:\n\n${readText('LGPL-2.1')}`,
};

/**
 * Throws when a package has neither a licence file nor a licence whose text is known.
 * @param {string[]} folders the packages' folders
 */
export function licencesOf(folders) {
  return [...new Set(folders)].map(licenceOf).sort().join('\n\n');
}

/** @param {string} folder */
function licenceOf(folder) {
  const { name, version, license, repository } = JSON.parse(
    readFileSync(join(folder, 'package.json'), 'utf8'),
  );
  const texts = readdirSync(folder)
    .filter((file) => LICENCE_FILE.test(file))
    .map((file) => readFileSync(join(folder, file), 'utf8').trim());
  if (texts.length === 0) {
    const known = KNOWN_TEXTS[license];
    if (!known) throw new Error(`${name} has no licence file, and the text of "${license}" is not known.`);
    texts.push(`Copyright: the authors of ${name}, ${repository?.url ?? repository}`, known());
  }
  const contained = CONTAINED[name]?.();
  if (contained) texts.push(contained);
  return `==== ${name} ${version} (${license}) ====\n\n${texts.join('\n\n')}`;
}

/** @param {string} name */
function readText(name) {
  return readFileSync(fileURLToPath(new URL(`licences/${name}.txt`, import.meta.url)), 'utf8').trim();
}
