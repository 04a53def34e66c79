import { SAMPLE_IMAP_LOGIN } from './identities.ts'
import { createMailbox } from './mailbox.ts'
import { Random } from './random.ts'
import type { SampleMailbox } from './records.ts'

export type SampleUser = Readonly<{ id: string; name: string; email: string }>

export type SampleOptions = Readonly<{
  /** The same seed gives the same mail, as old as it was: only the dates move on with `now`. */
  seed?: number
  now?: number
  messagesPerMailbox?: number
}>

export type SampleData = Readonly<{
  user: SampleUser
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
}: SampleOptions = {}): SampleData => {
  let mailboxes: readonly SampleMailbox[] | undefined
  let nextSeed = seed + MAILBOXES.length
  return {
    user: USER,
    mailboxes: () => {
      mailboxes ??= MAILBOXES.map(({ provider, address }, index) =>
        createMailbox(
          { provider, owner: { name: USER.name, address }, size: messagesPerMailbox },
          new Random(seed + index),
          now,
        ),
      )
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
