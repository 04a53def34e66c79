import type { Locator } from 'playwright'
import type { MailScreen } from './mail-screen.ts'

/** The agent's own screen in the running application. After the sign-in. */
export const agentScreen = ({ app }: Pick<MailScreen, 'app'>) => {
  const page = () => app.page()
  const transcript = () => page().getByRole('region', { name: 'Conversation', exact: true })
  return {
    page,
    transcript,
    box: () => page().getByRole('textbox', { name: 'Message to the agent' }),
    /** Beside the conversation: one file, or all of them. */
    sidePane: (title: string) => page().getByRole('region', { name: title, exact: true }),
    /** In the transcript. */
    deliveredFile: (name: string): Locator =>
      transcript()
        .getByRole('listitem')
        .filter({ has: page().getByRole('button', { name, exact: true }) }),

    open: () => page().getByRole('button', { name: 'Vedovud Agent' }).click(),
    async ask(prompt: string): Promise<void> {
      await page().getByRole('textbox', { name: 'Message to the agent' }).fill(prompt)
      await page().keyboard.press('Enter')
    },
  }
}
