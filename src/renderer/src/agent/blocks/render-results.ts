// Reads the results of the agent's render tools into the data of their cards.

import { isRecord, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, type WireRecord } from '#shared/read-fields.ts'
import type {
  AgentMessage,
  RenderCardData,
  RenderKind,
  RenderResultBlock,
  RenderState,
  WidgetPayload,
} from '../session/types.ts'
import {
  isCoalescedRenderKind,
  isToolResultContentPending,
  isUnknownRenderTool,
  specFor,
  TOOL_ERROR_MESSAGE_TYPE,
} from './render-kinds.ts'

/**
 * Gives a block its state. A missing or blank result is pending, a reported failure is an error
 * whatever its content, and any other result succeeds only if parseRenderResultCard makes a card
 * of it. So `data` is set exactly when the state is "success".
 */
export const readRenderResult = (
  toolName: string,
  result: AgentMessage | null,
): Readonly<{ state: RenderState; data: RenderCardData | null }> => {
  if (!result || isToolResultContentPending(result)) return { state: 'pending', data: null }
  const hasFailed = result.messageType === TOOL_ERROR_MESSAGE_TYPE
  const data = hasFailed ? null : parseRenderResultCard(toolName, result.content)
  return { state: data ? 'success' : 'error', data }
}

/** Returns null for a result that makes no card. */
export const parseRenderResultCard = (toolName: string, content: string): RenderCardData | null => {
  const spec = specFor(toolName)
  // A listed tool needs the surface "card", an unlisted one a name that isUnknownRenderTool
  // accepts. "render_search" is listed as an activity and so gives null.
  if (spec ? spec.surface !== 'card' : !isUnknownRenderTool(toolName)) return null
  const value = parseJson(content)
  const result = recordOf(value)
  // A filled `error` field rules out a card even if the other fields are complete. The parsed
  // value goes along with the record because a video's result is itself a list.
  const fields = result.error ? null : readFields(spec?.kind ?? null, value, result)
  // The defaults come before the spread, so each kind overrides only what it has read. An empty
  // object from readFields still makes a card; only null prevents it.
  return (
    fields && {
      kind: spec?.kind ?? null,
      toolName,
      icon: spec?.icon ?? 'generic',
      title: '',
      projectId: trimmed(result.project_id),
      slideCount: 0,
      deckName: '',
      docFormat: '',
      slides: [],
      rev: '',
      slideWidth: 0,
      slideHeight: 0,
      docName: '',
      ...fields,
    }
  )
}

/**
 * Returns null when a field is missing that the kind cannot do without, and an empty object when
 * the result is valid but adds nothing to the defaults.
 */
const readFields = (
  kind: RenderKind | null,
  value: unknown,
  result: WireRecord,
): Partial<RenderCardData> | null => {
  const title = trimmed(result.title)
  const hasProject = trimmed(result.project_id) !== ''
  switch (kind) {
    case null:
      // Lists pass too, since their indexes count as keys: [1] makes a card, while [] and {} do
      // not.
      return typeof value === 'object' && value && Object.keys(value).length > 0 ? { title } : null
    case 'slides': {
      const deckName = trimmed(result.deck)
      if (!hasProject || !deckName || !Array.isArray(result.slides)) return null
      // Drops blank paths and values that are no text, so that `slideCount` matches the list. If
      // nothing remains, the card still appears, with a count of 0.
      const slides = result.slides.filter(path => trimmed(path) !== '')
      return {
        title: title || deckName,
        deckName,
        slides,
        slideCount: slides.length,
        rev: trimmed(result.rev),
        slideWidth: sizeOf(result.width),
        slideHeight: sizeOf(result.height),
      }
    }
    case 'deck': {
      const deckName = trimmed(result.deck_name)
      // The deck's name wins over the title here; for slides and documents it is the other way
      // round.
      return hasProject ? { title: deckName || title, deckName } : null
    }
    case 'doc': {
      const docName = trimmed(result.doc)
      if (!hasProject || !docName) return null
      return {
        title: title || docName,
        docName,
        docFormat: trimmed(result.format),
        rev: trimmed(result.rev),
      }
    }
    case 'generated_image':
      return isFilledList(result.generated_images) ? { title } : null
    case 'image':
      // An empty list is enough here, while a generated image needs at least one entry.
      return Array.isArray(result.flow_items) ? { title } : null
    case 'video':
      return isFilledList(value) ? {} : null
    case 'map':
      return trimmed(result.engine) ? { title } : null
    case 'stock': {
      const symbol = trimmed(result.stock_symbol)
      return symbol ? { title: symbol } : null
    }
    case 'phone_call':
      return isFilledList(result.local_results) ? {} : null
    case 'past_projects':
      return Array.isArray(result.projects) ? {} : null
    case 'widget':
    case 'search':
    case 'scholar':
      return null
  }
}

