import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

type Composer = Readonly<{
  snapshot(): Readonly<{ attachments?: readonly ComposeAttachmentRef[] | undefined }>
  waitForUploads(): Promise<readonly ComposeAttachmentRef[]> | null
}>

/**
 * Whether a file of this draft could not be read. A message that moves to another account takes its files out of the
 * draft there, which must then stay: nothing else has the file.
 */
export const leavesFilesBehind = async (composer: Composer): Promise<boolean> => {
  const listFiles = () => composer.snapshot().attachments ?? []
  const carried = listFiles().filter(isBeingCarried)
  if (carried.length > 0) await composer.waitForUploads()
  const files = listFiles()
  // A picture that cannot be read leaves the composer by itself, and a file only when the user takes it out.
  const hasLeft = ({ clientId, isInline }: ComposeAttachmentRef) =>
    isInline === true && !files.some(file => file.clientId === clientId)
  return files.some(couldNotBeRead) || carried.some(hasLeft)
}

const isBeingCarried = ({ status, originMessageId }: ComposeAttachmentRef): boolean =>
  status === 'uploading' && Boolean(originMessageId)

const couldNotBeRead = ({ status, originMessageId }: ComposeAttachmentRef): boolean =>
  status === 'failed' && Boolean(originMessageId)
