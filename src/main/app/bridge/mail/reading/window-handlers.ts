// Opens further windows from a window.

import type { PreviewWindows } from '#main/app/windows/preview-window.ts'
import type { ReaderWindows } from '#main/app/windows/reader-windows.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, stringsIn, wordOf } from '#shared/read-fields.ts'
import type {
  AttachmentPreviewInit,
  ComposeRequest,
  PreviewedAttachment,
} from '#shared/types/window-start.ts'
import { answer } from '../../envelope.ts'
import type { HandlersOf } from '../../registrar.ts'
import {
  answerMailCalls,
  type MailServices,
  requireAccount,
  requireList,
  requireText,
} from '../mail-calls.ts'

/**
 * What these handlers need besides the mail services: the owners of the two kinds of window, and a
 * way to hand a message over to the main window.
 */
export type SideWindowServices = Readonly<{
  readerWindows: ReaderWindows
  previewWindows: PreviewWindows
  /** Messages are written only in the main window. */
  requestComposeInMainWindow: (request: ComposeRequest) => void
}>

/**
 * Only the email window is opened through answerMailCalls, since it has to look up an account with
 * mailService. The other handlers need no account lookup and use the plain answer wrapper.
 */
export const sideWindowHandlers = ({
  mailService,
  readerWindows,
  previewWindows,
  requestComposeInMainWindow,
}: MailServices & SideWindowServices) =>
  ({
    ...answerMailCalls(mailService, {
      async openEmailDetailWindow(_window, request) {
        // requireAccount comes first because it reads the request with `?.`; the lines after it
        // read the request directly. An absent thread or folder is passed on as null, not as
        // undefined.
        const init = {
          accountId: requireAccount(mailService, request?.accountId).accountId,
          emailId: requireText(request.emailId),
          threadId: filledText(request.threadId) ?? null,
          folderId: filledText(request.folderId) ?? null,
        }
        await readerWindows.openEmailDetailWindow(init, filledText(request.source) ?? 'unknown')
      },
    }),

    openAttachmentPreviewWindow: (window, init) =>
      answer(async () => {
        // The calling window is passed along with the checked start values. The page gets its
        // `true` only after the opening has finished, and a failure there rejects before that.
        await previewWindows.openAttachmentPreviewWindow(readPreviewInit(init), window)
        return true as const
      }),
    // Acts on the window that makes the call, so a page cannot name another window to close.
    closeEmailDetailWindow: window =>
      answer(() => readerWindows.closeEmailDetailWindow(window, 'email_gone')),
    requestComposeInMainWindow: (_window, request) =>
      answer(() => requestComposeInMainWindow(readComposeRequest(request))),
  }) satisfies Partial<HandlersOf<'mail'>>

/**
 * Absent ids become empty strings and an absent index becomes 0, while the attachments must pass
 * requireList. That check also has to precede the last line, which reads `init.initialIndex`
 * without `?.`.
 */
const readPreviewInit = (init: AttachmentPreviewInit): AttachmentPreviewInit => ({
  accountId: filledText(init?.accountId) ?? '',
  messageId: filledText(init?.messageId) ?? '',
  attachments: requireList<PreviewedAttachment>(init?.attachments),
  initialIndex: finiteNumber(init.initialIndex) ?? 0,
})

/**
 * Accepts three kinds of request and rebuilds each from known fields, so extra fields sent by the
 * page are dropped. The ids stay together in `ids` because the kinds use them differently.
 */
const readComposeRequest = (request: unknown): ComposeRequest => {
  const { kind, address, alsoTo, cc, subject, body, mode, folderId, ...ids } = recordOf(request)
  // This kind must be handled before the ids are required below: a new message belongs to no
  // existing email, and even its account is optional.
  if (kind === 'composeTo')
    return {
      kind,
      address: textOf(address),
      alsoTo: stringsIn(alsoTo),
      cc: stringsIn(cc),
      subject: filledText(subject),
      body: filledText(body),
      accountId: filledText(ids.accountId),
    }
  // Both remaining kinds point to an existing email. The ids are read before the kind is judged,
  // so an unknown kind without ids already meets requireText here.
  const email = { emailId: requireText(ids.emailId), accountId: requireText(ids.accountId) }
  if (kind === 'openEmail') return { kind, ...email, folderId: requireText(folderId) }
  const knownMode = wordOf(['reply', 'replyAll', 'forward'], mode)
  // Both conditions must hold: 'replyToEmail' with the mode 'archive' is refused, and so is an
  // unknown kind with the mode 'reply'.
  if (kind !== 'replyToEmail' || !knownMode) throw new Error('invalid_args')
  const knownFolderId = filledText(folderId)
  // A reply may come without a folder, and then the folderId key is left out altogether. Opening
  // an email requires the folder instead.
  return { kind, mode: knownMode, ...email, ...(knownFolderId && { folderId: knownFolderId }) }
}