const trimmed = (value: unknown): string => textOf(value).trim()
/**
 * A size that is no finite number, or is negative, becomes 0.
 */
const sizeOf = (value: unknown): number => Math.max(finiteNumber(value) ?? 0, 0)
const isFilledList = (value: unknown): boolean => Array.isArray(value) && value.length > 0

/** The deck or document that a call renders. Undefined for other kinds, which are not rendered repeatedly. */
export const renderArtifactIdentity = (
  args: string,
  kind: RenderKind | null,
  content: string,
): string | undefined => {
  if (!isCoalescedRenderKind(kind)) return undefined
  const [field, suffix] = kind === 'doc' ? ['doc', '.doc'] : ['deck', '.slides']
  // The arguments come first, so a call can have its identity before its result arrives. The
  // content is used only if they name nothing.
  const name = [args, content].map(json => filledText(recordOf(parseJson(json))[field])).find(Boolean)
  // "plan.doc" and "plan" count as the same document. A name that is nothing but the suffix stays
  // whole, or the identity would be empty and the call would not be grouped.
  return name && name.length > suffix.length && name.endsWith(suffix) ? name.slice(0, -suffix.length) : name
}

export type RenderCoalesceItem = Readonly<{ block: RenderResultBlock; turnId: string; identity: string }>

/**
 * Decides which of several results for one artifact in one turn shows: the newest that has succeeded, or else the newest that
 * has failed, at the place of the first. Maps the key of a block to its replacement; null hides it.
 */
export const selectRenderRepresentatives = (
  items: readonly RenderCoalesceItem[],
): ReadonlyMap<string, RenderResultBlock | null> => {
  // Encoding the parts as a JSON list keeps them apart whatever characters they contain. The kind
  // belongs to the key, so slides and a document of the same name keep separate cards.
  const groups = Map.groupBy(items, ({ block, turnId, identity }) =>
    JSON.stringify([turnId, block.kind, identity]),
  )
  const shown = new Map<string, RenderResultBlock | null>()
  for (const group of groups.values()) {
    const blocks = group.map(({ block }) => block)
    // An earlier success outlasts a later failure or a pending call, so a good card does not
    // vanish during the next attempt. If all are pending, the last one counts.
    const newest =
      blocks.findLast(({ state }) => state === 'success') ??
      blocks.findLast(({ state }) => state === 'error') ??
      blocks.at(-1)
    const [first, ...others] = blocks
    if (!first || !newest || others.length === 0) continue
    // The replacement takes the first key, so the card stays in its place. With a failed, b
    // successful and c pending, a maps to b's content under the key a, and b and c map to null.
    // Blocks without an entry stay as they are.
    if (newest !== first) shown.set(first.key, { ...newest, key: first.key })
    for (const { key } of others) shown.set(key, null)
  }
  return shown
}

/** Returns null for a result without a widget. */
export const parseWidgetPayload = (content: string): WidgetPayload | null => {
  // Results can be megabytes long, so only one that may hold a widget is parsed.
  if (!content.includes('widget_code')) return null
  const result = parseJson(content)
  const widgetCode = isRecord(result) ? trimmed(result.widget_code) : ''
  return isRecord(result) && widgetCode ? { widgetCode, title: filledText(result.title) ?? 'widget' } : null
}
