import type { Locator } from 'playwright'
import { waitFor } from '../wait-for.ts'
import type { MailScreen } from './mail-screen.ts'

/** Finds and operates the agent's screen in the running application. Needs a signed-in user. */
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

  /** Answers the agent's open question with the first choice. */
  const answerRequest = async (): Promise<void> => {
    // A short limit, because the question can close at any moment.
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
    /** Finds the composer for prompts, with its buttons. */
    composer: () => page().locator('.agent-prompt'),
    box,
    /** Finds the pane beside the conversation, which shows one file or the list of them. */
    sidePane: (title: string) => page().getByRole('region', { name: title, exact: true }),
    /** Finds a delivered file in the transcript. */
    deliveredFile: (name: string): Locator =>
      transcript()
        .getByRole('listitem')
        .filter({ has: page().getByRole('button', { name, exact: true }) }),

    /** Opens a new conversation, and waits for its composer. */
    async newChat(): Promise<void> {
      await button('New conversation').click()
      await transcript().getByText('What can I do for you?').waitFor()
    },
    pastConversation,
    openPast: (name: string) => pastConversation(name).getByRole('button').first().click(),
    /** Waits until the agent has answered that many messages, and answers its questions meanwhile. */
    async untilAnswered(count = 1): Promise<void> {
      const answers = transcript().getByRole('button', { name: 'Good answer' })
      await waitFor('the answer', async () => {
        await answerRequest()
        return (await answers.count()) >= count && !(await button('Stop').isVisible())
      })
    },

    open: () => button('Vedovud Agent').click(),
    /** Sends a prompt in the open conversation. On the home this begins a new one. */
    ask,
    /** Sends a prompt in a new conversation. */
    async start(prompt: string): Promise<void> {
      await box().waitFor()
      if (await button('Back to home').isVisible()) await button('Back to home').click()
      await ask(prompt)
    },
  }
}
