import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

type Composer = Readonly<{
  snapshot(): Readonly<{ attachments?: readonly ComposeAttachmentRef[] | undefined }>
  untilUploadsEnd(): Promise<readonly ComposeAttachmentRef[]> | null
}>

/**
 * For a draft that is left for one in another mailbox, once the composer has read its files out of it. True when one
 * could not be read: nothing else has it then.
 */
export const stillHoldsFiles = async (composer: Composer): Promise<boolean> => {
  const listFiles = () => composer.snapshot().attachments ?? []
  const carried = listFiles().filter(isBeingCarried)
  if (carried.length > 0) await composer.untilUploadsEnd()
  const files = listFiles()
  // A picture leaves the composer when it cannot be read, and a file only when the user takes it out.
  const hasLeft = ({ clientId, isInline }: ComposeAttachmentRef) =>
    isInline === true && !files.some(file => file.clientId === clientId)
  return files.some(couldNotBeRead) || carried.some(hasLeft)
}

const isBeingCarried = ({ status, originMessageId }: ComposeAttachmentRef): boolean =>
  status === 'uploading' && Boolean(originMessageId)

const couldNotBeRead = ({ status, originMessageId }: ComposeAttachmentRef): boolean =>
  status === 'failed' && Boolean(originMessageId)
