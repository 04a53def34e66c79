/*
 * Plays a series of mail commands one after another: a list, a filter, a refused mailbox, and then
 * a read for each chosen letter. The letters are picked from the same list that was printed first,
 * so their handles can be worked out from their places in it.
 */
import { inboxOf, printEmail, printList, printRefusal, printRelevant } from '../../agent/mail-program.ts'
import type { Scene } from '../../agent/scene.ts'
import { handleOf } from '../../mail/handles.ts'
import { mailboxes } from '../../mail/mailboxes.ts'

const SCANNED = 60
const QUESTION = 'footbridge'
const LISTED = 12
const READ = 2
const COMMAND_MS = 900

/**
 * Searches the inbox in two ways, reads two messages in full, and tries a mailbox to which the agent has no
 * access.
 */
const mailSearch: Scene = {
  name: 'mail search',
  async play(agent) {
    const mailbox = agent.store.of(mailboxes).of('gmail')
    const { address } = mailbox.owner
    const messages = inboxOf(mailbox, LISTED)
    // The output is already complete when this is called. Only its arrival is delayed, by 900
    // milliseconds.
    const run = (command: string, output: string) =>
      agent.callTool('bash', { command }, async () => {
        await agent.wait(COMMAND_MS)
        return output
      })

    await agent.say('I look through your inbox for what waits for an answer.')
    await run(
      `zub gmail list --account ${address} --folder inbox --limit ${LISTED}`,
      printList(mailbox, messages),
    )
    await run(
      `zub gmail filter --account ${address} --folder inbox --about ${QUESTION}`,
      printRelevant(mailbox, inboxOf(mailbox, SCANNED), QUESTION),
    )
    const closed = agent.store.of(mailboxes).of('outlook')
    await run(
      `zub outlook list --account "${closed.owner.address}" --folder inbox`,
      printRefusal(closed, 'You have not opened this mailbox to the agent.'),
    )
    // Bulk mail is left out before the cut, so two letters are read if the twelve listed messages
    // hold that many, and otherwise fewer.
    const letters = messages.filter(({ isBulk }) => !isBulk).slice(0, READ)
    for (const message of letters) {
      // The index is the place in the full list, not among the letters. If the first message is
      // bulk mail, the first letter has index 1.
      const handle = handleOf(messages.indexOf(message))
      await run(`zub gmail read --account=${address} --id ${handle}`, printEmail(mailbox, message, handle))
    }
    const read = letters.map(({ from, subject }) => `- **${from.name}**: ${subject}`)
    await agent.say(`I have read these letters in full:\n\n${read.join('\n')}`)
  },
}

export default mailSearch
