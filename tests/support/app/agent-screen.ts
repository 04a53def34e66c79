import type { Locator } from 'playwright'
import { waitFor } from '../wait-for.ts'
import type { MailScreen } from './mail-screen.ts'

/** The agent's own screen in the running application. After the sign-in. */
export const agentScreen = ({ app }: Pick<MailScreen, 'app'>) => {
  const page = () => app.page()
  const transcript = () => page().getByRole('region', { name: 'Conversation', exact: true })
  const button = (name: string) => page().getByRole('button', { name, exact: true })
  const box = () => page().getByRole('textbox', { name: 'Message to the agent' })
  const question = () => page().getByRole('region', { name: 'Question', exact: true })

  const pastConversation = (name: string): Locator =>
    page()
      .getByRole('region', { name: 'Conversations', exact: true })
      .getByRole('listitem')
      .filter({ has: page().getByText(name, { exact: true }) })
      .first()

  /** Gives the first answer to whatever the agent asks for at the moment. */
  const answerRequest = async (): Promise<void> => {
    // What is there now can be gone in the next moment.
    const soon = { timeout: 2000 }
    for (const name of ['Allow once', 'Skip', 'Send answers'])
      if (await button(name).isVisible()) await button(name).click(soon)
    const choice = question().getByRole('radio').or(question().getByRole('checkbox')).first()
    const ownWords = question().getByRole('textbox')
    if (await choice.isVisible()) {
      await choice.focus(soon)
      await page().keyboard.press('Space')
    } else if (await ownWords.isVisible()) await ownWords.fill('Whatever you like', soon)
    else return
    await page().keyboard.press('Enter')
  }

  const ask = async (prompt: string): Promise<void> => {
    await box().fill(prompt)
    await page().keyboard.press('Enter')
  }

  return {
    page,
    transcript,
    question,
    /** The box in which the user writes, with all that belongs to it. */
    composer: () => page().locator('.agent-prompt'),
    box,
    /** Beside the conversation: one file, or all of them. */
    sidePane: (title: string) => page().getByRole('region', { name: title, exact: true }),
    /** In the transcript. */
    deliveredFile: (name: string): Locator =>
      transcript()
        .getByRole('listitem')
        .filter({ has: page().getByRole('button', { name, exact: true }) }),

    /** Settles when the composer of the new conversation is there. */
    async newChat(): Promise<void> {
      await button('New conversation').click()
      await transcript().getByText('What can I do for you?').waitFor()
    },
    pastConversation,
    openPast: (name: string) => pastConversation(name).getByRole('button').first().click(),
    /** Settles when the agent has answered so many messages, whatever it asks for meanwhile. */
    async untilAnswered(count = 1): Promise<void> {
      const answers = transcript().getByRole('button', { name: 'Good answer' })
      await waitFor('the answer', async () => {
        await answerRequest()
        return (await answers.count()) >= count && !(await button('Stop').isVisible())
      })
    },

    open: () => button('Vedovud Agent').click(),
    /** In the open conversation. On the home it begins one. */
    ask,
    /** Leaves the open conversation for a new one. */
    async start(prompt: string): Promise<void> {
      await box().waitFor()
      if (await button('Back to home').isVisible()) await button('Back to home').click()
      await ask(prompt)
    },
  }
}
