import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { build } from 'vite'
import { uiPlugins } from '../../../vite.config.ts'
import { temporaryFolder } from '../temporary-folder.ts'

/** Builds a file of `tests/support/page/` as one script. Returns the folder of `host.js`. */
export const buildPageScript = async (name: string): Promise<string> => {
  // Builds like the application's own UI, whose styles are used here.
  process.env.NODE_ENV = 'production'
  const outDir = temporaryFolder()
  await build({
    configFile: false,
    root: join(import.meta.dirname, '../../../src/renderer'),
    logLevel: 'warn',
    plugins: uiPlugins(),
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      outDir,
      target: 'esnext',
      emptyOutDir: false,
      lib: {
        entry: join(import.meta.dirname, '../page', name),
        formats: ['iife'],
        name: 'hostScript',
        fileName: () => 'host.js',
      },
      // Includes only English. With all languages the script would be several times as large, and take Chromium a
      // minute.
      rolldownOptions: { external: /\/locales\/(?!en-US\/).*\.json$/ },
    },
  })
  return outDir
}

/** Runs the built script in a window of the application. */
export const runPageScript = async (page: Page, folder: string): Promise<void> => {
  // Playwright's own `evaluate` needs minutes for a script of this size.
  const session = await page.context().newCDPSession(page)
  const expression = readFileSync(join(folder, 'host.js'), 'utf8')
  const { exceptionDetails } = await session.send('Runtime.evaluate', { expression })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  await session.detach()
}
