// Creates and deletes entries of a list on the server, and reads the list when an answer is lost. The server may have
// done what it was asked for, and a user who is told of a failure would create a second signature, template or prompt.

import { callMain, type MainCall } from '#renderer/core/bridge.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'

type Creation<Answer> = Readonly<{
  create: MainCall<IpcResult<Answer>>
  list: MainCall<IpcResult<Answer>>
  /** Whether the new entry is in this list. */
  isMade: (answer: Answer) => boolean
}>

const LOST_ANSWERS: readonly unknown[] = ['ENETWORK', 'ETIMEDOUT']

const isAnswerLost = ({ code, status = 0 }: IpcError): boolean => LOST_ANSWERS.includes(code) || status >= 500

export const createOnce = async <Answer>({
  create,
  list,
  isMade,
}: Creation<Answer>): Promise<IpcResult<Answer>> => {
  const created = await callMain(create)
  if (created.success || !isAnswerLost(created.error)) return created
  const listed = await callMain(list)
  return listed.success && isMade(listed.data) ? listed : created
}

type Deletion<Answer> = Readonly<{
  remove: MainCall<IpcResult<Answer>>
  list: MainCall<IpcResult<Answer>>
  isListed: (answer: Answer) => boolean
}>

/**
 * Deletes an entry. One that another device has deleted before counts as deleted too, although the server no longer
 * knows it.
 */
export const deleteOnce = async <Answer>({
  remove,
  list,
  isListed,
}: Deletion<Answer>): Promise<IpcResult<Answer>> => {
  const deleted = await callMain(remove)
  if (deleted.success) return deleted
  const listed = await callMain(list)
  return listed.success && !isListed(listed.data) ? listed : deleted
}

/** Whether there is an entry with this content that was not there before. */
export const hasNewEntry = <Entry extends Readonly<{ id: string }>>(
  before: readonly Entry[],
  after: readonly Entry[],
  content: Partial<Entry>,
): boolean => {
  const knownIds = new Set(before.map(({ id }) => id))
  const names = Object.keys(content) as (keyof Entry)[]
  return after.some(entry => !knownIds.has(entry.id) && names.every(name => entry[name] === content[name]))
}
