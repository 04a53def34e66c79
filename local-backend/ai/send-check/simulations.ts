// Simulated reviews of the sample user's sent mail, the newest first. They are kept until the backend ends.

import { createHash, randomBytes } from 'node:crypto'
import type { SendCheckDraft } from '#shared/send-check/draft.ts'
import type { SendCheckRuleSettings } from '#shared/send-check/rules.ts'
import type {
  SendCheckFeedback,
  SendCheckSimulationEvaluation,
  SendCheckSimulationItem,
  SendCheckSimulationRun,
} from '#shared/send-check/simulation.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import type { SampleContact, SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'
import { reviewDraft } from './review.ts'
import { settingsOf, storedRules } from './stored-rules.ts'

type SentMail = Readonly<{ account: string; message: SampleMessage }>
type Page = Readonly<{ locale: string; limit: number; cursor?: string | undefined }>

/**
 * A byte gives two digits, so the length must be even: 32 digits take 16 random bytes.
 */
const hexText = (length: number): string => randomBytes(length / 2).toString('hex')

/**
 * Holds the runs and the mail still to come. `prepare` creates a run, and `evaluate` and `judge`
 * add to it by putting a changed copy in its place. A run that a caller got earlier therefore does
 * not show later results, and `find` must be asked for the current one.
 */
export class Simulations {
  readonly #store: UserStore
  readonly #runs = new Map<string, SendCheckSimulationRun>()
  /** Maps a cursor to the mail that is still to be reviewed. */
  readonly #following = new Map<string, readonly SentMail[]>()

  constructor(store: UserStore) {
    this.#store = store
  }

  /** Reviews the next page of sent mail. Undefined for an unknown cursor. */
  prepare({ locale, limit, cursor }: Page): SendCheckSimulationRun | undefined {
    // Without a cursor the mail is listed anew. A cursor goes on with the list as it stood at the
    // first page, so mail sent in the meantime does not shift the pages. Its entry is kept after
    // use, and the same cursor gives the same mail again.
    const mail = cursor === undefined ? this.#listSent() : this.#following.get(cursor)
    if (!mail) return undefined
    const following = mail.slice(limit)
    // Null marks the last page. With 25 messages and a limit of 10, the rest is 15, then 5, then
    // empty, so the third page has no cursor.
    const nextCursor = following.length > 0 ? hexText(32) : null
    if (nextCursor) this.#following.set(nextCursor, following)
    const run = {
      runId: hexText(32),
      createdAt: new Date().toISOString(),
      pageSize: limit,
      nextCursor,
      items: mail.slice(0, limit).map(sent => itemOf(sent, locale)),
      baselineSettings: settingsOf(this.#store.of(storedRules).get()),
      results: {},
      feedback: {},
      accountErrors: [],
    }
    this.#runs.set(run.runId, run)
    return run
  }

  find(runId: string): SendCheckSimulationRun | undefined {
    return this.#runs.get(runId)
  }

  evaluate(
    run: SendCheckSimulationRun,
    itemId: string,
    settings: SendCheckRuleSettings,
  ): SendCheckSimulationEvaluation | undefined {
    // An unknown item returns before anything has been stored.
    const draft = run.items.find(({ id }) => id === itemId)?.draft
    if (!draft) return undefined
    // A new id for each evaluation keeps repeated reviews of one item side by side in `results`,
    // for example under different settings.
    const snapshotId = hexText(24)
    const review = reviewDraft(draft, settings)
    const evaluation = { itemId, snapshotId, settings, status: 'completed', ...review } as const
    this.#change(run, ({ results }) => ({ results: { ...results, [snapshotId]: evaluation } }))
    return evaluation
  }

  judge(run: SendCheckSimulationRun, itemId: string, given: SendCheckFeedback): void {
    // Stored by item, so a later judgement replaces the earlier one.
    this.#change(run, ({ feedback }) => ({ feedback: { ...feedback, [itemId]: given } }))
  }

  #change(
    { runId }: SendCheckSimulationRun,
    change: (run: SendCheckSimulationRun) => Partial<SendCheckSimulationRun>,
  ): void {
    // Starts from the stored run and not from the one passed in, which may be older. Otherwise two
    // evaluations that began with the same object would lose the result of the first.
    const run = this.#runs.get(runId)
    if (run) this.#runs.set(runId, { ...run, ...change(run) })
  }

  /**
   * Collects from all mailboxes. The sort works in place, but on the new array from `flatMap`, so
   * the order in the store stays as it is.
   */
  #listSent(): readonly SentMail[] {
    return this.#store
      .of(mailboxes)
      .all.flatMap(mailbox => {
        const sentFolder = mailbox.folderId('sent')
        return mailbox.messages
          .filter(({ folderIds }) => folderIds.includes(sentFolder))
          .map(message => ({ account: mailbox.owner.address, message }))
      })
      .sort((one, other) => other.message.date - one.message.date)
  }
}

export const simulations = (store: UserStore): Simulations => new Simulations(store)

const itemOf = (sent: SentMail, locale: string): SendCheckSimulationItem => {
  const { account, message } = sent
  // Derived from the account and the message, so the same mail has the same item id in each run.
  // The account keeps messages of two mailboxes apart that share an id.
  const id = createHash('sha256').update(`${account} ${message.id}`).digest('hex').slice(0, 24)
  const { subject, date } = message
  const draft = draftOf(sent, locale)
  return { id, subject, account, sentAt: new Date(date).toISOString(), warnings: [], draft }
}

const addressesOf = (contacts: readonly SampleContact[] = []): readonly string[] =>
  contacts.map(({ address }) => address)

/**
 * Serves both the message and the one it answers. Each paragraph becomes at least one line of the
 * body, which is what `findLine` later returns as a passage.
 */
const outlineOf = ({ to, cc, subject, paragraphs }: SampleMessage) => ({
  to: addressesOf(to),
  cc: addressesOf(cc),
  subject,
  body: paragraphs.join('\n'),
})

/**
 * Rebuilds the draft as it was at the time of sending, so `now` is the date of the message and not
 * the present. No `bodyFacts` are given, so the rules that count pictures or links pass here.
 */
const draftOf = ({ account, message }: SentMail, locale: string): SendCheckDraft => {
  const { from, bcc, previous, attachments, date } = message
  return {
    locale,
    now: new Date(date).toISOString(),
    timeZone: 'UTC',
    mode: previous ? 'reply' : 'new',
    from: from.address,
    selfAddresses: [account],
    ...outlineOf(message),
    bcc: addressesOf(bcc),
    quotedBody: '',
    signature: '',
    original: previous ? { from: previous.from.address, ...outlineOf(previous) } : null,
    attachments: attachments.map(({ filename, mimeType, size, isInline }) => ({
      filename,
      mimeType,
      size,
      inline: isInline === true,
      status: 'existing',
    })),
  }
}
