// Tracks files of the agent that are being written, so that no one opens an outdated text.

import type { FileReference } from '../files/roster.ts'
import { lastPathSegment } from '../steps/tool-call.ts'

type WriteBack = Readonly<{ projectId: string; path: string; settled: Promise<unknown> }>

const running = new Set<WriteBack>()

export const trackWriteBack = (projectId: string, path: string, write: Promise<unknown>): void => {
  if (!projectId || !path) return
  const writeBack = { projectId, path, settled: Promise.allSettled([write]) }
  running.add(writeBack)
  void writeBack.settled.then(() => running.delete(writeBack))
}

/** Waits until the file has been written. Never rejects. */
export const awaitWriteBack = async (
  projectId: string | null | undefined,
  { name, path }: FileReference,
): Promise<void> => {
  const isMeant = (written: WriteBack): boolean =>
    written.projectId === projectId &&
    (path ? [path, name].includes(written.path) : lastPathSegment(written.path) === lastPathSegment(name))
  await Promise.all([...running].filter(isMeant).map(({ settled }) => settled))
}
