// Inserts a saved template into the message, and turns the message into a template.

import { onScopeDispose } from 'vue'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { removeElement, selectAll } from '#renderer/core/html/dom-access.ts'
import { scrubHtml } from '#renderer/core/html/scrub-html.ts'
import { isUploadedFileUrl } from '#renderer/core/uploaded-files.ts'
import { normaliseCid } from '#shared/mail/attachment-url.ts'
import { OWN_CONTAINER_SELECTOR } from '#shared/mail/quote-markers.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import { trimTrailingEmptyLines } from '../body/empty-lines.ts'
import { isNestedInQuoteRoot } from '../body/quote-boundary.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBodySelection } from '../editor/body-selection.ts'
import type { createBodySync } from '../editor/body-sync.ts'
import { parseForEditor } from '../editor/body-sync.ts'
import { restoreSelection } from '../editor/links/links.ts'
import type { createPasteAndDrop } from '../editor/pasting/paste-and-drop.ts'
import { PLAIN_TEXT_MARK } from '../format/clear-formatting.ts'
import type { createWireBody } from '../message/wire-body.ts'
import type { createImageBinding } from '../pictures/image-binding.ts'
import { CID_ATTRIBUTE, FILE_URL_ATTRIBUTE, RELOAD_ATTRIBUTE } from '../pictures/image-marks.ts'
import { mimeTypeFromFilename } from '../pictures/inline-images.ts'
import {
  releaseWrittenLines,
  stripPromoSignature,
  stripSignature,
} from '../signatures/signature-placement.ts'
import { useSignatures } from '../store/signature-store.ts'
import { templateBodyForInsert, templateBodyFromComposerHtml } from './template-html.ts'

type Needed =
  | typeof createPasteAndDrop
  | typeof createBodySelection
  | typeof createImageBinding
  | typeof createBodySync
  | typeof createWireBody

export const createTemplateInsert = (composer: ComposerContext<Needed>) => {
  const { state, editor, aiWrite, actions } = composer
  let outdateUndo = (): void => {}
  // The arrow function reads the variable only at disposal, so the callback of the latest
  // insertion runs and not the first empty one.
  onScopeDispose(() => outdateUndo())
  // After another change, an undo of the template would also remove the newer words.
  composer.bodyChanged.on(() => {
    outdateUndo()
    // Without this, each later change would call the same callback again.
    outdateUndo = () => {}
  })

  const reloadPictures = (body: HTMLElement): void => {
    for (const image of body.querySelectorAll<HTMLImageElement>(`img[${RELOAD_ATTRIBUTE}]`)) {
      // Taken off before the checks, so that a skipped picture does not keep the mark either.
      image.removeAttribute(RELOAD_ATTRIBUTE)
      const cid = normaliseCid(image.getAttribute(CID_ATTRIBUTE))
      const storageUrl = image.getAttribute(FILE_URL_ATTRIBUTE)
      // The query covers the whole message and not just the inserted part, so each address is
      // tested again before it is loaded.
      if (!cid || !storageUrl || !isUploadedFileUrl(storageUrl)) continue
      const filename = image.alt || 'image'
      const mimeType = mimeTypeFromFilename(filename)
      // Not awaited: `insertTemplate` returns its undo function while the pictures still load.
      void actions.reloadStoredPicture(image, { cid, storageUrl, filename, mimeType })
    }
  }

  return {
    /** Inserts a template. Returns a function that removes it again, or null while the assistant writes. */
    insertTemplate(
      { subject, bodyHtml }: Pick<MailTemplate, 'subject' | 'bodyHtml'>,
      onUndoOutdated = (): void => {},
    ): (() => void) | null {
      // An open assistant is asked to close only here, before anything has changed, so a null
      // result leaves the message as it was.
      const body = editor.value
      if (!body || (aiWrite.isOpen() && !aiWrite.closeIfEmpty())) return null
      const range = actions.lastBodyRange() ?? rangeAtStart(body)
      // The copy on the next line is what the undo puts back, so the state must first hold what
      // the editor shows.
      actions.syncBody()
      const before = { subject: state.subject, body: state.body }

      // ` Offer ` becomes `Offer` in a blank subject, while a subject such as `Mine` stays.
      if (!state.subject.trim() && subject.trim()) state.subject = subject.trim()
      // `insertContent` gets no range, so the selection must stand in the body again before it
      // runs.
      restoreSelection(body, range)
      // The reload marks are set on HTML that has already been scrubbed, and `reloadPictures`
      // finds them once the content is in the body.
      const { content } = parseForEditor(templateBodyForInsert(scrubHtml(bodyHtml)))
      actions.insertContent(content)
      reloadPictures(body)

      // Set only now, so that a change reported during the insertion reaches the callback of the
      // earlier template and not this one.
      outdateUndo = onUndoOutdated
      const insertedSubject = state.subject
      return () => {
        if (state.composerUnmounted) return
        // This puts back the whole body, not just the part without the template, so a caller must
        // drop the function once `onUndoOutdated` has run.
        state.body = before.body
        if (state.subject === insertedSubject) state.subject = before.subject
        actions.showChangedBody()
      }
    },

    /** The message as a template: without the signature, the promotional line and the answered mail. */
    templateSnapshot() {
      actions.syncBody()
      const signatures = useSignatures().signatures.map(({ content }) => content)
      // Words typed inside the signature's block are released first, or the strips below would
      // take them away with the signature.
      const body = releaseWrittenLines(state.body.replaceAll(PLAIN_TEXT_MARK, ''), signatures)
      const { html, hasUnsavedImages } = templateBodyFromComposerHtml(
        trimTrailingEmptyLines(removeAnsweredMail(stripSignature(stripPromoSignature(body)))),
      )
      return { subject: state.subject, bodyHtml: html, hasUnsavedImages }
    },
  }
}

/**
 * Removes the answered mail, which others would get with the template. When the message holds nothing else, as in a
 * mail that is passed on, the user wants to keep it.
 */
const removeAnsweredMail = (body: string): string => {
  const root = parseCanonicalInert(body)
  // A container nested in a quote is not removed on its own.
  for (const quote of selectAll(root, OWN_CONTAINER_SELECTOR))
    if (!isNestedInQuoteRoot(quote, root)) removeElement(quote)
  // A picture counts as content although it adds no text.
  return root.textContent.trim() || root.querySelector('img') ? root.innerHTML : body
}

const rangeAtStart = (body: HTMLElement): Range => {
  const range = new Range()
  // A new range lies at the start of the document. Setting a start behind its end moves the end
  // along, so the range is collapsed at offset 0 of the body.
  range.setStart(body, 0)
  return range
}
