import { getAttribute, getDocumentPart, selectAll, setAttribute } from '#renderer/core/html/dom-access.ts'

/** The browser asks once for a picture. What failed while its server was out of reach would stay broken. */
export const loadMissingPictures = (shown: Document): void => {
  for (const picture of selectAll(getDocumentPart(shown, 'documentElement'), 'img[src]')) {
    const { complete, naturalWidth } = picture as HTMLImageElement
    if (complete && naturalWidth === 0) setAttribute(picture, 'src', getAttribute(picture, 'src') ?? '')
  }
}
