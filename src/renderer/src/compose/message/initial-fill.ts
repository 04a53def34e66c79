// Fills an empty composer with the message that its host asked for. The editor shows it afterwards.

import { nextTick } from 'vue'
import { materializeLooseNewlines } from '#renderer/core/html/html-newlines.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { findOpenNames } from '#renderer/mail/open-names.ts'
import { isPlainTextContent, plainBodyToHtml, plainToHtml } from '#shared/mail/plain-html.ts'
import { buildForwardSubject, buildReplySubject } from '#shared/mail/reply-subject.ts'
import type { ComposerMode, OpenNames } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { entryOfAgentFile, entryOfStoredFile } from '../attachments/attachment-list.ts'
import { classifyQuoteBoundary } from '../body/quote-boundary.ts'
import type { AgentDraft, ComposerContext } from '../composer-context.ts'
import { hasHtmlContent } from '../editor/body-content-test.ts'
import type { createBodySync } from '../editor/body-sync.ts'
import { unwrapBodyFontFamily } from '../editor/fonts.ts'
import { buildForwardHtml, buildQuoteBlock, buildReplyHtml, containsReferenceQuote } from '../quote-block.ts'
import { RECIPIENT_FIELDS } from '../recipients/chip-moves.ts'
import { listNamesWithoutAddress } from '../recipients/recipient-text.ts'
import { buildReplyRecipients, type RecipientSet } from '../reply-recipients.ts'
import { PROMO_LINE_TEXT } from '../signatures/signature-marks.ts'
import {
  injectPromoSignatureForMode,
  injectSignatureForMode,
  stripPromoSignature,
  stripSignature,
  wrapSignature,
} from '../signatures/signature-placement.ts'
import { useSignatures } from '../store/signature-store.ts'
import type { createFromIdentity } from './from-identity.ts'
import type { createWireBody } from './wire-body.ts'

const PROMO_SIGNATURE_HTML = `<div data-vdv-sig="1" style="font-size:12px;color:#767676">${PROMO_LINE_TEXT}</div>`

/**
 * The fill writes to the state, and recipient names without an address go straight into the rows.
 * The signature is placed by signatureMode, which all signing here shares, so a later signing
 * follows the same rule as the first.
 */
