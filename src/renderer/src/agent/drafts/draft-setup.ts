// Prepares the card: its mailbox, the quoted message, and the draft that an earlier card of this file has saved.

import { forwardedNameOf } from '#renderer/compose/file-identity.ts'
import { containsReferenceQuote, type QuoteMode } from '#renderer/compose/quote-block.ts'
import { callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { lacksFiles, readFilesOf } from '#renderer/mail/quoted-files.ts'
import { resolveEmailAccount } from '#renderer/mail/resolve-email-account.ts'
import { isShownInDraft } from '#renderer/mail/thread-files.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ReadEmailQuery } from '#shared/types/reading.ts'
import type { DraftCardContext } from './card-context.ts'
import {
  digestText,
  isUnquoted,
  readVedovudDraftBinding,
  type VedovudDraftBinding,
  writeVedovudDraftBinding,
} from './draft-binding.ts'
import { useOpenDrafts } from './open-drafts.ts'
import { awaitWriteBack } from './write-backs.ts'

/** The second one: only this device had the draft, and it is no longer here. */
const GONE_CODES: readonly (string | undefined)[] = ['email-gone', 'draft-not-synced']

type Needed = 'draftPersistence' | 'noticeWords' | 'tellOfCutOffSend'

export const createDraftSetup = (card: DraftCardContext<Needed>) => {
  const { inputs, scope, parsed, quoteIntent, state, mail, log, actions } = card
  let stored: VedovudDraftBinding | null = null
  let verification: Promise<void> | null = null

  const isStoredIn = ({ id, platform }: Account): boolean =>
    id === stored?.accountId && platform === stored.platform

  const resolveAccount = (accounts: readonly Account[]) =>
    resolveEmailAccount({
      accounts,
      surface: 'agent-draft-card',
      email: parsed?.account ?? null,
      messageId: quoteIntent?.targetId ?? null,
    })

  const chooseAccount = async (accounts: readonly Account[]): Promise<Account | undefined> => {
    const isSaved = (account: Account): boolean =>
      isStoredIn(account) && sameEmail(account.email, parsed?.account)
    const saved = quoteIntent ? undefined : accounts.find(isSaved)
    if (saved) return saved
    const resolution = await resolveAccount(accounts)
    if (resolution.status === 'resolved') return resolution.account
    // Two providers can have a mailbox of one address. The message leaves from one of these.
    const candidates = resolution.status === 'ambiguous' ? resolution.candidates : accounts
    return (
      candidates.find(({ isGlobalDefault }) => isGlobalDefault) ??
      candidates.find(({ isDefault }) => isDefault) ??
      candidates[0]
    )
  }

  const listAccounts = () => mail.listAccounts({ includeFolders: false }).catch(() => [])

  const resolveAccounts = async (): Promise<void> => {
    const accounts = await listAccounts()
    if (accounts.length === 0) return
    const chosen = await chooseAccount(accounts)
    // News of the mailboxes while the card opens has it ask twice.
    if (state.accounts.length > 0) return
    state.activeAccountId = chosen?.id ?? null
    state.accounts = accounts
    // Without mailboxes the stored draft could not be looked for.
    verification = null
  }

  listenToMain(main =>
    main.mail?.onAccountsUpdated(({ accounts }) => {
      // Asking for an empty list causes this push again.
      if (!accounts?.length || state.accounts.length > 0 || card.isClosed.value) return
      void resolveAccounts()
    }),
  )

  /** The composer takes the files over as it opens. */
  const readQuotedMail = async (query: ReadEmailQuery, mode: QuoteMode): Promise<EmailRow> => {
    const origin = await mail.readEmail(query)
    return lacksFiles(origin, mode) ? readFilesOf(origin, mail) : origin
  }

  const resolveOriginMail = async (): Promise<void> => {
    if (!quoteIntent) return
    const accountId = state.activeAccountId
    const query = accountId && { emailId: quoteIntent.targetId, accountId, followsMoves: true }
    const origin = query && (await readQuotedMail(query, quoteIntent.mode).catch(() => null))
    if (origin && (origin.htmlBody || origin.textBody)) state.originMail = origin
    // A draft that was saved before has its quote, and would get a second one.
    else state.serverQuoteFallback = !containsReferenceQuote(parsed?.html ?? '')
  }

  const readStoredDraft = async ({
    accountId,
    messageId,
    draftId,
  }: VedovudDraftBinding): Promise<EmailRow | null> => {
    const query = { emailId: messageId ?? '', accountId, folderWellKnownName: 'drafts' }
    try {
      // What was written in Drafts without a connection is on no server.
      const waiting = await mail.getPendingDraft(query.emailId).catch(() => null)
      if (waiting) return await mail.readEmail({ ...query, cacheOnly: true })
      return await mail.readEmail({ ...query, draftId: draftId ?? undefined, forceRemote: true })
    } catch (error) {
      if (error instanceof MailIpcError && GONE_CODES.includes(error.code)) return null
      throw new Error(messageOf(error) || 'Could not verify saved draft', { cause: error })
    }
  }

  /** Whether it has files that the card has never shown. */
  const holdsMore = ({ attachments, htmlBody }: EmailRow): boolean => {
    const shown = [
      ...(state.originMail?.attachments ?? []),
      ...(card.composer.value?.snapshot().attachments ?? []),
    ]
    // The project's text can still name a file that the user has taken out since.
    const listed = [parsed, card.parse(inputs.content)].flatMap(text => text?.attachments ?? [])
    const names = [...shown.map(forwardedNameOf), ...listed.map(({ name }) => name)]
    return (attachments ?? []).some(file => !isShownInDraft(file, htmlBody) && !names.includes(file.filename))
  }

  /** Whether the card goes on with it. */
  const isSameDraft = (draft: EmailRow): boolean => {
    const isNew = actions.noticeWords(draft)
    // When the user has gone on in Drafts, neither that nor a newer text of the file may replace the other.
    const isFileKnown = !card.isUnsavedText && stored?.textDigest === digestText(inputs.content)
    if (state.ready || !isFileKnown)
      return !isNew && !stored?.isUnseen && !(state.isOwnText && holdsMore(draft))
    // The file cannot name what was attached there, and the next save would take it away.
    if (isNew || draft.attachments?.length)
      card.showMailboxDraft({ ...draft, accountId: stored?.accountId ?? draft.accountId }, isNew)
    return true
  }

  const restoreStoredDraft = async (): Promise<void> => {
    if (!stored?.messageId || !state.accounts.some(isStoredIn)) return
    const draft = await readStoredDraft(stored)
    const { accountId, draftId, messageId, hasLeft = false } = stored
    state.hasLeftDrafts = hasLeft
    if (draft?.isDraft && (draft.accountId ?? accountId) === accountId && isSameDraft(draft))
      actions.draftPersistence.restore({
        ...stored,
        draftId: draft.draftId || draftId,
        messageId: draft.id || messageId,
      })
    else if (!actions.draftPersistence.identity()) {
      state.hasLeftDrafts ||= !draft?.isDraft
      // Until it is saved anew, each card of the file finds out that it has left.
      if (draft?.isDraft) writeVedovudDraftBinding(scope, null)
    }
  }

  const verifyIdentity = async (): Promise<void> => {
    verification ??= restoreStoredDraft()
    try {
      await verification
    } catch (error) {
      verification = null
      throw error
    }
  }

  const readScheduleGate = async (): Promise<void> => {
    const session = await callMainPlain(main => main.auth?.getSession())
    state.canScheduleSend = session.success && session.data?.gkAiInboxScheduleSend === true
  }

  /** For a file that was sent elsewhere: the user can still look at the message. */
  const findSender = async (): Promise<void> => {
    const { end } = card
    if (end.value?.kind !== 'sent' || !end.value.messageId) return
    const resolution = await resolveAccount(await listAccounts())
    const accountId = resolution.status === 'resolved' ? resolution.account.id : null
    state.end = { ...end.value, accountId }
  }

  const prepare = async (): Promise<void> => {
    if (card.isClosed.value) return findSender()
    await useOpenDrafts().untilSendEnds(scope)
    await actions.tellOfCutOffSend()
    if (card.isClosed.value) return
    // An earlier card of the same file may be saving its last words.
    await awaitWriteBack(scope.projectId, { name: scope.path, path: scope.path })
    stored = readVedovudDraftBinding(scope)
    state.isOwnText = card.isUnsavedText || stored?.textDigest === digestText(inputs.content)
    state.isUnquoted = isUnquoted(scope)
    await resolveAccounts()
    await resolveOriginMail()
    await readScheduleGate()
    // Last, because it fails while the draft's server does not answer.
    await verifyIdentity()
  }

  return {
    readStoredDraft,
    verifyIdentity,

    async setUp(): Promise<void> {
      try {
        await prepare()
      } catch (error) {
        log.warn(`[AgentComposerHost] draft preparation failed reason:${messageOf(error)}`)
      }
      state.ready = true
    },
  }
}
