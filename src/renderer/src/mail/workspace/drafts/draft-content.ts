// Compares drafts, and converts them for the main process.

import { buildRfcReplyHeaders } from '#renderer/compose/reply-headers.ts'
import { resolvePostGroupId } from '#renderer/compose/reply-recipients.ts'
import { useSignatures } from '#renderer/compose/store/signature-store.ts'
import { addrArraysEqual, composerIsUnedited } from '#renderer/compose/unedited-rule.ts'
import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type {
  ComposeAttachmentRef,
  ComposeDraftSnapshot,
  ComposeEmailData,
  DraftRewire,
} from '#shared/types/compose.ts'
import type { ComposerApi, ComposerSlotState, DraftContent, DraftSession } from './draft-session.ts'

export const toDraftContent = ({
  to,
  cc,
  bcc,
  openNames,
  subject,
  body,
  fromAddress,
  attachments,
}: ComposeDraftSnapshot): DraftContent => ({
  to: trimAddresses(to),
  cc: trimAddresses(cc),
  bcc: trimAddresses(bcc),
  openNames,
  subject,
  body,
  fromAddress,
  // Leave out files whose upload still runs or has failed: the server could not read them.
  attachments: attachments?.filter(({ status }) => !status || status === 'uploaded'),
})

const trimAddresses = (addresses: readonly string[]): readonly string[] =>
  addresses.map(address => address.trim()).filter(Boolean)

/**
 * Whether the content is the same as the saved one. Spaces around the subject, the case of the sender and the order
 * of people and files do not matter.
 */
export const contentEqualsBaseline = (content: DraftContent, baseline: DraftContent): boolean =>
  content.subject.trim() === baseline.subject.trim() &&
  content.body === baseline.body &&
  JSON.stringify(content.openNames) === JSON.stringify(baseline.openNames) &&
  (content.fromAddress ?? '').toLowerCase() === (baseline.fromAddress ?? '').toLowerCase() &&
  attachmentsEqual(content.attachments, baseline.attachments) &&
  (['to', 'cc', 'bcc'] as const).every(field => addrArraysEqual(content[field], baseline[field]))

/** The letters of a text, to compare drafts: a server rewrites their markup and spaces, but not their letters. */
export const extractLetters = (html: string): string => htmlToPlain(html).replace(/\s+/g, '')

/** A missing list and an empty one differ: only the second removes the files of the server's draft. */
const attachmentsEqual = (one: DraftContent['attachments'], other: DraftContent['attachments']): boolean => {
  const describe = (files: readonly ComposeAttachmentRef[]) =>
    JSON.stringify(
      files.map(file => [file.storageUrl || file.id || '', file.filename, file.size].join('|')).sort(),
    )
  return one && other ? describe(one) === describe(other) : one === other
}

/**
 * Takes over the new ids of saved files, after a server has assigned them. What the user has added or removed since
 * is not part of that save, so it stays a difference, which the next save contains.
 */
const applyNewFileIds = (baseline: DraftContent, present: DraftContent['attachments']): DraftContent => ({
  ...baseline,
  attachments: baseline.attachments?.map(
    saved => present?.find(({ clientId }) => clientId === saved.clientId) ?? saved,
  ),
})

/** Takes over the new ids of a draft and its files, which a server has assigned with a save. */
export const applyNewIds = (
  { session, composer }: Readonly<{ session: DraftSession; composer: ComposerApi | null }>,
  { oldId, newId, draftId, attachments, savedAttachments }: DraftRewire,
): void => {
  if (session.emailId === oldId) {
    session.emailId = newId
    session.draftId = draftId || session.draftId
  }
  if (!attachments || session.emailId !== newId || !composer) return
  composer.applyReconciledAttachments(attachments, savedAttachments)
  const { attachments: files } = toDraftContent(composer.snapshot())
  session.baseline = applyNewFileIds(session.baseline, files)
}

/** Whether the user has changed nothing in a composer that has saved nothing yet. */
export const contentIsUnedited = (
  content: DraftContent,
  { mode, originMail }: DraftSession,
  { prefillTo, prefillCc, prefillSubject }: ComposerSlotState,
  selfAddrs: readonly string[],
  account?: Account,
): boolean => {
  const { loaded, signatures } = useSignatures()
  return composerIsUnedited({
    ...content,
    mode,
    originMail,
    selfAddrs,
    prefillTo,
    prefillCc,
    prefillSubject,
    groupEmail: account?.groups?.find(({ id }) => id === originMail?.groupId)?.email,
    signatures: loaded ? signatures.map(signature => signature.content) : undefined,
  })
}

export const buildDraftPayload = (
  accountId: string,
  { openNames, ...content }: DraftContent,
  session: DraftSession,
): ComposeEmailData => ({
  accountId,
  ...content,
  contentType: 'html',
  autoSave: true,
  ...describeConversation(content, session),
  ...identifyDraft(session),
  replyToMessageId: session.replyToMessageId,
  forwardFromMessageId: session.forwardFromMessageId,
})

export const identifyDraft = ({ emailId, draftId }: Pick<DraftSession, 'emailId' | 'draftId'>) => ({
  ...(emailId && { emailId }),
  ...(draftId && { draftId }),
  originalMessageId: emailId,
})

const describeConversation = (
  content: Omit<DraftContent, 'openNames'>,
  { mode, originMail: origin }: DraftSession,
) => {
  const isReply = mode === 'reply' || mode === 'replyAll'
  const isStored = mode === 'draft'
  const headers = isReply
    ? buildRfcReplyHeaders(origin)
    : {
        inReplyTo: (isStored && origin?.inReplyTo) || null,
        references: isStored ? [...listOf(origin?.references)] : [],
      }
  return {
    threadId: origin?.threadId ?? null,
    conversationId: origin?.conversationId ?? null,
    groupId: isReply || isStored ? resolvePostGroupId(content, origin) : null,
    ...headers,
  }
}
