// Turns the messages of a conversation into the blocks that the transcript shows. Runs for each word of an answer.

import type { AgentMessage, StepItem, TranscriptBlock, TurnFile, UserBlock } from '../session/types.ts'
import { removeSystemNotes } from '../transcript/system-notes.ts'
import { deriveOnce } from './derive-once.ts'
import { coalesceRenderResults, hoistAndCoalesceTodos, markRepeatedRenderFailures } from './final-passes.ts'
import { parseHtmlArtifact } from './html-artifact.ts'
import type { RenderCoalesceItem } from './render-results.ts'
import { viewToolCall } from './tool-call-blocks.ts'
import { filesOf, foldTurnFiles } from './turn-files.ts'

export const aggregateBlocks = (messages: readonly AgentMessage[]): readonly TranscriptBlock[] => {
  const results = new Map(
    messages.flatMap(message =>
      message.role === 'tool' && message.toolCallId ? [[message.toolCallId, message] as const] : [],
    ),
  )
  const blocks: TranscriptBlock[] = []
  const renders: RenderCoalesceItem[] = []
  const nameCall = createCallNames()
  /** Results whose page already shows at the place of their call. */
  const shownResultIds = new Set<string>()
  let turn = startTurn()
  /** The open step group, which takes the next step. Null when the next step begins a new group. */
  let steps: StepItem[] | null = null

  const show = (block: TranscriptBlock): void => {
    steps = null
    blocks.push(block)
  }

  const addStep = (step: StepItem): void => {
    if (steps) return void steps.push(step)
    const items = [step]
    show({ type: 'step-group', key: `sg-${turn.id}-${turn.groupCount++}`, turnId: turn.id, items })
    steps = items
  }

  const endTurn = (): void => {
    const { id, answers } = turn
    const [file, ...otherFiles] = turn.files
    if (file) show({ type: 'turn-files', key: `dc-${id}`, files: foldTurnFiles(file, ...otherFiles) })
    const last = answers.at(-1)
    const text = answers.map(message => wordsOf(message)).join('\n\n')
    if (last) show({ type: 'turn-actions', key: `ta-${id}`, text, msgId: last.id })
    steps = null
    turn = startTurn()
  }

  const readAnswer = (message: AgentMessage): void => {
    turn.id ||= message.id
    if (wordsOf(message).trim()) {
      show({ type: 'prose', key: `p-${message.id}`, content: message.content, msgId: message.id })
      turn.answers.push(message)
    }
    for (const call of message.toolCalls) {
      const result = results.get(call.id) ?? null
      const { block, step, artifact } = viewToolCall(call, result, nameCall(call.id))
      if (block) show(block)
      if (block?.type === 'html-artifact' && result) shownResultIds.add(result.id)
      if (artifact) renders.push({ ...artifact, turnId: turn.id })
      if (step) addStep(step)
    }
    turn.files.push(...filesOf(message))
  }

  for (const message of messages)
    switch (message.role) {
      case 'user': {
        if (!message.injected) endTurn()
        steps = null
        const block = toUserBlock(message)
        if (block) show(block)
        break
      }
      case 'tool': {
        turn.files.push(...(message.files ?? []))
        const artifact = shownResultIds.has(message.id) ? null : artifactOf(message)
        if (artifact) show({ type: 'html-artifact', key: `art-${message.id}`, artifact })
        break
      }
      case 'assistant':
        readAnswer(message)
    }
  endTurn()
  return markRepeatedRenderFailures(coalesceRenderResults(hoistAndCoalesceTodos(blocks), renders))
}

/** Collects what the agent does between two messages of the user. */
const startTurn = () => ({
  /** The id of the agent's first message. */
  id: '',
  files: [] as TurnFile[],
  /** Counts the groups of this turn only: they keep their keys, and stay open, when older messages are loaded above them. */
  groupCount: 0,
  /** The messages in which the agent has written something. */
  answers: [] as AgentMessage[],
})

/**
 * Gives each call a name of its own. Some servers send no ids, and several calls then carry the name of their tool instead.
 */
const createCallNames = () => {
  const counts = new Map<string, number>()
  return (id: string): string => {
    const count = (counts.get(id) ?? 0) + 1
    counts.set(id, count)
    return count === 1 ? id : `${id}-${count}`
  }
}

/** The text without notes for the model. Empty when a message holds nothing else. */
const wordsOf = deriveOnce(({ content }: AgentMessage) => removeSystemNotes(content))

const artifactOf = deriveOnce(({ content }: AgentMessage) => parseHtmlArtifact(content))

/** Returns null for an empty message. */
const toUserBlock = deriveOnce((message: AgentMessage): UserBlock | null => {
  const { id, content, displayText, userImages, userFiles, injected } = message
  const { emailAttachment, calendarAttachment, skill, dezarudMention } = message
  const attached = { emailAttachment, calendarAttachment, skill, dezarudMention }
  const hasContent = [content, userImages?.length, userFiles?.length, ...Object.values(attached)].some(
    Boolean,
  )
  if (!hasContent) return null
  return {
    type: 'user',
    key: `u-${id}`,
    content: displayText || content,
    msgId: id,
    images: userImages,
    files: userFiles,
    ...attached,
    ...(injected && { injected }),
  }
})
