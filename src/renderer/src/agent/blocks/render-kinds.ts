// The tools with which the agent shows something, and how the transcript shows each of their results.

import type { AgentMessage, RenderIcon, RenderKind, RenderState } from '../session/types.ts'

export type RenderKindSpec = Readonly<{
  tool: string
  kind: RenderKind
  /** "activity" shows the call as one of the agent's steps. */
  surface: 'card' | 'widget' | 'activity'
  icon: RenderIcon
}>

/** Of several rows that match a tool, the first counts. */
export const RENDER_KIND_SPECS: readonly RenderKindSpec[] = [
  { tool: 'render_slides', kind: 'slides', surface: 'card', icon: 'presentation' },
  { tool: 'render_deck', kind: 'deck', surface: 'card', icon: 'presentation' },
  { tool: 'render_doc', kind: 'doc', surface: 'card', icon: 'document' },
  { tool: 'render_generated_image', kind: 'generated_image', surface: 'card', icon: 'image' },
  { tool: 'render_image', kind: 'image', surface: 'card', icon: 'image' },
  { tool: 'render_video', kind: 'video', surface: 'card', icon: 'image' },
  { tool: 'render_map', kind: 'map', surface: 'card', icon: 'generic' },
  { tool: 'render_stock_price', kind: 'stock', surface: 'card', icon: 'chart' },
  { tool: 'render_phone_call', kind: 'phone_call', surface: 'card', icon: 'generic' },
  { tool: 'render_past_projects', kind: 'past_projects', surface: 'card', icon: 'generic' },
  { tool: 'render_widget', kind: 'widget', surface: 'widget', icon: 'generic' },
  { tool: 'render_search', kind: 'search', surface: 'activity', icon: 'generic' },
  { tool: 'render_scholar', kind: 'scholar', surface: 'activity', icon: 'generic' },
]

/** The message type of a result that reports the tool's failure. */
export const TOOL_ERROR_MESSAGE_TYPE = 'opencode_tool_error'

/** Kinds whose failures show only as an unobtrusive line. */
const QUIET_RENDER_FAILURE_KINDS: ReadonlySet<RenderKind | null> = new Set<RenderKind>(['generated_image'])

/** Kinds that the agent renders repeatedly: the results for one artifact in one turn share a card. */
const COALESCE_RENDER_KINDS: ReadonlySet<RenderKind | null> = new Set<RenderKind>(['slides', 'doc'])

/** Connected services put their own name and "_" before the name of a tool. */
export const matchesTool = (name: string, tool: string): boolean => name === tool || name.endsWith(`_${tool}`)

export const specFor = (name: string): RenderKindSpec | undefined =>
  RENDER_KIND_SPECS.find(({ tool }) => matchesTool(name, tool))

/** The part of a message key that names this kind of result. */
export const getRenderKindKey = (kind: RenderKind | null): RenderKind | 'generic' =>
  RENDER_KIND_SPECS.find(spec => spec.kind === kind && spec.surface === 'card')?.kind ?? 'generic'

/** Recognises render tools that are newer than this list. Their results get a generic card. */
export const isUnknownRenderTool = (name: string): boolean =>
  /(?:^|_)render(?:_[a-z0-9]+)+$/.test(name) && !specFor(name)

/** Whether the result has been announced but has no content yet. */
export const isToolResultContentPending = (result: AgentMessage | null): boolean =>
  result !== null && result.messageType !== TOOL_ERROR_MESSAGE_TYPE && result.content.trim() === ''

export const isQuietRenderFailureKind = (kind: RenderKind | null): boolean =>
  QUIET_RENDER_FAILURE_KINDS.has(kind)

export const isCoalescedRenderKind = (kind: RenderKind | null): boolean => COALESCE_RENDER_KINDS.has(kind)

type Outcome = Readonly<{ kind: RenderKind | null; state: RenderState }>

export const isRepeatedRenderFailure = (previous: Outcome | null, current: Outcome): boolean =>
  current.kind !== null &&
  current.state === 'error' &&
  previous?.state === 'error' &&
  previous.kind === current.kind
