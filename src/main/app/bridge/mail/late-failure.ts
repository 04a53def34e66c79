import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { LateFailure, MessageRef } from '#shared/types/mail-changes.ts'

type Request<Data> = Readonly<{
  window: Pick<PlatformWindow, 'isClosed'>
  message: MessageRef
  answer: Promise<IpcResult<Data>>
  /** Returns false when the window would have had to do the rest. */
  isDone?: (data: Data) => boolean
}>

/** Reports a failed request in the main window if the window that has made it was closed meanwhile. */
export const reportIfWindowClosed = async <Data>(
  mailService: MailService,
  logKey: LateFailure['logKey'],
  { window, message, answer, isDone = () => true }: Request<Data>,
): Promise<IpcResult<Data>> => {
  const result = await answer
  const isTold = (result.success && isDone(result.data)) || !window.isClosed()
  if (isTold || !mailService.isAccountKnown(message.accountId)) return result
  const { cache, sendToRenderers } = mailService.context
  const email = await cache?.getEmail(message.emailId).catch(() => null)
  sendToRenderers('mail', 'onLateFailure', { logKey, subject: email?.subject ?? '' })
  return result
}
