// A composer in the window of the running application.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { build } from 'vite'
import type { ComposeDraftSnapshot, ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { uiPlugins } from '../../../vite.config.ts'
import { temporaryFolder } from '../temporary-folder.ts'

type Inputs = Readonly<{ mode: ComposerMode; originMail?: EmailRow } & Record<string, unknown>>

/** Answers the folder of the built script. */
export const buildComposerHost = async (): Promise<string> => {
  // As the application's own UI is built, whose styles serve here too.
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
        entry: join(import.meta.dirname, '../page/composer-host.ts'),
        formats: ['iife'],
        name: 'composerHostScript',
        fileName: () => 'host.js',
      },
      // All languages would make the script several times as large, and a large one takes Chromium a minute.
      rolldownOptions: { external: /\/locales\/(?!en-US\/).*\.json$/ },
    },
  })
  return outDir
}

/** `page` is signed in. */
export const openComposerWindow = async (page: Page, hostFolder: string) => {
  // Playwright's own `evaluate` needs minutes for a script of this size.
  const session = await page.context().newCDPSession(page)
  const expression = readFileSync(join(hostFolder, 'host.js'), 'utf8')
  const { exceptionDetails } = await session.send('Runtime.evaluate', { expression })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  await session.detach()
  const run = <Answer>(script: string) => page.evaluate<Answer>(`composerHost.${script}`)
  const editor = page.getByRole('textbox', { name: 'Message', exact: true })

  return {
    editor,
    row: (name: 'To' | 'Cc' | 'Bcc') => page.getByRole('combobox', { name, exact: true }),
    subject: page.getByRole('textbox', { name: 'Subject' }),
    error: page.locator('.composer').getByRole('alert'),
    /** Settles when it is filled. */
    async open(inputs: Inputs): Promise<void> {
      await run(`open(${JSON.stringify(inputs)})`)
      await editor.waitFor()
    },
    close: () => run<void>('close()'),
    snapshot: () => run<ComposeDraftSnapshot>('composer().snapshot()'),
    scheduleSend: (time: Date) => run<void>(`composer().scheduleSend('${time.toISOString()}')`),
    takeEvents: () => run<readonly [name: string, ...payload: unknown[]][]>('takeEvents()'),
  }
}
