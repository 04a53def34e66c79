import { SAMPLE_IMAP_LOGIN, SAMPLE_SHARED_MAILBOX } from './identities.ts'
import { createMailbox } from './mailbox.ts'
import { Random } from './random.ts'
import { createRecentMail } from './recent/recent-mail.ts'
import type { SampleMailbox } from './records.ts'

export type SampleUser = Readonly<{ id: string; name: string; email: string }>

export type SampleOptions = Readonly<{
  /** The same seed gives the same mail, as old as it was: only the dates move on with `now`. */
  seed?: number
  now?: number
  messagesPerMailbox?: number
  /** At least this many messages lie in the Gmail inbox. */
  gmailInboxSize?: number | undefined
  /** For people to look at: the last weeks are ordinary mail, and what is odd or foreign lies below them. */
  isLifelike?: boolean
  /** False where no server stands behind that mailbox: the application asks the server itself. */
  hasImapMailbox?: boolean
  /** As lifelike data has by itself. */
  hasSharedMailbox?: boolean
}>

export type SampleData = Readonly<{
  user: SampleUser
  isLifelike: boolean
  /** Made at the first call. */
  mailboxes(): readonly SampleMailbox[]
  /** One that the user connects later. */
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
