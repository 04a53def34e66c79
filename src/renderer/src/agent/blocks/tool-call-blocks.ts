// Decides how a call of the agent shows in the transcript: as a block of its own, as a step among others, or as both.

import type {
  AgentMessage,
  AgentToolCall,
  RenderResultBlock,
  StepItem,
  TranscriptBlock,
  WebToolCall,
} from '../session/types.ts'
import { deriveOnce } from './derive-once.ts'
import { readMailFindings } from './email-references.ts'
import { parseHtmlArtifact } from './html-artifact.ts'
import { isQuietRenderFailureKind, isUnknownRenderTool, matchesTool, specFor } from './render-kinds.ts'
import { parseWidgetPayload, readRenderResult, renderArtifactIdentity } from './render-results.ts'

/**
 * An ordinary call has only a step, a card or question only a block, and a mail result without
 * references has both. With the id of its turn added, `artifact` is an item for
 * selectRenderRepresentatives.
 */
export type CallView = Readonly<{
  block?: TranscriptBlock
  step?: StepItem
  /** The deck or document that `block` shows. */
  artifact?: Readonly<{ block: RenderResultBlock; identity: string }>
}>

/** Tools that wait for the user's answer. */
const INTERACTIVE_TOOLS: ReadonlySet<string> = new Set(['question', 'permission'])

/** `keyId` becomes part of the block's key. */
export const viewToolCall = deriveOnce(
  (call: AgentToolCall, result: AgentMessage | null, keyId: string): CallView => {
    const { name } = call
    const toolCall = toWebToolCall(call)
    const shown = { toolCall, resultMessage: result }
    // These names must match exactly, whereas the render tools below may carry a service's prefix.
    if (INTERACTIVE_TOOLS.has(name)) return { block: { type: 'interactive', key: `int-${keyId}`, ...shown } }
    if (name === 'task') return { block: { type: 'task', key: `task-${keyId}`, ...shown } }
    if (name === 'todowrite') return { block: { type: 'todo', key: `todo-${keyId}`, toolCall } }

    const surface = specFor(name)?.surface
    // Without a result or usable code, the call falls through to the checks below instead of
    // showing an empty widget.
    const widget = surface === 'widget' && result ? parseWidgetPayload(result.content) : null
    if (widget) return { block: { type: 'widget', key: `wg-${keyId}`, ...widget } }
    // This comes before any look at the result, so a card already appears as pending while its
    // tool runs.
    if (surface === 'card' || isUnknownRenderTool(name)) return viewRenderResult(call, result, keyId)
    const artifact = result && matchesTool(name, 'create_html') ? parseHtmlArtifact(result.content) : null
    if (artifact) return { block: { type: 'html-artifact', key: `art-${keyId}`, artifact } }

    const step = { id: keyId, ...shown }
    const findings = readMailFindings(toolCall, result)
    if (!findings) return { step }
    const block = {
      type: 'email-reference-result',
      key: `email-refs-${keyId}`,
      toolCall,
      ...findings,
    } as const
    // A block with references replaces the step. Without any, the step stays beside the block.
    return findings.references.length > 0 ? { block } : { block, step }
  },
)

/**
 * stabilizeBlocks compares this object by identity, so a new one for an unchanged call would make
 * its block count as changed.
 */
const toWebToolCall = deriveOnce(
  ({ id, name, args }: AgentToolCall): WebToolCall => ({ id, function: { name, arguments: args } }),
)

/**
 * `repeatFailure` starts as false, because judging it takes the previous outcome, which a single
 * call does not know.
 */
const viewRenderResult = (call: AgentToolCall, result: AgentMessage | null, keyId: string): CallView => {
  const { state, data } = readRenderResult(call.name, result)
  const kind = specFor(call.name)?.kind ?? null
  const block: RenderResultBlock = {
    type: 'render-result',
    key: `rr-${keyId}`,
    state,
    kind,
    toolName: call.name,
    data,
    quietFailure: state === 'error' && isQuietRenderFailureKind(kind),
    repeatFailure: false,
  }
  const identity = renderArtifactIdentity(call.args, kind, result?.content ?? '')
  return identity ? { block, artifact: { block, identity } } : { block }
}
