// The types of a session: what the assistant has put into one editor, which are the anchor that holds its panel and the
// text that it proposes.

import type { SerializedEditorRange } from '../../editor/editor-ranges.ts'
import type { AiWriteMetadata } from '../panel-state.ts'

/** Ids of the elements with the answer ("ai-generated-…") and with the text that it would replace ("ai-original-…"). */
export type AiWritePreview = Readonly<{
  generatedContainerId: string
  originalContainerId: string | null
  isReplacementMode: boolean
  /** True when the answer continues a line. */
  isInline: boolean
  metadata: AiWriteMetadata | null
}>

/** The halves of a block that was cut at the caret. The anchor stands between them. */
export type AiWriteSplit = Readonly<{ beforeEl: Element; afterEl: Element }>

type OpenFields = Readonly<{
  anchor: HTMLElement
  split: AiWriteSplit | null
  /** The caret or selection at the moment when the assistant was opened. A live range. */
  savedRange: Range | null
  hasSelection: boolean
}>

export type AiWriteSessionState =
  | Readonly<{ kind: 'closed' }>
  | (OpenFields & Readonly<{ kind: 'idle' }>)
  | (OpenFields & Readonly<{ kind: 'streaming' | 'settled'; preview: AiWritePreview }>)

export type AiWriteInitialMode = 'ai_write' | 'reply_suggestions'
export type AiWriteTrigger = 'toolbar' | 'shortcut' | 'space' | 'auto_reply'

/** Where the anchor was inserted. */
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
  /** The text that the answer would replace. */
  selectedRangeForStrikethrough?: Range | null
}>

export type AiWriteStreamHandle = Readonly<{
  container: HTMLElement
  /**
   * Shows the whole answer so far, made safe. Each call costs a layout of the page, so there should be at most one a
   * frame.
   */
  appendChunk(html: string): void
}>

/** How a session ends. "close" leaves the text alone, because the panel has accepted or discarded it. */
export type AiWriteCommitIntent = 'accept' | 'discard' | 'bail' | 'close'

/** A range, and the comments that mark its ends in the HTML. */
export type AiWriteMarkedRange = Readonly<{ range: Range; startMarker: string; endMarker: string }>

/** The operations on one editor. Refs are unwrapped, as on a store: do not destructure them. */
export type AiWriteSession = Readonly<{
  state: AiWriteSessionState
  isOpen: boolean
  isStreaming: boolean
  /** Whether there is an answer. Updated at each change of the state, but not of the text. */
  hasContent: boolean
  anchorEl: HTMLElement | null
  savedRange: Range | null
  hasTextSelection: boolean
  initialMode: AiWriteInitialMode
  /** Null after `adopt`. */
  openTrigger: AiWriteTrigger | null

  open(opening: AiWriteOpening): Readonly<{ placement: AiWritePlacement }>
  /**
   * Continues a parked session in an editor that shows its parked HTML again. False when something is missing there.
   */
  adopt(parked: AiWriteAdoption): boolean
  beginStreaming(place: AiWriteStreamPlace): AiWriteStreamHandle | null
  /** Takes the answer out of the message and returns it. The next one appears in the same place. */
  prepareRegeneration(): Element | null
  settleStreaming(metadata: AiWriteMetadata | null): void
  /**
   * Makes the answer ordinary text of the message, and returns its HTML. Null when nothing is proposed. The session
   * stays open: close it with `commit`.
   */
  acceptPreview(): string | null
  /** Removes the answer and restores the replaced text. */
  discardPreview(): void
  commit(intent: AiWriteCommitIntent): Readonly<{ metadata: AiWriteMetadata | null }>
  /** Returns whether the host must read the body again. */
  handleHostInput(event: Event): boolean
  /** The HTML of the body as it would be without the assistant. */
  serializeBody(selection?: AiWriteMarkedRange): string
}>
