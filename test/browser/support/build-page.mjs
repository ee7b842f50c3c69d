/** Builds the interface and the gallery, the page that shows every control: `node build-page.mjs FOLDER`. */
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

const root = fileURLToPath(new URL('../../../web', import.meta.url));

await build({
  root,
  logLevel: 'error',
  build: {
    outDir: process.argv[2],
    emptyOutDir: true,
    reportCompressedSize: false,
    rolldownOptions: { input: [`${root}/index.html`, `${root}/gallery/index.html`] },
  },
});
