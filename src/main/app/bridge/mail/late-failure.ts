import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { LateFailure, MessageRef } from '#shared/types/mail-changes.ts'

type Request<Data> = Readonly<{
  window: Pick<PlatformWindow, 'isClosed'>
  message: MessageRef
  answer: Promise<IpcResult<Data>>
  /** False when only the window could have done the rest. */
  isDone?: (data: Data) => boolean
}>

/** The window of a message or file may be closed before its request has failed. The main window tells of it then. */
export const tellIfClosed = async <Data>(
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
