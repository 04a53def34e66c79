import { SAMPLE_IMAP_LOGIN } from './identities.ts'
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

const MAILBOXES = [
  { provider: 'gmail', address: USER.email },
  { provider: 'outlook', address: 'm.ellison@ellison-partner.example' },
  { provider: 'imap', address: SAMPLE_IMAP_LOGIN.address },
] as const

const FURTHER_MAILBOX_SIZE = 400

export const createSampleData = ({
  seed = 1,
  now = Date.now(),
  messagesPerMailbox = 2_500,
  gmailInboxSize,
  isLifelike = false,
  hasImapMailbox = true,
}: SampleOptions = {}): SampleData => {
  let mailboxes: readonly SampleMailbox[] | undefined
  let nextSeed = seed + MAILBOXES.length
  return {
    user: USER,
    isLifelike,
    mailboxes: () => {
      const wanted = MAILBOXES.filter(({ provider }) => hasImapMailbox || provider !== 'imap')
      mailboxes ??= wanted.map(({ provider, address }, index) => {
        const owner = { name: USER.name, address }
        const random = new Random(seed + index)
        const inboxSize = provider === 'gmail' ? gmailInboxSize : undefined
        const recent = isLifelike ? createRecentMail(provider, { random, owner, now }) : undefined
        return createMailbox({ provider, owner, size: messagesPerMailbox, inboxSize, recent }, random, now)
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
