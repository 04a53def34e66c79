/*
 * Prepares two mail drafts and delivers them as files, without sending anything. One answers the
 * first message in the inbox that is not bulk mail, and the other carries a stored PDF to a fixed
 * recipient. If there is no such message, the scene ends before either draft is made.
 */
import { inboxOf } from '../../agent/mail-program.ts'
import type { Scene } from '../../agent/scene.ts'
import { scriptedText } from '../../ai/scripted-text.ts'
import { storeAsFile } from '../../mail/files.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { draftFile } from '../proposed-files.ts'
import { TOM } from '../recent/people.ts'
import type { SampleAttachment } from '../records.ts'
import { attachedFile } from '../sample-files.ts'
import { taggedFile } from '../tagged-file.ts'

const ANSWER = scriptedText('thank you for the good news. I bring the larch samples.')
const NEW_MAIL = scriptedText('here are the drawings as built. The railing is on the third page.')

/** Drafts an answer to the newest message, and a new message with a file. Only the user can send them. */
const mailDraft: Scene = {
  name: 'mail draft',
  async play(agent) {
    const mailbox = agent.store.of(mailboxes).of('gmail')
    // The infinite limit lets the search go through the whole inbox, however many bulk messages
    // come first.
    const letter = inboxOf(mailbox, Number.POSITIVE_INFINITY).find(({ isBulk }) => !isBulk)
    if (!letter) return agent.say('Nobody has written to you, so there is nothing to answer.')
    const { from, subject } = letter
    const account = mailbox.owner.address
    // The prefix is added only where it is missing, in upper or lower case: "Offer" becomes "Re:
    // Offer", while "RE: Offer" stays as it is.
    const answer = draftFile(ANSWER, {
      to: from.address,
      account,
      subject: /^re:/i.test(subject) ? subject : `Re: ${subject}`,
      'reply-to-message-id': letter.id,
    })
    // The file has to be stored first, because the draft refers to it by its storage address and
    // does not contain it.
    const newMail = draftFile(NEW_MAIL, {
      to: TOM.address,
      account,
      subject: 'Drawings as built',
      attachment: `\n${describeFile(storeAsFile(agent.store, attachedFile('Drawings as built.pdf')))}`,
    })
    await agent.say(`I write an answer to ${from.name}, and send ${TOM.name} the drawings.`)
    await agent.deliver([
      { path: 'drafts/Answer.vedovud', description: `Answer to ${from.name}`, content: answer },
      { path: 'drafts/Drawings.vedovud', description: `New mail to ${TOM.name}`, content: newMail },
    ])
    await agent.say('Read it before you send it.')
  },
}

/**
 * The size is turned into text like the other values of the tag.
 */
const describeFile = ({ filename, storageUrl = '', mimeType, size }: SampleAttachment): string =>
  taggedFile('vedovud-attachment', {
    name: filename,
    url: storageUrl,
    type: mimeType,
    size: String(size),
  })

export default mailDraft
