// Puts a composer into the window of the running application.

import type { Page } from 'playwright'
import type { ComposeDraftSnapshot, ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { buildPageScript, runPageScript } from './page-script.ts'

type Inputs = Readonly<{ mode: ComposerMode; originMail?: EmailRow } & Record<string, unknown>>

/** Builds the script, and returns its folder. */
export const buildComposerHost = (): Promise<string> => buildPageScript('composer-host.ts')

/** Prepares a signed-in `page` for composers. */
export const openComposerWindow = async (page: Page, hostFolder: string) => {
  await runPageScript(page, hostFolder)
  const run = <Answer>(script: string) => page.evaluate<Answer>(`composerHost.${script}`)
  const editor = page.getByRole('textbox', { name: 'Message', exact: true })

  return {
    editor,
    row: (name: 'To' | 'Cc' | 'Bcc') => page.getByRole('combobox', { name, exact: true }),
    subject: page.getByRole('textbox', { name: 'Subject' }),
    error: page.locator('.composer').getByRole('alert'),
    /** Opens a composer, and waits until it is filled. */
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
