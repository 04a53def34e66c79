// Shows a body that was changed as HTML in the editor, and adds text that arrives piece by piece.

import { parseCanonicalHtml, parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { normalizeEditorHtml } from '#renderer/core/html/editor-html.ts'
import { rewritePtToPx } from '#renderer/core/html/scrub-html.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { useAllowedPictures } from '#renderer/mail/allowed-pictures.ts'
import { plainToHtml } from '#shared/mail/plain-html.ts'
import { AI_WRITE_ANCHOR_SELECTOR } from '../ai-write/marks.ts'
import { type ColorScrubCounts, sanitizePastedColors } from '../body/color-scrub.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createWireBody } from '../message/wire-body.ts'
import { holdAgentPictures } from '../pictures/agent-pictures.ts'
import { holdQuotedPictures } from '../pictures/held-pictures.ts'
import { useSignatures } from '../store/signature-store.ts'
import type { createBodyInput } from './body-input.ts'
import { startsLeftToRight } from './written-direction.ts'

type Needed = typeof createBodyInput | typeof createWireBody

export const createBodySync = (composer: ComposerContext<Needed>) => {
  const { inputs, state, editor, effectiveQuoteKind, aiWrite, actions } = composer
  const { track } = useTracking()
  const signatures = useSignatures()
  const allowedPictures = useAllowedPictures()

  const isQuoteShownWhole = (): boolean => {
    const { originMail } = inputs
    if (appPreferences.autoLoadRemoteImages || !originMail) return appPreferences.autoLoadRemoteImages
    const { accountId, id, replyToMessageId } = originMail
    return [id, replyToMessageId ?? id].some(quotedId =>
      allowedPictures.isAllowed({ accountId, id: quotedId }),
    )
  }

  /**
   * Holds back pictures of a parsed body before the editor shows it: its quote loads only what the reader would load.
   */
  const holdPictures = (content: HTMLElement): void => {
    const isWhole = isQuoteShownWhole()
    if (!isWhole) holdQuotedPictures(content)
    if (appPreferences.autoLoadRemoteImages) return
    const { initialDraft, originMail } = inputs
    const quoted = isWhole && effectiveQuoteKind.value ? originMail?.htmlBody : null
    holdAgentPictures(content, {
      isByAgent: Boolean(initialDraft && !initialDraft.isEdited),
      wanted: [quoted, ...signatures.signatures.map(signature => signature.content)].join('\n'),
    })
  }

  return {
    holdPictures,

    /** Shows `state.body`. Call it only before the user has edited, because it ends the editor's undo history. */
    fillEditor(): void {
      if (!editor.value) return
      const { content, colorsStripped: colors, backgroundsStripped: backgrounds } = parseForEditor(state.body)
      holdPictures(content)
      if (colors > 0 || backgrounds > 0) track('compose_draft_colors_sanitized', { colors, backgrounds })
      if (aiWrite.isOpen()) replaceChangedNodes(editor.value, content)
      else editor.value.replaceChildren(...content.childNodes)
      actions.syncBody()
      state.bodyIsEmpty = !composer.bodyHasContent()
      state.bodyStartsLeftToRight = startsLeftToRight(editor.value)
    },

    /** Shows a `state.body` that was changed as HTML, and reports the change as an edit. */
    showChangedBody(): void {
      if (!editor.value) return
      replaceChangedNodes(editor.value, parseCanonicalInert(normalizeEditorHtml(state.body)))
      actions.onBodyInput()
    },

    /** Adds plain text at the end. */
    streamBody(chunk: string): void {
      if (!chunk || !editor.value) return
      editor.value.append(...parseCanonicalHtml(plainToHtml(chunk), document).childNodes)
      actions.onBodyInput()
    },
  }
}

/** Makes HTML from elsewhere fit for the editor. Nothing of it loads before it is in the page. */
export const parseForEditor = (html: string): ColorScrubCounts & Readonly<{ content: HTMLElement }> => {
  const content = parseCanonicalInert(rewritePtToPx(normalizeEditorHtml(html)))
  return { content, ...sanitizePastedColors(content) }
}

/**
 * Replaces only the nodes that have changed. The others keep the caret, the undo history and the loaded pictures. The
 * panel of the assistant stays too.
 */
const replaceChangedNodes = (editor: HTMLElement, content: HTMLElement): void => {
  const shown = [...editor.childNodes].filter(
    node => !(node instanceof Element && node.matches(AI_WRITE_ANCHOR_SELECTOR)),
  )
  const wanted = [...content.childNodes]
  const shorter = Math.min(shown.length, wanted.length)
  let start = 0
  while (start < shorter && isSame(shown[start], wanted[start])) start++
  let end = 0
  while (end < shorter - start && isSame(shown.at(-1 - end), wanted.at(-1 - end))) end++
  const following = shown[shown.length - end] ?? null
  // A form's fields can hide its own methods, so only those of the editor are called.
  for (const node of shown.slice(start, shown.length - end)) editor.removeChild(node)
  for (const node of wanted.slice(start, wanted.length - end)) editor.insertBefore(node, following)
}

const isSame = (one: Node | undefined, other: Node | undefined): boolean =>
  one instanceof Element && other instanceof Element
    ? one.outerHTML === other.outerHTML
    : one?.nodeType === other?.nodeType && one?.nodeValue === other?.nodeValue
