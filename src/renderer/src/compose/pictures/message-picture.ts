import { callMain } from '#renderer/core/bridge.ts'
import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import { parseInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'

const OWN_SOURCE = new RegExp(String.raw`^\s*${ATTACHMENT_SCHEME}://`, 'i')

/** Whether a picture was copied from a mail that this window shows. Nobody else can load its address. */
export const isMessagePicture = (source: string): boolean => OWN_SOURCE.test(source)

export const readMessagePicture = async (
  source: string,
  filename: string,
): Promise<Uint8Array<ArrayBuffer>> => {
  const address = parseInlineAttachmentUrl(source.trim())
  if (!address) throw new Error('No such picture')
  const { accountId, messageId, attachmentId } = address
  const result = await callMain(main =>
    main.mail?.fetchAttachmentBytes({ accountId, messageId, attachmentId, filename }),
  )
  if (!result.success) throw new Error(result.error.message)
  return new Uint8Array(result.data.bytes)
}
