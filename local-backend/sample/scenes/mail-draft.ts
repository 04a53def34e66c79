import { inboxOf } from '../../agent/mail-program.ts'
import type { Scene } from '../../agent/scene.ts'
import { scriptedText } from '../../assistant/scripted-text.ts'
import { keepAsFile } from '../../mail/files.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { attachedFile } from '../sample-files.ts'
import { taggedFile } from '../tagged-file.ts'

const TEXT = scriptedText(
  'thank you for the good news. I bring the larch samples, and the drawings as built are attached.',
)

/** An answer to the newest letter, with a file. It is only sent when the user does it. */
const mailDraft: Scene = {
  name: 'mail draft',
  async play(agent) {
    const mailbox = agent.store.of(mailboxes).of('gmail')
    const letter = inboxOf(mailbox, Number.POSITIVE_INFINITY).find(({ isBulk }) => !isBulk)
    if (!letter) return agent.say('Nobody has written to you, so there is nothing to answer.')
    const { from, subject } = letter
    const {
      filename,
      storageUrl = '',
      mimeType,
      size,
    } = keepAsFile(agent.store, attachedFile('Drawings as built.pdf'))
    const attachment = taggedFile('vedovud-attachment', {
      name: filename,
      url: storageUrl,
      type: mimeType,
      size: String(size),
    })
    const content = taggedFile('vedovud', {
      to: from.address,
      account: mailbox.owner.address,
      subject: /^re:/i.test(subject) ? subject : `Re: ${subject}`,
      html: `<p>Hello,</p><p>${TEXT}</p><p>Mara</p>`,
      text: `Hello,\n\n${TEXT}\n\nMara`,
      'editor-draft': 'true',
      'reply-to-message-id': letter.id,
      attachment: `\n${attachment}`,
    })
    await agent.say(`I write an answer to ${from.name}.`)
    await agent.deliver([{ path: 'drafts/Answer.vedovud', description: `Answer to ${from.name}`, content }])
    await agent.say('Read it before you send it.')
  },
}

export default mailDraft
