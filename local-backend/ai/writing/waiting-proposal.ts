// Handles a prompt that follows a proposal which the user has not accepted yet. It is about the draft as the
// proposal would leave it, so the next proposal repeats the changes of the last one.

import { z } from 'zod'
import type { DraftOperation } from '#shared/types/ai-write.ts'

/** The id of the whole text as the target of a change. */
export const WHOLE_BODY = 'body'

const addresses = z.array(z.string())
const Change = z.discriminatedUnion('type', [
  z.object({ type: z.literal('set_subject'), subject: z.string() }),
  z.object({ type: z.literal('set_recipients'), to: addresses, cc: addresses, bcc: addresses }),
  z.object({
    type: z.enum(['replace_body', 'replace_selection', 'insert_at_anchor']),
    target_id: z.string(),
    html: z.string(),
  }),
])
type Change = z.infer<typeof Change>

/** The chat so far. Only the assistant's entries say what has become of a proposal. */
export const Conversation = z.array(
  z.object({
    role: z.string(),
    content: z.string(),
    metadata: z
      .object({
        status: z.string().optional(),
        proposal: z.object({ operations: z.array(z.unknown()) }).optional(),
      })
      .optional(),
  }),
)

type Places = readonly Readonly<{ id: string }>[]

type Draft = Readonly<{
  chat_history: z.infer<typeof Conversation>
  editor_segments: readonly Readonly<{ id: string; kind: string; html: string }>[]
  editor_selections: Places
  editor_anchors: Places
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
}>

export const readWaitingChanges = ({
  chat_history,
  editor_selections,
  editor_anchors,
}: Draft): readonly Change[] => {
  // A proposal still waits after a question or a remark of the assistant.
  const last = chat_history.findLast(
    ({ metadata }) => metadata?.status && !['answered', 'completed'].includes(metadata.status),
  )
  if (last?.metadata?.status !== 'previewed') return []
  // The user may no longer have selected the place that the change was for.
  const places = new Set([...editor_selections, ...editor_anchors].map(({ id }) => id))
  return (last.metadata.proposal?.operations ?? [])
    .flatMap(operation => Change.safeParse(operation).data ?? [])
    .filter(change => !('html' in change) || change.type === 'replace_body' || places.has(change.target_id))
}

export const applyChanges = <Request extends Draft>(
  request: Request,
  changes: readonly Change[],
): Request => {
  let { editor_segments: parts, to, cc, bcc } = request
  const first = parts.find(({ kind }) => kind === 'paragraph')?.id
  for (const change of changes) {
    if (change.type === 'set_recipients') ({ to, cc, bcc } = change)
    if (change.type !== 'replace_body') continue
    const { target_id: target, html } = change
    const isWhole = target === WHOLE_BODY
    parts = parts.map(part => {
      if (part.id === (isWhole ? first : target)) return { ...part, html }
      return isWhole && part.kind === 'paragraph' ? { ...part, html: '' } : part
    })
  }
  return { ...request, editor_segments: parts, to, cc, bcc }
}

/** Whether two changes can be part of one proposal. */
export const canCombine = (earlier: Change, operation: DraftOperation): boolean => {
  if (operation.type === 'ask_clarification' || operation.type === 'no_change') return false
  if (!('html' in earlier && 'html' in operation)) return earlier.type !== operation.type
  if (earlier.type !== 'replace_body' || operation.type !== 'replace_body') return false
  const targets = [earlier.target_id, operation.target_id]
  return targets[0] !== targets[1] && !targets.includes(WHOLE_BODY)
}
