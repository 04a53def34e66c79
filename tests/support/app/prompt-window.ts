// The box in which the user writes to the agent, in the window of the running application.

import type { Page } from 'playwright'
import type {
  AgentPromptComposerProps,
  AgentSubmitPayload,
} from '#renderer/agent/chat/prompt/composer-state.ts'
import { addPageStyles, buildPageScript, runPageScript } from './page-script.ts'

/** Answers the folder of the built script. */
export const buildPromptHost = (): Promise<string> => buildPageScript('prompt-host.ts')

/** `page` is signed in. */
export const openPromptWindow = async (page: Page, hostFolder: string) => {
  await addPageStyles(page, hostFolder)
  await runPageScript(page, hostFolder)
  const run = <Answer>(script: string) => page.evaluate<Answer>(`promptHost.${script}`)
  const main = page.getByRole('main').last()
  return {
    main,
    box: main.getByRole('textbox', { name: 'Message to the agent' }),
    button: (name: string) => main.getByRole('button', { name, exact: true }),
    /** Closes the conversation before. */
    open: (inputs: AgentPromptComposerProps = {}) => run<void>(`open(${JSON.stringify(inputs)})`),
    set: (inputs: AgentPromptComposerProps) => run<void>(`set(${JSON.stringify(inputs)})`),
    /** What the composer answers, such as `getPrefillState()`. */
    ask: <Answer>(call: string) => run<Answer>(`composer().${call}`),
    drop: (names: readonly string[]) => run<void>(`drop(${JSON.stringify(names)})`),
    placeCaret: (at: number) => run<void>(`placeCaret(${at})`),
    readPlace: () => run<Readonly<Record<string, unknown>>>('readPlace()'),
    async takeSubmitted(): Promise<readonly AgentSubmitPayload[]> {
      const events = await run<readonly [name: string, ...payload: unknown[]][]>('takeEvents()')
      return events.flatMap(([name, payload]) => (name === 'submit' ? [payload as AgentSubmitPayload] : []))
    },
  }
}
