// Conversations with the agent in the window of the running application.

import type { Page } from 'playwright'
import { buildPageScript, runPageScript } from './page-script.ts'

type ShownBlock = Readonly<{ type: string; key: string }>

/** `page` is signed in. */
export const openConversationWindow = async (page: Page) => {
  await runPageScript(page, await buildPageScript('conversation-host.ts'))
  const run = <Answer>(script: string) => page.evaluate<Answer>(`conversationHost.${script}`)
  return {
    /** Of the conversation that was opened last, such as `messages.value`. */
    read: <Answer>(expression: string) => run<Answer>(`shown().${expression}`),
    /** Begins a conversation, and answers the agent's questions. Settles when the turn is over, with the project's id. */
    play: (prompt: string) => run<string>(`play(${JSON.stringify(prompt)})`),
    /** As a new view does it. */
    reopen: (projectId: string) => run<void>(`reopen(${JSON.stringify(projectId)})`),
    /** Closes the view before. */
    start: (prompt: string) => run<void>(`open().startNew(${JSON.stringify(prompt)})`),
    close: () => run<void>('shown().dispose()'),
    blocks: () => run<readonly ShownBlock[]>('blocks()'),
  }
}
