// Writes the answers of the sample's people to invitations.

import { SAMPLE_GROUP } from '../../sample/identities.ts'
import { type InviteResponse, replySubject } from '../invitation-answers.ts'
import { attachCalendarFile, isCalendarFile, readInvitationFile, writeReply } from '../invitation-file.ts'
import { contentOf } from './outgoing.ts'
import { createReplyHeaders, type TravellingMail } from './travelling-mail.ts'

const HABITS: readonly InviteResponse[] = ['ACCEPTED', 'ACCEPTED', 'TENTATIVE', 'DECLINED']

/** Returns how a person answers invitations, which is always the same. */
export const habitOf = (address: string): InviteResponse => {
  const sum = [...address.toLowerCase()].reduce((total, letter) => total + (letter.codePointAt(0) ?? 0), 0)
  return HABITS[sum % HABITS.length] ?? 'ACCEPTED'
}

/**
 * Writes the answers to an invitation. `meeting` identifies a meeting and a person, in every message about
 * it.
 */
export const createGuestAnswers = (mail: TravellingMail, people: readonly string[]) => {
  const file = readInvitationFile(mail.attachments.find(isCalendarFile)?.text ?? '')
  const organizer = file?.record.organizer
  if (!organizer || file.record.method !== 'REQUEST') return []
  return people
    .filter(address => address !== SAMPLE_GROUP.address)
    .map(address => {
      const name = mail.to.find(person => person.address === address)?.name ?? ''
      const response = habitOf(address)
      const subject = replySubject(response, file.record.summary ?? '')
      const answer: TravellingMail = {
        ...createReplyHeaders(mail, { name, address }),
        ...contentOf({ body: subject, content_type: 'text/plain' }),
        to: [{ name: organizer.name ?? '', address: organizer.email }],
        subject,
        attachments: [attachCalendarFile(writeReply(file, address, response))],
        isAutomatic: true,
      }
      return { meeting: JSON.stringify([file.record.uid, address]), answer }
    })
}
