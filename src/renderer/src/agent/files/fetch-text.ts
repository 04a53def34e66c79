import { callMain } from '#renderer/core/bridge.ts'

export type FileText = Readonly<{
  /** Empty when it cannot be read. */
  content: string
  /** The address that has served it. */
  downloadUrl: string
}>

type Reading = Readonly<{
  downloadUrl: string
  /** Addresses of delivered files end after a while. This is asked once for another one. */
  findFreshUrl: () => Promise<string | undefined>
  /** Nobody waits for the text any more. */
  isStale: () => boolean
}>

/** Null when nobody waits for it any more. */
export const fetchFileText = async ({
  downloadUrl,
  findFreshUrl,
  isStale,
}: Reading): Promise<FileText | null> => {
  const content = await readFileText(downloadUrl)
  if (isStale()) return null
  if (content !== null) return { content, downloadUrl }
  const freshUrl = await findFreshUrl()
  if (isStale()) return null
  if (!freshUrl || freshUrl === downloadUrl) return { content: '', downloadUrl }
  const freshContent = await readFileText(freshUrl)
  return isStale() ? null : { content: freshContent ?? '', downloadUrl: freshUrl }
}

/** Null when it cannot be read. */
export const readFileText = async (url: string): Promise<string | null> => {
  const answer = await callMain(main => main.nativeAgent?.homeFetchFileText({ url }))
  return answer.success ? answer.data : null
}
