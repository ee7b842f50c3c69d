import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defaultClientConditions, defineConfig } from 'vite';

export default defineConfig({
  plugins: [react(), tailwindcss()],
  // Shared code comes from its sources: nothing has to be built first.
  resolve: { conditions: ['norv-source', ...defaultClientConditions] },
});
