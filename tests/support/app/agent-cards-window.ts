// A conversation in which the agent asks for something, in the window of the running application.

import type { Page } from 'playwright'
import { addPageStyles, buildPageScript, runPageScript } from './page-script.ts'

/** Answers the folder of the built script. */
export const buildAgentCardsHost = (): Promise<string> => buildPageScript('agent-cards-host.ts')

/** `page` is signed in. */
export const openAgentCardsWindow = async (page: Page, hostFolder: string) => {
  await addPageStyles(page, hostFolder)
  await runPageScript(page, hostFolder)
  const run = <Answer>(call: string, argument: string) =>
    page.evaluate<Answer>(`agentCardsHost.${call}(${JSON.stringify(argument)})`)
  return {
    /** Begins a conversation. Settles with the id of its project, while the turn goes on. */
    start: (prompt: string) => run<string>('start', prompt),
    reopen: (projectId: string) => run<void>('reopen', projectId),
    questions: page.getByRole('region', { name: 'Question' }),
    permission: page.getByRole('region', { name: 'Permission' }),
    references: page.getByRole('region', { name: 'E-mails', exact: true }),
    files: page.getByRole('region', { name: 'Delivered files' }),
    mailbox: page.getByRole('dialog', { name: 'Connect a mailbox' }),
  }
}
