import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'
import { pageScripts } from './scripts/page-scripts.mjs'

export default defineConfig({
  plugins: [react(), pageScripts()],
  test: {
    include: ['**/*.test.{ts,tsx}'],
    exclude: ['node_modules/**', 'out/**', 'dist/**', 'release/**'],
    css: true, // the service's pages are laid out in tests as well
    testTimeout: 20_000,
    hookTimeout: 30_000,
  },
})