export const createInitialFill = (
  composer: ComposerContext<typeof createFromIdentity | typeof createBodySync | typeof createWireBody>,
) => {
  const { inputs, state, recipientRows, selectedAccount, isReply, aiWrite, actions } = composer
  const { track } = useTracking()
  const signatures = useSignatures()

  /** Whether the draft was saved before. It has its signature then, or the user has removed it. */
  const isSavedDraft = () =>
    inputs.mode === 'draft' && (!inputs.initialDraft || inputs.initialDraft.isEdited === true)

  /** The mode by which the message is signed. "draft" stands for a saved one, which is not signed again. */
  const signatureMode = (): ComposerMode => {
    // An agent's draft that nobody has edited is signed like the message it stands for: with
    // quoteMode "forward" as a forward, without a quoteMode as a new message.
    if (inputs.mode === 'draft' && !isSavedDraft()) return inputs.quoteMode ?? 'new'
    // A new message whose prefilled body already holds a quote is signed as a reply, since there
    // is quoted text to place the signature against.
    const quotesAlready = inputs.mode === 'new' && containsReferenceQuote(inputs.prefillBody ?? '')
    return quotesAlready ? 'reply' : inputs.mode
  }

  const addSignature = (body: string): string => {
    const signature = signatures.getDefaultSignatureForAccount(selectedAccount.value?.email)
    return injectSignatureForMode(signatureMode(), body, wrapSignature(signature?.content ?? ''))
  }

  /** Adds the promotional line to the body, if the account has one. */
  const addPromoLine = (mode: ComposerMode, body: string): string => {
    if (!selectedAccount.value?.promoSignatureEnabled) return body
    const signed = injectPromoSignatureForMode(mode, body, PROMO_SIGNATURE_HTML)
    // An unchanged body means that no line was added, so nothing is tracked. The boundary is
    // looked up in the body as it was before the line.
    if (signed !== body)
      track('compose_promo_signature_injected', { mode, anchor_kind: classifyQuoteBoundary(body) ?? 'none' })
    return signed
  }

  const signBody = (): void => {
    // The signature goes in first, and the promotional line is then placed in the body that
    // already has it. A saved draft keeps its body as it is.
    if (!isSavedDraft()) state.body = addPromoLine(signatureMode(), addSignature(state.body))
  }

  const setRecipients = ({ to, cc, bcc }: RecipientSet | EmailRow): void => {
    // Copies the lists, so that later changes to the state leave the original mail or draft alone.
    // A missing list becomes an empty one, which also closes its row.
    state.to = [...(to ?? [])]
    state.cc = [...(cc ?? [])]
    state.bcc = [...(bcc ?? [])]
    state.ccOpen = state.cc.length > 0
    state.bccOpen = state.bcc.length > 0
  }

  /**
   * Leaves names without an address in the rows. The message would otherwise leave without these people, and the user
   * would believe that they get it.
   */
  const writeOpenNames = async (openNames: OpenNames): Promise<void> => {
    // Only ever opens a row: one that setRecipients opened for real addresses stays open when
    // there are no open names. The wait after it lets Vue render the newly opened rows before
    // names are written into them.
    state.ccOpen ||= openNames.cc.length > 0
    state.bccOpen ||= openNames.bcc.length > 0
    await nextTick()
    for (const field of RECIPIENT_FIELDS)
      if (openNames[field].length > 0) recipientRows[field].value?.writeNames(openNames[field])
  }

  const fillFromAgentDraft = (draft: AgentDraft): void => {
    // Has to come before writeOpenNames, because it sets ccOpen and bccOpen outright and would
    // close a row that was opened only for a name.
    setRecipients(draft)
    const { to, cc, bcc } = draft.written ?? {}
    void writeOpenNames({
      to: listNamesWithoutAddress(to ?? ''),
      cc: listNamesWithoutAddress(cc ?? ''),
      bcc: listNamesWithoutAddress(bcc ?? ''),
    })
    state.subject = draft.subject
    const body = draft.html ? materializeLooseNewlines(draft.html) : plainToHtml(draft.text)
    // A draft that the user has edited keeps its body, unless it is marked as unquoted. All others
    // go through quoteOrigin, which adds a quote where one belongs.
    state.body = draft.isEdited && !draft.isUnquoted ? body : quoteOrigin(body)
    state.attachments = (draft.attachments ?? []).map(entryOfAgentFile)
    signBody()
  }

  const quoteOrigin = (body: string): string => {
    const { quoteMode, originMail } = inputs
    // The last test keeps a body that already contains the quote from getting a second one.
    if (!quoteMode || !originMail || containsReferenceQuote(body)) return body
    // Text is kept and the quote is appended to it. A body without content is replaced by the same
    // HTML that an ordinary forward or reply starts with.
    if (hasHtmlContent(body)) return body + buildQuoteBlock(originMail, quoteMode)
    return quoteMode === 'forward' ? buildForwardHtml(originMail) : buildReplyHtml(originMail)
  }

  // Does not sign: this path is taken in mode "draft" without an initialDraft, which isSavedDraft
  // counts as saved.
  const fillFromStoredDraft = (draft: EmailRow): void => {
    setRecipients(draft)
    const openNames = findOpenNames(draft.id)
    if (openNames) void writeOpenNames(openNames)
    state.subject = draft.subject ?? ''
    const { htmlBody, textBody } = draft
    // An htmlBody that is really plain text is converted like textBody. The || also passes over an
    // empty htmlBody, so textBody is used then.
    state.body =
      htmlBody && !isPlainTextContent(htmlBody)
        ? unwrapBodyFontFamily(htmlBody)
        : plainBodyToHtml(htmlBody || textBody || '')
    state.attachments = (draft.attachments ?? []).map(file => entryOfStoredFile(file, htmlBody))
  }

  const fillAnswer = (origin: EmailRow): void => {
    if (isReply.value) {
      const { selfAddrs } = actions.identityCtx.value
      // Keeps the user's addresses as they were when the recipients were worked out. The draft
      // snapshot prefers this list to the current one, so accounts that change later do not alter
      // it.
      state.sessionSelfAddrs = selfAddrs
      const mode = inputs.mode === 'replyAll' ? 'replyAll' : 'reply'
      setRecipients(buildReplyRecipients({ origin, selfAddrs, mode }))
      state.subject = buildReplySubject(origin.subject)
      state.body = buildReplyHtml(origin)
    } else if (inputs.mode === 'forward') {
      // A forward leaves the recipients alone, as only the user knows who should get it.
      state.subject = buildForwardSubject(origin.subject)
      state.body = buildForwardHtml(origin)
    }
    signBody()
  }

  return {
    signatureMode,
    addPromoLine,

    primeFromMode(): void {
      state.sendCheckComposeStartedAt = Date.now()
      aiWrite.forgetLookups()
      const { mode, originMail, initialDraft, prefillSubject, prefillBody } = inputs
      const { prefillTo = [], prefillCc = [] } = inputs
      const hasPeople = prefillTo.length > 0 || prefillCc.length > 0
      // Prefilled values win over a draft and an original mail, but only in mode "new". An empty
      // string as the subject is enough to take this branch, while an empty body is not. Nothing
      // is signed here; signNewMessage does that afterwards.
      if (mode === 'new' && (hasPeople || typeof prefillSubject === 'string' || prefillBody)) {
        setRecipients({ to: prefillTo, cc: prefillCc, bcc: [] })
        state.subject = prefillSubject ?? ''
        state.body = prefillBody ?? ''
      } else if (initialDraft) fillFromAgentDraft(initialDraft)
      else if (originMail && mode === 'draft') fillFromStoredDraft(originMail)
      else if (originMail) fillAnswer(originMail)
    },

    /** Signs a message that answers nothing. */
    signNewMessage(): void {
      if (!inputs.originMail && inputs.mode !== 'draft') signBody()
    },

    /**
     * Signs the body again, as long as the user has not changed it. The first composer of a window can open before the
     * signatures are loaded.
     */
    signUntouchedBody: (): void =>
      aiWrite.whenIdle(() => {
        // Tested inside the callback, because the user may have typed, sent or closed the message
        // while this waited for the assistant to become idle.
        if (state.isBodyEdited || state.isSending || state.composerUnmounted || isSavedDraft()) return
        // Includes what has become of the pictures since the fill.
        actions.syncBody()
        const before = state.body
        // Both marks come off before signing, or the body would carry the old signature next to
        // the new one.
        state.body = stripPromoSignature(stripSignature(before))
        signBody()
        // If signing gives the same HTML again, the editor is left as it is.
        if (state.body !== before) actions.fillEditor()
      }),
  }
}
