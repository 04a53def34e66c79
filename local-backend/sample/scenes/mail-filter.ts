/*
 * Plays one filter command over the newest part of the inbox and reports how many messages were
 * scanned, not how many were kept.
 */
import { inboxOf, printRelevant } from '../../agent/mail-program.ts'
import type { Scene } from '../../agent/scene.ts'
import { mailboxes } from '../../mail/mailboxes.ts'

const SCANNED = 60
const SCAN_MS = 2500

/** Filters mail by a question: the words that the prompt puts in quotes. */
const mailFilter: Scene = {
  name: 'mail filter',
  opening: 'The emails you listed for my request are too broad',
  async play(agent) {
    const mailbox = agent.store.of(mailboxes).of('gmail')
    // Takes the first quoted words: `about "lock times" or "tide"` gives "lock times". Without
    // quotes, the question is "footbridge".
    const question = agent.prompt.match(/"([^"]+)"/)?.[1] ?? 'footbridge'
    const messages = inboxOf(mailbox, SCANNED)
    // JSON.stringify adds the quotes that keep several words together as one argument.
    const command = `zub gmail filter --account ${mailbox.owner.address} --folder inbox --about ${JSON.stringify(question)}`
    await agent.callTool('bash', { command, description: 'Keep what matters' }, async () => {
      await agent.wait(SCAN_MS)
      return printRelevant(mailbox, messages, question)
    })
    await agent.say(`I have looked at ${messages.length} messages and kept those about "${question}".`)
  },
}

export default mailFilter
