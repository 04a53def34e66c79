// Creates all data of a sample user. The options decide how much mail there is and how it looks.

import { SAMPLE_IMAP_LOGIN, SAMPLE_SHARED_MAILBOX } from './identities.ts'
import { createMailbox } from './mailbox.ts'
import { Random } from './random.ts'
import { createRecentMail } from './recent/recent-mail.ts'
import type { SampleMailbox } from './records.ts'

export type SampleUser = Readonly<{ id: string; name: string; email: string }>

export type SampleOptions = Readonly<{
  /** Decides the generated mail. The same seed gives the same mail, with dates relative to `now`. */
  seed?: number
  now?: number
  messagesPerMailbox?: number
  /** The least number of messages in the Gmail inbox. */
  gmailInboxSize?: number | undefined
  /**
   * Whether a person will look at the data. The last weeks are then ordinary mail, and unusual or foreign
   * mail is older.
   */
  isLifelike?: boolean
  /**
   * Whether the user has the IMAP mailbox. False when no mail server runs for it, because the application
   * connects to that server itself.
   */
  hasImapMailbox?: boolean
  /** Whether the user has a shared mailbox. Lifelike data always has one. */
  hasSharedMailbox?: boolean
}>

export type SampleData = Readonly<{
  user: SampleUser
  isLifelike: boolean
  /** Returns the mailboxes, which the first call generates. */
  mailboxes(): readonly SampleMailbox[]
  /** Creates a mailbox that the user connects later. */
  furtherMailbox(provider: SampleMailbox['provider'], address: string): SampleMailbox
}>

const USER: SampleUser = {
  id: '6f1d0c52-8a3e-4b57-9c21-5e7f0a94d3b8',
  name: 'Mara Ellison',
  email: 'mara.ellison@mailmoor.example',
}

const OFFICE_ADDRESS = 'm.ellison@ellison-partner.example'

type Place = Pick<SampleMailbox, 'provider' | 'owner' | 'sharedThrough'>

const MAILBOXES: readonly Place[] = [
  { provider: 'gmail', owner: { name: USER.name, address: USER.email } },
  { provider: 'outlook', owner: { name: USER.name, address: OFFICE_ADDRESS } },
  { provider: 'imap', owner: { name: USER.name, address: SAMPLE_IMAP_LOGIN.address } },
  { provider: 'outlook', owner: SAMPLE_SHARED_MAILBOX, sharedThrough: OFFICE_ADDRESS },
]

const FURTHER_MAILBOX_SIZE = 400

export const createSampleData = ({
  seed = 1,
  now = Date.now(),
  messagesPerMailbox = 2_500,
  gmailInboxSize,
  isLifelike = false,
  hasImapMailbox = true,
  hasSharedMailbox = isLifelike,
}: SampleOptions = {}): SampleData => {
  let mailboxes: readonly SampleMailbox[] | undefined
  let nextSeed = seed + MAILBOXES.length
  return {
    user: USER,
    isLifelike,
    mailboxes: () => {
      const wanted = MAILBOXES.filter(
        ({ provider, sharedThrough }) =>
          (hasImapMailbox || provider !== 'imap') && (hasSharedMailbox || !sharedThrough),
      )
      mailboxes ??= wanted.map((place, index) => {
        const { provider, owner, sharedThrough } = place
        const random = new Random(seed + index)
        const size = sharedThrough ? Math.min(messagesPerMailbox, FURTHER_MAILBOX_SIZE) : messagesPerMailbox
        const inboxSize = provider === 'gmail' ? gmailInboxSize : undefined
        const recent = isLifelike
          ? createRecentMail(sharedThrough ? 'shared' : provider, { random, owner, now })
          : undefined
        return createMailbox({ ...place, size, inboxSize, recent }, random, now)
      })
      return mailboxes
    },
    furtherMailbox: (provider, address) => {
      const size = Math.min(messagesPerMailbox, FURTHER_MAILBOX_SIZE)
      return createMailbox(
        { provider, owner: { name: USER.name, address }, size },
        new Random(nextSeed++),
        now,
      )
    },
  }
}
