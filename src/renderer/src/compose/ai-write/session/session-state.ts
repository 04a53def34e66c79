// What the assistant has put into one editor: the anchor that holds its panel, and the text that it proposes there.

import type { SerializedEditorRange } from '../../editor/editor-ranges.ts'
import type { AiWriteMetadata } from '../panel-state.ts'

/** "ai-generated-…" and "ai-original-…": what the answer says, and the text that it would replace. */
export type AiWritePreview = Readonly<{
  generatedContainerId: string
  originalContainerId: string | null
  isReplacementMode: boolean
  /** The answer continues a line. */
  isInline: boolean
  metadata: AiWriteMetadata | null
}>

/** A block that was cut at the caret: the anchor stands between its halves. */
export type AiWriteSplit = Readonly<{ beforeEl: Element; afterEl: Element }>

type OpenFields = Readonly<{
  anchor: HTMLElement
  split: AiWriteSplit | null
  /** Live. The caret or selection of the moment when the assistant was opened. */
  savedRange: Range | null
  hasSelection: boolean
}>

export type AiWriteSessionState =
  | Readonly<{ kind: 'closed' }>
  | (OpenFields & Readonly<{ kind: 'idle' }>)
  | (OpenFields & Readonly<{ kind: 'streaming' | 'settled'; preview: AiWritePreview }>)

export type AiWriteInitialMode = 'ai_write' | 'reply_suggestions'
export type AiWriteTrigger = 'toolbar' | 'shortcut' | 'space' | 'auto_reply'

/** Where the anchor went. */
export type AiWritePlacement =
  'split' | 'range' | 'block-end' | 'nearby-fallback' | 'bottom-fallback' | 'editor-top'

export type AiWriteOpening = Readonly<{
  trigger: AiWriteTrigger
  savedRange: Range | null
  hasSelection: boolean
}>

/** An assistant that was parked with the editor's HTML. */
export type AiWriteAdoption = Readonly<{
  kind: 'idle' | 'settled'
  hasSelection: boolean
  initialMode: AiWriteInitialMode
  selection: SerializedEditorRange | null
  preview: AiWritePreview | null
}>

export type AiWriteStreamPlace = Readonly<{
  isInline: boolean
  isReplacementMode: boolean
  /** What the answer would replace. */
  selectedRangeForStrikethrough?: Range | null
}>

export type AiWriteStreamHandle = Readonly<{
  container: HTMLElement
  /** Shows the whole answer so far, made safe. It costs a layout of the page: call it once a frame at most. */
  appendChunk(html: string): void
}>

/** "close" leaves the text alone: the panel has accepted or discarded it. */
export type AiWriteCommitIntent = 'accept' | 'discard' | 'bail' | 'close'

/** Comments that mark a range in the HTML. */
export type AiWriteMarkedRange = Readonly<{ range: Range; startMarker: string; endMarker: string }>

/** Refs are unwrapped, as on a store: do not destructure them. */
export type AiWriteSession = Readonly<{
  state: AiWriteSessionState
  isOpen: boolean
  isStreaming: boolean
  /** As of the last change of state, not of the text. */
  hasContent: boolean
  anchorEl: HTMLElement | null
  savedRange: Range | null
  hasTextSelection: boolean
  initialMode: AiWriteInitialMode
  /** None after `adopt`. */
  openTrigger: AiWriteTrigger | null

  open(opening: AiWriteOpening): Readonly<{ placement: AiWritePlacement }>
  /** For an editor that shows its parked HTML again. */
  adopt(parked: AiWriteAdoption): boolean
  beginStreaming(place: AiWriteStreamPlace): AiWriteStreamHandle | null
  /** Takes the answer away and hands it over. The next one appears in the same place. */
  prepareRegeneration(): Element | null
  settleStreaming(metadata: AiWriteMetadata | null): void
  /**
   * Makes the answer ordinary text of the message, and tells its HTML. Null when nothing is proposed. The session stays
   * open: close it with `commit`.
   */
  acceptPreview(): string | null
  /** Puts the replaced text back. */
  discardPreview(): void
  commit(intent: AiWriteCommitIntent): Readonly<{ metadata: AiWriteMetadata | null }>
  /** Whether the host must read the body again. */
  handleHostInput(event: Event): boolean
  /** The body as it would be without the assistant. */
  serializeBody(selection?: AiWriteMarkedRange): string
}>
