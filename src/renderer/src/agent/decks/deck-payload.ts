// The data with which a viewer shows a saved deck.

import { stringsIn } from '#shared/read-fields.ts'
import type { QevDeckRef } from '../session/types.ts'
import { lastPathSegment } from '../steps/tool-call.ts'
import { qevServeUrl } from './deck-paths.ts'

export type QevDeckPayload = Readonly<{
  title: string
  deck: string
  /** The size of each slide in CSS pixels. */
  width: number
  height: number
  slides: readonly Readonly<{
    /** Counts from 1. */
    index: number
    repoPath: string
    filename: string
    /** An address for `toAgentQevServeUrl`. */
    url: string
  }>[]
}>

export const DEFAULT_SLIDE_SIZE = { width: 1920, height: 1080 }

/** Leaves out slides that the backend does not serve. */
export const buildQevDeckPayload = (reference: QevDeckRef | null): QevDeckPayload => {
  if (!reference?.projectId || !reference.name)
    return { title: '', deck: '', ...DEFAULT_SLIDE_SIZE, slides: [] }
  const { projectId, name: deck, title, slides: paths, width = 0, height = 0, rev = '' } = reference
  const slides = stringsIn(paths)
    .map(repoPath => ({ repoPath, url: qevServeUrl('slide_serve', projectId, repoPath, rev) }))
    .filter(({ url }) => url)
    .map(({ repoPath, url }, position) => ({
      index: position + 1,
      repoPath,
      filename: lastPathSegment(repoPath),
      url,
    }))
  return {
    title: title || deck,
    deck,
    width: width > 0 ? width : DEFAULT_SLIDE_SIZE.width,
    height: height > 0 ? height : DEFAULT_SLIDE_SIZE.height,
    slides,
  }
}
