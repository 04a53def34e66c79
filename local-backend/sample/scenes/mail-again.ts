/*
 * Plays a single read command with a handle that is not derived from the message it prints, then
 * names the sender.
 */
import { inboxOf, printEmail } from '../../agent/mail-program.ts'
import type { Scene } from '../../agent/scene.ts'
import { handleOf } from '../../mail/handles.ts'
import { mailboxes } from '../../mail/mailboxes.ts'

/** Reads a message by its short name from an earlier turn, which is no longer valid. */
const mailAgain: Scene = {
  name: 'mail again',
  async play(agent) {
    const mailbox = agent.store.of(mailboxes).of('gmail')
    const message = inboxOf(mailbox, 30).find(({ isBulk }) => !isBulk)
    if (!message) return agent.say('Your inbox has no letters.')
    // The number is fixed and lies beyond the 30 messages asked for above, whose indexes end at
    // 29. The message itself was found without it.
    const handle = handleOf(40)
    await agent.callTool(
      'bash',
      { command: `zub gmail read --account=${mailbox.owner.address} --id ${handle}` },
      () => printEmail(mailbox, message, handle),
    )
    await agent.say(`This is still the last word of **${message.from.name}**.`)
  },
}

export default mailAgain
