import { createReadStream } from 'node:fs'
import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import { playwright } from '@vitest/browser-playwright'
import type { Plugin } from 'vite'
import { defineConfig } from 'vitest/config'
import { findBrowser } from './src/platform/browser/find-browser.ts'
import { countApplications } from './tests/support/shared-machine.ts'
import { uiPlugins } from './vite.config.ts'

// The tests expect these, whatever the machine is set to.
Object.assign(process.env, { TZ: 'UTC', LC_ALL: 'C.UTF-8', LANGUAGE: '' })

// For a busy machine: a test that passes waits for none of them.
const shared = { testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 40_000 } } }

/** How long a page may take to load and connect. Also for a busy machine. */
const PAGE_LIMIT_MS = 300_000

const cores = availableParallelism()

const PDF_WORKER = '/pdfjs-dist/legacy/build/pdf.worker.min.mjs'

/** Rewritten by the server, it would first load and connect a client for updates: ten seconds on a busy machine. */
const servePdfWorkerAsItIs: Plugin = {
  name: 'serve-pdf-worker-as-it-is',
  configureServer: ({ middlewares }) =>
    void middlewares.use((request, response, next) => {
      if (!request.url?.endsWith(PDF_WORKER)) return next()
      response.setHeader('content-type', 'text/javascript')
      createReadStream(fileURLToPath(import.meta.resolve(PDF_WORKER.slice(1)))).pipe(response)
    }),
}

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
          // Many tests wait more than they compute.
          maxWorkers: Math.ceil(cores * 1.25),
          include: ['{src,shared,local-backend,dev,tests/support}/**/*.test.ts'],
          exclude: ['**/*.page.test.ts'],
        },
      },
      {
        plugins: [...uiPlugins(), servePdfWorkerAsItIs],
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
          env: { VITEST_BROWSER_IFRAME_TIMEOUT: String(PAGE_LIMIT_MS) },
          // After the tests of Node, which keep all cores busy.
          sequence: { groupOrder: 1 },
          maxWorkers: Math.max(1, cores - 1),
          include: ['{src,shared}/**/*.page.test.ts'],
          setupFiles: [
            './tests/support/page/oldest-browser.ts',
            './tests/support/page/empty-storage.ts',
            './tests/support/page/resized-window.ts',
            './tests/support/page/window-in-use.ts',
            './tests/support/page/lasting-toasts.ts',
          ],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            connectTimeout: PAGE_LIMIT_MS,
            provider: playwright({
              launchOptions: { executablePath: findBrowser() },
              // A click can miss what still moves.
              contextOptions: { reducedMotion: 'reduce' },
            }),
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
          // After the other projects.
          sequence: { groupOrder: 2 },
          maxWorkers: countApplications(),
          globalSetup: './tests/support/build-ui.ts',
          setupFiles: './tests/support/app/room-for-application.ts',
          include: ['tests/**/*.e2e.test.ts'],
        },
      },
    ],
  },
})
