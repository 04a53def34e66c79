import type { Scene } from '../../agent/scene.ts'
import { SAMPLE_IMAP_LOGIN } from '../identities.ts'

const ADDRESS = /[^\s@]+@[^\s@]+/

const OUTCOMES = {
  connected: 'The mailbox is connected. I can read it from now on.',
  skipped: 'Then I go on without this mailbox.',
  failed: 'The mailbox could not be connected.',
}

/** Asks the user to connect the mailbox that the prompt names, or else the sample's IMAP mailbox. */
const mailbox: Scene = {
  name: 'mailbox',
  async play(agent) {
    const { outcome, facts } = await agent.askForMailbox({
      reason: 'The offers for the bridge came to a mailbox that I cannot read yet.',
      email: ADDRESS.exec(agent.prompt)?.[0] ?? SAMPLE_IMAP_LOGIN.address,
      profile: 'custom',
    })
    await agent.say(
      facts ? `${OUTCOMES[outcome]} I was told:\n\n\`\`\`\n${facts}\n\`\`\`` : OUTCOMES[outcome],
    )
  },
}

export default mailbox
