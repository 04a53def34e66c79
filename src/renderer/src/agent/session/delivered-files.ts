// Finds the e-mail drafts and calendar actions that the agent has written and delivered, together with their text. Calls must
// arrive in order, because a file is written before it is delivered.

import { isRecord, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, type WireRecord, wireList } from '#shared/read-fields.ts'
import { matchesTool } from '../blocks/render-kinds.ts'
import { draftKindOf } from '../files/file-kind.ts'
import { lastPathSegment } from '../steps/tool-call.ts'
import type { Conversation } from './state.ts'
import type {
  AgentMessage,
  AgentToolCall,
  DeliveredDraft,
  DeliveredFileKind,
  DeliveredFileRef,
} from './types.ts'

type Delivery = Readonly<{ descriptions: ReadonlyMap<string, string>; written: readonly DeliveredDraft[] }>

const WRITE_TOOL = 'write'
const DELIVER_TOOL = 'deliver_files'

export const createDeliveredFiles = ({ state, patchMessage }: Conversation) => {
  /** The text of each draft and calendar action, by path. */
  const writtenTexts = new Map<string, string>()
  /** The descriptions of delivered files, by call and then by original path. */
  const descriptionsByCall = new Map<string, ReadonlyMap<string, string>>()

  const readDelivery = (files: readonly unknown[]): Delivery => {
    const descriptions = new Map<string, string>()
    const written: DeliveredDraft[] = []
    for (const file of files.filter(isRecord)) {
      const source = textOf(file.source)
      if (!source) continue
      const description = textOf(file.description).trim()
      if (description) descriptions.set(source, description)
      const content = writtenTexts.get(source)
      if (content) written.push({ filePath: source, content, description })
    }
    return { descriptions, written }
  }

  const toReceipt = (result: WireRecord, descriptions?: ReadonlyMap<string, string>): DeliveredFileRef => {
    const path = textOf(result.dest_path)
    const name = fileNameOf(path)
    const description = descriptions && findDescription(descriptions, path)
    const kind = draftKindOf(path)
    return {
      name,
      path: path.replace(/^\/+/, ''),
      openUrl: filledText(result.open_url) ?? pageOf(filledText(result.project_id) ?? state.projectId, path),
      ...(description && { description }),
      ...(kind && { kind }),
    }
  }

  return {
    indexToolCall(messageId: string, call: AgentToolCall): void {
      if (call.name !== WRITE_TOOL && !matchesTool(call.name, DELIVER_TOOL)) return
      const args = recordOf(parseJson(call.args))
      if (call.name === WRITE_TOOL) {
        const path = typeof args.filePath === 'string' ? args.filePath : textOf(args.file_path)
        const content = textOf(args.content)
        if (content && draftKindOf(path)) writtenTexts.set(path, content)
        return
      }
      const { descriptions, written } = readDelivery(wireList(args.files))
      if (descriptions.size > 0) descriptionsByCall.set(call.id, descriptions)
      if (written.length > 0) patchMessage(messageId, message => addDelivered(message, written))
    },

    indexDeliverResult(messageId: string, content: string, callId: string): void {
      // Results can be megabytes long, so only one that may be a receipt is parsed.
      if (!content.includes('"dest_path"')) return
      const results = wireList(recordOf(parseJson(content)).results).filter(isRecord)
      const delivered = results.filter(({ dest_path: path }) => textOf(path) !== '')
      if (delivered.length === 0) return
      const descriptions = descriptionsByCall.get(callId)
      const files = delivered.map(result => toReceipt(result, descriptions))
      patchMessage(messageId, message => ({ ...message, files }))
    },
  }
}

/**
 * The file may have been delivered to another folder. Of several files with the same name, the one from the same folder is
 * used.
 */
const findDescription = (descriptions: ReadonlyMap<string, string>, path: string): string | undefined => {
  const name = fileNameOf(path)
  const namesakes = [...descriptions].filter(([source]) => fileNameOf(source) === name)
  const ending = `/${path.replace(/^\/+/, '')}`
  const fromSameFolder = namesakes
    .filter(([source]) => `/${source}`.endsWith(ending))
    .sort(([one], [other]) => one.length - other.length)
  return (fromSameFolder[0] ?? namesakes.at(-1))?.[1]
}

/** Ignores files that a repeated call delivers again. */
const addDelivered = (message: AgentMessage, written: readonly DeliveredDraft[]): AgentMessage => {
  const addTo = (known: readonly DeliveredDraft[] | undefined, kind: DeliveredFileKind) => {
    const added = written.filter(
      ({ filePath }) => draftKindOf(filePath) === kind && !known?.some(draft => draft.filePath === filePath),
    )
    return added.length > 0 ? [...(known ?? []), ...added] : known
  }
  const drafts = addTo(message.drafts, 'vedovud')
  const calendarItems = addTo(message.calendarItems, 'qorcal')
  if (drafts === message.drafts && calendarItems === message.calendarItems) return message
  return { ...message, ...(drafts && { drafts }), ...(calendarItems && { calendarItems }) }
}

const fileNameOf = (path: string): string => lastPathSegment(path) || path

/** The address of the file on the service's website. */
const pageOf = (projectId: string | null, path: string): string =>
  `/agents?${new URLSearchParams({ id: projectId ?? '', tab: 'files', path })}`
