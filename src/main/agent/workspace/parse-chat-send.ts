// Checks a message that a window wants to send to the team chat.

import { isRecord, recordOf } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import { type DezarudChatSend, type DezarudWorkspaceContext, MAXIMUM_TEXT_LENGTH } from './chat.ts'

const PROJECT_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
/** Stricter than the chat itself. */
const AGENT_ID = /^agent_\w+$/
/**
 * Counted in UTF-16 units, while the two limits in bytes below apply to JSON in UTF-8.
 */
const MAXIMUM_CONTEXT_LENGTH = 16_384
const MAXIMUM_STATE_BYTES = 65_536
const MAXIMUM_PARTS = 32
const MAXIMUM_PART_BYTES = 20_000_000

export const parseChatSend = (value: unknown): DezarudChatSend => {
  if (!isRecord(value)) throw new Error('Invalid Dezarud message')
  // A message may lack a workspace, but null is parsed as one and rejected.
  const workspace = value.workspace === undefined ? undefined : parseWorkspace(value.workspace)
  // The limit for the text applies to the three ids as well. Empty strings pass.
  const read = (name: 'ownerId' | 'channelId' | 'text' | 'muid'): string => {
    const text = value[name]
    if (typeof text !== 'string' || text.length > MAXIMUM_TEXT_LENGTH)
      throw new Error('Invalid Dezarud message')
    return text
  }
  // The result is built field by field, so that fields unknown here are not passed on.
  return {
    ownerId: read('ownerId'),
    channelId: read('channelId'),
    text: read('text'),
    muid: read('muid'),
    ...(workspace && { workspace }),
  }
}

const parseWorkspace = (value: unknown): DezarudWorkspaceContext => {
  // The default replaces undefined alone. A null state reaches parseState and is rejected, while a
  // null client context counts as absent.
  const { projectId, agentId, clientContext, sessionState = {}, inputParts } = recordOf(value)
  if (typeof projectId !== 'string' || !PROJECT_ID.test(projectId))
    throw new Error('Invalid Vedovud conversation id')
  if (typeof agentId !== 'string' || !AGENT_ID.test(agentId)) throw new Error('Invalid Vedovud agent')
  return {
    projectId,
    agentId,
    clientContext: parseContext(clientContext),
    sessionState: parseState(sessionState),
    ...(inputParts !== undefined && { inputParts: parseInputParts(inputParts) }),
  }
}

const parseContext = (value: unknown): string | undefined => {
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'string' || value.length > MAXIMUM_CONTEXT_LENGTH)
    throw new Error('Invalid Vedovud client context')
  return value
}

const parseState = (value: unknown): WireRecord => {
  if (!isRecord(value) || jsonBytes(value) > MAXIMUM_STATE_BYTES)
    throw new Error('Vedovud message context exceeds 64 KiB')
  return value
}

const parseInputParts = (value: unknown): readonly WireRecord[] => {
  // The count comes before the size, so a list with too many parts is refused without being turned
  // into JSON. The limit in bytes is for all parts together.
  if (!Array.isArray(value) || value.length > MAXIMUM_PARTS || jsonBytes(value) > MAXIMUM_PART_BYTES)
    throw new Error('Invalid Vedovud attachments')
  if (!value.every(isInputPart)) throw new Error('Invalid Vedovud attachment')
  return value
}

/**
 * The type must fit the field: 'image_url' with just a private_file record is refused. What the
 * inner record contains is not checked.
 */
const isInputPart = (part: unknown): part is WireRecord => {
  const { type, image_url: picture, private_file: file } = recordOf(part)
  return (type === 'image_url' && isRecord(picture)) || (type === 'private_file' && isRecord(file))
}

/**
 * Counts bytes, not characters: the JSON of 'é' has 3 characters with its quotes, but 4 bytes.
 */
const jsonBytes = (value: unknown): number => Buffer.byteLength(JSON.stringify(value))
