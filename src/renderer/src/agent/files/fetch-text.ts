import { callMain } from '#renderer/core/bridge.ts'

export type FileText = Readonly<{
  /** Empty when the file cannot be read. */
  content: string
  /** The address that has worked. */
  downloadUrl: string
}>

type Reading = Readonly<{
  downloadUrl: string
  /** Called once if the address fails, because addresses of delivered files expire. */
  findFreshUrl: () => Promise<string | undefined>
  /** Whether no one needs the text any more. */
  isStale: () => boolean
}>

/** Returns null when no one needs the text any more. */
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

/** Returns null when the file cannot be read. */
export const readFileText = async (url: string): Promise<string | null> => {
  const answer = await callMain(main => main.nativeAgent?.homeFetchFileText({ url }))
  return answer.success ? answer.data : null
}
