// A conversation with the agent about rules for the mailbox, in the window of the running application.

import type { Page } from 'playwright'
import { buildPageScript, runPageScript } from './page-script.ts'

/** Answers the folder of the built script. */
export const buildInboxRulesHost = (): Promise<string> => buildPageScript('inbox-rules-host.ts')

/** `page` is signed in. */
export const openInboxRulesWindow = async (page: Page, hostFolder: string) => {
  await runPageScript(page, hostFolder)
  const run = <Answer>(call: string, argument: string) =>
    page.evaluate<Answer>(`inboxRulesHost.${call}(${JSON.stringify(argument)})`)
  return {
    /** Begins a conversation. Settles at the end of its first turn with the id of its project. */
    play: (prompt: string) => run<string>('play', prompt),
    say: (prompt: string) => run<void>('say', prompt),
    reopen: (projectId: string) => run<void>('reopen', projectId),
    card: page.getByRole('region', { name: 'Rules for your mailbox' }),
    receipts: page.locator('main .receipt'),
  }
}
