import { printRefusal } from '../../agent/mail-program.ts'
import type { Scene } from '../../agent/scene.ts'
import { mailboxes } from '../../mail/mailboxes.ts'

/** Tries to read only a mailbox to which the agent has no access. */
const mailRefusal: Scene = {
  name: 'mail refusal',
  async play(agent) {
    const mailbox = agent.store.of(mailboxes).of('outlook')
    await agent.callTool(
      'bash',
      { command: `zub outlook list --account ${mailbox.owner.address} --folder inbox` },
      () => printRefusal(mailbox, 'You have not opened this mailbox to the agent.'),
    )
    await agent.say('I could not look at your mail.')
  },
}

export default mailRefusal
