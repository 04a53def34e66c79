// Converts the body to the form in which it is sent and saved: without anything of the editor's own, and with the
// default font around it.

import { materializeStyledPreNewlines } from '#renderer/core/html/html-newlines.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { normaliseCid } from '#shared/mail/attachment-url.ts'
import { removeDarkThemeTextColors } from '../body/color-scrub.ts'
import type { ComposerContext } from '../composer-context.ts'
import { wrapBodyFontFamily } from '../editor/fonts.ts'
import { PLAIN_TEXT_MARK } from '../format/clear-formatting.ts'
import { dropLocalAddresses } from '../local-addresses.ts'
import { CID_ATTRIBUTE, FILE_URL_ATTRIBUTE, PENDING_ID_ATTRIBUTE } from '../pictures/image-marks.ts'
import { serialiseInlineImagesForWire } from '../pictures/image-wire-form.ts'

const LOCAL_SCHEME = /^\s*(?:(blob|file):|(vedovud-attachment):\/\/)/i

export const createWireBody = ({ state, editor, aiWrite, log }: ComposerContext) => {
  const { track } = useTracking()
  // The last conversion. Each autosave needs one, and mostly of the same body.
  let converted = { source: '', html: '' }

  const hasInlineEntry = (cid: string) =>
    state.attachments.some(({ isInline, contentId }) => isInline && normaliseCid(contentId) === cid)

  /** Copies the editor's text into `state.body`. A long quote takes time, so no key press waits for this. */
  const syncBody = (): void => {
    if (editor.value) state.body = aiWrite.serializeBody()
  }

  return {
    syncBody,

    /**
     * The body for a send or a draft. Both are the same, so that a sent draft is what was saved; only addresses of this
     * device are left out of a send.
     */
    wireBody(path: 'send' | 'draft'): string {
      syncBody()
      const source = serialiseInlineImagesForWire(state.body.replaceAll(PLAIN_TEXT_MARK, ''))
      if (source !== converted.source) {
        const { html, nodes, newlines } = materializeStyledPreNewlines(source)
        if (nodes > 0)
          log.info(`Styled pre newlines materialized path:${path} nodes:${nodes} newlines:${newlines}`)
        converted = { source, html: removeDarkThemeTextColors(html) }
      }
      return wrapBodyFontFamily(path === 'send' ? dropLocalAddresses(converted.html) : converted.html)
    },

    /** Reports pictures in the body that the recipient would not see. */
    trackInlineWireAnomalies(): void {
      for (const image of editor.value?.querySelectorAll(`img[${CID_ATTRIBUTE}]`) ?? []) {
        const cid = normaliseCid(image.getAttribute(CID_ATTRIBUTE))
        if (!cid) continue
        if (!hasInlineEntry(cid)) {
          track('compose_inline_ref_missing')
          continue
        }
        if (image.hasAttribute(PENDING_ID_ATTRIBUTE) || image.hasAttribute(FILE_URL_ATTRIBUTE)) continue
        const [, ...schemes] = LOCAL_SCHEME.exec(image.getAttribute('src') ?? '') ?? []
        const scheme = schemes.find(Boolean)?.toLowerCase()
        if (scheme) track('compose_inline_wire_local_scheme', { scheme })
      }
    },
  }
}
