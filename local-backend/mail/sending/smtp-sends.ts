// Sends the scheduled mail of mailboxes on real mail servers. Each message leaves at most once: it is stored
// as running before a connection is made, and a message that is found running at a start is never tried
// again.

import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { messageOf, recordOf } from '#shared/outside-values.ts'
import type { SampleAttachment } from '../../sample/records.ts'
import { type KeptRecords, keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'
import { accountRemovals, accountTroubles, needsSignIn } from '../accounts.ts'
import { deleteStoredFiles } from '../files.ts'
import { imapAccounts } from '../imap/imap-accounts.ts'
import { imapLogins } from '../imap/imap-logins.ts'
import { imapPasswords } from '../imap/imap-passwords.ts'
import { appendToInbox } from '../imap/mail-server.ts'
import type { MailAccount } from '../mail-account.ts'
import type { Outgoing } from './outgoing.ts'
import type { AccountLogin, Delivery } from './smtp-delivery.ts'
import type { SendProblem } from './unsent-notice.ts'

export type SmtpPlan = Readonly<{
  account: MailAccount
  dueAt: number
  asked: Outgoing
  messageId: string
  message: Readonly<{ snippet?: string; attachments: readonly SampleAttachment[] }>
  /**
   * Files that were copied from other mail for this message alone. When it is cancelled, its draft takes them
   * over.
   */
  copiedFileIds?: readonly string[]
}>

export type SmtpSend = SmtpPlan &
  Readonly<{
    id: string
    status: 'PENDING' | 'RUNNING' | 'SUCCESS' | 'FAILED' | 'CANCELLED'
    /** The upload with the message as it was sent. Kept until its copy or notice is on the mail server. */
    rawId?: string | undefined
    lacksSentCopy?: boolean
    /** A problem of which the user has not been told yet. */
    untoldProblem?: SendProblem | undefined
  }>

const CHECK_EVERY_MS = 30_000
const RETRY_MS = 60_000
const LONGEST_RETRY_MS = 3_600_000
const LONGEST_SENT_LOOK_MS = 3_600_000
const KEEP_MS = 30 * 86_400_000
/** A backend that takes longer than 5 s to end is killed. */
const END_LIMIT_MS = 4000

const INTERRUPTED: SendProblem = {
  text: 'Vedovud was ended while it was being sent, so nobody knows whether it has left.',
  isCertain: false,
}

const keptSends = keptRecords<SmtpSend>('scheduled-send')

const isUnfinished = ({ status, lacksSentCopy, untoldProblem }: SmtpSend): boolean =>
  status === 'PENDING' || status === 'RUNNING' || lacksSentCopy === true || untoldProblem !== undefined

class SmtpSends {
  readonly #store: UserStore
  readonly #kept: KeptRecords<SmtpSend>
  readonly #sends: Map<string, SmtpSend>
  /** The running work of each account, which sends one message after the other. */
  readonly #runs = new Map<string, Promise<void>>()
  /**
   * Pauses by id: of an account for all of its sends, or of a single send that was put off or still lacks its
   * copy or notice.
   */
  readonly #pauses = new Map<string, Readonly<{ until: number; lengthMs: number }>>()
  readonly #startedAt = Date.now()
  #timer: NodeJS.Timeout | undefined
  #isEnding = false
  #isClosed = false

  constructor(store: UserStore) {
    this.#store = store
    this.#kept = store.of(keptSends)
    this.#sends = new Map(this.#kept.all().map(send => [send.id, send]))
    for (const send of this.#sends.values()) this.#settleAtStart(send)
    store.of(accountRemovals).add(accountId => {
      for (const send of this.listOf(accountId)) this.#drop(send)
    })
    store.onClose(() => {
      this.#isEnding = true
      this.#isClosed = true
      clearTimeout(this.#timer)
    })
    // The first check needs the passwords, otherwise nothing could leave before the next one.
    void store
      .of(imapPasswords)
      .prepareStored()
      .then(() => this.sendDue())
  }

  find(id: string): SmtpSend | undefined {
    return this.#sends.get(id)
  }

  /** Lists the sends of an account in every state, the next one first. */
  listOf(accountId: string): readonly SmtpSend[] {
    return [...this.#sends.values()]
      .filter(({ account }) => account.accountId === accountId)
      .sort((one, other) => one.dueAt - other.dueAt)
  }

  add(plan: SmtpPlan): SmtpSend {
    const send: SmtpSend = { ...plan, id: randomUUID(), status: 'PENDING' }
    this.#save(send)
    this.#planNextCheck()
    return send
  }

  /** Stores the copy of a sent message later, because the mail server has not accepted it. */
  async fileCopyLater(sent: Omit<SmtpPlan, 'dueAt'>, raw: Uint8Array): Promise<void> {
    // The user may have removed the mailbox meanwhile, with all of its mail on this device.
    if (!this.#store.of(imapAccounts).find(sent.account.accountId)) return
    const rawId = await this.#store.uploads.add(raw)
    const id = randomUUID()
    this.#save({ ...sent, id, dueAt: Date.now(), status: 'SUCCESS', lacksSentCopy: true, rawId })
    this.#planNextCheck()
  }

  /** Cancels a waiting message. A failed one is only removed from the list. */
  cancel(id: string): void {
    const status = this.#sends.get(id)?.status
    if (status === 'PENDING') this.#change(id, { status: 'CANCELLED' })
    if (status === 'FAILED') this.#change(id, { untoldProblem: undefined })
  }

  /** Sends what is due. Called regularly, because timers stop while the computer sleeps. */
  async sendDue(): Promise<void> {
    if (this.#isEnding) return
    const accountIds = new Set(this.#unfinished().map(({ account }) => account.accountId))
    for (const accountId of accountIds) {
      if (this.#runs.has(accountId)) continue
      const run = this.#serve(accountId)
        .catch(error => console.error(`[Local backend] Scheduled mail has failed: ${messageOf(error)}`))
        .finally(() => {
          this.#runs.delete(accountId)
          this.#planNextCheck()
        })
      this.#runs.set(accountId, run)
    }
    this.#planNextCheck()
    await Promise.all(this.#runs.values())
  }

  /** Starts no further sends, and waits a few seconds for those that are running. */
  async end(): Promise<void> {
    this.#isEnding = true
    await Promise.race([Promise.all(this.#runs.values()), pause(END_LIMIT_MS, undefined, { ref: false })])
  }

  /**
   * Marks an interrupted message as failed and removes old ones. On a full disk the backend still has to
   * start, or the application would not open.
   */
  #settleAtStart(send: SmtpSend): void {
    try {
      if (send.status === 'RUNNING') {
        const interrupted: SmtpSend = { ...send, status: 'FAILED', untoldProblem: INTERRUPTED }
        // Even if this cannot be stored now, the user is told, and the next write includes it.
        this.#sends.set(send.id, interrupted)
        this.#save(interrupted)
      } else if (!isUnfinished(send) && send.dueAt < Date.now() - KEEP_MS) this.#drop(send)
    } catch (error) {
      console.warn(`[Local backend] Scheduled mail is not tidied yet: ${messageOf(error)}`)
    }
  }

  #unfinished(): readonly SmtpSend[] {
    return [...this.#sends.values()].filter(isUnfinished)
  }

  #planNextCheck(): void {
    clearTimeout(this.#timer)
    const unfinished = this.#unfinished()
    if (this.#isEnding || unfinished.length === 0) return
    const now = Date.now()
    const times = [...unfinished.map(({ dueAt }) => dueAt), ...[...this.#pauses.values()].map(p => p.until)]
    const next = Math.min(CHECK_EVERY_MS, ...times.filter(time => time > now).map(time => time - now))
    this.#timer = setTimeout(() => void this.sendDue(), next).unref()
  }

  async #serve(accountId: string): Promise<void> {
    const readLogin = (): AccountLogin | undefined => {
      const accounts = this.#store.of(imapAccounts)
      const account = accounts.find(accountId)
      const password = accounts.passwordOf(accountId)
      return account && password ? { ...account, password } : undefined
    }
    const due = () => this.listOf(accountId).filter(({ dueAt }) => dueAt <= Date.now())
    for (const { id } of due().filter(({ status }) => status === 'PENDING')) {
      if (this.#isPaused(id)) continue
      const login = readLogin()
      const mustWait = this.#isEnding || this.#isPaused(accountId) || needsSignIn(this.#store, { accountId })
      if (!login || mustWait) break
      if (await this.#send(id, login)) this.#pauses.delete(accountId)
      else this.#pause(accountId, RETRY_MS)
    }
    for (const { id } of due().filter(({ status }) => status !== 'PENDING')) {
      const login = readLogin()
      if (!login || this.#isEnding) break
      if (!this.#isPaused(id)) await this.#finish(id, login)
    }
  }

  /** Sends one message. Returns false when all messages of the account have to wait. */
  async #send(id: string, login: AccountLogin): Promise<boolean> {
    // The login is tried first, so that no message counts as running while its server cannot be reached.
    const logins = this.#store.of(imapLogins)
    const failure = await logins.tryServer('smtp', login)
    const isRefused = failure?.kind === 'refused'
    // Some providers only forbid sending. If IMAP still accepts the login, a new password would not help.
    const obstacle = isRefused ? await logins.tryServer('imap', login) : failure
    if (obstacle?.kind === 'refused') this.#askForLogin(login)
    if (obstacle) return false

    const { composeScheduled, deliverBySmtp, hasSentCopy } = await import('./smtp-delivery.ts')
    const findWaiting = () => {
      // Reads the stored record, because a second backend on the same data may have sent the message.
      const send = this.#isEnding ? undefined : this.#kept.get(id)
      if (send) this.#sends.set(id, send)
      return send?.status === 'PENDING' ? send : undefined
    }
    const waiting = findWaiting()
    if (!waiting) return true
    if (waiting.dueAt < this.#startedAt) {
      // If the data come from a backup, the message may have left already.
      const hasLeft = await hasSentCopy(this.#store, login, waiting.messageId).catch(error => {
        if (recordOf(error).code === 'needs_reauth') this.#askForLogin(login)
      })
      if (hasLeft && findWaiting()) {
        this.#change(id, { status: 'SUCCESS' })
        await deleteStoredFiles(this.#store, waiting.copiedFileIds)
      }
      if (hasLeft) return true
      // This wait has a limit, because some servers never allow searching Sent.
      const mayWait = needsSignIn(this.#store, login) || Date.now() < this.#startedAt + LONGEST_SENT_LOOK_MS
      if (hasLeft === undefined && mayWait) {
        this.#pause(id, RETRY_MS)
        return true
      }
    }
    const compose = (attachments: readonly SampleAttachment[]) =>
      composeScheduled(this.#store, login, { ...waiting, attachments })
    let problem: SendProblem | undefined
    const composed = await compose(waiting.message.attachments).catch(error => {
      problem = { text: `It could not be put together: ${messageOf(error)}.`, isCertain: true }
      return compose([])
    })
    const rawId = await this.#store.uploads.add(composed.raw)
    const send = findWaiting()
    if (!send) {
      await this.#store.uploads.delete(rawId)
      return true
    }
    if (problem) {
      this.#save({ ...send, status: 'FAILED', rawId, untoldProblem: problem })
      return true
    }

    this.#save({ ...send, status: 'RUNNING', rawId })
    const answer: Delivery = isRefused
      ? { kind: 'refused', reason: failure.providerMessage ?? '' }
      : await deliverBySmtp(login, composed)
    // The message is given up after about two hours: a mistyped domain would be put off for ever.
    const isGivenUp = answer.kind === 'put off' && this.#pauses.get(id)?.lengthMs === LONGEST_RETRY_MS
    const delivery: Delivery = isGivenUp ? { ...answer, kind: 'refused' } : answer
    if (delivery.kind === 'refused login') this.#askForLogin(login)
    const after = stateAfter(delivery)
    const isOver = after.status !== 'PENDING'
    this.#change(id, { ...after, rawId: isOver ? rawId : undefined })
    if (!isOver) await this.#store.uploads.delete(rawId)
    if (delivery.kind !== 'put off') return isOver && !isRefused
    // Only this message waits. Later ones are sent meanwhile.
    this.#pauseLonger(id)
    return true
  }

  /**
   * Stores what is still missing on the mail server: the copy in Sent, or the notice about a message that has
   * not left.
   */
  async #finish(id: string, login: AccountLogin): Promise<void> {
    const send = this.#sends.get(id)
    if (!send || !isUnfinished(send)) return
    const { account, asked, messageId, rawId, untoldProblem: problem } = send
    try {
      const raw = rawId ? await this.#store.uploads.read(rawId) : undefined
      if (send.lacksSentCopy && raw) {
        const { fileSentCopy } = await import('./smtp-delivery.ts')
        await fileSentCopy(login, raw, messageId)
        this.#change(id, { lacksSentCopy: false })
      }
      if (problem) {
        const { composeUnsentNotice } = await import('./unsent-notice.ts')
        const noticeId = `<unsent-${id}@vedovud.invalid>`
        const notice = await composeUnsentNotice({ account, asked, problem, messageId: noticeId, raw })
        await appendToInbox(this.#store, login, notice, noticeId)
      }
      this.#change(id, { lacksSentCopy: false, untoldProblem: undefined, rawId: undefined })
      this.#pauses.delete(id)
      if (rawId) await this.#store.uploads.delete(rawId)
      if (send.status === 'SUCCESS') await deleteStoredFiles(this.#store, send.copiedFileIds)
    } catch (error) {
      this.#pauseLonger(id)
      console.warn(`[Local backend] A scheduled message is not filed yet: ${messageOf(error)}`)
    }
  }

  /** Makes the application ask the user for a new login, for which the message waits. */
  #askForLogin({ accountId }: AccountLogin): void {
    this.#store.of(accountTroubles).set(accountId, { needsReauth: true })
  }

  #isPaused(id: string): boolean {
    return (this.#pauses.get(id)?.until ?? 0) > Date.now()
  }

  #pause(id: string, lengthMs: number): void {
    this.#pauses.set(id, { until: Date.now() + lengthMs, lengthMs })
  }

  #pauseLonger(id: string): void {
    this.#pause(id, Math.min(2 * (this.#pauses.get(id)?.lengthMs ?? RETRY_MS / 2), LONGEST_RETRY_MS))
  }

  #change(id: string, change: Partial<SmtpSend>): void {
    const send = this.#sends.get(id)
    if (send) this.#save({ ...send, ...change })
  }

  /**
   * Stores a send. After the end this is no longer possible, and the next start finds the message running.
   */
  #save(send: SmtpSend): SmtpSend {
    if (this.#isClosed) return send
    this.#kept.set(send.id, send)
    this.#sends.set(send.id, send)
    return send
  }

  #drop({ id, rawId, status, copiedFileIds }: SmtpSend): void {
    this.#sends.delete(id)
    this.#kept.delete(id)
    if (rawId) void this.#store.uploads.delete(rawId)
    if (status === 'PENDING') void deleteStoredFiles(this.#store, copiedFileIds)
  }
}

const stateAfter = (delivery: Delivery): Pick<SmtpSend, 'status' | 'lacksSentCopy' | 'untoldProblem'> => {
  switch (delivery.kind) {
    case 'taken':
      return { status: 'SUCCESS', lacksSentCopy: true }
    case 'taken for some': {
      const text = `The mail server has refused only these recipients: ${delivery.refused.join(', ')}.`
      return { status: 'FAILED', lacksSentCopy: true, untoldProblem: { text, isCertain: false } }
    }
    case 'refused': {
      const text = `The mail server has refused it: ${delivery.reason}`
      return { status: 'FAILED', untoldProblem: { text, isCertain: true } }
    }
    case 'unknown': {
      const text = `The connection broke while it was being sent: ${delivery.reason}`
      return { status: 'FAILED', untoldProblem: { text, isCertain: false } }
    }
    case 'out of reach':
    case 'put off':
    case 'refused login':
      return { status: 'PENDING' }
  }
}

export const smtpSends = (store: UserStore): SmtpSends => new SmtpSends(store)
