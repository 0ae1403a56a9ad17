import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'
import { pageScripts } from './scripts/page-scripts.mjs'
import { skippedTests } from './scripts/skipped-tests.mjs'

// Tests that open a browser take several processors each: few at a time, and after the others.
const withBrowser = ['e2e/**/*.test.ts', '**/*.browser.test.ts']
const exclude = ['node_modules/**', 'out/**', 'dist/**', 'release/**', ...skippedTests()]

export default defineConfig({
  plugins: [react(), pageScripts()],
  test: {
    silent: 'passed-only', // The log is shown for failed tests only.
    reporters: ['dot'],
    css: true, // the service's pages are laid out in tests as well
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 10_000 } }, // computers are busy at times
    projects: [
      {
        extends: true,
        test: {
          name: 'units',
          include: ['**/*.test.{ts,tsx}'],
          exclude: [...exclude, ...withBrowser],
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        test: {
          name: 'browser',
          include: withBrowser,
          exclude,
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
