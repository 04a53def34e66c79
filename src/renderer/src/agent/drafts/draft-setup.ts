// Prepares the card when it opens: finds the account, the quoted message, and the draft that an earlier card of this file has
// saved.

import { containsReferenceQuote, type QuoteMode } from '#renderer/compose/quote-block.ts'
import { callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import { lacksFiles, readFilesOf } from '#renderer/mail/quoted-files.ts'
import { resolveEmailAccount } from '#renderer/mail/resolve-email-account.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ReadEmailQuery } from '#shared/types/reading.ts'
import type { DraftCardContext } from './card-context.ts'
import { digestText, isUnquoted, readVedovudDraftBinding } from './draft-binding.ts'
import type { createDraftSending } from './draft-sending.ts'
import { useOpenDrafts } from './open-drafts.ts'
import type { createStoredDraft } from './stored-draft.ts'
import { awaitWriteBack } from './write-backs.ts'

type Needed = typeof createStoredDraft | typeof createDraftSending

export const createDraftSetup = (card: DraftCardContext<Needed>) => {
  const { inputs, scope, parsed, quoteIntent, state, mail, log, actions } = card

  const resolveAccount = (accounts: readonly Account[]) =>
    resolveEmailAccount({
      accounts,
      surface: 'agent-draft-card',
      email: parsed?.account ?? null,
      messageId: quoteIntent?.targetId ?? null,
    })

  const chooseAccount = async (accounts: readonly Account[]): Promise<Account | undefined> => {
    const isSaved = (account: Account): boolean =>
      actions.isStoredIn(account) && sameEmail(account.email, parsed?.account)
    const saved = quoteIntent ? undefined : accounts.find(isSaved)
    if (saved) return saved
    const resolution = await resolveAccount(accounts)
    if (resolution.status === 'resolved') return resolution.account
    // Accounts of two providers can have the same address. In that case the message is sent from one of them.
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
    // An update of the accounts during the setup can start this function twice.
    if (state.accounts.length > 0) return
    state.activeAccountId = chosen?.id ?? null
    state.accounts = accounts
  }

  listenToMain(main =>
    main.mail?.onAccountsUpdated(({ accounts }) => {
      // A request for an empty list would cause this update again.
      if (!accounts?.length || state.accounts.length > 0 || card.isClosed.value) return
      void resolveAccounts()
    }),
  )

  /** Includes the files of the message, which the composer needs when it opens. */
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
    // A draft that was saved before already contains the quote, and must not get a second one.
    else state.serverQuoteFallback = !containsReferenceQuote(parsed?.html ?? '')
  }

  const readScheduleGate = async (): Promise<void> => {
    const session = await callMainPlain(main => main.auth?.getSession())
    state.canScheduleSend = session.success && session.data?.gkAiInboxScheduleSend === true
  }

  /** Finds the account of a draft that was sent elsewhere, so that the user can open the message. */
  const findSender = async (): Promise<void> => {
    const { end } = card
    if (end.value?.kind !== 'sent' || !end.value.messageId) return
    const resolution = await resolveAccount(await listAccounts())
    const accountId = resolution.status === 'resolved' ? resolution.account.id : null
    state.end = { ...end.value, accountId }
  }

  const prepare = async (): Promise<void> => {
    if (card.isClosed.value) return findSender()
    await useOpenDrafts().waitForSendEnd(scope)
    await actions.reportInterruptedSend()
    if (card.isClosed.value) return
    // An earlier card of this file may still be saving its last changes.
    await awaitWriteBack(scope.projectId, { name: scope.path, path: scope.path })
    state.storedDraft = readVedovudDraftBinding(scope)
    state.isOwnText = card.isUnsavedText || state.storedDraft?.textDigest === digestText(inputs.content)
    state.isUnquoted = isUnquoted(scope)
    await resolveAccounts()
    await resolveOriginMail()
    await readScheduleGate()
    // Comes last, because it fails while the draft's server does not answer.
    await actions.verifyIdentity()
  }

  return {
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
