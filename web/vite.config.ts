import { createReadStream, readdirSync, readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { brotliCompress, gzip } from 'node:zlib';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defaultClientConditions, defineConfig, type Plugin } from 'vite';
import { chatFiles, preloadChatFiles } from './chunks.ts';

const PDFJS = new URL('.', import.meta.resolve('pdfjs-dist/package.json'));

/**
 * Adds the character maps, fonts and decoders that the PDF renderer loads by name. Their path contains the version, so
 * browsers may cache them forever, like all files under `assets/`.
 */
function pdfjsAssets(): Plugin {
  const { version } = JSON.parse(readFileSync(new URL('package.json', PDFJS), 'utf8'));
  const files = new Map(
    ['cmaps', 'standard_fonts', 'wasm'].flatMap((folder) =>
      readdirSync(new URL(folder, PDFJS)).map((name): [string, string] => [
        `assets/pdfjs-${version}/${folder}/${name}`,
        fileURLToPath(new URL(`${folder}/${name}`, PDFJS)),
      ]),
    ),
  );
  return {
    name: 'norv-pdfjs-assets',
    configureServer({ middlewares }) {
      middlewares.use((request, response, next) => {
        const file = files.get(request.url?.slice(1) ?? '');
        if (file) createReadStream(file).pipe(response);
        else next();
      });
    },
    generateBundle() {
      for (const [fileName, file] of files) {
        this.emitFile({ type: 'asset', fileName, source: readFileSync(file) });
      }
    },
  };
}

/** Replaces the Markdown library's copy of a function that each browser has, because the first chat waits for it. */
function nativeStructuredClone(): Plugin {
  const id = '\0structured-clone';
  return {
    name: 'norv-structured-clone',
    enforce: 'pre',
    resolveId: (source) => (source === '@ungap/structured-clone' ? id : null),
    load: (loaded) => (loaded === id ? 'export default structuredClone;' : null),
  };
}

/** Larger files are needed rarely, and would take many seconds to compress. */
const MAX_COMPRESSED_BYTES = 2_000_000;

/**
 * Writes compressed copies of scripts and style sheets beside them, which the daemon sends. They are smaller than what
 * it could compress during a request.
 */
function compressedCopies(): Plugin {
  let isProduction = false;
  return {
    name: 'norv-compressed-copies',
    configResolved(config) {
      isProduction = config.isProduction;
    },
    async writeBundle({ dir = '' }, bundle) {
      if (!isProduction) return;
      const copies = Object.values(bundle).flatMap((file) => {
        const content = file.type === 'chunk' ? file.code : file.source;
        if (!/\.(js|css)$/.test(file.fileName) || content.length > MAX_COMPRESSED_BYTES) return [];
        const path = join(dir, file.fileName);
        return [
          promisify(brotliCompress)(content).then((bytes) => writeFile(`${path}.br`, bytes)),
          promisify(gzip)(content, { level: 9 }).then((bytes) => writeFile(`${path}.gz`, bytes)),
        ];
      });
      await Promise.all(copies);
    },
  };
}

export default defineConfig({
  plugins: [
    nativeStructuredClone(),
    react(),
    tailwindcss(),
    pdfjsAssets(),
    preloadChatFiles(),
    compressedCopies(),
  ],
  build: {
    // The large files, such as the PDF renderer, are loaded only when they are needed.
    chunkSizeWarningLimit: 10_000,
    rolldownOptions: {
      preserveEntrySignatures: 'allow-extension',
      output: {
        codeSplitting: {
          groups: [{ name: chatFiles(), debugName: 'chat', includeDependenciesRecursively: false }],
        },
      },
    },
  },
  // Load shared code from its sources, so that it needs no build.
  resolve: { conditions: ['norv-source', ...defaultClientConditions] },
});
