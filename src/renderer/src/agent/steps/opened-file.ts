// Prepares the file of a step for the viewer.

import { textOf } from '#shared/outside-values.ts'
import { draftKindOf } from '../files/file-kind.ts'
import type { AgentMessage, AgentPaneFile, WebToolCall } from '../session/types.ts'
import { argumentText, parseArgs, TOOL_DONE_MARKER } from './tool-call.ts'

export const filePathOf = (toolCall: WebToolCall): string => {
  const { filePath, file_path: otherPath } = parseArgs(toolCall)
  return argumentText(filePath) || argumentText(otherPath)
}

/** If `content` is missing, the viewer loads the stored file. */
export const openedFileOf = (toolCall: WebToolCall, message?: AgentMessage | null): AgentPaneFile | null => {
  const name = filePathOf(toolCall)
  if (!name) return null
  const content = contentOf(toolCall, message)
  return content === null ? { name, kind: 'file' } : { name, kind: 'file', content }
}

const contentOf = (toolCall: WebToolCall, message?: AgentMessage | null): string | null => {
  const { content, oldString, newString } = parseArgs(toolCall)
  switch (toolCall.function.name) {
    case 'read':
      return message && message !== TOOL_DONE_MARKER ? readText(message.content) : null
    case 'write':
      return typeof content === 'string' ? content : null
    case 'edit':
      // A draft would be parsed as a single text, so it cannot show both versions.
      return draftKindOf(filePathOf(toolCall)) ? null : changeText(textOf(oldString), textOf(newString))
    default:
      return null
  }
}

/** Removes the line numbers, and the element that the tool adds around the text. */
const readText = (result: string): string => {
  const opening = result.indexOf('<file')
  const start = opening < 0 ? 0 : result.indexOf('>', opening) + 1
  // The file itself can contain such a tag.
  const end = result.lastIndexOf('</file')
  if (start === 0 || end < start) return result
  return result
    .slice(start, end)
    .split('\n')
    .map(line => line.replace(/^\s*\d+:\s?/, ''))
    .join('\n')
    .trim()
}

const changeText = (before: string, after: string): string | null =>
  before || after ? `--- (old)\n${before}\n\n+++ (new)\n${after}` : null
