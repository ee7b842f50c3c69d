import { createReadStream, readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defaultClientConditions, defineConfig, type Plugin } from 'vite';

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

export default defineConfig({
  plugins: [react(), tailwindcss(), pdfjsAssets()],
  // Load shared code from its sources, so that it needs no build.
  resolve: { conditions: ['norv-source', ...defaultClientConditions] },
});
