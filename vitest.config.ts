import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { findBrowser } from './src/platform/browser/find-browser.ts'
import { uiPlugins } from './vite.config.ts'

// For a busy machine: a test that passes waits for none of them.
const shared = { testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 40_000 } } }

export default defineConfig({
  test: {
    globalSetup: './tests/support/test-run.ts',
    // What the application writes matters only where something has failed.
    silent: 'passed-only',
    reporters: process.stdout.isTTY ? 'default' : 'minimal',
    projects: [
      {
        test: {
          ...shared,
          name: 'node',
          include: ['{src,shared,local-backend,dev,tests/support}/**/*.test.ts'],
          exclude: ['**/*.page.test.ts'],
        },
      },
      {
        plugins: uiPlugins(),
        // Loaded on first use. Found only then, they would make the server reload the page in the middle of a test.
        optimizeDeps: {
          include: [
            '@tanstack/vue-virtual',
            'docx-preview',
            'fflate',
            'highlight.js/lib/common',
            'markdown-it',
          ],
        },
        test: {
          ...shared,
          name: 'page',
          // Each page keeps more than one core busy: after the tests of Node, and fewer at a time.
          sequence: { groupOrder: 1 },
          maxWorkers: 5,
          include: ['{src,shared}/**/*.page.test.ts'],
          setupFiles: ['./tests/support/page/empty-storage.ts', './tests/support/page/resized-window.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findBrowser() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        test: {
          ...shared,
          name: 'e2e',
          testTimeout: 300_000,
          hookTimeout: 300_000,
          // Each starts a whole application with its browser: after the other projects, and two at a time.
          sequence: { groupOrder: 2 },
          maxWorkers: 2,
          globalSetup: './tests/support/build-ui.ts',
          include: ['tests/**/*.e2e.test.ts'],
        },
      },
    ],
  },
})
